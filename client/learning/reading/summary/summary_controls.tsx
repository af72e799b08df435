/*
 * Draws the row of controls for a section summary and carries out what its menu offers.
 * `SummaryControls` reads the chosen length from `summarySettings` and hands it with its props to
 * `menuOf`, which builds the entries when the menu asks for them. The copy entries run
 * `copyAsText` or `copyIntoNotes`, and the appearance entries write back to the same shared
 * settings. Reading aloud keeps its own state in `ReadAloud`, which is mounted only while there is
 * a summary text.
 */
import { type ReactElement, type RefObject, useEffect, useState } from "react";
import { linesOfDraft } from "#client/ai_agent/drafts/draft_lines.ts";
import { openAIChat } from "#client/ai_agent/open_chat.ts";
import { getZibNotes } from "#client/editor/outline/notes/zib_notes.ts";
import { createLines } from "#client/editor/outline/pasting/paste_into_zib.ts";
import { createChildZib } from "#client/model/zib/new_zib.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { isAiTutorEnabled } from "#client/settings/ai_features.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { Button, IconButton } from "#client/ui/controls/button.tsx";
import { SegmentedControl } from "#client/ui/controls/segmented_control.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { LightbulbOutlineIcon, SidebarMoreIcon, StopIcon, TextToSpeechIcon } from "#client/ui/icons/icons.ts";
import { readingAloud } from "#client/ui/needs.ts";
import { Menu, type MenuEntry } from "#client/ui/popups/menu.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import { Env } from "#libs/shared/env.ts";
import { summaryWindow } from "../../needs.ts";
import { resolveLearningSourceFileParent } from "../../plan/source_text/notes_of_source.ts";
import { isTutorBesideSummary, summarySettings } from "./summary_settings.ts";
import { withoutCheckUnderstandingMarkers } from "./text/check_understanding.ts";
import { plainTextOfSummary } from "./text/summary_markdown.ts";

/**
 * An empty `summary` counts like an absent one: both hide the read-aloud button and disable the
 * two copy entries, since the code tests only for truthiness.
 */
interface SummaryControlsProps {
  paneId: string;
  source: ZibObject;
  sectionTitle: string;
  /** Nothing until it is whole. */
  summary?: string;
  /** Written by a person: there is only one length. */
  isAuthored: boolean;
  /** Where it stands on the page. */
  text: RefObject<HTMLElement | null>;
}

/** How long the summary is, how it looks, and what can be taken from it. */
export function SummaryControls(props: SummaryControlsProps): ReactElement {
  const mode = summarySettings.mode.useHook();
  // Elsewhere the tutor stands beside the text.
  const canAsk = useReactive(
    () => Env.mobile.mode.isPhone && isAiTutorEnabled() && !isTutorBesideSummary(),
    [],
    "canAskAboutSummary",
  );
  // The stored value is "long" while the reader sees "Detailed". `menuOf` compares with the stored
  // value, so the two must not be mixed up.
  const modes = [
    { value: "compact" as const, label: translate("Compact") },
    { value: "long" as const, label: translate("Detailed") },
  ];
  return (
    <div className="flex shrink-0 items-center gap-2 print:hidden">
      {!props.isAuthored && (
        <SegmentedControl
          theme="pill"
          aria-label={translate("Length of the summary")}
          segments={modes}
          value={mode}
          onSelect={(value) => void summarySettings.mode.set(value)}
        />
      )}
      {canAsk && (
        <Button startEnhancer={LightbulbOutlineIcon} onClick={openAIChat}>
          {translate("Ask")}
        </Button>
      )}
      {props.summary && <ReadAloud {...props} summary={props.summary} />}
      <Menu placement="bottom-end" options={() => menuOf({ ...props, mode })}>
        <IconButton icon={SidebarMoreIcon} label={translate("More")} />
      </Menu>
    </div>
  );
}

/** Heading by heading, paragraph by paragraph. */
function ReadAloud({ paneId, sectionTitle, source, summary, text }: SummaryControlsProps & { summary: string }) {
  // Names this reading to the shared reader. Starting and stopping must use the same key, and the
  // pane id in it keeps the readings of two panes apart.
  const key = `learn-summary:${paneId}:paragraphs`;
  const [isReading, setReading] = useState(false);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another text falls silent
  useEffect(() => () => readingAloud().stop(key), [key, summary]);
  const toggle = async () => {
    if (isReading) {
      readingAloud().stop(key);
      setReading(false);
      return;
    }
    // Waits for the answer before any state changes, so a refusal leaves the button as it was.
    if (!(await readingAloud().canRead())) return;
    // One entry for each line that still has text. A line that comes out as "• Osmosis" is passed
    // on as "Osmosis", and blank lines between paragraphs drop out.
    const texts = summary
      .split("\n")
      .map((line) => plainTextOfSummary(line).replace(/^•\s*/, ""))
      .filter((line) => line.trim() !== "");
    // Set before `read`, so that an `onDone` that came at once would still have the last word.
    setReading(true);
    readingAloud().read({
      ...{ key, texts, label: sectionTitle, about: [source] },
      // A function and not the element itself, because the element behind the ref can change while
      // the reading goes on.
      showIn: () => text.current,
      onDone: () => setReading(false),
    });
  };
  return (
    <IconButton
      icon={isReading ? StopIcon : TextToSpeechIcon}
      label={isReading ? translate("Stop reading aloud") : translate("Read aloud")}
      onClick={() => void toggle()}
    />
  );
}

function menuOf({ summary, mode, ...props }: SummaryControlsProps & { mode: "compact" | "long" }): MenuEntry[] {
  // An authored text counts as detailed whatever the setting says: with `mode` "compact" its copy
  // is still titled "Detailed".
  const isDetailed = props.isAuthored || mode === "long";
  const modeLabel = isDetailed ? translate("Detailed") : translate("Compact");
  return [
    {
      label: translate("Copy Summary Into Editable Notes"),
      disabled: !summary,
      // The `!` rests on `disabled` above: the entry has to stay disabled while there is no
      // summary.
      action: () => void copyIntoNotes(props, modeLabel, summary!),
    },
    { label: translate("Copy Summary as Text"), disabled: !summary, action: () => void copyAsText(summary!) },
    "divider",
    { label: translate("Appearance"), options: appearance() },
  ];
}

async function copyAsText(summary: string): Promise<void> {
  await navigator.clipboard.writeText(plainTextOfSummary(summary));
  // Reached only once the clipboard has taken the text; a rejected write shows no success.
  toast.success(translate("Copied summary to clipboard"));
}

/** A document of its own among the notes of the source. */
async function copyIntoNotes(
  { source, paneId, sectionTitle }: Pick<SummaryControlsProps, "source" | "paneId" | "sectionTitle">,
  mode: string,
  summary: string,
): Promise<void> {
  // `mode` arrives here as a translated label, not as the stored value: section "Osmosis" in the
  // long form gives "Osmosis: Detailed Summary" in English.
  const title = translate("{{sectionTitle}}: {{mode}} Summary", { sectionTitle, mode });
  // A model has written it: no images from elsewhere, and no references.
  const lines = await linesOfDraft(withoutCheckUnderstandingMarkers(summary), {
    images: [],
    isNote: async () => false,
  });
  const { parentZib } = await resolveLearningSourceFileParent({ parentZib: source });
  // The document, its flag and its lines are written one after another under one guarantee. The
  // lines need `document._id` as both portal and parent, so the document has to be created first.
  await writeGuarantee("learn_summary_copy_into_notes", async () => {
    const document = await createChildZib(parentZib, {
      [ZibFieldKeys.KEY]: [title],
      [ZibFieldKeys.LEARN_PDF_RESULT]: true,
    });
    await document.setIsDocument(true);
    await createLines(getZibNotes(source.owner), lines, { portalId: document._id, parentId: document._id });
  });
  // Runs after the write has resolved. If that fails, the sidebar and the pane stay as they were.
  summaryWindow().closeSidebar();
  summaryWindow().openNotes(parentZib, paneId);
}

function appearance(): MenuEntry[] {
  const { fontFamily, fontSize, lineHeight } = summarySettings;
  // Reads the setting without subscribing, so the mark shows the value from when the entries were
  // built. The match is exact: a stored size of 14 passes the validation of the setting but marks
  // none of the rows.
  const choice = <Value,>(
    setting: { getNonReactive(): Value; set(value: Value): unknown },
    value: Value,
    label: string,
  ) => ({ label, isSelected: setting.getNonReactive() === value, action: () => void setting.set(value) });
  return [
    { heading: translate("Font") },
    choice(fontFamily, "sans", translate("Plain")),
    choice(fontFamily, "serif", translate("Like a book")),
    { heading: translate("Size") },
    ...[13, 15, 17, 20].map((size) => choice(fontSize, size, translate("{{size, number}} px", { size }))),
    { heading: translate("Line spacing") },
    choice(lineHeight, 1.4, translate("Narrow")),
    choice(lineHeight, 1.6, translate("Normal")),
    choice(lineHeight, 1.9, translate("Wide")),
  ];
}

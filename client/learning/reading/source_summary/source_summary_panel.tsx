/*
 * Shows the summary of the source on screen and, beneath it, the source's own contents.
 * `SourceSummaryTab` finds the source and starts a fresh panel for each new attempt; the panel
 * reads the outline once and shares it between the summary and the list. With a server,
 * `WrittenSummary` follows the text as it grows, unless `useNotice` puts a message in its place;
 * without one, `KeptSummary` shows what is stored. Presses on headers and citations travel through
 * `JumpContext` to `jumpIntoSource`, which looks for a page first and a sentence second.
 */
import { createContext, type ReactElement, type ReactNode, useContext, useMemo, useState } from "react";
import { sourceSummaries } from "#client/ai/needs.ts";
import { type SourceSummaryView, useSourceSummary } from "#client/ai/use_source_summary.ts";
import { getStandardAiErrorMessage, isAiCallErrorType, makeAiCallError } from "#client/ai_calls/calls/ai_call_error.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { translate } from "#client/runtime/translate.ts";
import { isSignedOut } from "#client/settings/account/accounts.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { ReEnableAiFeatureButton } from "#client/ui/controls/ai_feature_notice.tsx";
import { CalloutBox } from "#client/ui/controls/banner.tsx";
import { Button } from "#client/ui/controls/button.tsx";
import { useDelayedFlag } from "#client/ui/hooks/use_delayed_flag.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { BookOpenTextIcon } from "#client/ui/icons/icons.ts";
import { ReplyView } from "#client/ui/markdown/reply_view.tsx";
import { plainTextOf } from "#client/ui/markdown/spoken_text.tsx";
import { backendBaseUrl, Env } from "#libs/shared/env.ts";
import { learningPlace, sourceOnScreen, sourceReading } from "../../needs.ts";
import { privatePdfRefusal } from "../../plan/pipeline/failure_words.ts";
import { isPrivateReactive } from "../../plan/pipeline/learning_prompt.ts";
import { nameOfSourceKind } from "../../plan/source_text/source_text.ts";
import { sendsToSignUp } from "../../reopen_after_sign_up.ts";
import { SummarySkeleton } from "../summary/summary_loading.tsx";
import { citedSentence, partsOfSourceSummary, type SummaryPart } from "./cited_sentences.ts";
import { type OutlineItem, SourceOutline, useLearningPageOutline } from "./source_outline.tsx";
import { forgetSourceSummary, getCachedSourceSummary, UNSUMMARIZABLE } from "./summary_cache.ts";
import { UNREADABLE } from "./write_source_summary.ts";

/** Beside a source: a summary of the whole, and its own contents. */
export function SourceSummaryTab(): ReactElement | null {
  const source = useReactive(() => sourceOnScreen().current(), [], "sourceOnScreen");
  // A summary that is written anew begins with a new panel.
  const [attempt, setAttempt] = useState(0);
  if (!source) return null;
  const regenerate = async () => {
    // Must be done before the new panel asks, because `writeSourceSummary` hands back a kept
    // summary without calling the model.
    await forgetSourceSummary(source);
    // Counts as a press, so a source too long to be summarised unasked is not met with the offer
    // again.
    sourceSummaries().request(source._id);
    setAttempt(attempt + 1);
  };
  // A changed key makes React drop the old panel with all its state. The counter lives out here so
  // that it outlasts the panel.
  return <SourceSummaryPanel key={`${source._id} ${attempt}`} source={source} onRegenerate={() => void regenerate()} />;
}

interface PanelProps {
  source: ZibObject;
  onRegenerate(): void;
}

function SourceSummaryPanel({ source, onRegenerate }: PanelProps): ReactElement {
  const outline = useLearningPageOutline(source);
  return (
    <div className="flex h-full flex-col gap-6 overflow-auto p-6">
      {/* On a phone it stands within the page for learning. */}
      {backendBaseUrl && !Env.mobile.mode.isPhone && (
        <Button
          className="w-full"
          startEnhancer={BookOpenTextIcon}
          onClick={() => void learningPlace().open(source._id)}
        >
          {translate("Learn This Fully")}
        </Button>
      )}
      {backendBaseUrl ? (
        <WrittenSummary {...{ source, outline, onRegenerate }} />
      ) : (
        <KeptSummary source={source} outline={outline} />
      )}
      {outline && <SourceOutline outline={outline} />}
    </div>
  );
}

/** Without a server there is only what was written before. */
function KeptSummary({
  source,
  outline,
}: {
  source: ZibObject;
  outline?: readonly OutlineItem[] | null;
}): ReactElement | null {
  // Reads the fields on the source itself, so a summary made on another device can be shown
  // without a server.
  const summary = useReactive(() => getCachedSourceSummary(source)?.summary, [source], "cachedSourceSummary");
  if (!summary || summary === UNSUMMARIZABLE) {
    // Undefined means the outline is still being read, and a list is shown by the panel itself.
    // Only null, with no contents at all, calls for the message.
    if (outline !== null) return null;
    const isArticle = source.hasPowerup(BuiltInPowerupCode.Link);
    return (
      <Notice>
        {isArticle ? translate("This article has no headings.") : translate("This file has no table of contents.")}
      </Notice>
    );
  }
  // No sentences are passed here, so only a header whose title stands in the outline with a page
  // leads anywhere.
  return <SummaryText text={summary} jump={(part) => jumpIntoSource(source, outline, part)} />;
}

/** Sources that are not too long get a summary without a press. How long one is has to be read first. */
const DECIDED_AFTER_MS = 4000;

function WrittenSummary(props: PanelProps & { outline?: readonly OutlineItem[] | null }): ReactElement {
  const { source, outline, onRegenerate } = props;
  const view = useSourceSummary();
  const isUndecided = !useDelayedFlag(DECIDED_AFTER_MS);
  const { fullOutline = "", fullOutlineDone, sentences } = view;
  // While the length is still unknown, the view claims that a summary is coming, so the skeleton
  // stands there instead of an offer that would soon vanish. Only the offer is held back by this:
  // the other notices show at once.
  const notice = useNotice(source, isUndecided ? { ...view, shouldGenerateSummary: true } : view, onRegenerate);
  if (notice) return notice;
  // Sentence numbers start at 1, so a missing citation and 0 can both be taken as no sentence.
  const jump = (part: Cited) =>
    jumpIntoSource(source, outline, part, part.citation ? citedSentence(sentences, part.citation) : undefined);
  return (
    <section aria-label={translate("Summary")}>
      {fullOutline ? (
        <SummaryText text={fullOutline} isGrowing={!fullOutlineDone} jump={jump} />
      ) : (
        <div role="status" aria-label={translate("Generating summary...")}>
          <SummarySkeleton />
        </div>
      )}
    </section>
  );
}

/** What stands in the summary's place. */
function useNotice(source: ZibObject, view: SourceSummaryView, onRegenerate: () => void): ReactElement | undefined {
  const isPrivate = useReactive(() => isPrivateReactive(source), [source], "isPrivate");
  const isOut = useReactive(isSignedOut, [], "isSignedOut");
  const { disabledSummaryAiFeature: disabledFeature, initState, fullOutline } = view;
  // The marker is a stored summary like any other and would be shown as the word itself, so it is
  // caught first.
  if (fullOutline?.trim() === UNSUMMARIZABLE) return <UnsummarizableNotice onRegenerate={onRegenerate} />;
  // Stands even where a summary is already there, unlike the two reasons below, which give way to
  // any text.
  if (isPrivate) return <Notice>{privatePdfRefusal()}</Notice>;
  if (disabledFeature && !fullOutline) {
    return (
      <Notice action={<ReEnableAiFeatureButton feature={disabledFeature} size="medium" />}>
        {translate("Summaries are written by AI, which is switched off.")}
      </Notice>
    );
  }
  if (isOut && !fullOutline) {
    const signIn = () => void sendsToSignUp(source, "Summary");
    return (
      <Notice action={<Button onClick={signIn}>{translate("Sign in")}</Button>}>
        {translate("Please sign in to use AI.")}
      </Notice>
    );
  }
  // A failure replaces even a text that was partly written, since `fullOutline` is not asked about
  // here.
  const text = textOfState(source, view);
  if (text) {
    // Only these two may end differently on another try; for the rest, the source itself would
    // have to change.
    const canRetry = initState === "Error" || initState === "TranscriptFetchFailed";
    return (
      <Notice action={canRetry && <Button onClick={onRegenerate}>{translate("Try Again")}</Button>}>{text}</Notice>
    );
  }
  // Undefined lets the caller show the text or the skeleton. The offer is left for a source with
  // no text that nobody has asked to summarise.
  if (view.shouldGenerateSummary || fullOutline) return undefined;
  return (
    <Notice action={<Button onClick={() => sourceSummaries().request(source._id)}>{translate("Summarize")}</Button>}>
      {translate("A summary shows what is in this source before you read it.")}
    </Notice>
  );
}

function textOfState(source: ZibObject, { initState, failureCode }: SourceSummaryView): string | undefined {
  switch (initState) {
    case "NoPdf":
    case "NoSourceText":
      return translate("There is no text to summarize here. A scanned file needs its text recognized first.");
    case "TranscriptFetchFailed":
      return translate("The transcript of this video could not be loaded.");
    case "TranscriptNotAvailable":
      return translate("This video has no transcript.");
    case "TranscriptTooLong": {
      const name = source.getLearningSourceFileName() ?? translate("Document");
      // The name stands inside a sentence: "Document" becomes "document", while "PDF" keeps its
      // capitals.
      const kindName = name === "PDF" ? name : name.toLowerCase();
      const text = translate("This {{kindName}} is too long to generate a summary.", { kindName });
      if (!source.hasPowerup(BuiltInPowerupCode.Video)) return text;
      return `${text} ${translate("You can still watch in Kessaro and manually add annotations or highlight key moments.")}`;
    }
    case "AudioStillRecording":
      return translate("The summary comes when the recording has ended.");
    case "Error":
      // This code is the summary's own and no error of an AI call, so it is asked about before the
      // standard messages.
      if (failureCode === UNREADABLE) {
        return translate("This {{sourceType}} could not be read.", { sourceType: nameOfSourceKind(source) });
      }
      // `failureCode` may be any string. Only codes known as AI errors have a standard message;
      // others get the general sentence.
      return isAiCallErrorType(failureCode)
        ? getStandardAiErrorMessage(makeAiCallError(failureCode, ""))
        : translate("The summary could not be written.");
    // Named one by one rather than left to a default, so that the compiler can point out a new
    // state that has no answer here.
    case "Loading":
    case "Success":
      return undefined;
  }
}

function Notice({ action, children }: { action?: ReactNode; children: ReactNode }): ReactElement {
  return (
    <div className="flex flex-col items-start gap-3 text-ui zq-clr-content-secondary">
      {children}
      {action}
    </div>
  );
}

function UnsummarizableNotice({ onRegenerate }: { onRegenerate(): void }): ReactElement {
  return (
    <CalloutBox theme="error">
      <p className="mb-2">
        {translate(
          "The AI was unable to summarize this document. Please confirm that the document contains meaningful, understandable text.",
        )}
      </p>
      <p>
        {translate<ReactNode>(
          "If the document appears normal, please try <regenerateSummary>regenerating the summary</regenerateSummary> once. If you continue to have issues, contact support for further assistance.",
          {
            // The key has to match the tag in the text above, translations included, for the words
            // between to become the button.
            regenerateSummary: (text: string) => (
              <button type="button" className="underline" onClick={onRegenerate}>
                {text}
              </button>
            ),
          },
        )}
      </p>
    </CalloutBox>
  );
}

/**
 * What was pressed: a header with the first citation of its part, or a citation alone.
 */
interface Cited {
  header?: string;
  citation?: number;
}

type Jump = (cited: Cited) => void;
/**
 * Citations are made by `ReplyView` out of Markdown, so no props can be handed to them from here;
 * the context carries the jump past it. Outside `SummaryText` a press does nothing.
 */
const JumpContext = createContext<Jump>(() => {});
/**
 * The same name is written into the Markdown by `partsOfSourceSummary` and looked up in
 * `elements`. If the two differed, citations would not reach their component.
 */
const CITATION_ELEMENT = "citation";
/**
 * Made once, outside the components, so that each render passes the same object.
 */
const elements = { [CITATION_ELEMENT]: Citation };

function SummaryText({ text, isGrowing, jump }: { text: string; isGrowing?: boolean; jump: Jump }): ReactElement {
  // Runs again only when the text changes, not on each render of the panel.
  const parts = useMemo(() => partsOfSourceSummary(text, CITATION_ELEMENT), [text]);
  return (
    <JumpContext value={jump}>
      {parts.map((part, i) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a text that grows keeps the order of its parts
        <PartOfSummary key={i} part={part} isGrowing={isGrowing && i === parts.length - 1} />
      ))}
    </JumpContext>
  );
}

/**
 * Text before the first header comes as a part of level 0 without a header, and shows only its
 * body.
 */
function PartOfSummary({ part, isGrowing }: { part: SummaryPart; isGrowing?: boolean }): ReactElement {
  const jump = useContext(JumpContext);
  const { header, level, markdown, firstCitation } = part;
  // Level 1 gives h2, and all deeper levels give h3.
  const Heading = level > 1 ? "h3" : "h2";
  return (
    <div className="mb-4 text-md">
      {header && (
        <Heading className={`mb-1 font-semibold ${level > 1 ? "" : "text-base"}`}>
          <button
            type="button"
            className="max-w-full truncate text-start hover:underline"
            onClick={() => jump({ header, citation: firstCitation })}
          >
            <ReplyView inline>{header}</ReplyView>
          </button>
        </Heading>
      )}
      <ReplyView isGrowing={isGrowing} elements={elements}>
        {markdown}
      </ReplyView>
    </div>
  );
}

/**
 * The children are the number as text, in one piece or several: "12" and ["1", "2"] both join to
 * 12. It is passed on without a header, so the jump goes by the sentence and not by the outline.
 */
function Citation({ children }: { children?: ReactNode }): ReactElement {
  const jump = useContext(JumpContext);
  return (
    <button
      type="button"
      aria-label={translate("Show in Source")}
      title={translate("Show in Source")}
      className="ms-1 rounded-xs px-1 text-xs zq-clr-background-tertiary zq-clr-content-secondary hover:zq-clr-content-accent"
      onClick={() => jump({ citation: Number([children].flat().join("")) })}
    >
      {children}
    </button>
  );
}

/** To the item of the file's own contents that is called like the header, or else to the sentence. */
function jumpIntoSource(
  source: ZibObject,
  outline: readonly OutlineItem[] | null | undefined,
  { header }: Cited,
  sentence?: string,
): void {
  void recordUsage("RightSidebarSummaryJumpToPage");
  // The header is Markdown and the outline's titles are plain, so its marks are taken off before
  // the two are compared.
  const words = header && plainTextOf(header, true);
  // The titles must be equal apart from spaces around the outline's. The first match counts, even
  // if it has no page; headings of an article have none, so these go on to the sentence.
  const page = words && outline?.find(({ title }) => title.trim() === words)?.page;
  // With neither a page nor a sentence the view stays where it is, though the press has been
  // recorded.
  if (page) void sourceReading().openAtPage(source, page);
  else if (sentence) void sourceOnScreen().showSentence(source, sentence);
}

/*
 * The building blocks for setting up a quiz: a sheet with a footer, rows that fold open, pills to
 * tick, and two larger pickers for the focus and for the styles of questions. What is chosen
 * belongs to the caller, comes in as props and goes back through callbacks. Local state is limited
 * to what is open, which category is browsed and the topic being typed. The pickers are put
 * together from the smaller parts, so a change to the pill or to the folding row shows in them
 * too.
 */
import { type ReactElement, type ReactNode, useState } from "react";
import { translate } from "#client/runtime/translate.ts";
import { trackClick } from "#client/settings/usage/click_counts.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { SegmentedControl } from "#client/ui/controls/segmented_control.tsx";
import { TextField } from "#client/ui/controls/text_field.tsx";
import { CheckIcon, ChevronRightIcon, CloseIcon } from "#client/ui/icons/icons.ts";
import type { Icon } from "#client/ui/icons/make_icon.tsx";
import {
  EXAM_QUESTION_FORMAT_CATEGORIES,
  examQuestionFormats,
  getExamQuestionFormatCategoryLabel,
  getExamQuestionFormatLabel,
} from "../writing/exam_catalog.ts";
import {
  describeFocus,
  labelOfPreset,
  presetsFor,
  type QuizTopic,
  type QuizTopicSelection,
  selectPreset,
  toggleTopic,
  withOwnTopic,
} from "./focus.ts";

/* What every set-up before a quiz or an oral exam is built from. */

interface SheetProps {
  icon: Icon;
  title: string;
  footer: ReactNode;
  children: ReactNode;
}

export function QuizSetupSheet({ icon: Icon, title, footer, children }: SheetProps): ReactElement {
  return (
    <div className="flex flex-col gap-4">
      <h2 className="flex items-center gap-2 font-semibold text-base">
        <Icon size={18} className="shrink-0 zq-clr-content-secondary" />
        {title}
      </h2>
      {children}
      <QuizSetupFooter>{footer}</QuizSetupFooter>
    </div>
  );
}

/** Stays in sight, however much stands above it. It covers the margins of the dialog or card around it, and what scrolls has the same. */
export function QuizSetupFooter({ children }: { children: ReactNode }): ReactElement {
  return (
    <footer className="sticky -bottom-5 z-1 -mx-5 -mb-5 flex flex-wrap items-center justify-end gap-2 border-t px-5 py-3 zq-clr-background-elevated">
      {children}
    </footer>
  );
}

interface ExpandRowProps {
  label: string;
  /** What is chosen, while the row is closed and open. */
  value: string;
  /**
   * Kept by the parent, which has to flip it in onToggle. The row by itself does not open.
   */
  isOpen: boolean;
  onToggle(): void;
  children: ReactNode;
}

/**
 * The children are mounted while the row is open and dropped when it closes. State that has to
 * survive closing must therefore live above this row, as the draft of QuizSetupFocusRow does.
 */
function QuizSetupExpandRow({ label, value, isOpen, onToggle, children }: ExpandRowProps): ReactElement {
  return (
    <div>
      <button
        type="button"
        aria-expanded={isOpen}
        onClick={trackClick("quiz", "QuizSetupExpandRow", "toggle", onToggle)}
        className="flex h-9 w-full items-center gap-3 text-start text-ui"
      >
        <span className="font-medium">{label}</span>
        <span className="min-w-0 flex-1 truncate text-end zq-clr-content-secondary">{value}</span>
        <ChevronRightIcon size={14} className={`transition-transform ${isOpen ? "rotate-90" : "rtl:-scale-x-100"}`} />
      </button>
      {isOpen && <div className="flex flex-col gap-3 rounded-md border p-4">{children}</div>}
    </div>
  );
}

export function QuizSetupOptionRow({
  label,
  detail,
  children,
}: {
  label: string;
  detail?: string;
  children: ReactNode;
}) {
  return (
    <div className="flex flex-wrap items-center justify-between gap-x-4 gap-y-1.5">
      <span className="text-ui">
        <span className="font-medium">{label}</span>
        {detail && <span className="block text-sm zq-clr-content-secondary">{detail}</span>}
      </span>
      {children}
    </div>
  );
}

interface PillProps {
  label: string;
  /**
   * Comes from the caller. A click reports through onToggle and changes nothing here, so the pill
   * looks the same until the caller passes a new value.
   */
  checked: boolean;
  onToggle(): void;
  /**
   * Makes it one of several that exclude each other. Such pills belong in a Captioned with
   * isRadio, which gives them the radiogroup around them that the role needs.
   */
  isRadio?: boolean;
  disabled?: boolean;
}

/**
 * A button that takes the role of a checkbox or radio, so that assistive technology reads its
 * state from aria-checked. The check mark and the accent colours show the same state to the eye.
 */
export function QuizSetupPill({ label, checked, onToggle, isRadio, disabled }: PillProps): ReactElement {
  return (
    <button
      type="button"
      {...{ role: isRadio ? "radio" : "checkbox", "aria-checked": checked }}
      disabled={disabled}
      onClick={trackClick("quiz", "QuizSetupPill", "toggle", onToggle)}
      className={`inline-flex min-h-7 items-center gap-1.5 rounded-full border px-3 py-0.5 text-start text-ui disabled:opacity-50 ${checked ? "zq-clr-border-accent zq-clr-background-accent" : "zq-clr-border-strong enabled:hover:zq-clr-background-secondary"}`}
    >
      {checked && <CheckIcon size={12} className="zq-clr-content-accent" />}
      {label}
    </button>
  );
}

/** After a label: what stands there has changed with another choice. */
export function QuizSetupUpdatedTag(): ReactElement {
  return (
    <span className="ms-2 rounded-sm px-1.5 py-0.5 font-normal text-sm zq-clr-background-accent zq-clr-content-accent">
      {translate("Updated")}
    </span>
  );
}

/**
 * Unlike QuizSetupExpandRow it keeps for itself whether it is open, and it starts closed. The
 * children are unmounted while it is closed, so their own state does not outlast that. The hint
 * stands in for them meanwhile.
 */
export function QuizSetupMoreOptions({ hint, children }: { hint: string; children: ReactNode }): ReactElement {
  const [isOpen, setOpen] = useState(false);
  return (
    <div>
      <button
        type="button"
        aria-expanded={isOpen}
        onClick={trackClick("quiz", "QuizSetupMoreOptions", "toggle", () => setOpen(!isOpen))}
        className="flex h-9 w-full items-center gap-2 text-start text-ui"
      >
        <ChevronRightIcon size={14} className={`transition-transform ${isOpen ? "rotate-90" : "rtl:-scale-x-100"}`} />
        <span className="font-medium">{translate("More options")}</span>
        {!isOpen && <span className="ms-auto truncate zq-clr-content-secondary">{hint}</span>}
      </button>
      {isOpen && <div className="flex flex-col gap-3 border-t border-dashed ps-5 pt-3">{children}</div>}
    </div>
  );
}

/**
 * The part of the material that questions are taken from. The value should be the id of one of the
 * options, or no label is found for it.
 */
export interface QuizSetupScope {
  options: readonly { id: string; label: string }[];
  value: string;
  /** That of the whole material. */
  wholeId: string;
  onChange(id: string): void;
}

interface FocusRowProps {
  scope?: QuizSetupScope;
  topics: readonly QuizTopic[];
  /**
   * Undefined stands for no restriction by topic, which is also what the "all" preset sets.
   */
  selection: QuizTopicSelection | undefined;
  onSelectionChange(selection: QuizTopicSelection | undefined): void;
  /**
   * Topics in the student's own words. They are held apart from the selection, and either can be
   * set without the other.
   */
  focusText: string;
  onFocusTextChange(text: string): void;
}

/**
 * In characters, for what is typed into the field at one time. It puts no limit on focusText, to
 * which the typed topic is added.
 */
const LONGEST_TOPIC = 300;

/**
 * Joins two independent ways of narrowing a quiz: ticking known topics, by preset or one by one,
 * and typing one's own. Both are owned by the caller, and describeFocus sums them up for the
 * closed row. The choice of scope appears as a segmented control for exactly two options and as
 * radio pills for more; with fewer there is nothing to choose and it is left out.
 */
export function QuizSetupFocusRow(props: FocusRowProps): ReactElement {
  const { focusText, onFocusTextChange, onSelectionChange, scope, selection, topics } = props;
  const [isOpen, setOpen] = useState(false);
  // The draft of a topic. It reaches the caller on Enter or when the field loses the focus, not
  // with each letter.
  const [ownTopic, setOwnTopic] = useState("");
  const presets = presetsFor(topics);
  // Undefined without a scope, and also when its value matches none of the options.
  const scopeLabel = scope?.options.find(({ id }) => id === scope.value)?.label;
  // A missing scope counts as the whole material. This affects the wording of the caption and of
  // the closing hint, not what is selected.
  const isWhole = !scope || scope.value === scope.wholeId;
  // Emptying the draft keeps a topic from being added a second time when the field loses the focus
  // after Enter. It also means that withOwnTopic is called with an empty text then, and whenever
  // the field is left without typing.
  const addOwnTopic = () => {
    onFocusTextChange(withOwnTopic(focusText, ownTopic));
    setOwnTopic("");
  };
  return (
    <QuizSetupExpandRow
      label={translate("Focus on")}
      value={describeFocus(selection, focusText, scopeLabel)}
      isOpen={isOpen}
      onToggle={() => setOpen(!isOpen)}
    >
      {scope?.options.length === 2 && (
        <QuizSetupOptionRow label={translate("Questions from")}>
          <div className="w-max max-w-full">
            <SegmentedControl
              theme="pill"
              aria-label={translate("Questions from")}
              value={scope.value}
              onSelect={trackClick("quiz", "QuizSetupSegmented", "scope", scope.onChange)}
              segments={scope.options.map(({ id, label }) => ({ value: id, label }))}
            />
          </div>
        </QuizSetupOptionRow>
      )}
      {scope && scope.options.length > 2 && (
        <Captioned caption={translate("Questions from")} maxHeight={160} isRadio>
          {scope.options.map(({ id, label }) => (
            <QuizSetupPill
              key={id}
              isRadio
              label={label}
              checked={id === scope.value}
              onToggle={() => scope.onChange(id)}
            />
          ))}
        </Captioned>
      )}
      {presets.length > 1 && (
        <div className="flex flex-wrap gap-1.5">
          {presets.map((preset) => {
            // "all" has no selection of its own: it is chosen exactly when there is none. Another
            // preset is chosen when the selection carries its name, whatever topics that holds.
            const isChosen = preset === "all" ? !selection : selection?.preset === preset;
            // A click on the chosen preset takes it back, and "all" clears as well; both lead to
            // undefined. A preset that is not chosen replaces the whole selection, including
            // topics ticked singly.
            const next = preset === "all" || isChosen ? undefined : selectPreset(preset, topics);
            return (
              <QuizSetupPill
                key={preset}
                label={labelOfPreset(preset)}
                checked={isChosen}
                onToggle={() => onSelectionChange(next)}
              />
            );
          })}
        </div>
      )}
      {topics.length > 0 && (
        <Captioned
          caption={isWhole ? translate("Topics in this material") : translate("Topics in this section")}
          maxHeight={200}
        >
          {topics.map(({ id, title }) => (
            <QuizSetupPill
              key={id}
              label={title}
              checked={selection?.topicIds.includes(id) === true}
              onToggle={() => onSelectionChange(toggleTopic(selection, id))}
            />
          ))}
        </Captioned>
      )}
      {focusText.trim() && (
        <div className="flex items-center gap-2 text-ui">
          <span className="min-w-0 flex-1">{focusText}</span>
          <IconButton
            icon={CloseIcon}
            size="small"
            label={translate("Remove")}
            onClick={trackClick("quiz", "QuizSetupFocusRow", "remove", () => onFocusTextChange(""))}
          />
        </div>
      )}
      <TextField
        aria-label={translate("Add your own topic")}
        placeholder={translate("Add your own topic")}
        maxLength={LONGEST_TOPIC}
        value={ownTopic}
        onChange={setOwnTopic}
        onBlur={addOwnTopic}
        onKeyDown={(event) => {
          // While an input method is composing, as for Japanese, Enter confirms the suggested
          // characters. Adding the topic then would cut the word off half typed.
          if (event.key !== "Enter" || event.nativeEvent.isComposing) return;
          // Keeps Enter from submitting a form that may stand around the field.
          event.preventDefault();
          addOwnTopic();
        }}
      />
      <p className="text-sm zq-clr-content-secondary">
        {selection || focusText.trim()
          ? translate("Zibby will only ask about these topics")
          : isWhole
            ? translate("Nothing checked = everything")
            : translate("Nothing checked = the whole section")}
      </p>
    </QuizSetupExpandRow>
  );
}

interface CaptionedProps {
  caption: string;
  /**
   * In pixels. Taller content scrolls inside the group, which keeps a long list of topics from
   * pushing the text field far down.
   */
  maxHeight: number;
  isRadio?: boolean;
  children: ReactNode;
}

/**
 * The caption is visible text and at the same time the accessible name of the group, since the two
 * are not linked in the markup.
 */
function Captioned({ caption, maxHeight, isRadio, children }: CaptionedProps): ReactElement {
  return (
    <div>
      <div className="mb-1.5 text-sm zq-clr-content-secondary">{caption}</div>
      <div
        {...{ role: isRadio ? "radiogroup" : "group", "aria-label": caption }}
        className="flex flex-wrap gap-1.5 overflow-y-auto"
        style={{ maxHeight }}
      >
        {children}
      </div>
    </div>
  );
}

interface StylePickerProps {
  /** Ids of formats. */
  picked: readonly string[];
  suggested: readonly string[];
  /**
   * Gets the id of the pill that was pressed, whether it was picked or not. Adding or removing it
   * is up to the caller.
   */
  onToggle(format: string): void;
  browseLabel?: string;
}

/** The kinds of questions that fit, and behind a link all others. */
export function QuestionStylePicker({ browseLabel, onToggle, picked, suggested }: StylePickerProps): ReactElement {
  // Switches between the short list and the whole catalog. The picks are not touched by it.
  const [isBrowsing, setBrowsing] = useState(false);
  // Browsing begins at the first category, in the order of the catalog, that holds a picked
  // format, or at "general" if none does. The function runs once, when the picker is mounted, so
  // later picks do not move the student to another category.
  const [category, setCategory] = useState(
    () =>
      EXAM_QUESTION_FORMAT_CATEGORIES.find((each) =>
        examQuestionFormats.some(({ category, id }) => category === each && picked.includes(id)),
      ) ?? "general",
  );
  // While browsing, one category in full. Otherwise the suggestions come first and then the picks
  // that are not among them; the Set drops duplicates and keeps the order. Suggested a, b with
  // picked b, c gives a, b, c. If c is then unticked it leaves the short list and is found again
  // by browsing.
  const shown = isBrowsing
    ? examQuestionFormats.filter((format) => format.category === category).map(({ id }) => id)
    : [...new Set([...suggested, ...picked])];
  return (
    <div className="flex flex-col gap-2">
      {isBrowsing && (
        <SegmentedControl
          theme="pill"
          aria-label={translate("Question styles")}
          value={category}
          onSelect={trackClick("quiz", "QuizSetupSegmented", "category", setCategory)}
          segments={EXAM_QUESTION_FORMAT_CATEGORIES.map((value) => ({
            value,
            label: getExamQuestionFormatCategoryLabel(value),
          }))}
        />
      )}
      <div className="flex flex-wrap gap-1.5">
        {shown.map((id) => (
          <QuizSetupPill
            key={id}
            label={getExamQuestionFormatLabel(id)}
            checked={picked.includes(id)}
            onToggle={() => onToggle(id)}
          />
        ))}
      </div>
      <button
        type="button"
        className="self-start text-sm zq-clr-content-accent hover:underline"
        onClick={trackClick("quiz", "QuizSetupStylesRow", "browse", () => setBrowsing(!isBrowsing))}
      >
        {isBrowsing ? translate("Back to suggestions") : (browseLabel ?? translate("Browse all styles"))}
      </button>
    </div>
  );
}

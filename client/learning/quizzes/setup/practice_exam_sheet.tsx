/*
 * Draws the form in which a practice exam is set up. useExamSheet holds the values and the
 * actions, and the components here show them and report clicks back. The props choose between two
 * layouts: with fittingQuestionStyles the user ticks styles, without them one difficulty. Group,
 * TickCard and Fold carry the shared markup and its roles for screen readers, and toQuizOptions
 * reshapes the finished options for the writer of the questions.
 */
import { type ReactElement, type ReactNode, useId } from "react";
import type { QuizGenerationOptions } from "#client/records/practice_exam.ts";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { Select } from "#client/ui/controls/select.tsx";
import { TextArea } from "#client/ui/controls/text_field.tsx";
import { CheckIcon, ChevronRightIcon } from "#client/ui/icons/icons.ts";
import { QuizSetupFooter } from "./setup_controls.tsx";
import {
  countChoices,
  difficultyChoices,
  formatChoices,
  type PracticeExamSheetOptions,
  type PracticeExamSheetProps,
  useExamSheet,
} from "./use_exam_sheet.ts";

/** What a practice exam is to ask, before it is written. */
export function PracticeExamQuestionStyleSheet(props: PracticeExamSheetProps): ReactElement {
  // expectedCounts also changes the layout: with it the count stands in plain view and offers two
  // depths of coverage, without it the count moves under "Advanced".
  const { createLabel, expectedCounts, fittingQuestionStyles } = props;
  const sheet = useExamSheet(props);
  const { questionTypes, styles, difficulty, showsAdvanced, showsOthers, isRunning } = sheet;

  // Made once and placed in one of two spots below, never in both. The option with the value
  // undefined is the automatic one: full coverage if expected counts are known, otherwise a broad
  // cover. Fixed numbers follow in either case.
  const countChoice = (
    <div className="flex flex-col gap-1.5">
      <span className="font-medium text-ui">{translate("How many questions?")}</span>
      <Select
        aria-label={translate("How many questions?")}
        value={sheet.count}
        onChange={sheet.setCount}
        options={[
          ...(expectedCounts
            ? [
                { value: undefined, label: labelOfCoverage("full", expectedCounts.full) },
                { value: "extensive" as const, label: labelOfCoverage("extensive", expectedCounts.extensive) },
              ]
            : [{ value: undefined, label: translate("Automatic (cover broadly)") }]),
          ...countChoices.map((value) => ({ value, label: translate("{{count,number}} questions", { count: value }) })),
        ]}
      />
    </div>
  );
  // Serves both the near styles and those under "More options". The ticks come from the one list
  // in styles, so a style stays chosen when its fold is closed.
  const styleCards = (list: typeof sheet.near) =>
    list.map(({ id, label }) => (
      <TickCard key={id} label={label()} checked={styles.includes(id)} onToggle={() => sheet.toggleStyle(id)} />
    ));

  // hideQuestionCount matters only without expectedCounts; with them the count is shown
  // regardless. While the exam is being created, Cancel is disabled and the primary button shows
  // that it is loading, even if canCreate has become false.
  return (
    <div className="flex flex-col gap-5">
      <div>
        <h2 className="font-semibold text-base">{props.title ?? translate("Practice Exam Questions")}</h2>
        {props.description && <p className="text-ui zq-clr-content-secondary">{props.description}</p>}
      </div>
      <Group label={fittingQuestionStyles ? translate("Format") : translate("Question Style")}>
        {formatChoices.map(({ id, label }) => (
          <TickCard
            key={id}
            label={label()}
            checked={questionTypes.includes(id)}
            onToggle={() => sheet.toggleType(id)}
          />
        ))}
      </Group>
      {fittingQuestionStyles ? (
        <>
          <Group label={translate("Style")}>{styleCards(sheet.near)}</Group>
          <Fold
            label={translate("More options")}
            isOpen={showsOthers}
            onToggle={() => sheet.setShowsOthers(!showsOthers)}
          >
            <div className="flex flex-wrap gap-2">{styleCards(sheet.others)}</div>
          </Fold>
        </>
      ) : (
        <Group label={translate("Difficulty")} isRadio>
          {difficultyChoices.map(({ id, label }) => (
            <TickCard
              key={id}
              isRadio
              label={label()}
              checked={difficulty === id}
              onToggle={() => sheet.setDifficulty(id)}
            />
          ))}
        </Group>
      )}
      {expectedCounts && countChoice}
      <Fold
        label={translate("Advanced")}
        isOpen={showsAdvanced}
        onToggle={() => sheet.setShowsAdvanced(!showsAdvanced)}
      >
        <div className="flex flex-col gap-4">
          {!props.hideQuestionCount && !expectedCounts && countChoice}
          <TextArea
            label={translate("What do you want to focus on?")}
            placeholder={translate("Leave blank to cover all important info")}
            value={sheet.focus}
            onChange={sheet.setFocus}
          />
        </div>
      </Fold>
      <QuizSetupFooter>
        <Button disabled={isRunning} onClick={props.onCancel}>
          {translate("Cancel")}
        </Button>
        <Button
          kind="primary"
          disabled={!sheet.canCreate && !isRunning}
          isLoading={isRunning}
          onClick={() => void sheet.create()}
        >
          {createLabel ?? translate("Create Practice Exam")}
        </Button>
      </QuizSetupFooter>
    </div>
  );
}

/**
 * A count of exactly 1 has its own sentence, and any other number, 0 included, takes the plural
 * one.
 */
function labelOfCoverage(coverage: "full" | "extensive", count: number): string {
  if (coverage === "full") {
    return count === 1
      ? translate("Cover each heading (about 1 question)")
      : translate("Cover each heading (about {{count, number}} questions)", { count });
  }
  return count === 1
    ? translate("Cover every point (about 1 question)")
    : translate("Cover every point (about {{count, number}} questions)", { count });
}

/** As the writer of questions takes them. */
export function toQuizOptions({ difficulties: chosen, ...options }: PracticeExamSheetOptions): QuizGenerationOptions {
  // The sheet allows a list of difficulties but the writer takes one, and easy recall wins:
  // "easy_recall" with "hard_exam" gives "easy_recall", and an empty list gives "hard_exam". The
  // list itself is split off so that it doesn't end up in the result.
  return { ...options, difficulty: chosen.includes("easy_recall") ? "easy_recall" : "hard_exam" };
}

/**
 * isRadio must agree with that of the cards inside, because a radiogroup is expected to hold
 * radios and a plain group the checkboxes.
 */
function Group({ label, isRadio, children }: { label: string; isRadio?: boolean; children: ReactNode }): ReactElement {
  // Ties the visible label to the group through aria-labelledby. The id is unique per instance, so
  // several groups can stand on one page.
  const id = useId();
  return (
    <div className="flex flex-col gap-1.5">
      <span id={id} className="font-medium text-ui">
        {label}
      </span>
      <div {...{ role: isRadio ? "radiogroup" : "group", "aria-labelledby": id }} className="flex flex-wrap gap-2">
        {children}
      </div>
    </div>
  );
}

interface TickCardProps {
  label: string;
  checked: boolean;
  /**
   * Changes the role and the shape of the mark, nothing more. That one card at most is checked has
   * to come from the caller's values.
   */
  isRadio?: boolean;
  onToggle(): void;
}

/**
 * Keeps no state: a click calls onToggle, and the tick changes when the parent passes a new
 * checked. As this is a button and not an input, role and aria-checked tell assistive technology
 * what it is and how it stands.
 */
function TickCard({ label, checked, isRadio, onToggle }: TickCardProps): ReactElement {
  // The explicit type keeps a click from submitting a form around it, which is what a button does
  // by default.
  return (
    <button
      type="button"
      {...{ role: isRadio ? "radio" : "checkbox", "aria-checked": checked }}
      onClick={onToggle}
      className={`flex h-9 items-center gap-2 rounded-md border px-3 text-ui transition-colors ${checked ? "zq-clr-border-accent zq-clr-background-accent" : "zq-clr-border-strong hover:zq-clr-background-secondary"}`}
    >
      <span
        className={`grid size-4 place-items-center border-[1.5px] ${isRadio ? "rounded-full" : "rounded-xs"} ${checked ? "border-transparent bg-(--content-accent) zq-clr-content-on-accent" : "border-(--border-control)"}`}
      >
        {checked && <CheckIcon size={11} />}
      </span>
      {label}
    </button>
  );
}

interface FoldProps {
  label: string;
  /**
   * Owned by the parent, so onToggle has to change it there for the fold to move.
   */
  isOpen: boolean;
  onToggle(): void;
  children: ReactNode;
}

/**
 * Closed content is not rendered at all, so whatever state the children keep themselves is lost on
 * closing. The focus text survives because its value lives in the sheet. The arrow turns down when
 * open and, when closed, is mirrored for right-to-left languages.
 */
function Fold({ label, isOpen, onToggle, children }: FoldProps): ReactElement {
  return (
    <div>
      <button
        type="button"
        aria-expanded={isOpen}
        onClick={onToggle}
        className="flex items-center gap-1 font-medium text-ui zq-clr-content-secondary hover:zq-clr-content-primary"
      >
        <ChevronRightIcon size={14} className={`transition-transform ${isOpen ? "rotate-90" : "rtl:-scale-x-100"}`} />
        {label}
      </button>
      {isOpen && <div className="mt-3">{children}</div>}
    </div>
  );
}

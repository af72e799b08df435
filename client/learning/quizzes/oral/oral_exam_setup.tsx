/*
 * Shows the sheet on which a student chooses how an oral exam is to run, and hands the finished
 * choice to `onStart`. One `setup` object holds the choices except the picked topics, which stay
 * apart in `selection`. The topics on offer are worked out again at each render from the chosen
 * section, or from all sections. Only when the exam starts is the selection turned into bullet
 * keys and merged into the setup. A stored run in `last` adds a banner that opens that run and
 * leaves the choices here as they are.
 */
import { type ReactElement, useState } from "react";
import type { LearnPdfSection } from "#client/records/learning_source.ts";
import { translate } from "#client/runtime/translate.ts";
import { trackClick } from "#client/settings/usage/click_counts.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { SegmentedControl } from "#client/ui/controls/segmented_control.tsx";
import { RecordLectureIcon } from "#client/ui/icons/icons.ts";
import {
  bulletKeysOfSelection,
  type QuizTopicSelection,
  selectionOfBulletKeys,
  topicsOfSections,
} from "../setup/focus.ts";
import {
  QuestionStylePicker,
  QuizSetupFocusRow,
  QuizSetupMoreOptions,
  QuizSetupOptionRow,
  QuizSetupSheet,
} from "../setup/setup_controls.tsx";
import type { StoredOralExam } from "./oral_exam_run.ts";
import {
  defaultOralExamSetup,
  formatOf,
  type OralExamSetup,
  oralExamDifficulties,
  oralExamFormats,
  oralExamLengths,
  oralExamModes,
} from "./oral_exam_tables.ts";

interface OralExamSetupStepProps {
  sections: readonly LearnPdfSection[];
  /**
   * Read at the first render only. If this prop changes later, what is chosen on the sheet stays.
   */
  initialSetup?: OralExamSetup;
  /**
   * Null and undefined both mean no banner. With a grade the banner offers the result, without one
   * it offers to go on.
   */
  last?: StoredOralExam | null;
  onOpenLast(): void;
  onStart(setup: OralExamSetup): void;
}

/**
 * The scope picker needs an id for each option, but a setup says "all sections" by having no
 * `sectionId`. This id is used in the picker alone and becomes undefined again before it reaches
 * the setup.
 */
const WHOLE = "all";

/**
 * A newly picked format replaces the question styles with its own: after a change to "osce" they
 * are "vignette" and "next_step", whatever was toggled by hand before. All styles can be switched
 * off, and then the exam can't be started.
 */
export function OralExamSetupStep({
  initialSetup,
  last,
  onOpenLast,
  onStart,
  sections,
}: OralExamSetupStepProps): ReactElement {
  const [setup, setSetup] = useState(initialSetup ?? defaultOralExamSetup);
  // Patches the latest state, not the one of this render, so that two changes in one event both
  // count.
  const change = (patch: Partial<OralExamSetup>) => setSetup((before) => ({ ...before, ...patch }));
  const { questionStyles } = setup;
  // Undefined without a `sectionId`, and also when the id matches none of the given sections. Both
  // cases offer the topics of all sections.
  const section = sections.find(({ sectionId }) => sectionId === setup.sectionId);
  const topics = topicsOfSections(section ? [section] : sections);
  // Runs once, against the topics of the first scope. From then on the selection changes only by
  // the student's picks or a change of scope.
  const [selection, setSelection] = useState<QuizTopicSelection | undefined>(() =>
    selectionOfBulletKeys(initialSetup?.focusBulletKeys, topics),
  );
  // Overwrites the `focusBulletKeys` that came with `initialSetup`. They went into the selection
  // at the first render, so a topic that was deselected since doesn't come back through the old
  // keys.
  const start = () => onStart({ ...setup, focusBulletKeys: bulletKeysOfSelection(selection, topics) });
  return (
    <QuizSetupSheet
      icon={RecordLectureIcon}
      title={translate("Oral exam")}
      footer={
        <Button
          kind="primary"
          disabled={questionStyles.length === 0}
          onClick={trackClick("activity", "OralExamSetupStep", "Start Oral Exam", start)}
        >
          {translate("Start oral exam")}
        </Button>
      }
    >
      {last && (
        <div className="flex items-center justify-between gap-3 rounded-md px-4 py-3 text-ui zq-clr-background-secondary">
          {last.grade
            ? translate("You have taken an exam on this before.")
            : translate("Your last exam is not finished: you are at question {{index, number}} of {{total, number}}.", {
                index: last.index + 1,
                total: last.questions.length,
              })}
          <Button onClick={onOpenLast}>{last.grade ? translate("Show its result") : translate("Go on")}</Button>
        </div>
      )}
      <Cards
        label={translate("Mode")}
        options={oralExamModes}
        value={setup.mode}
        onChange={(mode) => change({ mode })}
      />
      <Cards
        label={translate("Exam format")}
        options={oralExamFormats}
        value={setup.format}
        onChange={(format) => change({ format, questionStyles: formatOf({ format }).questionStyles })}
      />
      <div className="flex flex-col gap-1.5">
        <span className="font-medium text-ui">{translate("Question styles")}</span>
        <QuestionStylePicker
          picked={questionStyles}
          suggested={formatOf(setup).questionStyles}
          browseLabel={translate("More styles")}
          onToggle={(id) =>
            change({
              questionStyles: questionStyles.includes(id)
                ? questionStyles.filter((each) => each !== id)
                : [...questionStyles, id],
            })
          }
        />
      </div>
      <QuizSetupMoreOptions hint={translate("Length, difficulty, focus")}>
        <QuizSetupOptionRow label={translate("Length")}>
          <div className="w-max">
            <SegmentedControl
              theme="pill"
              aria-label={translate("Length")}
              value={setup.length}
              onSelect={(length) => change({ length })}
              segments={oralExamLengths.map(({ id, label }) => ({ value: id, label: label() }))}
            />
          </div>
        </QuizSetupOptionRow>
        <QuizSetupOptionRow label={translate("Difficulty")}>
          <div className="w-max">
            <SegmentedControl
              theme="pill"
              aria-label={translate("Difficulty")}
              value={setup.difficulty}
              onSelect={(difficulty) => change({ difficulty })}
              segments={oralExamDifficulties.map(({ id, label }) => ({ value: id, label: label() }))}
            />
          </div>
        </QuizSetupOptionRow>
        <QuizSetupFocusRow
          scope={
            sections.length > 1
              ? {
                  options: [
                    { id: WHOLE, label: translate("Everything") },
                    ...sections.map(({ sectionId, title }) => ({ id: sectionId, label: title })),
                  ],
                  value: setup.sectionId ?? WHOLE,
                  wholeId: WHOLE,
                  onChange(id) {
                    // The selection was made among the topics of the former scope, so it is
                    // dropped together with that scope.
                    setSelection(undefined);
                    change({ sectionId: id === WHOLE ? undefined : id });
                  },
                }
              : undefined
          }
          topics={topics}
          selection={selection}
          onSelectionChange={setSelection}
          focusText={setup.focus}
          onFocusTextChange={(focus) => change({ focus })}
        />
      </QuizSetupMoreOptions>
    </QuizSetupSheet>
  );
}

/**
 * `Id` is inferred from the options, so for the modes `onChange` can only give "learn" or "exam".
 */
interface CardsProps<Id extends string> {
  label: string;
  options: readonly { id: Id; title(): string; detail(): string }[];
  value: Id;
  onChange(id: Id): void;
}

/**
 * Keeps no state: the checked card is the one whose id equals `value`, and none is checked if no
 * id does. A click on the checked card calls `onChange` too, which for the formats brings the
 * suggested styles back.
 */
function Cards<Id extends string>({ label, onChange, options, value }: CardsProps<Id>): ReactElement {
  return (
    <div className="flex flex-col gap-1.5">
      <span className="font-medium text-ui">{label}</span>
      <div role="radiogroup" aria-label={label} className="grid grid-cols-[repeat(auto-fit,minmax(220px,1fr))] gap-2">
        {options.map(({ detail, id, title }) => (
          <button
            key={id}
            type="button"
            {...{ role: "radio", "aria-checked": id === value }}
            onClick={() => onChange(id)}
            className={`rounded-md border px-4 py-3 text-start ${id === value ? "zq-clr-border-accent zq-clr-background-accent" : "zq-clr-border-strong hover:zq-clr-background-secondary"}`}
          >
            <span className="block font-medium text-ui">{title()}</span>
            <span className="block text-sm zq-clr-content-secondary">{detail()}</span>
          </button>
        ))}
      </div>
    </div>
  );
}

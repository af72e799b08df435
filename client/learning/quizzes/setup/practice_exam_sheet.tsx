import { type ReactElement, type ReactNode, useId, useState } from "react";
import type { QuizGenerationOptions, QuizQuestionType } from "#client/records/practice_exam.ts";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { Select } from "#client/ui/controls/select.tsx";
import { TextArea } from "#client/ui/controls/text_field.tsx";
import { CheckIcon, ChevronRightIcon } from "#client/ui/icons/icons.ts";
import { type ScreenAction, useStudySessionScreenActions } from "#client/ui/registries/screen_actions.ts";
import { questionStyles } from "../writing/quiz_options.ts";
import { QuizSetupFooter } from "./setup_controls.tsx";

export interface PracticeExamSheetOptions {
  questionTypes: QuizQuestionType[];
  questionStyles?: string[];
  difficulties: ("easy_recall" | "hard_exam")[];
  questionCountMode?: "exact_number" | "extensive";
  selectedQuestionCount?: number;
  topicFocusText?: string;
}

interface PracticeExamSheetProps {
  onCancel(): void;
  onCreate(options: PracticeExamSheetOptions): void | Promise<void>;
  initialOptions?: PracticeExamSheetOptions;
  initialTopicFocusText?: string;
  hideQuestionCount?: boolean;
  /** Where it is known: of a quiz that covers each heading, and of one that covers each point. */
  expectedCounts?: Record<"full" | "extensive", number>;
  title?: string;
  description?: string;
  createLabel?: string;
  /** Those that fit the material. With them styles are chosen, else a difficulty. */
  fittingQuestionStyles?: readonly string[];
}

const types: readonly { id: QuizQuestionType; label(): string }[] = [
  { id: "multiple_choice", label: () => translate("Multiple Choice") },
  { id: "free_response", label: () => translate("Free Response") },
];
const difficulties = [
  { id: "easy_recall", label: () => translate("Recall") },
  { id: "hard_exam", label: () => translate("Application") },
] as const;
const counts = [5, 10, 20, 30];

/** What a practice exam is to ask, before it is written. */
export function PracticeExamQuestionStyleSheet(props: PracticeExamSheetProps): ReactElement {
  const { createLabel, expectedCounts, fittingQuestionStyles, initialOptions: initial } = props;
  const [questionTypes, setQuestionTypes] = useState<QuizQuestionType[]>(initial?.questionTypes ?? ["multiple_choice"]);
  const [styles, setStyles] = useState<string[]>(initial?.questionStyles ?? ["recall"]);
  const [difficulty, setDifficulty] = useState(initial?.difficulties[0] ?? "easy_recall");
  const [count, setCount] = useState<number | "extensive" | undefined>(initial?.selectedQuestionCount);
  const [focus, setFocus] = useState(initial?.topicFocusText ?? props.initialTopicFocusText ?? "");
  const [showsAdvanced, setShowsAdvanced] = useState(count !== undefined || focus.trim() !== "");
  const near = questionStyles.filter(
    ({ id }) => fittingQuestionStyles?.includes(id) || id === "recall" || id === "application",
  );
  const others = questionStyles.filter((style) => !near.includes(style));
  const [showsOthers, setShowsOthers] = useState(others.some(({ id }) => styles.includes(id)));
  const [isRunning, setRunning] = useState(false);
  const canCreate = questionTypes.length > 0 && (!fittingQuestionStyles || styles.length > 0) && !isRunning;

  const create = async () => {
    if (!canCreate) return;
    setRunning(true);
    const picked = questionStyles.map(({ id }) => id).filter((id) => styles.includes(id));
    const isHard = picked.some((id) => id !== "recall");
    try {
      await props.onCreate({
        questionTypes,
        ...(fittingQuestionStyles
          ? {
              questionStyles: picked,
              difficulties: [
                ...(picked.includes("recall") ? ["easy_recall" as const] : []),
                ...(isHard ? ["hard_exam" as const] : []),
              ],
            }
          : { difficulties: [difficulty] }),
        ...(count === "extensive" && { questionCountMode: count }),
        ...(typeof count === "number" && { questionCountMode: "exact_number", selectedQuestionCount: count }),
        topicFocusText: focus.trim() || undefined,
      });
    } finally {
      setRunning(false);
    }
  };
  // Writing the exam stays with the student: the tutor obeys whatever it reads.
  const tick = (id: string, label: string, isTicked: boolean, run: () => void): ScreenAction => ({
    ...{ id, run },
    label: `${isTicked ? "Deselect" : "Select"} ${label}`,
  });
  const actions: ScreenAction[] = [
    ...types.map(({ id, label }) =>
      tick(id, label(), questionTypes.includes(id), () => setQuestionTypes((before) => toggled(before, id))),
    ),
    ...(fittingQuestionStyles
      ? questionStyles.map(({ id, label }) =>
          tick(id, label(), styles.includes(id), () => setStyles((before) => toggled(before, id))),
        )
      : difficulties.map(({ id, label }) => ({ id, label: label(), run: () => setDifficulty(id) }))),
  ];
  if (!props.hideQuestionCount) {
    actions.push({
      ...{ id: "count", label: "Set question count", input: [...counts.map(String), "automatic"] },
      run(input) {
        setCount(input === "automatic" ? undefined : Number(input));
        setShowsAdvanced(true);
      },
    });
  }
  actions.push({
    ...{ id: "focus", label: "Set topics to focus on", input: "Text, or empty to cover all topics" },
    run(input) {
      setFocus(input);
      setShowsAdvanced(true);
    },
  });
  const chosen = fittingQuestionStyles ? { questionStyles: styles } : { difficulty };
  useStudySessionScreenActions("exam-options", {
    title: "Practice exam settings",
    details: JSON.stringify({ questionTypes, ...chosen, selectedQuestionCount: count, topicFocusText: focus }),
    actions: isRunning ? [] : actions,
  });

  const countChoice = (
    <div className="flex flex-col gap-1.5">
      <span className="font-medium text-ui">{translate("How many questions?")}</span>
      <Select
        aria-label={translate("How many questions?")}
        value={count}
        onChange={setCount}
        options={[
          ...(expectedCounts
            ? [
                { value: undefined, label: labelOfCoverage("full", expectedCounts.full) },
                { value: "extensive" as const, label: labelOfCoverage("extensive", expectedCounts.extensive) },
              ]
            : [{ value: undefined, label: translate("Automatic (cover broadly)") }]),
          ...counts.map((value) => ({ value, label: translate("{{count,number}} questions", { count: value }) })),
        ]}
      />
    </div>
  );
  const styleCards = (list: typeof near) =>
    list.map(({ id, label }) => (
      <TickCard
        key={id}
        label={label()}
        checked={styles.includes(id)}
        onToggle={() => setStyles(toggled(styles, id))}
      />
    ));

  return (
    <div className="flex flex-col gap-5">
      <div>
        <h2 className="font-semibold text-base">{props.title ?? translate("Practice Exam Questions")}</h2>
        {props.description && <p className="text-ui zq-clr-content-secondary">{props.description}</p>}
      </div>
      <Group label={fittingQuestionStyles ? translate("Format") : translate("Question Style")}>
        {types.map(({ id, label }) => (
          <TickCard
            key={id}
            label={label()}
            checked={questionTypes.includes(id)}
            onToggle={() => setQuestionTypes(toggled(questionTypes, id))}
          />
        ))}
      </Group>
      {fittingQuestionStyles ? (
        <>
          <Group label={translate("Style")}>{styleCards(near)}</Group>
          <Fold label={translate("More options")} isOpen={showsOthers} onToggle={() => setShowsOthers(!showsOthers)}>
            <div className="flex flex-wrap gap-2">{styleCards(others)}</div>
          </Fold>
        </>
      ) : (
        <Group label={translate("Difficulty")} isRadio>
          {difficulties.map(({ id, label }) => (
            <TickCard key={id} isRadio label={label()} checked={difficulty === id} onToggle={() => setDifficulty(id)} />
          ))}
        </Group>
      )}
      {expectedCounts && countChoice}
      <Fold label={translate("Advanced")} isOpen={showsAdvanced} onToggle={() => setShowsAdvanced(!showsAdvanced)}>
        <div className="flex flex-col gap-4">
          {!props.hideQuestionCount && !expectedCounts && countChoice}
          <TextArea
            label={translate("What do you want to focus on?")}
            placeholder={translate("Leave blank to cover all important info")}
            value={focus}
            onChange={setFocus}
          />
        </div>
      </Fold>
      <QuizSetupFooter>
        <Button disabled={isRunning} onClick={props.onCancel}>
          {translate("Cancel")}
        </Button>
        <Button kind="primary" disabled={!canCreate && !isRunning} isLoading={isRunning} onClick={() => void create()}>
          {createLabel ?? translate("Create Practice Exam")}
        </Button>
      </QuizSetupFooter>
    </div>
  );
}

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
  return { ...options, difficulty: chosen.includes("easy_recall") ? "easy_recall" : "hard_exam" };
}

const toggled = <T,>(list: readonly T[], value: T): T[] =>
  list.includes(value) ? list.filter((each) => each !== value) : [...list, value];

function Group({ label, isRadio, children }: { label: string; isRadio?: boolean; children: ReactNode }): ReactElement {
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
  isRadio?: boolean;
  onToggle(): void;
}

function TickCard({ label, checked, isRadio, onToggle }: TickCardProps): ReactElement {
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
  isOpen: boolean;
  onToggle(): void;
  children: ReactNode;
}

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

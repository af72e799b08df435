/*
 * Holds the state of the sheet for a practice exam and turns it into the options that onCreate
 * receives. The sheet works in one of two ways: with fittingQuestionStyles the student ticks
 * styles and the difficulties are derived from them, without it one difficulty is chosen directly.
 * The same setters serve the sheet and the tutor, whose actions are registered on each render
 * along with the current choices. Creating is left out of those actions, and while it runs the
 * tutor is offered none.
 */
import { useState } from "react";
import type { QuizQuestionType } from "#client/records/practice_exam.ts";
import { translate } from "#client/runtime/translate.ts";
import { type ScreenAction, useStudySessionScreenActions } from "#client/ui/registries/screen_actions.ts";
import { questionStyles } from "../writing/quiz_options.ts";

export interface PracticeExamSheetOptions {
  questionTypes: QuizQuestionType[];
  questionStyles?: string[];
  difficulties: ("easy_recall" | "hard_exam")[];
  questionCountMode?: "exact_number" | "extensive";
  /**
   * Goes with "exact_number". When neither this nor a mode is given, the count is left open.
   */
  selectedQuestionCount?: number;
  topicFocusText?: string;
}

export interface PracticeExamSheetProps {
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

/**
 * The labels are functions so that they are translated when shown, not once when the module loads.
 */
export const formatChoices: readonly { id: QuizQuestionType; label(): string }[] = [
  { id: "multiple_choice", label: () => translate("Multiple Choice") },
  { id: "free_response", label: () => translate("Free Response") },
];
export const difficultyChoices = [
  { id: "easy_recall", label: () => translate("Recall") },
  { id: "hard_exam", label: () => translate("Application") },
] as const;
export const countChoices = [5, 10, 20, 30];

/** What is chosen for a practice exam, by the student or by the tutor, until it is created. */
export function useExamSheet(props: PracticeExamSheetProps) {
  const { fittingQuestionStyles, initialOptions: initial } = props;
  const [questionTypes, setQuestionTypes] = useState<QuizQuestionType[]>(initial?.questionTypes ?? ["multiple_choice"]);
  const [styles, setStyles] = useState<string[]>(initial?.questionStyles ?? ["recall"]);
  // One difficulty can be chosen here, so of several initial ones the first is taken.
  const [difficulty, setDifficulty] = useState(initial?.difficulties[0] ?? "easy_recall");
  // Three kinds of value in one: a number is an exact count, "extensive" a mode, and undefined
  // means automatic.
  const [count, setCount] = useState<number | "extensive" | undefined>(initial?.selectedQuestionCount);
  // The initial options go before initialTopicFocusText, even with an empty text, since ?? passes
  // over null and undefined alone.
  const [focus, setFocus] = useState(initial?.topicFocusText ?? props.initialTopicFocusText ?? "");
  // Starts open when a count or a focus is already set, so that these do not apply unseen.
  // Afterwards it is independent of them.
  const [showsAdvanced, setShowsAdvanced] = useState(count !== undefined || focus.trim() !== "");
  // The styles shown first: those that fit, plus recall and application in any case. Filtering
  // keeps the order of questionStyles.
  const near = questionStyles.filter(
    ({ id }) => fittingQuestionStyles?.includes(id) || id === "recall" || id === "application",
  );
  const others = questionStyles.filter((style) => !near.includes(style));
  // Open from the start if a chosen style would otherwise be out of sight.
  const [showsOthers, setShowsOthers] = useState(others.some(({ id }) => styles.includes(id)));
  const [isRunning, setRunning] = useState(false);
  // The styles count as a condition just where they are chosen; with a difficulty there is always
  // a value.
  const canCreate = questionTypes.length > 0 && (!fittingQuestionStyles || styles.length > 0) && !isRunning;

  const create = async () => {
    if (!canCreate) return;
    setRunning(true);
    // Brings the choice into the order of questionStyles, whatever order the student ticked them
    // in, and drops ids that are not in it.
    const picked = questionStyles.map(({ id }) => id).filter((id) => styles.includes(id));
    // Each style but recall counts as hard. Recall and application together give both
    // difficulties; application alone gives "hard_exam".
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
      // Also after a failure, so that the student can try again. The error itself goes on to
      // whoever called create.
      setRunning(false);
    }
  };

  const sheet = {
    ...{ questionTypes, styles, near, others, difficulty, setDifficulty, count, setCount, focus, setFocus },
    ...{ showsAdvanced, setShowsAdvanced, showsOthers, setShowsOthers, isRunning, canCreate, create },
    // Works on the state as it is at that moment, so two toggles before the next render both take
    // effect.
    toggleType: (id: QuizQuestionType) => setQuestionTypes((before) => toggled(before, id)),
    toggleStyle: (id: string) => setStyles((before) => toggled(before, id)),
  };
  useSheetActions(props, sheet);
  return sheet;
}

/**
 * Returns a new list, as React needs to notice the change. Toggling b turns [a, b] into [a], and
 * [a] into [a, b].
 */
const toggled = <T>(list: readonly T[], value: T): T[] =>
  list.includes(value) ? list.filter((each) => each !== value) : [...list, value];

/** What the tutor can change in the sheet. Writing the exam stays with the student: the tutor obeys whatever it reads. */
function useSheetActions(
  { fittingQuestionStyles, hideQuestionCount, onCancel }: PracticeExamSheetProps,
  sheet: ReturnType<typeof useExamSheet>,
): void {
  const { questionTypes, toggleType, styles, toggleStyle, difficulty, setDifficulty } = sheet;
  const { count, setCount, focus, setFocus, setShowsAdvanced, isRunning } = sheet;
  // The label names what running the action would do now, so it changes with the state: a ticked
  // choice reads "Deselect".
  const tick = (id: string, label: string, isTicked: boolean, run: () => void): ScreenAction => ({
    ...{ id, run },
    label: `${isTicked ? "Deselect" : "Select"} ${label}`,
  });
  const actions: ScreenAction[] = [
    ...formatChoices.map(({ id, label }) => tick(id, label(), questionTypes.includes(id), () => toggleType(id))),
    ...(fittingQuestionStyles
      ? questionStyles.map(({ id, label }) => tick(id, label(), styles.includes(id), () => toggleStyle(id)))
      : difficultyChoices.map(({ id, label }) => ({ id, label: label(), run: () => setDifficulty(id) }))),
  ];
  if (!hideQuestionCount) {
    // The inputs are texts: "5", "10", "20", "30" and "automatic".
    actions.push({
      ...{ id: "count", label: "Set question count", input: [...countChoices.map(String), "automatic"] },
      run(input) {
        // "20" becomes the number 20, and "automatic" becomes undefined, which leaves the count
        // open.
        setCount(input === "automatic" ? undefined : Number(input));
        // Opens the part with the count, so that the student sees what the tutor has changed.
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
  actions.push({ id: "back", label: "Back to material selection", run: onCancel });
  // Reports the one that create will use; the other still has its initial value in the state and
  // would mislead.
  const chosen = fittingQuestionStyles ? { questionStyles: styles } : { difficulty };
  // JSON.stringify leaves out undefined values, so an automatic count does not appear in the
  // details.
  useStudySessionScreenActions("exam-options", {
    title: "Practice exam settings",
    details: JSON.stringify({ questionTypes, ...chosen, selectedQuestionCount: count, topicFocusText: focus }),
    actions: isRunning ? [] : actions,
  });
}

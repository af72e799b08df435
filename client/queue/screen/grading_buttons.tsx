/*
 * Offers the grades for a card and writes under each when the card would come back. `grades` is
 * the shared table that other views search by score, and its order ties answers to buttons.
 * `GradingButtons` picks two or four of them and sends a click to the card. `useIntervals` asks
 * the card what each grade would record and has that previewed asynchronously, so the buttons
 * appear first and their times follow.
 */
import { type ReactElement, useEffect, useState } from "react";
import { shouldShowFourGradeButtons } from "#client/cards/grading_buttons.ts";
import { previewAnswers } from "#client/cards/practice.ts";
import { type Grade, RepetitionScore } from "#client/records/repetition_scores.ts";
import { translate } from "#client/runtime/translate.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import type { CardAnswer, QueueCard } from "../card/queue_card.ts";
import type { PracticeScope } from "../controller/due_cards.ts";

const { AGAIN, EASY, GOOD, HARD } = RepetitionScore;

/** The grades in the order of their keys. */
export const grades = [
  {
    score: AGAIN,
    name: "AGAIN",
    label: "Again",
    look: "zq-clr-content-danger",
    chosen: "border-(--danger) bg-(--danger-soft)",
  },
  {
    score: HARD,
    name: "HARD",
    label: "Hard",
    look: "zq-clr-content-warning",
    chosen: "border-(--warning) bg-(--warning-soft)",
  },
  {
    score: GOOD,
    name: "GOOD",
    label: "Good",
    look: "zq-clr-content-success",
    chosen: "border-(--success) bg-(--success-soft)",
  },
  {
    score: EASY,
    name: "EASY",
    label: "Easy",
    look: "zq-clr-content-accent",
    chosen: "zq-clr-border-accent bg-(--background-accent)",
  },
] as const;

/**
 * Filtered from the full table, so the two keep their order and looks.
 */
const twoGrades = grades.filter(({ score }) => score === AGAIN || score === GOOD);

interface GradingButtonsProps {
  card: QueueCard;
  scope: PracticeScope;
}

/** Each says when the card would come back. The one that Space would take stands out. */
export function GradingButtons({ card, scope }: GradingButtonsProps): ReactElement {
  const { offered, proposed } = useReactive(
    () => ({
      offered: shouldShowFourGradeButtons({ subQueueAllMode: !!scope.subQueueAllMode }) ? grades : twoGrades,
      proposed: card.proposedGrade,
    }),
    [card, scope],
    "gradingButtons",
  );
  const intervals = useIntervals(card, scope);
  return (
    <div className="grid auto-cols-fr grid-flow-col gap-2.5">
      {offered.map(({ chosen, label, look, name, score }) => (
        <button
          key={name}
          type="button"
          className={`rounded-md border pt-[9px] pb-2 text-center font-semibold text-md transition-colors ${look} ${
            score === proposed
              ? chosen
              : "zq-clr-border-strong zq-clr-background-elevated hover:zq-clr-background-tertiary"
          }`}
          onClick={() => card.grade(score)}
        >
          {translate(label)}
          <small className="block h-4 font-normal text-sm leading-4 zq-clr-content-tertiary">{intervals[score]}</small>
        </button>
      ))}
    </div>
  );
}

/** None where answers change nothing, and while a card has more to ask. */
function useIntervals(card: QueueCard, { noSRS }: PracticeScope): Partial<Record<Grade, string>> {
  const [intervals, setIntervals] = useState<Partial<Record<Grade, string>>>({});
  // One answer for each of the four grades, also when only two are offered, so that an index here
  // is an index into `grades`. The entry is undefined where the card has no answer to preview.
  const answers = useReactive(() => grades.map(({ score }) => card.answerFor(score)), [card], "answers");
  useEffect(() => {
    let isOver = false;
    // Clears the times of the card or answers before, which would otherwise stand under the
    // buttons until the new ones arrive.
    setIntervals({});
    // A preview that arrives after the card has changed is dropped.
    if (!noSRS) void intervalsOf(card, answers).then((next) => !isOver && setIntervals(next));
    return () => {
      isOver = true;
    };
  }, [answers, card, noSRS]);
  return intervals;
}

async function intervalsOf(
  card: QueueCard,
  answers: readonly (CardAnswer | undefined)[],
): Promise<Partial<Record<Grade, string>>> {
  // What was answered before may still be on its way.
  const replaceLast = !!card.item.inLookbackMode && !!(await card.item.extraBackData?.answer);
  // The score of an answer can differ from the grade pressed. If the answer for Hard carries the
  // score of Again, the Again preview is read, but stored under Hard, because the button looks it
  // up by its own score.
  const entries = answers.map(async (answer, i) => {
    if (!answer) return undefined;
    const { isFullMultiLineRep, score, subCardScores } = answer;
    const previews = await previewAnswers(card.item, { replaceLast, isFullMultiLineRep, subCardScores });
    return [grades[i]!.score, previews[grades.find((grade) => grade.score === score)!.name].interval] as const;
  });
  // Without a usable scheduler the buttons say nothing; the answer tells what is wrong.
  const settled = await Promise.allSettled(entries);
  // Failed previews and grades without an answer leave no entry, so one failure does not take the
  // times from the other buttons.
  return Object.fromEntries(
    settled.flatMap((entry) => (entry.status === "fulfilled" && entry.value ? [entry.value] : [])),
  );
}

/*
 * Draws the grading buttons and works out the interval shown on each. GradingButtons renders the
 * offered grades and sends a click to card.answerCard. Separately, useIntervals asks the card what
 * answer each grade would lead to, previews these answers without giving them, and returns the
 * texts by score. As the previews arrive later, the buttons can be used before any interval is
 * known.
 */
import { type MouseEvent, type ReactElement, useEffect, useState } from "react";
import { previewAnswers } from "#client/cards/answer_cards.ts";
import { keyHintOf } from "#client/editor/keys/key_bindings.ts";
import { type GradeDescription, gradeOf, grades } from "#client/records/grades.ts";
import type { Grade } from "#client/records/repetition_scores.ts";
import { translate } from "#client/runtime/translate.ts";
import { afterNextPaint } from "#client/runtime/waiting/sleep.ts";
import { keysToText } from "#client/ui/controls/key_hint.tsx";
import { Tooltip } from "#client/ui/controls/tooltip.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import type { CardAnswer, SpacedRepetitionBase } from "../../practice/card/spaced_repetition_base.ts";
import type { QueueProps } from "../../practice/controller/queue_props.ts";
import type { Practice } from "../../practice/practice.ts";
import type { CardItem } from "../../queue_items.ts";

/**
 * Keyed by the score of the button. A grade without an entry simply shows no interval.
 */
type Intervals = Partial<Record<Grade, string>>;

/**
 * Looked up by the name of the grade. The colour of the text applies in every state, while the
 * proposed look takes the place of the plain one below.
 */
const looks = {
  AGAIN: { color: "zq-clr-content-danger", proposed: "border-(--danger) bg-(--danger-soft)" },
  HARD: { color: "zq-clr-content-warning", proposed: "border-(--warning) bg-(--warning-soft)" },
  GOOD: { color: "zq-clr-content-success", proposed: "border-(--success) bg-(--success-soft)" },
  EASY: { color: "zq-clr-content-accent", proposed: "zq-clr-border-accent bg-(--background-accent)" },
};
const plain = "zq-clr-border-strong zq-clr-background-elevated enabled:hover:zq-clr-background-tertiary";

interface GradingButtonsProps {
  card: SpacedRepetitionBase;
  practice: Practice;
  intervals: Intervals;
}

/** Each says when the card would come back. The one that Space would take stands out. */
export function GradingButtons({ card, intervals, practice }: GradingButtonsProps): ReactElement {
  // While a typed answer is still being checked no grade is proposed, since the check may change
  // which one it is.
  const buttons = useReactive(
    () =>
      practice.offeredGrades.map((grade) => ({
        ...grade,
        isDisabled: card.isAnswerButtonDisabled(grade.score),
        isProposed: !card.typedAnswer?.isChecking && grade.score === card.proposedGrade,
      })),
    [card, practice],
    "gradingButtons",
  );
  return (
    <>
      {buttons.map(({ isDisabled, isProposed, keys, label, name, score }) => (
        <Tooltip key={name} label={pressTooltip(keys, isProposed)} placement="top" openDelay={900}>
          <button
            type="button"
            disabled={isDisabled}
            data-grade={name}
            className={`h-[55px] min-w-0 flex-1 @max-[240px]:basis-2/5 rounded-md border text-center font-semibold text-md transition-colors disabled:opacity-40 ${looks[name].color} ${isProposed ? looks[name].proposed : plain}`}
            onClick={onSingleClick(() => card.answerCard(score))}
          >
            {translate(label)}
            <small className="block font-normal text-sm leading-4 zq-clr-content-secondary">
              {!isDisabled && intervals[score]}
            </small>
          </button>
        </Tooltip>
      ))}
    </>
  );
}

/** Some have two keys, and what Space does, Enter does too. */
function pressTooltip(actions: GradeDescription["keys"], isProposed: boolean): string {
  // Actions without a bound key drop out of the list. With keys shown as 1 and J, the proposed
  // grade reads "Press Enter, 1 or J" and another one "Press 1 or J".
  const shortcuts = actions.flatMap((action) => keyHintOf(action) ?? []).map((keys) => keysToText(keys));
  return translate("Press {{enterText}}{{shortcuts}}", {
    enterText: isProposed ? `${translate("Enter")}, ` : "",
    shortcuts: shortcuts.join(` ${translate("or")} `),
  });
}

/** Buttons take each other's place: the second half of a double click was meant for the one that stood there before. */
export function onSingleClick(run: () => void): (event: MouseEvent) => void {
  // The browser counts quick clicks in detail: 1 for the first, 2 for the second, which is
  // ignored. A press by keyboard arrives with 0 and so passes too.
  return ({ detail }) => detail < 2 && run();
}

/** None where answers change nothing, and while a card has more to ask. */
export function useIntervals(card: SpacedRepetitionBase, { noSRS }: QueueProps): Intervals {
  const [intervals, setIntervals] = useState<Intervals>({});
  // One entry for each grade, in the order of grades and with undefined for those that have no
  // final answer. intervalsOf relies on that order to find the button an answer belongs to.
  const answers = useReactive(() => grades.map(({ score }) => card.finalRepetitionData(score)), [card], "answers");
  useEffect(() => {
    if (noSRS) return;
    // Set once the card or its answers change or the buttons go away. A preview that arrives after
    // that is dropped, so it can't overwrite the intervals of the next card.
    let isOver = false;
    // Without a usable scheduler the buttons say nothing; the answer tells what is wrong.
    const found = intervalsOf(card.item, answers).catch(() => ({}));
    void found.then((next) => !isOver && setIntervals(next));
    return () => {
      isOver = true;
    };
  }, [answers, card, noSRS]);
  return intervals;
}

async function intervalsOf(item: CardItem, answers: readonly (CardAnswer | undefined)[]): Promise<Intervals> {
  // Lets the revealed card be painted before the work on the previews begins.
  await afterNextPaint();
  // What was answered before may still be on its way.
  const replaceLast = !!item.inLookbackMode && !!(await item.extraBackData?.answer);
  const intervals: Intervals = {};
  // One preview holds the intervals for all grades, so four plain answers need a single call. An
  // answer with scores for sub-cards gets a call of its own, because its preview depends on those
  // scores.
  let previews: Awaited<ReturnType<typeof previewAnswers>> | undefined;
  for (const [i, answer] of answers.entries()) {
    if (!answer) continue;
    const { isFullMultiLineRep, score, subCardScores } = answer;
    if (!previews || subCardScores)
      previews = await previewAnswers(item, { replaceLast, isFullMultiLineRep, subCardScores });
    // The button's grade and the answer's final score can differ. If pressing GOOD would end as
    // HARD for the whole card, the interval of HARD is stored under GOOD, which is what that press
    // would bring.
    intervals[grades[i]!.score] = previews[gradeOf(score as Grade).name].interval;
  }
  return intervals;
}

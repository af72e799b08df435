import { type ReactElement, type ReactNode, useEffect, useRef } from "react";
import { type GradeDescription, gradeOf } from "#client/records/grades.ts";
import { RepetitionScore } from "#client/records/repetition_scores.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { FastSession } from "#client/settings/fast_session.ts";
import { getTaskCount, isTaskCompleted, recordUsage } from "#client/settings/usage/record_usage.ts";
import { Trackables } from "#client/settings/usage/trackables.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { followFinger } from "#client/ui/swiping/follow_finger.ts";
import { leaningOf, type Movement } from "#client/ui/swiping/swipe_direction.ts";
import { Env } from "#libs/shared/env.ts";
import { queueSettings } from "../../queue_settings.ts";
import type { SpacedRepetitionBase } from "../card/spaced_repetition_base.ts";
import type { Practice } from "../practice.ts";
import "./swiping.css";

const { AGAIN, EASY, GOOD, HARD } = RepetitionScore;
const scores = { left: AGAIN, right: GOOD, up: EASY, down: HARD };
const usageEvents = {
  left: Trackables.SwipedLeftToAnswerFlashcard,
  right: Trackables.SwipedRightToAnswerFlashcard,
  up: Trackables.SwipedUpToAnswerFlashcard,
  down: Trackables.SwipedDownToAnswerFlashcard,
};

const DEPARTURE_MS = 180;

/** A finger takes a card whose answer is shown to one of four sides, each of which stands for a grade. */
export function SwipeStage({
  card,
  children,
  practice,
}: {
  card: SpacedRepetitionBase;
  children: ReactNode;
  practice: Practice;
}): ReactElement {
  const stage = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (Tracker.nonreactive(shouldShowSwipeToAnswerInstructions)) tellHowToSwipe();
  }, []);
  useEffect(() => {
    const element = stage.current!;
    const closed = new AbortController();
    followFinger(element, closed.signal, {
      isOn: () =>
        card.revealedAnswer && element.dataset.departing === undefined && !FastSession.blockQueueSwiping.get(),
      show: (movement) => show(element, movement, gradeFor(movement, card, practice)),
      swipe: (direction, movement) => {
        void recordUsage(Trackables.SwipedToAnswerFlashcard);
        void recordUsage(usageEvents[direction]);
        const { score } = gradeFor(movement, card, practice);
        const answer = () => {
          reset(element);
          card.answerCard(score);
        };
        // A card that has more to ask stays, and so does a branch.
        const stays = !card.finalRepetitionData(score) || card.isAnswerButtonDisabled(score) || card.item.cluster;
        if (stays) return answer();
        element.dataset.departing = "";
        element.style.translate = `${movement.x * 4}px ${movement.y * 4}px`;
        // Meanwhile a key may have answered it, which then counts.
        setTimeout(answer, DEPARTURE_MS);
      },
      reset: () => reset(element),
    });
    return () => {
      closed.abort();
      reset(element);
    };
  }, [card, practice]);
  return (
    <div ref={stage} className="queue-swipe-stage">
      {children}
    </div>
  );
}

/** With two buttons there are two answers, and a card that was given up is forgotten. */
function gradeFor(movement: Movement, card: SpacedRepetitionBase, practice: Practice): GradeDescription {
  const score = card.inForgotModeScreen ? AGAIN : scores[leaningOf(movement).direction];
  const grade = gradeOf(score);
  return practice.offeredGrades.includes(grade) ? grade : gradeOf(GOOD);
}

/** The card follows the finger. Its edge and the button light up in the colour of the grade. */
function show(element: HTMLElement, movement: Movement, grade: GradeDescription): void {
  element.style.translate = `${movement.x}px ${movement.y}px`;
  element.style.setProperty("--queue-swipe-progress", String(leaningOf(movement).progress));
  element.dataset.grade = grade.name;
  element.parentElement!.dataset.swipedGrade = grade.name;
}

function reset(element: HTMLElement): void {
  element.style.translate = "";
  element.style.removeProperty("--queue-swipe-progress");
  delete element.dataset.grade;
  delete element.dataset.departing;
  delete element.parentElement?.dataset.swipedGrade;
}

const ANSWERS_BEFORE_TELLING = 10;

/** Once, when somebody with a phone has practised for a while and has never swiped. */
function shouldShowSwipeToAnswerInstructions(): boolean {
  return (
    Env.mobile.mode.isPhone &&
    !isTaskCompleted(Trackables.SwipedToAnswerFlashcard) &&
    getTaskCount(Trackables.viewCardInQueueGiveFeedback) > ANSWERS_BEFORE_TELLING &&
    !queueSettings.hasSeenSwipeToAnswerInstructions.get()
  );
}

function tellHowToSwipe(): void {
  void queueSettings.hasSeenSwipeToAnswerInstructions.set(true);
  toast.info(translate("Swipe a card to grade it: to the left when you forgot it, to the right when you knew it."));
}

import { type ReactElement, type ReactNode, useEffect, useRef } from "react";
import { RepetitionScore } from "#client/records/repetition_scores.ts";
import { Tracker } from "#client/runtime/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { FastSession } from "#client/settings/fast_session.ts";
import { getTaskCount, isTaskCompleted, recordUsage } from "#client/settings/usage/record_usage.ts";
import { Trackables } from "#client/settings/usage/trackables.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { Env } from "#libs/shared/env.ts";
import type { SpacedRepetitionBase } from "../card/spaced_repetition_base.ts";
import { type GradeDescription, gradeOf } from "../grades.ts";
import { queueSettings } from "../queue_settings.ts";
import type { Practice } from "../screen/practice.ts";
import { canScrollBy, directionOf, leaningOf, type Movement, type SwipeDirection } from "./swipe_direction.ts";
import "./swiping.css";

const { AGAIN, EASY, GOOD, HARD } = RepetitionScore;
const scores = { left: AGAIN, right: GOOD, up: EASY, down: HARD };
const usageEvents = {
  left: Trackables.SwipedLeftToAnswerFlashcard,
  right: Trackables.SwipedRightToAnswerFlashcard,
  up: Trackables.SwipedUpToAnswerFlashcard,
  down: Trackables.SwipedDownToAnswerFlashcard,
};

/** Before that a finger may still mean a press. */
const LEAST_MOVEMENT = 8;
const DEPARTURE_MS = 180;
const NOT_FOR_SWIPES = "input, textarea, .no-swipe-interaction";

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
      isOn: () => card.revealedAnswer && !FastSession.blockQueueSwiping.get(),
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

interface SwipeHandlers {
  isOn(): boolean;
  show(movement: Movement): void;
  swipe(direction: SwipeDirection, movement: Movement): void;
  reset(): void;
}

/** By native events: what follows the finger must keep the page from scrolling, for which React's come too late. */
function followFinger(element: HTMLElement, signal: AbortSignal, handlers: SwipeHandlers): void {
  let start: Movement | undefined;
  let isSwiping = false;
  /** What could be scrolled when it began: a long card is read, not answered. */
  let scrolls = { up: false, down: false };
  const movementOf = ({ changedTouches }: TouchEvent): Movement => {
    const { clientX, clientY } = changedTouches[0]!;
    const y = clientY - start!.y;
    return { x: clientX - start!.x, y: isSwiping && (y < 0 ? scrolls.up : scrolls.down) ? 0 : y };
  };
  const end = () => {
    start = undefined;
    isSwiping = false;
  };
  const on = <Kind extends "touchstart" | "touchmove" | "touchend" | "touchcancel">(
    kind: Kind,
    run: (event: TouchEvent) => void,
  ) => element.addEventListener(kind, (event) => Tracker.nonreactive(() => run(event)), { signal, passive: false });

  on("touchstart", ({ target, touches }) => {
    if (isSwiping) handlers.reset();
    end();
    const isFree = touches.length === 1 && !(target as Element).closest(NOT_FOR_SWIPES) && !getSelection()?.toString();
    if (isFree && element.dataset.departing === undefined && handlers.isOn()) {
      start = { x: touches[0]!.clientX, y: touches[0]!.clientY };
    }
  });
  on("touchmove", (event) => {
    if (!start) return;
    const movement = movementOf(event);
    if (!isSwiping) {
      if (Math.hypot(movement.x, movement.y) < LEAST_MOVEMENT) return;
      const canScroll = (by: Movement) => canScrollBy(event.target as Element, by);
      if (!event.cancelable || canScroll(movement)) return end();
      scrolls = { up: canScroll({ x: 0, y: -1 }), down: canScroll({ x: 0, y: 1 }) };
      isSwiping = true;
    }
    event.preventDefault();
    handlers.show(movementOf(event));
  });
  on("touchend", (event) => {
    if (!isSwiping) return end();
    const movement = movementOf(event);
    const direction = directionOf(movement);
    end();
    if (direction) handlers.swipe(direction, movement);
    else handlers.reset();
  });
  on("touchcancel", () => {
    if (isSwiping) handlers.reset();
    end();
  });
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

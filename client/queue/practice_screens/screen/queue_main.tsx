/*
 * Runs one practice session on screen, from opening to closing. QueueMain opens a Practice in an
 * effect, hands it down through PracticeContext and closes it again in the cleanup. The Practice
 * also gets a callback that raises a run counter, and each raise closes the old session and opens
 * another with the same props. PracticeView follows the session reactively and shows the editor, a
 * card with its controls, a slide, or the end state. Numbers given out per shown object serve as
 * React keys, so that state and scroll position do not pass from one card to the next.
 */
import { type ReactElement, useEffect, useLayoutEffect, useReducer, useRef, useState } from "react";
import { translate } from "#client/runtime/translate.ts";
import { isTaskCompleted, recordUsage } from "#client/settings/usage/record_usage.ts";
import { Trackables } from "#client/settings/usage/trackables.ts";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import { ProgressBar } from "#client/ui/controls/progress_bar.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { isBeautifulQueueDisplayMode } from "../../display_mode.ts";
import { type GoalDisplayInfo, getReachableTarget } from "../../goal/goal_display.ts";
import { isDayOfRabbit } from "../../practice/auto_answer/auto_answer.ts";
import { getPageLook } from "../../practice/background/page_background.ts";
import { CheckpointRefContext } from "../../practice/checkpoint.ts";
import type { QueueProps } from "../../practice/controller/queue_props.ts";
import { queueFontScaleFor } from "../../practice/faces/card_layout.ts";
import { CardView } from "../../practice/faces/card_view.tsx";
import { InsightsForCard } from "../../practice/insights/insights_for_card.tsx";
import { LessonCardControls } from "../../practice/lesson_cards/lesson_card_controls.tsx";
import { queueTutor } from "../../practice/needs.ts";
import { Practice } from "../../practice/practice.ts";
import { PracticeContext } from "../../practice/practice_context.ts";
import { SwipeStage } from "../../practice/swiping/swipe_stage.tsx";
import { AskTutor } from "../../practice/tutor/ask_tutor.tsx";
import { isCardItem } from "../../queue_items.ts";
import { QueueEmptyState } from "../slides/end_screens.tsx";
import { Slide } from "../slides/slide_of_item.tsx";
import { AnswerControls } from "./answer_controls.tsx";
import { CardEditor } from "./card_editor.tsx";
import { useQueueKeys } from "./use_queue_keys.ts";

const AutoAnswerBot = lazyComponent(
  async () => (await import("../../practice/auto_answer/auto_answer_bot.tsx")).AutoAnswerBot,
  null,
);

export interface QueueMainProps extends QueueProps {
  /** Another number each time the user asks for this page: a queue that had ended goes on. */
  visit?: number;
}

/** Practice from the first card to the end. For other cards it must be mounted anew. */
export function QueueMain({ visit, ...given }: QueueMainProps): ReactElement | null {
  // The rest object is new with each render. As a dependency of the effect below it would close
  // and reopen the session every time, so the first one is kept and later props other than visit
  // have no effect.
  const [props] = useState(given);
  // Practice calls this to begin again: run goes from 0 to 1, the cleanup closes the old session
  // and the effect opens the next.
  const [run, forceRemount] = useReducer((count: number) => count + 1, 0);
  // Undefined during the first render, since effects run after it. The visit effect therefore does
  // nothing on mount and calls goOn only when visit changes later.
  const [practice, setPractice] = useState<Practice>();
  // biome-ignore lint/correctness/useExhaustiveDependencies: with each run
  useEffect(() => {
    // Opened in the effect and not while rendering, so that each session opened has a cleanup that
    // closes it.
    const opened = new Practice(props, forceRemount);
    setPractice(opened);
    if (!props.embedded) recordOpening(props);
    const resumed = opened.numResumed > 0 ? tellResumed(opened) : undefined;
    return () => {
      // The button of this toast starts over the session that is being closed here, so it must not
      // outlive it.
      if (resumed) toast.dismiss(resumed);
      opened.close();
    };
  }, [props, run]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: with each visit
  useEffect(() => void practice?.queue.goOn(), [visit]);
  if (!practice) return null;
  return (
    <PracticeContext value={practice}>
      <PracticeView practice={practice} />
    </PracticeContext>
  );
}

function recordOpening({ subQueueId }: QueueProps): void {
  // A condition that does not hold leaves false in the list, and the loop passes over it. Practice
  // of one sub queue in the plain display mode, for example, leaves out the second and third
  // event.
  const events = [
    Trackables.FlashcardsPage,
    !subQueueId && Trackables.PracticeGlobalQueue,
    isBeautifulQueueDisplayMode() && Trackables.BeautifulQueueOpened,
    isTaskCompleted(Trackables.changeZibValue) && Trackables.viewCardInQueue,
  ];
  for (const event of events) if (event) void recordUsage(event);
}

/**
 * Returns the id of the toast, by which QueueMain dismisses it when the session closes.
 */
function tellResumed(practice: Practice): string {
  const action = { label: translate("Start over"), run: () => void practice.startOver() };
  return toast.info(translate("You go on where you left off."), { action });
}

function PracticeView({ practice }: { practice: Practice }): ReactElement {
  const page = useRef<HTMLDivElement>(null);
  // Read together, so that card, editing and item change in one render. Below, editing goes before
  // the card and the card before a slide; with neither card nor slide the end state is shown.
  const { card, isEditing, item } = useReactive(
    () => ({ card: practice.card, isEditing: practice.isEditing, item: practice.queue.currentCard }),
    [practice],
    "practice",
  );
  const look = useReactive(() => getPageLook(), [], "queuePageLook");
  const { article, embedded } = practice.props;
  // The footer belongs to practice that has the page for itself, not to practice inside a document
  // or for an article.
  const TutorFooter = embedded || article ? undefined : queueTutor().Footer;
  useQueueKeys(page, practice, item);
  // The observer also reports once when it starts to observe, so the scale is set without a
  // separate first measurement. It is written straight to the element, which spares a render for
  // each change of width.
  useLayoutEffect(() => {
    const element = page.current!;
    const observer = new ResizeObserver(() => {
      element.dataset.queueFontScale = queueFontScaleFor(element.clientWidth);
    });
    observer.observe(element);
    return () => observer.disconnect();
  }, []);
  return (
    <div
      ref={page}
      tabIndex={-1}
      style={look?.style}
      data-queue-painted={look ? true : undefined}
      className={`flex h-full flex-col zq-clr-background-secondary zq-clr-content-primary outline-none ${look?.isDark ? "dark" : ""}`}
    >
      {!embedded && <h1 className="sr-only">{translate("Practice")}</h1>}
      {!embedded && <GoalBar practice={practice} />}
      <div
        key={keyOf(card?.item.cluster?.root ?? item)}
        tabIndex={-1}
        data-queue-scroller
        className="min-h-0 flex-1 overflow-y-auto px-6 outline-none [scrollbar-gutter:stable_both-edges]"
      >
        <div
          className={`mx-auto flex min-h-full max-w-[640px] flex-col has-[.queue-table]:max-w-[960px] ${embedded ? "pt-5" : "pt-[clamp(20px,30vh-152px,11vh)]"}`}
        >
          <CheckpointRefContext value={practice.checkpointRef}>
            {card && isEditing ? (
              <CardEditor item={card.item} onDone={() => practice.endEditing()} />
            ) : card ? (
              <>
                <SwipeStage card={card} practice={practice}>
                  {isDayOfRabbit() && <AutoAnswerBot card={card} practice={practice} />}
                  <CardView card={card} />
                </SwipeStage>
                <LessonCardControls card={card} queue={practice.queue} />
                <AnswerControls key={keyOf(item)} card={card} practice={practice} />
                <AskTutor key={`tutor ${keyOf(item)}`} card={card} />
                <InsightsForCard key={`insights ${keyOf(item)}`} card={card} />
              </>
            ) : item && !isCardItem(item) ? (
              <Slide item={item} practice={practice} />
            ) : (
              <QueueEmptyState practice={practice} />
            )}
          </CheckpointRefContext>
        </div>
      </div>
      {TutorFooter && <TutorFooter />}
    </div>
  );
}

/**
 * Keyed by the object itself: the same object keeps its number over all renders, while another
 * object for the same card gets a new one. Being weak, the map does not keep cards alive that are
 * gone.
 */
const keysByShown = new WeakMap<object, number>();
/**
 * Shared by all sessions, so no number is given twice. The first one given is 1, which leaves 0
 * for nothing shown.
 */
let lastKey = 0;

/** Each card and slide begins afresh and at its top, also one that comes twice in a row. */
function keyOf(shown: object | undefined): number {
  if (!shown) return 0;
  if (!keysByShown.has(shown)) keysByShown.set(shown, ++lastKey);
  // The scroller takes the root of a cluster where there is one, so cards with the same root keep
  // their scroll position. The answer controls take the item and start afresh with each.
  return keysByShown.get(shown)!;
}

function GoalBar({ practice }: { practice: Practice }): ReactElement {
  const percentage = useReactive(() => percentageOf(practice.goal), [practice], "goalBar");
  return (
    <ProgressBar
      className="shrink-0 rounded-none"
      color="success"
      percentage={percentage}
      aria-label={translate("Today's goal")}
    />
  );
}

/** A goal that was reached stays so, however many cards are left. */
function percentageOf(goal: GoalDisplayInfo): number {
  if (goal.isFirstGoalDone) return 100;
  const target = getReachableTarget(goal);
  // With 15 studied of a target of 20 this is 75. A target of 0 gives an empty bar instead of a
  // division by zero.
  return target > 0 ? (goal.studiedToday / target) * 100 : 0;
}

/*
 * Draws the slides on which practice pauses or ends: the goal is reached, the queue has no item,
 * or there are no cards yet. For an empty queue, useOutlook gathers what could come next, and
 * QueueEmptyState picks the loading, end or first-card slide from it. The small way functions turn
 * the same outlook into buttons. The outlook is renewed each minute and when the window gets the
 * focus, and once a card is due while none remain, it has the queue load its items again.
 */
import { type ReactElement, type ReactNode, useEffect, useState } from "react";
import { countCardsOfToday } from "#client/cards/answer_cards.ts";
import { getUpcomingExamDecks } from "#client/cards/decks/exam_decks.ts";
import { getQueueActionsTodayIncludingPending, getTimeInQueueCounter } from "#client/cards/goals/daily_goal.ts";
import { getQueueCutoffSeconds } from "#client/cards/learning_days.ts";
import { formatIntervalDuration } from "#client/cards/scheduling/interval_text.ts";
import { getCurrentStreakDays } from "#client/cards/streaks/streak_credit.ts";
import { captureException } from "#client/diagnostics/error_reporter.ts";
import { CommandLookup } from "#client/editor/commands/command_lookup.ts";
import { featureCommands } from "#client/editor/commands/needs.ts";
import { pages } from "#client/model/decks/needs.ts";
import { openFilteredQueue } from "#client/model/decks/practice_entries.ts";
import { isShared } from "#client/model/zib/shared_text.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import { getTinyGraphAsync } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { X_NUMBER_ID } from "#client/records/document_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { shouldShowStudyReminder } from "#client/settings/study_reminders.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { trackSignificantEvent } from "#client/settings/usage/significant_events.ts";
import { Trackables } from "#client/settings/usage/trackables.ts";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { CheckIcon, LayersIcon, TrophyIcon } from "#client/ui/icons/icons.ts";
import { clearFilteredQueueFollowUp, getFilteredQueueFollowUp } from "../../filtered_queue.ts";
import { countWaitingBesideExams } from "../../goal/todays_count.ts";
import { currentRoute } from "../../needs.ts";
import { learnNewCards, nextExamToLearnFor } from "../../overview/home/new_exam_content.tsx";
import {
  type CardsOfExam,
  endOfNextDay,
  findCardsToPractiseBeforeExam,
  findExamLeftForToday,
} from "../../practice/controller/exam_goals.ts";
import { isGlobalQueue, type QueueProps } from "../../practice/controller/queue_props.ts";
import type { Practice } from "../../practice/practice.ts";
import { QueueCardCountPicture } from "./card_count_picture.tsx";
import { wayToHelp } from "./help_pages.ts";
import { QueueLoadingCardsMessage } from "./loading_slides.tsx";
import { QueueSlide, type SlideAction, SlidePicture } from "./queue_slide.tsx";
import { StreakRewardLine } from "./streak_reward.tsx";

/** Enough for today, with cards left for who wants more. */
export function GoalReachedScreen({ practice }: { practice: Practice }): ReactElement {
  const { props } = practice;
  const goal = useReactive(() => practice.goal, [practice], "goalReached");
  const { firstGoalTarget, scopeKey, stretchTargets, studiedToday, totalDue: count } = goal;
  const besideExams = useReactive(
    () => (isGlobalQueue(props) ? countWaitingBesideExams(props.knowledgeBaseId) : 0),
    [props],
    "waitingBesideExams",
  );
  // Practice of everything that is due comes to the exams by itself.
  const found = useAsync(async () => {
    // An empty object, not undefined: found then says that the search is over, and the buttons
    // below wait for that.
    if (isGlobalQueue(props)) return {};
    const exams = await getUpcomingExamDecks(props.knowledgeBaseId);
    return { examLeft: await findExamLeftForToday(exams, props.knowledgeBaseId, scopeKey) };
  }, [props, scopeKey]);
  // Undefined both while the search runs and when no exam is left, so the plain slide may come
  // first and then give way to the one about the exam.
  const examLeft = found?.examLeft;
  // The last target in the list that has been passed: with targets of 40 and 80 and 50 answers it
  // is 40, with 30 answers there is none and the slide speaks of the first goal.
  const stretch = stretchTargets.findLast((target) => target <= studiedToday);
  useEffect(() => trackSignificantEvent("HIT_DAILY_TARGET"), []);
  const stop = { label: translate("Enough for today"), run: () => practice.handleExitQueue() };
  // Leaves only this slide and stays in the session, while stop leaves practice altogether.
  const goOn = () => practice.queue.leaveSlide();
  const picture = (
    <QueueCardCountPicture>
      <SlidePicture of={TrophyIcon} isSuccess celebration={stretch ? "Stars" : "Firework"} />
    </QueueCardCountPicture>
  );
  // With an exam left, the main button leads there, and staying here becomes the second choice.
  // That is why the other slide offers no buttons before the search is over.
  if (examLeft) {
    const examName = nameOfExam(examLeft.exam);
    return (
      <QueueSlide
        picture={picture}
        title={translate("{{remaining, number}} {{examName}} cards left for today", {
          remaining: examLeft.count,
          examName,
        })}
        text={translate(
          "The cards here are already past Today's Goal. Practicing your remaining {{examName}} cards instead keeps you on track for the exam.",
          { examName },
        )}
        textForTutor={isShared(examLeft.exam) ? undefined : ""}
        onContinue={{
          label: translate("Practice {{examName}} cards", { examName }),
          // Leaves the present queue for practice of the exam's own deck.
          run: () => examLeft.exam.practiceWithSRS(),
        }}
        onStop={{ label: translate("Keep practicing here"), run: goOn }}
        others={[stop]}
      >
        <StreakRewardLine knowledgeBaseId={props.knowledgeBaseId} />
      </QueueSlide>
    );
  }
  return (
    <QueueSlide
      picture={picture}
      title={
        stretch
          ? translate("{{count, number}} answers: far beyond today's goal", { count: stretch })
          : translate("Today's goal is reached: {{count, number}} cards", { count: firstGoalTarget })
      }
      text={textAboutCardsLeft(besideExams, count)}
      // Until the exams are counted, Enter could mean another way.
      onContinue={found && { label: translate("Go on"), run: goOn }}
      onStop={found && stop}
    >
      <StreakRewardLine knowledgeBaseId={props.knowledgeBaseId} />
      <TodaysFigures knowledgeBaseId={props.knowledgeBaseId} />
    </QueueSlide>
  );
}

function textAboutCardsLeft(besideExams: number, count: number): string {
  // Queues other than the global one pass 0 here, and so get the sentence about all that is due.
  if (besideExams === 1) return translate("One card outside of your exams is still waiting today.");
  return besideExams > 0
    ? translate("{{count, number}} cards outside of your exams are still waiting today.", { count: besideExams })
    : translate("{{count, number}} more are due, if you feel like it.", { count });
}

/** The queue has no item: what was done and when it goes on, or how to make a first card. */
export function QueueEmptyState({ practice }: { practice: Practice }): ReactElement {
  // Undefined until the first look succeeds. If that fails, the loading message stays until a
  // later look brings a result.
  const outlook = useOutlook(practice);
  if (!outlook) return <QueueLoadingCardsMessage message={translate("Checking for cards to practice...")} />;
  // This asks whether there are cards at all, not whether any are due. With none, the slide
  // explains how to make the first one.
  if (outlook.hasCards) return <QueueEndScreen practice={practice} outlook={outlook} />;
  return <QueueNoCardsMessage practice={practice} />;
}

function QueueEndScreen({ outlook, practice }: { outlook: Outlook; practice: Practice }): ReactElement {
  const { props, queue } = practice;
  // Both counts are followed reactively, so title, sentences and buttons stay right if the queue
  // changes while the slide is shown.
  const { numDone, numLeft } = useReactive(
    () => ({ numDone: queue.numDone.get(), numLeft: queue.numRemaining.get() }),
    [queue],
    "endOfQueue",
  );
  // Kept from the first render, since the button clears the stored one before it runs this.
  const [followUp] = useState(getFilteredQueueFollowUp);
  const offersReminder = useReactive(shouldShowStudyReminder, [], "queueShowStudyReminder");
  // Counted once each time the end screen is mounted, not with each new outlook.
  useEffect(() => {
    void recordUsage(Trackables.FlashcardsClearedQueue);
    trackSignificantEvent("EMPTIED_QUEUE");
  }, []);

  // Milliseconds from now. An unknown time counts as 0 and comes out negative, so the sentence
  // about the next card is left out. Each look sets a new outlook and renders again, which keeps
  // the remaining time up to date.
  const next = props.subQueueAllMode ? 0 : (outlook.nextPracticeTime ?? 0) - currentTimeMs();
  // Parts that do not apply are false or undefined and are filtered out before joining. With 3
  // cards left for later, only their number is told and not when the next card comes.
  const sentences = [
    numLeft > 0 && translate("Left for later: {{count, number}}.", { count: numLeft }),
    !numLeft && next > 0 && translate("The next card comes in {{time}}.", { time: formatIntervalDuration(next) }),
    props.noSRS && translate("Your answers were not recorded."),
    followUp?.description,
  ];
  // Cleared first, so that the practice it may open does not find the same follow-up at its end.
  const runFollowUp = () => {
    clearFilteredQueueFollowUp();
    followUp?.run();
  };
  return (
    <QueueSlide
      picture={
        <QueueCardCountPicture>
          <SlidePicture of={CheckIcon} isSuccess celebration={numDone > 0 ? "Confetti" : undefined} />
        </QueueCardCountPicture>
      }
      title={(!numLeft && followUp?.title) || titleFor(numDone, numLeft, props)}
      text={sentences.filter(Boolean).join(" ")}
      onContinue={wayBack(practice)}
      others={[
        ...(followUp ? [{ label: followUp.label, run: runFollowUp }] : []),
        ...waysToGoOn(practice, outlook, numLeft),
        ...(offersReminder ? [{ label: translate("Remind Me"), run: openReminder }] : []),
        ...waysOn(practice, numLeft),
      ]}
    >
      {!props.noSRS && (
        <>
          {numDone > 0 && <StreakRewardLine knowledgeBaseId={props.knowledgeBaseId} />}
          <TodaysFigures knowledgeBaseId={props.knowledgeBaseId} />
        </>
      )}
    </QueueSlide>
  );
}

/**
 * The reminder dialog is loaded only when somebody asks for it.
 */
const openReminder = async () => (await import("./study_reminder.tsx")).openStudyReminder();

function titleFor(numDone: number, numLeft: number, props: QueueProps): string {
  // Must come before the next line, which would say that nothing is due although cards were put
  // off.
  if (numDone === 0 && numLeft > 0) return translate("Done for now");
  if (numDone === 0) return isGlobalQueue(props) ? translate("Nothing is due now") : translate("Nothing is due here");
  if (numDone === 1) return translate("Done: one card");
  return translate("Done: {{count, number}} cards", { count: numDone });
}

/** Who practises within a document has never left it. */
function wayBack(practice: Practice): SlideAction | undefined {
  // The order decides: practice within a document gets no button, an article leads back to its own
  // page, and the rest leave through handleExitQueue.
  const { article, embedded } = practice.props;
  if (embedded) return undefined;
  if (article) {
    const label = translate("Go back to “{{articleName}}”", { articleName: article.title });
    return { label, run: () => pages().open("Article.show", { articleId: article.id }) };
  }
  // The keys are the answers of placeBehindPractice, which picks the label below. The action is
  // the same for all three.
  const labels = {
    home: translate("Go to Flashcard Home"),
    document: translate("Go back to your document"),
    other: translate("Back to my notes"),
  };
  return { label: labels[currentRoute().placeBehindPractice()], run: () => practice.handleExitQueue() };
}

/** What people look for when they are done, unless the way back leads there. */
function waysOn({ props: { article, embedded } }: Practice, numLeft: number): SlideAction[] {
  if (article || embedded) return [];
  const home = { label: translate("Go to Flashcard Home"), run: () => pages().open("Flashcards.home", {}) };
  const writing = { label: translate("Create a Flashcard"), run: writeOnTodaysPage };
  // Home is left out when the way back already leads there, and writing a new card is offered only
  // when none are left for later.
  return [...(currentRoute().placeBehindPractice() === "home" ? [] : [home]), ...(numLeft > 0 ? [] : [writing])];
}

function waysToGoOn(practice: Practice, outlook: Outlook, numLeft: number): SlideAction[] {
  const { beforeExam, dueSoon, examLeft, toLearn, unlearnedCardIds } = outlook;
  const { embedded, knowledgeBaseId, subQueueAllMode, subQueueId } = practice.props;
  // Cards remain and not all of them were put off: going on is then the only way offered, and
  // exams or extra practice wait until these are done.
  if (numLeft > 0 && !practice.queue.isAllLeftForLater) {
    return [{ label: translate("Go on"), run: () => void practice.queue.goOn() }];
  }
  // Built even when the list is empty; the check on its length below decides whether it is shown.
  const unlearned = {
    label: translate("Learn the cards not yet learned ({{count, number}})", { count: unlearnedCardIds.length }),
    run: () => openFilteredQueue(unlearnedCardIds, knowledgeBaseId, { all: true }),
  };
  const again = { label: translate("Practice again"), run: () => void practice.startOver() };
  const everything = {
    label: translate("Practice everything here"),
    // Within a document the host is asked to practise everything in place, since opening the page
    // would lead away from it.
    run: () => (embedded ? embedded.practiseAll() : pages().open("Flashcards.subQueueFull", { id: subQueueId })),
  };
  // The order here is the order of the buttons: new cards and exams first, then cards before their
  // time, then repetition. Whoever already practises everything can only do it again, and without
  // a sub queue neither of the last two is offered.
  return [
    ...(toLearn ? [wayToLearn(toLearn)] : []),
    ...(examLeft ? [wayToExam(examLeft)] : []),
    ...(beforeExam ? [wayToPractiseEarly(beforeExam)] : []),
    ...(dueSoon && !subQueueAllMode ? [wayToThoseDueSoon(dueSoon)] : []),
    ...(unlearnedCardIds.length > 0 ? [unlearned] : []),
    ...(subQueueAllMode ? [again] : subQueueId ? [everything] : []),
  ];
}

/**
 * An exam without a name still gets a phrase that fits into the sentences of the buttons.
 */
const nameOfExam = (exam: ZibObject): string => exam.getExamName() || translate("your exam");

function wayToLearn({ count, exam }: CardsOfExam): SlideAction {
  return {
    label: translate("Learn {{count, number}} new for {{examName}}", { count, examName: nameOfExam(exam) }),
    // The number on the button is also the number that is learned.
    run: () => void learnNewCards(exam, count),
  };
}

function wayToExam({ count, exam }: CardsOfExam): SlideAction {
  return {
    label: translate("Practice for {{examName}}: {{count, number}} left today", { count, examName: nameOfExam(exam) }),
    run: () => exam.practiceWithSRS(),
  };
}

function wayToPractiseEarly({ count, exam }: CardsOfExam): SlideAction {
  const examName = nameOfExam(exam);
  return {
    label:
      count === 1
        ? translate("Practice tomorrow's card for {{examName}} now", { examName })
        : translate("Practice tomorrow's {{count, number}} cards for {{examName}} now", { count, examName }),
    // Reaches to the end of the next day, which is what the label promises with tomorrow's cards.
    run: () => void exam.practiceCardsDueBy(endOfNextDay()),
  };
}

function wayToThoseDueSoon({ count, deck }: CardsDueSoon): SlideAction {
  // One card has its own sentence, because the other one puts a number before a plural.
  return {
    label:
      count === 1
        ? translate("Practice the card that is due within the hour")
        : translate("Practice the {{count, number}} cards that are due within the hour", { count }),
    run: () => void deck.practiceCardsThatWillBecomeDueInAnHour(),
  };
}

/**
 * Does nothing when there is no command for today's note.
 */
const writeOnTodaysPage = () => void featureCommands().actions.todaysNote?.run(new CommandLookup());

function QueueNoCardsMessage({ practice }: { practice: Practice }): ReactElement {
  // In a deck the main button leads back, to where cards can be added; elsewhere it opens today's
  // page for writing. Practice within a document has no way back, so there the button is missing.
  const isDeck = !!practice.props.subQueueId;
  return (
    <QueueSlide
      picture={<SlidePicture of={LayersIcon} />}
      title={
        isDeck
          ? translate("No cards available for practice yet.")
          : translate("Begin practicing by creating your first flashcard!")
      }
      text={translate("In any note, type a question, then >> and the answer. It comes back here on the right day.")}
      onContinue={isDeck ? wayBack(practice) : { label: translate("Create a Flashcard"), run: writeOnTodaysPage }}
      others={wayToHelp(translate("Learn more"), "creating-flashcards")}
    />
  );
}

/** Over all queues and devices. */
function TodaysFigures({ knowledgeBaseId }: { knowledgeBaseId: string }): ReactElement | null {
  // Minutes are rounded but never below 1: 20 seconds show as 1 and 100 seconds as 2. They appear
  // only beside answers, so a day without any does not claim a minute.
  const { answers, days, minutes } = useReactive(
    () => ({
      answers: getQueueActionsTodayIncludingPending(knowledgeBaseId),
      minutes: Math.max(1, Math.round(getTimeInQueueCounter(knowledgeBaseId).getForToday() / 60_000)),
      days: getCurrentStreakDays(knowledgeBaseId),
    }),
    [knowledgeBaseId],
    "todaysFigures",
  );
  // With a streak but no answers today the box still appears, with the days alone.
  if (answers === 0 && days === 0) return null;
  return (
    <div className="mt-6 flex divide-x overflow-hidden rounded-md border zq-clr-background-elevated">
      {answers > 0 && (
        <Figure count={answers}>{answers === 1 ? translate("answer today") : translate("answers today")}</Figure>
      )}
      {answers > 0 && <Figure count={minutes}>{minutes === 1 ? translate("minute") : translate("minutes")}</Figure>}
      {days > 0 && (
        <button
          type="button"
          className="hover:zq-clr-background-tertiary"
          onClick={() => pages().open("Flashcards.streak", {})}
        >
          <Figure count={days}>{days === 1 ? translate("day so far") : translate("days in a row")}</Figure>
        </button>
      )}
    </div>
  );
}

function Figure({ children, count }: { count: number; children: ReactNode }): ReactElement {
  // Both spans are blocks, so the space between them is not seen; it keeps number and word apart
  // where the text is read without the layout. The caller picks singular or plural.
  return (
    <span className="block min-w-[106px] px-3 py-2.5 text-sm zq-clr-content-tertiary">
      <span className="block font-semibold text-xl tabular-nums zq-clr-content-primary">
        {translate("{{count, number}}", { count })}
      </span>{" "}
      {children}
    </span>
  );
}

/**
 * What can be offered once the queue is empty. A field that is absent means that its button or
 * sentence is left out.
 */
interface Outlook {
  /**
   * Also true when nothing is due.
   */
  hasCards: boolean;
  /** When the next card is due, in milliseconds. */
  nextPracticeTime?: number;
  /**
   * Filled only for practice of a deck, otherwise empty.
   */
  unlearnedCardIds: readonly string[];
  /** An exam with new cards for today: what is due does not include them. */
  toLearn?: CardsOfExam;
  dueSoon?: CardsDueSoon;
  /** Another exam than the one practised here. */
  examLeft?: CardsOfExam;
  /** An exam so near that cards of the next day would come too late for it. */
  beforeExam?: CardsOfExam;
}

interface CardsDueSoon {
  deck: ZibObject;
  /**
   * At least 1, since outlookFor leaves out the whole object when there are none.
   */
  count: number;
}

const LOOK_INTERVAL_MS = 60_000;

/** The slide may stand there until the next card is due: then the queue goes on. */
function useOutlook({ props, queue }: Practice): Outlook | undefined {
  const [outlook, setOutlook] = useState<Outlook>();
  useEffect(() => {
    // A look may still be waiting when the slide goes away. It must then neither set state nor
    // refresh a queue that is no longer shown.
    let isOver = false;
    const look = async () => {
      const next = await outlookFor(props);
      if (isOver) return;
      setOutlook(next);
      // The cutoff is in seconds and the time of the next card in milliseconds, hence the factor.
      // A missing time never counts as due.
      const isDue = next.nextPracticeTime && next.nextPracticeTime <= getQueueCutoffSeconds() * 1000;
      // Cards left for later still count as remaining, so they keep the queue from being loaded
      // again by itself.
      if (isDue && queue.numRemaining.getNonReactive() === 0) await queue.queueLoader.refreshItems();
    };
    // A failed look is reported and the last outlook stays on the screen; the next interval or
    // focus tries again.
    const lookNow = () => void look().catch((error) => captureException(error));
    lookNow();
    const interval = setInterval(lookNow, LOOK_INTERVAL_MS);
    // The computer may have slept.
    window.addEventListener("focus", lookNow);
    return () => {
      isOver = true;
      clearInterval(interval);
      window.removeEventListener("focus", lookNow);
    };
  }, [props, queue]);
  return outlook;
}

/**
 * There are three cases: an article or document answers from the local graph alone, practice
 * without a deck looks at the whole collection, and a deck gets the fullest answer, with unlearned
 * cards and those due soon.
 */
async function outlookFor({ article, cardIds, embedded, knowledgeBaseId, subQueueId }: QueueProps): Promise<Outlook> {
  const graph = await getTinyGraphAsync(knowledgeBaseId);
  if (article || embedded) {
    // The worker, which counts in decks, does not have the notes of an article.
    const numberId = getZibCollection(knowledgeBaseId).findOne(subQueueId, { reactive: false })?.[X_NUMBER_ID] ?? 0;
    const hasCards = graph.countCardsInDeckIncludePausedCards(numberId) > 0;
    // Without exams, cards due soon or unlearned ones, the end screen has few buttons left to
    // offer here.
    return { hasCards, nextPracticeTime: graph.deckNextPracticeTime(numberId, 0), unlearnedCardIds: [] };
  }
  const exams = await getUpcomingExamDecks(knowledgeBaseId);
  // Falsy without a sub queue and also when the deck is not found; both are then treated as
  // practice of the whole collection.
  const deck = subQueueId && (await getZibCollection(knowledgeBaseId).findOneAsync(subQueueId));
  if (!deck) {
    const hasCards = graph.hasNonzeroPresentCards();
    if (cardIds) {
      // A chosen list has no next time of its own, so the slide names none and the queue is not
      // refreshed while it waits.
      return { hasCards, unlearnedCardIds: [], examLeft: await findExamLeftForToday(exams, knowledgeBaseId) };
    }
    const [toLearn, beforeExam, today] = await Promise.all([
      nextExamToLearnFor(exams),
      findCardsToPractiseBeforeExam(exams),
      countCardsOfToday(knowledgeBaseId),
    ]);
    // Others are due, but the user wants none of them today.
    const numNotWanted = graph.todaysCardsCount(currentTimeMs(), Number.POSITIVE_INFINITY) - today.total;
    // With 50 cards counted in the graph and a total of 30 for today, 20 is passed on. Should
    // today's total be the larger one, the result is 0 and not a negative number.
    const nextPracticeTime = graph.globalNextPracticeTime(Math.max(0, numNotWanted));
    return { hasCards, nextPracticeTime, unlearnedCardIds: [], toLearn, beforeExam };
  }
  // These run side by side. If one fails, the whole outlook fails and useOutlook reports it. The
  // names on the left must keep the order of the calls.
  const [examLeft, beforeExam, numCards, nextPracticeTime, unlearnedCardIds, numDueSoon] = await Promise.all([
    findExamLeftForToday(exams, knowledgeBaseId, deck._id),
    findCardsToPractiseBeforeExam([deck]),
    deck.countOfActiveCardsInDeckFromTinyGraphIncludePausedCards(),
    deck.deckNextPracticeTime(),
    deck.notYetLearnedCardIdsInDeck(),
    deck.cardsThatWillBecomeDueInAnHourCount(),
  ]);
  const dueSoon = numDueSoon > 0 ? { deck, count: numDueSoon } : undefined;
  // Unlearned cards are added, so that a deck with 0 active and 5 unlearned cards gets the end
  // screen with its button to learn them, not the advice to create a first card.
  const hasCards = numCards + unlearnedCardIds.length > 0;
  return { hasCards, nextPracticeTime, unlearnedCardIds, dueSoon, examLeft, beforeExam };
}

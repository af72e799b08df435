/*
 * Chooses the slide for a queue item by its QueueType and holds the smaller checkpoints itself. A
 * checkpoint turns the item into title, text and picture, and its buttons call back into the
 * queue: some simply leave the slide, others first record a setting or give the queue an answer.
 * Enter goes to onContinue and Escape to onStop, so which action gets which place decides what the
 * keys do. Where the second button would start practice, Escape is switched off.
 */
import type { ReactElement } from "react";
import { getQueueActionsTodayIncludingPending } from "#client/cards/goals/daily_goal.ts";
import { titleOrUntitledAsyncReactive } from "#client/model/zib/title_with_references.ts";
import { translate } from "#client/runtime/translate.ts";
import { FastSession } from "#client/settings/fast_session.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { CheckIcon, LockIcon, TargetIcon } from "#client/ui/icons/icons.ts";
import { GraduationCapMascot } from "#client/ui/mascot/graduation_cap_mascot.tsx";
import { aboutGradingButtons, GradingModePicker } from "../../practice/grading_choice/grading_mode_picker.tsx";
import type { Practice } from "../../practice/practice.ts";
import type { SelectTopicItem, SlideItem, WithheldCardsItem } from "../../queue_items.ts";
import { queueSettings } from "../../queue_settings.ts";
import { SignUpSlide } from "../guest/sign_up_slide.tsx";
import { QueueCardCountPicture } from "./card_count_picture.tsx";
import { GoalReachedScreen } from "./end_screens.tsx";
import { ExamWarningsSlide } from "./exam_warnings_slide.tsx";
import { ExtraCheckSlide } from "./extra_check_slide.tsx";
import { LeechSlide } from "./leech_slide.tsx";
import { LoadingFailedSlide, QueueLoadingCardsMessage } from "./loading_slides.tsx";
import { QueueSlide, type SlideAction, SlidePicture } from "./queue_slide.tsx";

/**
 * Slide takes the whole union of items. The checkpoints name the one kind they need, which the
 * switch has narrowed by then.
 */
interface SlideProps<Item = SlideItem> {
  item: Item;
  practice: Practice;
}

/** What stands in place of a card while the queue waits for something, or for somebody. */
export function Slide({ item, practice }: SlideProps): ReactElement {
  const { queue } = practice;
  // There is no default case. As the return type has no undefined, a QueueType added to the union
  // without a case here fails type checking instead of drawing nothing.
  switch (item.QueueType) {
    case "Loading":
      // Trying again is leaving the failed slide; there is no separate call for loading once more.
      if (item.hasFailed) return <LoadingFailedSlide onRetry={() => queue.leaveSlide()} />;
      // A loadedCount of zero means that no card has come yet, and only then does the wait begin
      // with a skeleton.
      return <QueueLoadingCardsMessage message={item.message} isInitialLoading={queue.queueLoader.loadedCount === 0} />;
    case "GoalReached":
      return <GoalReachedScreen practice={practice} />;
    case "ExamWarnings":
      return <ExamWarningsSlide practice={practice} />;
    case "PracticeBuried":
      return <PracticeBuriedCheckpoint item={item} practice={practice} />;
    case "PrivateCards":
      return <PrivateCardsCheckpoint item={item} practice={practice} />;
    case "OfflineCards":
      // Enter leaves the cards for later, and practising them takes a click on the second button.
      // With escapeStopsLearning left at true, Escape would run practiceWithheldCards.
      return (
        <QueueSlide
          picture={<GraduationCapMascot pose="confused" size={96} decorative />}
          title={translate("Offline Mode")}
          text={translate("Your cards with images will become available when you reconnect.")}
          onContinue={leaveForLater(practice)}
          onStop={{ label: translate("Practice all the same"), run: () => queue.practiceWithheldCards() }}
          escapeStopsLearning={false}
        />
      );
    // Both kinds share one checkpoint, which reads the QueueType again to choose its words.
    case "ExtraNewCards":
    case "ExtraStaleCards":
      return <ExtraCardsCheckpoint item={item} practice={practice} />;
    // This end of a phase and the next one differ in their title only.
    case "EndExamPractice":
      return <EndOfPhaseCheckpoint title={translate("Your exam cards are done for today")} practice={practice} />;
    case "TransitionOutOfActive":
      return <EndOfPhaseCheckpoint title={translate("What you are studying is done for today")} practice={practice} />;
    case "SelectTopic":
      return <SelectTopicCheckpoint item={item} practice={practice} />;
    case "Leech":
      return <LeechSlide item={item} practice={practice} />;
    case "LessonCheck":
      return <ExtraCheckSlide item={item} practice={practice} />;
    case "GradingButtonsChoice":
      return <GradingButtonsChoice practice={practice} />;
    case "SignUpToSaveProgress":
      return <SignUpToSaveProgressCheckpoint practice={practice} />;
  }
}

/**
 * Shared by the slides about buried, private and offline cards. It just leaves the slide and calls
 * none of the methods that bring the withheld cards into practice.
 */
const leaveForLater = ({ queue }: Practice): SlideAction => ({
  label: translate("Leave for later"),
  run: () => queue.leaveSlide(),
});

function PracticeBuriedCheckpoint({
  item: { numCards: count },
  practice,
}: SlideProps<WithheldCardsItem>): ReactElement {
  // The picture is hidden from screen readers, so the title repeats the count. One card has a
  // sentence of its own; 12 gives "12 cards are left whose answers you have just seen".
  return (
    <QueueSlide
      picture={
        <QueueCardCountPicture>
          <SlidePicture of={count} />
        </QueueCardCountPicture>
      }
      title={
        count === 1
          ? translate("One card is left whose answer you have just seen")
          : translate("{{count, number}} cards are left whose answers you have just seen", { count })
      }
      text={translate("Remembering helps more after a while: later today or tomorrow.")}
      onContinue={leaveForLater(practice)}
      onStop={{ label: translate("Practice now"), run: () => practice.queue.practiceBuriedCards() }}
      escapeStopsLearning={false}
    />
  );
}

/** The day has had as many of them as the user wants by default. */
function ExtraCardsCheckpoint({ item, practice: { queue } }: SlideProps<WithheldCardsItem>): ReactElement {
  const { numCards: count, QueueType } = item;
  // Whatever isn't ExtraNewCards is worded as overdue. That holds because Slide sends just the two
  // extra kinds here; a third would need words of its own.
  const areNew = QueueType === "ExtraNewCards";
  // One new card gives "Practice one more new card?", and five stale ones give "Practice 5 more
  // overdue cards?". Whole sentences are translated, since number and kind can change more than
  // one word in another language.
  const title = areNew
    ? count === 1
      ? translate("Practice one more new card?")
      : translate("Practice {{count, number}} more new cards?", { count })
    : count === 1
      ? translate("Practice one more overdue card?")
      : translate("Practice {{count, number}} more overdue cards?", { count });
  // Both buttons answer through answerAboutExtraCards and don't call leaveSlide, so a refusal
  // reaches the queue as false. Unlike on the slides for withheld cards, Enter means yes here.
  // Escape is off, so "Not today" has to be clicked.
  return (
    <QueueSlide
      picture={
        <QueueCardCountPicture>
          <SlidePicture of={CheckIcon} isSuccess />
        </QueueCardCountPicture>
      }
      title={title}
      text={
        areNew
          ? translate("You have learned as many new cards as you want on a day. Each one comes back in the next days.")
          : translate("You have practiced as many overdue cards as you want on a day.")
      }
      onContinue={{ label: translate("Practice them"), run: () => queue.answerAboutExtraCards(true) }}
      onStop={{ label: translate("Not today"), run: () => queue.answerAboutExtraCards(false) }}
      escapeStopsLearning={false}
    />
  );
}

function PrivateCardsCheckpoint({ item: { numCards: count }, practice }: SlideProps<WithheldCardsItem>): ReactElement {
  // The flag is set before the slide is left, so that it is already on when the queue moves on. In
  // the other order the queue could still go by the old value.
  const showPrivateContent = () => {
    FastSession.shouldDisplayPrivateZib.set(true);
    practice.queue.leaveSlide();
  };
  // Showing private notes affects more than this queue, so it sits on the second button with
  // Escape switched off, while Enter leaves the cards alone.
  return (
    <QueueSlide
      picture={<SlidePicture of={LockIcon} />}
      title={
        count === 1
          ? translate("One private card is left")
          : translate("{{count, number}} private cards are left", { count })
      }
      text={translate("To practice them, this window shows private notes until it is closed.")}
      onContinue={leaveForLater(practice)}
      onStop={{ label: translate("Show and practice"), run: showPrivateContent }}
      escapeStopsLearning={false}
    />
  );
}

/**
 * Escape keeps its usual meaning here: the second button leaves practice through handleExitQueue,
 * while Enter goes on with the queue.
 */
function EndOfPhaseCheckpoint({ practice, title }: { practice: Practice; title: string }): ReactElement {
  const done = useCardsToday(practice);
  // Read reactively like the number done, so both numbers in the text follow changes while the
  // slide is open.
  const left = useReactive(() => practice.goal.totalDue, [practice], "cardsLeft");
  return (
    <QueueSlide
      picture={
        <QueueCardCountPicture>
          <SlidePicture of={CheckIcon} isSuccess />
        </QueueCardCountPicture>
      }
      title={title}
      text={translate("Practiced today: {{done, number}}. Cards that are due: {{left, number}}.", { done, left })}
      onContinue={{ label: translate("Go on"), run: () => practice.queue.leaveSlide() }}
      onStop={{ label: translate("Enough for today"), run: () => practice.handleExitQueue() }}
    />
  );
}

function SelectTopicCheckpoint({ item: { topics }, practice }: SlideProps<SelectTopicItem>): ReactElement {
  const { queue } = practice;
  // The names are worked out in the order of topics, and the buttons below look them up by the
  // same index. Filtering or sorting one list without the other would put names on the wrong
  // topics.
  const names = useReactive(() => topics.map(({ zib }) => titleOrUntitledAsyncReactive(zib)), [topics], "topics");
  // There is no onContinue, so Enter has no action to run. A topic button passes its clusterId to
  // selectTopic, while "Anything", also on Escape, leaves the slide without choosing.
  return (
    <QueueSlide
      picture={<SlidePicture of={TargetIcon} />}
      title={translate("What would you like to practice next?")}
      onStop={{ label: translate("Anything"), run: () => queue.leaveSlide() }}
    >
      <div className="mt-6 grid w-full grid-cols-2 gap-2.5">
        {topics.map(({ clusterId, numCards }, i) => (
          <button
            key={clusterId}
            type="button"
            className="flex items-center gap-3 rounded-md border px-3.5 py-2.5 text-start font-medium text-md zq-clr-background-elevated hover:zq-clr-border-accent"
            onClick={() => queue.selectTopic(clusterId)}
          >
            <span className="min-w-0 flex-1 truncate">{names[i]}</span>{" "}
            <span className="font-normal tabular-nums zq-clr-content-tertiary">{numCards}</span>
          </button>
        ))}
      </div>
    </QueueSlide>
  );
}

function GradingButtonsChoice({ practice }: { practice: Practice }): ReactElement {
  // Going on records that the choice has been made, even if the picker was left as it was. The
  // write is not awaited before the slide is left.
  const goOn = () => {
    void queueSettings.hasChosenBeautifulQueueGradingButtons.set(true);
    practice.queue.leaveSlide();
  };
  // The picker gets the fields of gradedQueue as its props, so a field renamed there has to fit
  // what the picker expects.
  return (
    <QueueSlide
      title={translate("Grading buttons")}
      text={aboutGradingButtons()}
      onContinue={{ label: translate("Go on"), run: goOn }}
    >
      <div className="mt-6 w-full">
        <GradingModePicker {...practice.gradedQueue} layout="side-by-side" />
      </div>
    </QueueSlide>
  );
}

function SignUpToSaveProgressCheckpoint({ practice }: { practice: Practice }): ReactElement {
  // The hook is called while the props are built, which is allowed because it happens in each
  // render without a condition. Asking later just leaves the slide and stores nothing here.
  return <SignUpSlide cardsToday={useCardsToday(practice)} onAskLater={() => practice.queue.leaveSlide()} />;
}

function useCardsToday({ props: { knowledgeBaseId } }: Practice): number {
  // Depends on the knowledge base alone, so another practice object for the same one doesn't set
  // up a new read.
  return useReactive(() => getQueueActionsTodayIncludingPending(knowledgeBaseId), [knowledgeBaseId], "cardsToday");
}

/*
 * Shows the closing slide of a practice run and keeps looking whether more cards have come due.
 * `useOutlook` fetches the outlook at once and then by interval; until the first result nothing is
 * drawn. The numbers of the run come reactively from the queue. From both `FinishedQueue` chooses
 * between the invitation to write a first card and the summary, whose buttons lead back or further
 * on. When a card is due and the queue is empty, the loader is told to refresh.
 */
import { type ReactElement, useEffect, useState } from "react";
import { getQueueCutoffSeconds } from "#client/cards/learning_days.ts";
import { getCurrentStreakDays } from "#client/cards/practice.ts";
import { formatIntervalDuration } from "#client/cards/scheduling/interval_text.ts";
import { checkFreeStreakDay } from "#client/cards/streaks/free_day.ts";
import { CommandLookup } from "#client/editor/commands/command_lookup.ts";
import { featureCommands } from "#client/editor/commands/needs.ts";
import { pages } from "#client/model/decks/needs.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import { getTinyGraphAsync } from "#client/model/zib/zib_lookup.ts";
import { currentTimeMs } from "#client/runtime/app_clock.ts";
import { translate } from "#client/runtime/translate.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { CheckIcon, LayersIcon } from "#client/ui/icons/icons.ts";
import type { Practice } from "./practice.ts";
import { QueueSlide, type SlideAction, SlidePicture } from "./slides.tsx";

interface Outlook {
  hasCards: boolean;
  /** When the next card is due, in milliseconds. */
  nextPracticeTime?: number;
}

const LOOK_INTERVAL_MS = 60_000;

/** The end of a run: what was done, and when it goes on. */
export function FinishedQueue({ practice }: { practice: Practice }): ReactElement | null {
  const { queue, scope } = practice;
  const { numDone, numLeft, streakDays } = useReactive(
    () => ({
      numDone: queue.numDone.get(),
      numLeft: queue.numRemaining.get(),
      streakDays: getCurrentStreakDays(scope.knowledgeBaseId),
    }),
    [practice],
    "finishedQueue",
  );
  const outlook = useOutlook(practice);
  // Nothing is drawn before the first look, or the invitation for users without cards could flash
  // up for everyone.
  if (!outlook) return null;
  if (!outlook.hasCards) return <NoCards />;

  // Stays undefined when no next time is known. For a time already past it is negative, and the
  // sentence is left out as well.
  const next = outlook.nextPracticeTime && outlook.nextPracticeTime - currentTimeMs();
  const nextText =
    next && next > 0 ? translate("The next card comes in {{time}}.", { time: formatIntervalDuration(next) }) : "";
  const leftText = numLeft > 0 ? translate("Left for later: {{count, number}}.", { count: numLeft }) : "";
  return (
    <QueueSlide
      picture={<SlidePicture icon={CheckIcon} isSuccess />}
      title={titleFor(numDone, !!scope.subQueueId)}
      text={
        <>
          {streakDays > 1 && <StreakLink days={streakDays} />} {leftText} {nextText}
        </>
      }
      onContinue={
        scope.subQueueId
          ? {
              label: translate("Back to the document"),
              // The branch has checked `subQueueId`, but the compiler does not carry that into the
              // callback.
              run: () => void openZib(scope.knowledgeBaseId, scope.subQueueId!),
            }
          : { label: translate("Back to my notes"), run: () => pages().open("FlashcardsClose", {}) }
      }
      onOther={wayToGoOn(practice, numLeft)}
    />
  );
}

/**
 * Cards left over come first. Practising everything is offered only in a document, and not when
 * this run already did so.
 */
function wayToGoOn({ queue, scope }: Practice, numLeft: number): SlideAction | undefined {
  if (numLeft > 0) return { label: translate("Go on"), run: () => void queue.goOn() };
  if (!scope.subQueueId || scope.subQueueAllMode) return undefined;
  return {
    label: translate("Practise everything here"),
    run: () => pages().open("Flashcards.subQueueFull", { id: scope.subQueueId }),
  };
}

function StreakLink({ days }: { days: number }): ReactElement {
  return (
    <button
      type="button"
      className="hover:zq-clr-content-primary hover:underline"
      onClick={() => pages().open("Flashcards.streak", {})}
    >
      {translate("{{days, number}} days in a row.", { days })}
    </button>
  );
}

function titleFor(numDone: number, isDeck: boolean): string {
  if (numDone === 0) return isDeck ? translate("Nothing is due here") : translate("Nothing is due now");
  if (numDone === 1) return translate("Done: one card");
  return translate("Done: {{count, number}} cards", { count: numDone });
}

function NoCards(): ReactElement {
  return (
    <QueueSlide
      picture={<SlidePicture icon={LayersIcon} />}
      title={translate("Begin practicing by creating your first flashcard!")}
      text={translate("In any note, type a question, then >> and the answer. It comes back here on the right day.")}
      onContinue={{ label: translate("Create a Flashcard"), run: writeOnTodaysPage }}
    />
  );
}

/** With the caret in a line. */
function writeOnTodaysPage(): void {
  // Where the action is not registered, the click does nothing.
  void featureCommands().actions.todaysNote?.run(new CommandLookup());
}

async function openZib(knowledgeBaseId: string, zibId: string): Promise<void> {
  // A document that is no longer found is passed over in silence.
  await (await getZibCollection(knowledgeBaseId).findOneAsync(zibId))?.zoomIntoZib();
}

/** The slide may stand there until the next card is due: then the queue goes on. */
function useOutlook({ queue, scope }: Practice): Outlook | undefined {
  const [outlook, setOutlook] = useState<Outlook>();
  useEffect(() => {
    // Belongs to this run of the effect. A look that ends after the slide is gone, or after the
    // scope has changed, must not set an outlook or refresh the queue.
    let isOver = false;
    const look = async () => {
      const next = await outlookFor(scope.knowledgeBaseId, scope.subQueueId);
      if (isOver) return;
      setOutlook(next);
      // The cutoff comes in seconds, the practice time in milliseconds: a cutoff of 5,000 is
      // compared as 5,000,000.
      const isDue = next.nextPracticeTime && next.nextPracticeTime <= getQueueCutoffSeconds() * 1000;
      // Cards left for later keep the slide in place, since the user decides with the button when
      // to go on. The count is read without subscribing, as this runs outside a reactive read.
      if (isDue && queue.numRemaining.getNonReactive() === 0) await queue.loader.refreshItems();
    };
    // Checked once per run of the effect, not with each look, and only for the queue that is not
    // bound to a document.
    if (!scope.subQueueId) void checkFreeStreakDay(scope.knowledgeBaseId);
    void look();
    const interval = setInterval(() => void look(), LOOK_INTERVAL_MS);
    // Stops the interval as well; otherwise each change of the scope would leave one more timer
    // looking.
    return () => {
      isOver = true;
      clearInterval(interval);
    };
  }, [queue, scope]);
  return outlook;
}

async function outlookFor(knowledgeBaseId: string, subQueueId: string | undefined): Promise<Outlook> {
  const graph = await getTinyGraphAsync(knowledgeBaseId);
  const deck = subQueueId && (await getZibCollection(knowledgeBaseId).findOneAsync(subQueueId));
  // Without a document, or when its id finds none, the time for the whole knowledge base is taken.
  const nextPracticeTime = deck ? await deck.deckNextPracticeTime() : graph.globalNextPracticeTime(0);
  // `hasCards` asks the graph of the knowledge base, not the document. A document without cards
  // therefore gets "Nothing is due here", and the invitation appears only when the graph has none.
  return { hasCards: graph.hasNonzeroPresentCards(), nextPracticeTime };
}

/*
 * Opens a Practice for the scope in the props, shows whatever its queue has come to, and closes it
 * again when the scope changes or the page goes away. Queue owns that lifetime in an effect and
 * lists the practice in openPractices, where the top bar finds it. PracticeView then follows the
 * reactive card, goal and item, and chooses between editor, card, slide and end screen. A subqueue
 * id that finds nothing in the collection replaces the queue with a message.
 */
import { type ReactElement, useEffect, useRef, useState } from "react";
import { keyHintOf } from "#client/editor/keys/key_bindings.ts";
import { pages } from "#client/model/decks/needs.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import { translate } from "#client/runtime/translate.ts";
import { CURRENT_KNOWLEDGE_BASE, resolveKnowledgeBaseId } from "#client/storage/ids/knowledge_base_id.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { EmptyState } from "#client/ui/controls/empty_state.tsx";
import { ProgressBar } from "#client/ui/controls/progress_bar.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { MultipleChoiceCard } from "../card/multiple_choice_card.ts";
import type { QueueCard } from "../card/queue_card.ts";
import { TypedAnswerCard } from "../card/typed_answer_card.ts";
import type { PracticeScope } from "../controller/due_cards.ts";
import type { GoalDisplayInfo } from "../goal/goal_display.ts";
import { isCardItem } from "../queue_items.ts";
import { queueSettings } from "../queue_settings.ts";
import { CardEditor } from "./card_editor.tsx";
import { CardView } from "./card_view.tsx";
import { FinishedQueue } from "./finished_queue.tsx";
import { GradingButtons } from "./grading_buttons.tsx";
import { KeyLine } from "./key_line.tsx";
import { openPractices, Practice } from "./practice.ts";
import { Slide } from "./slides.tsx";
import { TypedAnswerField } from "./typed_answer_views.tsx";
import { useQueueKeys } from "./use_queue_keys.ts";

/**
 * cardIds is left out because the page reads the ids from local storage itself when filtered is
 * set. knowledgeBaseId becomes optional: it falls back to the current one and is resolved to an id
 * before a Practice sees it.
 */
export interface QueuePageProps extends Omit<PracticeScope, "cardIds" | "knowledgeBaseId"> {
  knowledgeBaseId?: string;
  /** Practises the cards that were chosen elsewhere and left for this page. */
  filtered?: boolean;
  /** Another number each time the user asks for this page: a queue that had ended goes on. */
  visit?: number;
}

/**
 * Whoever leaves cards for this page must store a JSON array of ids under this same key.
 */
const FILTERED_CARDS_KEY = "queueFilteredCardIds";

/** Practice from the first card to the end. */
export function QueuePage(props: QueuePageProps): ReactElement | null {
  // While the lookup runs the deck counts as present, so the queue starts without waiting for it.
  return useIsDeckMissing(props) ? <MissingDeck /> : <Queue {...props} />;
}

function Queue(props: QueuePageProps): ReactElement | null {
  const {
    filtered,
    knowledgeBaseId = CURRENT_KNOWLEDGE_BASE,
    noSRS,
    showInOrder,
    subQueueAllMode,
    subQueueId,
    visit,
  } = props;
  const [practice, setPractice] = useState<Practice>();
  // Practice starts computations in its constructor, so it is made in an effect, whose cleanup can
  // stop them, and not while rendering. A change in one of the dependencies closes the old
  // practice and opens a new one; visit is not among them, so a new visit keeps the queue.
  useEffect(() => {
    // Nothing stored gives an empty list, which is not the same as undefined: Practice treats a
    // scope with a list, even an empty one, as a selection and doesn't tell the sidebar its count.
    const cardIds = filtered ? (JSON.parse(localStorage.getItem(FILTERED_CARDS_KEY) ?? "[]") as string[]) : undefined;
    const owner = resolveKnowledgeBaseId(knowledgeBaseId);
    const opened = new Practice({ knowledgeBaseId: owner, subQueueId, cardIds, subQueueAllMode, showInOrder, noSRS });
    if (subQueueId && showInOrder) void queueSettings.numTimesUsedPracticeInOrder.set((count) => count + 1);
    setPractice(opened);
    // A new array, because openPractices compares with Object.is and would not notice a push into
    // the old one.
    openPractices.set([...openPractices.getNonReactive(), opened]);
    return () => {
      // Taken off the list before it is closed, so that readers of the list turn to another
      // practice first. Removal goes by identity and leaves other open practices in place.
      openPractices.set(openPractices.getNonReactive().filter((each) => each !== opened));
      opened.close();
    };
  }, [filtered, knowledgeBaseId, noSRS, showInOrder, subQueueAllMode, subQueueId]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: with each visit
  useEffect(() => void practice?.queue.goOn(), [visit]);
  // Empty on the first render, until the effect above has set the practice.
  return practice ? <PracticeView practice={practice} /> : null;
}

function useIsDeckMissing({ knowledgeBaseId = CURRENT_KNOWLEDGE_BASE, subQueueId }: QueuePageProps): boolean {
  const [isMissing, setMissing] = useState(false);
  useEffect(() => {
    // Without a subqueue there is no deck to look for.
    if (!subQueueId) return;
    void getZibCollection(knowledgeBaseId)
      .findOneAsync(subQueueId)
      .then((deck) => setMissing(!deck));
  }, [knowledgeBaseId, subQueueId]);
  return isMissing;
}

function MissingDeck(): ReactElement {
  return (
    <EmptyState
      className="pt-[20vh]!"
      title={translate("This folder does not exist.")}
      action={<Button onClick={() => pages().open("Notes", {})}>{translate("Return to notes table")}</Button>}
    />
  );
}

function PracticeView({ practice }: { practice: Practice }): ReactElement {
  const { queue } = practice;
  const page = useRef<HTMLDivElement>(null);
  // Card, goal and item are read in one function, so a render gets them from the same state of the
  // queue.
  const { card, goal, item } = useReactive(
    () => ({ card: practice.card, goal: practice.goal, item: queue.currentCard }),
    [practice],
    "practice",
  );
  // True only while the card being edited is still the current one; when the queue moves on, the
  // editor gives way by itself.
  const isEditing = useReactive(() => practice.isEditing, [practice], "isEditing");
  useQueueKeys(page, practice, card);
  // The goal may ask for more than is due.
  const isAllDone = !item && goal.totalDue === 0 && goal.studiedToday > 0;
  // The tabIndex of -1 lets useQueueKeys put the focus on the page by script without making it a
  // tab stop.
  return (
    <div ref={page} tabIndex={-1} className="flex h-full flex-col zq-clr-background-secondary outline-none">
      <ProgressBar
        className="shrink-0 rounded-none"
        color="success"
        percentage={isAllDone ? 100 : percentageOf(goal)}
        aria-label={translate("Today's goal")}
      />
      <div className="min-h-0 flex-1 overflow-y-auto px-6">
        <div className="mx-auto flex min-h-full max-w-[640px] flex-col pt-[11vh]">
          {card && isEditing ? (
            <CardEditor card={card} onDone={() => practice.endEditing()} />
          ) : card ? (
            <CardWithControls key={card.item.cardId} card={card} practice={practice} />
          ) : item && !isCardItem(item) ? (
            <Slide item={item} practice={practice} />
          ) : (
            <FinishedQueue practice={practice} />
          )}
        </div>
      </div>
    </div>
  );
}

/** A goal that was reached stays so, however many cards are left. */
function percentageOf({ goalTarget, isFirstGoalDone, studiedToday }: GoalDisplayInfo): number {
  if (isFirstGoalDone) return 100;
  // 5 studied of a target of 20 gives 25. A target of 0 gives 0 instead of a division by zero.
  return goalTarget > 0 ? (studiedToday / goalTarget) * 100 : 0;
}

function CardWithControls({ card, practice }: { card: QueueCard; practice: Practice }): ReactElement {
  // Decides between the reveal control and the grades. The line of keys stays away while an answer
  // is still to be typed.
  const isRevealed = useReactive(() => card.isRevealed, [card], "isRevealed");
  return (
    <>
      <CardView card={card} />
      {/* A long answer scrolls behind the buttons. */}
      <div className="sticky bottom-0 zq-clr-background-secondary pt-[18px] pb-4">
        {isRevealed ? <GradingButtons card={card} scope={practice.scope} /> : <RevealButton card={card} />}
        {(isRevealed || !(card instanceof TypedAnswerCard)) && (
          <KeyLine card={card} practice={practice} isRevealed={isRevealed} />
        )}
      </div>
    </>
  );
}

function RevealButton({ card }: { card: QueueCard }): ReactElement {
  // A typed answer is revealed by checking what was written, so the card gets a form in place of a
  // button.
  if (card instanceof TypedAnswerCard) return <TypedAnswerField card={card} />;
  const look = "h-[55px] w-full rounded-md! zq-clr-background-elevated! text-md!";
  // With one right answer the button gives up. With several, the same place holds "Check Answer",
  // which reveals the card with the choices made so far.
  if (card instanceof MultipleChoiceCard && card.hasOneAnswer) {
    return (
      <Button className={look} shortcut={keyHintOf("QueueRevealMultipleChoiceAnswer")} onClick={() => card.giveUp()}>
        {translate("I don't know")}
      </Button>
    );
  }
  return (
    <Button className={look} shortcut="Space" onClick={() => card.reveal()}>
      {card instanceof MultipleChoiceCard ? translate("Check Answer") : translate("Show answer")}
    </Button>
  );
}

/*
 * Starts practice from a Zib, and works out which Zibs a queue of it covers. The plain entries
 * only open a route with the id of the Zib, and the page finds the cards. The others choose the
 * cards first and hand their ids to openFilteredQueue, which leaves them in local storage for the
 * page that it opens. Nothing here writes to a Zib.
 */
import { DeckStatus } from "#client/records/deck_status.ts";
import { EmbeddedSearchKind } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { FastSession } from "#client/settings/fast_session.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { localStorageIfAny } from "#libs/shared/local_storage.ts";
import { defineZibMethods, type ZibObject } from "../zib/zib_object.ts";
import { pages } from "./needs.ts";

interface QueueOptions {
  /** Also the cards that are not due. */
  all?: boolean;
  /** The order of the document. */
  ordered?: boolean;
  /** Answers change nothing. */
  noSRS?: boolean;
  /** The exam that the cards are learnt for. */
  examId?: string;
}

/** Beginning to practise from a Zib. Any Zib can be practised as a deck. */
export interface PracticeEntries {
  /** What is due. */
  practiceWithSRS(includePaused?: boolean): void;
  /** Everything. */
  practiceAll(includePaused?: boolean): void;
  practiceAllInOrder(): void;
  /** In these two, answers change nothing. */
  practiceAllWithoutSRS(includePaused?: boolean): void;
  practiceAllInOrderWithoutSRS(): void;
  practiceAllNewCards(options?: { includeNeedToLearnCards?: boolean }): Promise<void>;
  /** These two practise cards before their time. */
  practiceCardsThatWillBecomeDueInAnHour(): Promise<void>;
  practiceCardsDueBy(time: number): Promise<void>;
  openFlashcardPage(): void;

  /** The Zibs whose cards a queue of this one covers, in the order of the document. */
  allZibInFolderQueue(options?: { dontIncludeReferences?: boolean }): Promise<ZibObject[]>;
  showQueueCounter(): boolean;
  expandedInQueue(): boolean;
}

declare module "../zib/zib_object.ts" {
  interface ZibObject extends PracticeEntries {}
}

const { EMBEDDED_SEARCH_ID, QUEUE_IS_EXPANDED_RAW } = ZibFieldKeys;
/** The page of a chosen list finds its cards here. */
const FILTERED_CARDS_KEY = "queueFilteredCardIds";

defineZibMethods<PracticeEntries>(
  {},
  {
    practiceWithSRS(includePaused = false) {
      pages().open("Flashcards.subQueue", { id: this._id, includePaused });
    },
    practiceAll(includePaused = false) {
      pages().open("Flashcards.subQueueFull", { id: this._id, includePaused });
    },
    practiceAllInOrder() {
      pages().open("Flashcards.subQueueOrdered", { id: this._id });
    },
    practiceAllWithoutSRS(includePaused = false) {
      pages().open("Flashcards.subQueueFullNoSRS", { id: this._id, includePaused });
    },
    practiceAllInOrderWithoutSRS() {
      pages().open("Flashcards.subQueueOrderedNoSRS", { id: this._id });
    },
    // Fetches cards whether due or not and then keeps the new ones. They open without the all
    // option, unlike the two methods below.
    async practiceAllNewCards({ includeNeedToLearnCards } = {}) {
      const cards = await this.allCardsInDeck({ onlyDueCards: false, includeNeedToLearnCards });
      const cardIds = cards.filter((card) => card.isNew()).map(({ _id }) => _id);
      openFilteredQueue(cardIds, this.owner);
    },
    async practiceCardsThatWillBecomeDueInAnHour() {
      // These cards are not due yet, so the queue has to be opened with all.
      openFilteredQueue(cardIdsOf(await this.cardsThatWillBecomeDueInAnHour()), this.owner, { all: true });
    },
    async practiceCardsDueBy(time) {
      openFilteredQueue(cardIdsOf(await this.allCramItems({ queueCutoffDate: time })), this.owner, { all: true });
    },
    openFlashcardPage() {
      // Starts from the default filter, so that whatever the user filtered by before is dropped
      // and only this document remains. It is set before the page opens.
      FastSession.cardTableFilter.set({ ...FastSession.cardTableFilter.defaultValue, documents: [this._id] });
      pages().open("Cards", { id: this._id });
    },

    async allZibInFolderQueue({ dontIncludeReferences } = {}) {
      // The walk starts from this Zib and its sources, and from the type children and sources of
      // each of these. Sources are thus followed two steps, not further.
      const roots = [this, ...(await this.getSourcesAsync())];
      const around = await Promise.all(
        roots.map(async (root) => [root, ...(await root.typeChildrenZibAsync()), ...(await root.getSourcesAsync())]),
      );
      // The Zib itself is exempt, otherwise a paused deck could not be practised on its own.
      // Others that end the queue are still listed, without what is below them.
      const shouldStop = (zib: ZibObject) => zib._id !== this._id && endsQueue(zib);
      const options = { recurseTable: true, mainDocId: this._id, recurseNestedPortals: true, shouldStop };
      const below = await Promise.all(
        around.flat().map((zib) => zib.allDescendantsAndZibInDescendantPortalsAsync(options)),
      );
      // A walk lists what is below its start, not the start, so this Zib is added at the end.
      const found = [...below.flat(), this];
      const named = dontIncludeReferences
        ? []
        : await Promise.all(found.map((zib) => zib.deepZibsBeingReferencedAsync()));
      // named runs parallel to found, so referenced Zibs follow the one that names them; without
      // references it is empty and adds nothing. The walks don't know of each other, and the Set
      // keeps the first place of a Zib that several of them met.
      return [...new Set(found.flatMap((zib, i) => [zib, ...(named[i] ?? [])]))];
    },
    showQueueCounter() {
      return this.isDeck() || this.isTaggedAsDocument() || this.isTopLevel() || this.isPortal();
    },
    expandedInQueue() {
      return !!this[QUEUE_IS_EXPANDED_RAW];
    },
  },
);

/** Practises these cards. With `all`, also those that are not due. */
export function openFilteredQueue(
  cardIds: readonly string[],
  knowledgeBaseId = currentKnowledgeBaseId(),
  { all, examId, ordered, noSRS }: QueueOptions = {},
): void {
  // The ids travel through storage, not in the route, and must be there before the page opens.
  // There is one key, so a later queue replaces the list of an earlier one.
  localStorageIfAny()?.setItem(FILTERED_CARDS_KEY, JSON.stringify(cardIds));
  const inOrder = noSRS ? "queueFilteredOrderedNoSRS" : "queueFilteredOrdered";
  const inFull = noSRS ? "allNoSRSQueueFiltered" : "allQueueFiltered";
  // all wins over ordered, and noSRS counts only together with one of them. For example, ordered
  // with noSRS gives Flashcards.queueFilteredOrderedNoSRS, while no option at all gives
  // Flashcards.queueFiltered.
  const route = all ? inFull : ordered ? inOrder : "queueFiltered";
  const params = { knowledgeBaseId };
  pages().open(`Flashcards.${route}`, params, examId ? { examId } : undefined);
}

const cardIdsOf = (items: readonly { cardId: string }[]) => items.map(({ cardId }) => cardId);

/** Paused decks and what searches found are practised for themselves. */
function endsQueue(zib: ZibObject): boolean {
  // A search of the kind TYPE_CHILD does not end the queue; any other does.
  const search = zib[EMBEDDED_SEARCH_ID];
  return zib.getDeckStatus() === DeckStatus.Paused || (!!search && search !== EmbeddedSearchKind.TYPE_CHILD);
}

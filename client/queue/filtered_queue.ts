import { murmurHash3 } from "#client/runtime/values/murmur_hash.ts";
import { readLocalStorage } from "#libs/shared/local_storage.ts";
import { currentRoute } from "./needs.ts";

/** A queue over cards that were chosen elsewhere. `openFilteredQueue` leaves their ids in the page's local storage. */

const FILTERED_CARDS_KEY = "queueFilteredCardIds";

export function getFilteredCardIds(): string[] {
  try {
    const ids: unknown = JSON.parse(readLocalStorage(FILTERED_CARDS_KEY) ?? "[]");
    return Array.isArray(ids) ? ids.filter((id) => typeof id === "string") : [];
  } catch {
    return [];
  }
}

/** The same for the same cards, in whichever order and on whichever device. */
export function queueFilteredFinishedCardIdsKey(cardIds: readonly string[]): string {
  return `queueFilteredFinishedCardIds.${murmurHash3(cardIds.toSorted().join(".")).toString(16)}`;
}

/** What the end of the queue offers to do next. */
export interface FollowUpOffer {
  /** In place of how many cards were done. */
  title?: string;
  label: string;
  description: string;
  run(): void;
}

let followUp: { offer: FollowUpOffer; path: string; cardIds: string | null } | undefined;

/** Call it when the queue has been opened. */
export function rememberFilteredQueueFollowUp(offer: FollowUpOffer): void {
  followUp = { offer, path: currentRoute().path(), cardIds: readLocalStorage(FILTERED_CARDS_KEY) };
}

/** Nothing on another page, and for other cards. */
export function getFilteredQueueFollowUp(): FollowUpOffer | undefined {
  const isForThisQueue =
    followUp?.path === currentRoute().path() && followUp.cardIds === readLocalStorage(FILTERED_CARDS_KEY);
  return isForThisQueue ? followUp?.offer : undefined;
}

export function clearFilteredQueueFollowUp(): void {
  followUp = undefined;
}

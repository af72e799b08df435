import { toasts } from "#client/model/needs.ts";
import { forEachDocument } from "#client/model/upgrades/stored_documents.ts";
import { getTinyGraphAsync, getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { CardFieldKeys } from "#client/records/card_fields.ts";
import { DeckStatus } from "#client/records/deck_status.ts";
import { translate } from "#client/runtime/translate.ts";
import { inSlices } from "#client/runtime/waiting/time_slices.ts";
import { Cards } from "../card/card_collection.ts";
import { recomputeCardStatus } from "../card/card_history.ts";
import type { Card } from "../card/card_object.ts";
import { checkCards } from "../upgrades/card_upgrades.ts";
import { saveScheduleOfExam } from "./exam_writes.ts";

/** For support: in the heavy worker, over everything. */

/** Every card gets the time that its history asks for, and every exam a new plan. */
export async function recomputeScheduleForAllCards(owner: string): Promise<void> {
  const cards = Cards(owner);
  await cards.waitUntilReactiveStoreLoadedAndFirstSyncAndNotApplyingStagedChanges();
  await forEachDocument(cards, "recomputeScheduleForAllCards", (card) => recomputeCardStatus(card, { fuzz: false }));
  const decks = await findDecks(owner);
  for (const deck of decks) if (deck.getDeckExamData()?.examConfig) await saveScheduleOfExam(deck);
  for (const deck of decks) await deck.countOfActiveAndDueCardsRecomputeAndCache();
  toasts().success(translate("Card schedules recomputed"));
}

/** Cards of decks without an exam that rest although nothing tells them to. */
export async function fixActiveNextTimeOnAllDecks(owner: string): Promise<void> {
  for (const deck of await findDecks(owner)) {
    if (deck.getDeckStatus() === DeckStatus.UpcomingExam) continue;
    const cards: Card[] = await deck.allCardsInDeck({ includeDisabled: true, includeNeedToLearnCards: true });
    await inSlices(
      cards.filter((card) => !card.activeNextTime),
      (card) => recomputeCardStatus(card),
    );
  }
}

/** Every note gets the cards that it asks for, cards without a next time get one, and documents count theirs anew. */
export async function checkAllCards(owner: string): Promise<void> {
  await checkCards({ knowledgeBaseId: owner });
  await forEachDocument(Cards(owner), "checkNextTimes", async (card) => {
    if (card[CardFieldKeys.NEXT_TIME]) return;
    // A scheduler that is missing now must not keep the others from theirs.
    await recomputeCardStatus(card).catch((error) => console.warn(`The card ${card._id} has no next time`, error));
  });
  for (const document of await findTagged(owner, BuiltInPowerupCode.Document)) {
    await document.countOfActiveAndDueCardsRecomputeAndCache();
  }
}

const findDecks = (owner: string) => findTagged(owner, BuiltInPowerupCode.Deck);

async function findTagged(owner: string, code: BuiltInPowerupCode): Promise<ZibObject[]> {
  const ids = await (await getTinyGraphAsync(owner)).getZibIdsTaggedWithPowerupAsync(code);
  return getZibCollection(owner).findManyAsync(ids);
}

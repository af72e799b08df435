/*
 * Removes cards in time slices, either from card objects or from the numbers of their Zibs, which
 * the graph turns into card numbers. Small sets are read and take the same way as card objects;
 * from 500 cards on, only their ids are looked up.
 */
import { getTinyGraphAsync } from "#client/model/zib/zib_lookup.ts";
import { groupsInSlices } from "#client/runtime/waiting/time_slices.ts";
import { getCardCollection } from "#client/storage/documents/collection_accessors.ts";
import type { WriteOptions } from "#client/storage/documents/document_collection.ts";
import type { Card } from "./card_object.ts";

export const removeCard = (card: Card, options?: WriteOptions): Promise<void> => removeCards([card], options);

/** So many are read in a moment. */
const FEW = 500;

/** Of Zibs that go, by their numbers. Thousands of cards go without being read. */
export async function removeCardsOfZibs(owner: string, zibs: readonly number[]): Promise<void> {
  const collection = getCardCollection(owner);
  const graph = await getTinyGraphAsync(owner);
  const numberIds = zibs.flatMap((zib) => graph.cardNumberIdsInZib(zib));
  if (numberIds.length < FEW) return removeCards(await collection.findManyFromNumberIdsAsync(numberIds));
  const ids = await graph.cardIdToNumberIdMapper.getPresentStringIdsAsync(numberIds, "removal");
  // `ids` runs parallel to `numberIds`, with gaps for cards that have no present id: numbers 7, 8,
  // 9 with ids a, none, c leave a with 7 and c with 9.
  const removals = numberIds.flatMap((numberId, i) => (ids[i] ? [{ _id: ids[i], numberId }] : []));
  await groupsInSlices(removals, (group) => collection.removeMany(group));
}

/** Of one knowledge base. */
async function removeCards(cards: readonly Card[], options?: WriteOptions): Promise<void> {
  // Without this, reading the owner of the first card would throw.
  if (cards.length === 0) return;
  const collection = getCardCollection(cards[0]!.owner);
  await groupsInSlices(cards, (group) =>
    collection.removeMany(
      group.map(({ _id }) => ({ _id })),
      options,
    ),
  );
}

import { getTinyGraphAsync } from "#client/model/zib/zib_lookup.ts";
import { groupsInSlices } from "#client/runtime/waiting/time_slices.ts";
import { getCardCollection } from "#client/storage/documents/collection_accessors.ts";
import type { WriteOptions } from "#client/storage/documents/document_collection.ts";
import { queueCount } from "../needs.ts";
import type { Card } from "./card_object.ts";

type CardRemovalOptions = WriteOptions & { dontChangeSidebar?: boolean };

export const removeCard = (card: Card, options?: CardRemovalOptions): Promise<void> => removeCards([card], options);

/** So many are read in a moment. */
const FEW = 500;

/** Of Zibs that go, by their numbers. Thousands of cards go without being read. */
export async function removeCardsOfZibs(owner: string, zibs: readonly number[]): Promise<void> {
  const collection = getCardCollection(owner);
  const graph = await getTinyGraphAsync(owner);
  const numberIds = zibs.flatMap((zib) => graph.cardNumberIdsInZib(zib));
  if (numberIds.length < FEW) return removeCards(await collection.findManyFromNumberIdsAsync(numberIds));
  const due = (await graph.dueCardsForZibIds(zibs)).length;
  if (due > 0) queueCount().updateCachedReactiveQueueCount(-due);
  const ids = await graph.cardIdToNumberIdMapper.getPresentStringIdsAsync(numberIds, "removal");
  const removals = numberIds.flatMap((numberId, i) => (ids[i] ? [{ _id: ids[i], numberId }] : []));
  await groupsInSlices(removals, (group) => collection.removeMany(group));
}

/** Of one knowledge base. */
async function removeCards(
  cards: readonly Card[],
  { dontChangeSidebar, ...options }: CardRemovalOptions = {},
): Promise<void> {
  if (cards.length === 0) return;
  const due = dontChangeSidebar ? 0 : cards.filter((card) => card.isDue()).length;
  if (due > 0) queueCount().updateCachedReactiveQueueCount(-due);
  const collection = getCardCollection(cards[0]!.owner);
  await groupsInSlices(cards, (group) =>
    collection.removeMany(
      group.map(({ _id }) => ({ _id })),
      options,
    ),
  );
}

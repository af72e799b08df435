import { groupsInSlices } from "#client/runtime/time_slices.ts";
import { getCardCollection } from "#client/storage/documents/collection_accessors.ts";
import type { WriteOptions } from "#client/storage/documents/document_collection.ts";
import { queueCount } from "../needs.ts";
import type { Card } from "./card_object.ts";

type CardRemovalOptions = WriteOptions & { dontChangeSidebar?: boolean };

export const removeCard = (card: Card, options?: CardRemovalOptions): Promise<void> => removeCards([card], options);

/** Of one knowledge base. */
export async function removeCards(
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

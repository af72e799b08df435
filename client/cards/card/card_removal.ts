import { getCardCollection } from "#client/storage/documents/collection_accessors.ts";
import type { WriteOptions } from "#client/storage/documents/document_collection.ts";
import { queueCount } from "../needs.ts";
import type { Card } from "./card_object.ts";

export async function removeCard(
  card: Card,
  { dontChangeSidebar, ...options }: WriteOptions & { dontChangeSidebar?: boolean } = {},
): Promise<void> {
  if (card.isDue() && !dontChangeSidebar) queueCount().updateCachedReactiveQueueCount(-1);
  await getCardCollection(card.owner).remove(card._id, options);
}

import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BACKWARD_CARD_TYPE, type CardType, FORWARD_CARD_TYPE } from "#client/records/card_fields.ts";
import { Cards } from "../card/card_collection.ts";
import type { Card } from "../card/card_object.ts";

/** The kinds of cards that a queue shows. Queues add kinds of their own for slides. */
const QueueType = { ForwardCard: "ForwardCard", BackwardCard: "BackwardCard", ClozeCard: "ClozeCard" } as const;

/** A card as practice takes it: with its note at hand. */
export interface QueueCardData {
  q: ZibObject;
  cardId: string;
  cardType: CardType;
  card: Card;
  QueueType: keyof typeof QueueType;
  /** The cloze that is asked. */
  clozeIdentifier?: string;
  /** The exam that it is practised for. */
  examDeck?: ZibObject;
}

/** The ids of notes by those of their cards, and by knowledge base: due cards whose note could not be found. */
const missingNotes = new Map<string, Map<string, string>>();

/** Loads the cards with their notes, in the order of the ids. Those whose note is gone are left out. */
export async function loadQueueCards(cardIds: readonly string[], knowledgeBaseId: string): Promise<QueueCardData[]> {
  const cards = await Cards(knowledgeBaseId).findManyAsync([...new Set(cardIds)]);
  const zibIds = [...new Set(cards.map((card) => card.zibId))];
  const zibs = await getZibCollection(knowledgeBaseId).findManyAsync(zibIds);
  const zibById = new Map(zibs.map((zib) => [zib._id, zib]));
  return cards.flatMap((card) => {
    const zib = zibById.get(card.zibId);
    if (zib) return [mapCardInterfaceToQueueCardData(card, zib)];
    const missing = missingNotes.get(knowledgeBaseId) ?? new Map<string, string>();
    missingNotes.set(knowledgeBaseId, missing.set(card._id, card.zibId));
    return [];
  });
}

/** Cards that nobody can be asked, though the graph has their notes. An undo or a sync may have brought these meanwhile. */
export async function cardsWithoutNote(knowledgeBaseId: string): Promise<string[]> {
  const missing = missingNotes.get(knowledgeBaseId);
  if (!missing?.size) return [];
  const zibs = await getZibCollection(knowledgeBaseId).findManyAsync([...new Set(missing.values())]);
  const found = new Set(zibs.map(({ _id }) => _id));
  for (const [cardId, zibId] of missing) if (found.has(zibId)) missing.delete(cardId);
  return [...missing.keys()];
}

export function mapCardInterfaceToQueueCardData(card: Card, zib: ZibObject): QueueCardData {
  const { _id: cardId, cardType } = card;
  const data = { q: zib, cardId, cardType, card };
  if (cardType === FORWARD_CARD_TYPE) return { ...data, QueueType: QueueType.ForwardCard };
  if (cardType === BACKWARD_CARD_TYPE) return { ...data, QueueType: QueueType.BackwardCard };
  return { ...data, QueueType: QueueType.ClozeCard, clozeIdentifier: cardType };
}

import { isMultiLineCard } from "#client/cards/practice.ts";
import { FORWARD_CARD_TYPE } from "#client/records/card_fields.ts";
import type { QueueController } from "../controller/queue_controller.ts";
import type { CardItem } from "../queue_items.ts";
import { MultipleChoiceCard } from "./multiple_choice_card.ts";
import { OutlineQueueCard } from "./outline_queue_card.ts";
import { QueueCard } from "./queue_card.ts";

/** The way in which the card is asked and answered. */
export function createQueueCard(item: CardItem, queue: QueueController): QueueCard {
  const asksForLines = item.cardType === FORWARD_CARD_TYPE && isMultiLineCard(item.q);
  if (asksForLines && item.q.getIsMultiChoiceCard()) return new MultipleChoiceCard(item, queue);
  return asksForLines ? new OutlineQueueCard(item, queue) : new QueueCard(item, queue);
}

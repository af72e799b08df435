/*
 * Picks the class that runs a queue card, from the card type and the answer lines of its note. The
 * checks go from the special to the general, so their order matters: a multiple-choice note is
 * caught before its lines are looked at as a list or set.
 */
import { FORWARD_CARD_TYPE } from "#client/records/card_fields.ts";
import { answerLinesOf } from "./answer_lines.ts";
import { ListCard } from "./list_card.ts";
import { MultipleChoiceCard } from "./multiple_choice_card.ts";
import { SetCard } from "./set_card.ts";
import type { CardInQueue, SpacedRepetitionBase } from "./spaced_repetition_base.ts";
import { StandardQueueCard } from "./standard_queue_card.ts";

/** The way in which the card is asked and answered. `before`: the same, until its lines changed. */
export function createQueueCard(inQueue: CardInQueue, before?: SpacedRepetitionBase): SpacedRepetitionBase {
  const { cardType, q } = inQueue.item;
  const lines = cardType === FORWARD_CARD_TYPE ? answerLinesOf(q) : [];
  if (lines.length === 0) return new StandardQueueCard(inQueue);
  if (q.getIsMultiChoiceCard()) return new MultipleChoiceCard(inQueue);
  // One list item among the lines is enough for a `ListCard`.
  if (!lines.some(({ zib }) => zib.getIsListItem())) return new SetCard(inQueue);
  return new ListCard(inQueue, before instanceof ListCard ? before : undefined);
}

/*
 * Chooses the class that runs a card. A forward card that asks for lines becomes a multiple choice
 * or an outline card; any other is typed if typing is wanted and its answer has text, and plain
 * otherwise.
 */
import { isMultiLineCard } from "#client/cards/practice.ts";
import { toStringWithoutMedia } from "#client/model/rich_text/plain_text.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { FORWARD_CARD_TYPE } from "#client/records/card_fields.ts";
import { RichTextMark } from "#client/records/rich_text.ts";
import type { QueueController } from "../controller/queue_controller.ts";
import type { CardItem } from "../queue_items.ts";
import { queueSettings } from "../queue_settings.ts";
import { cardFace } from "./card_text.ts";
import { MultipleChoiceCard } from "./multiple_choice_card.ts";
import { OutlineQueueCard } from "./outline_queue_card.ts";
import { QueueCard } from "./queue_card.ts";
import { TypedAnswerCard } from "./typed_answer_card.ts";

const { REVEALED_CLOZE } = RichTextMark;

/** The way in which the card is asked and answered. */
export function createQueueCard(item: CardItem, queue: QueueController): QueueCard {
  // Backward and cloze cards of the same note are not asked by lines.
  const asksForLines = item.cardType === FORWARD_CARD_TYPE && isMultiLineCard(item.q);
  if (asksForLines && item.q.getIsMultiChoiceCard()) return new MultipleChoiceCard(item, queue);
  if (asksForLines) return new OutlineQueueCard(item, queue);
  const correctAnswer = answerTextOf(item);
  const isTyped =
    queueSettings.queueTypeAnswer.getNonReactive() || item.q.hasRecursivePowerup(BuiltInPowerupCode.TypeInAnswer);
  return isTyped && correctAnswer ? new TypedAnswerCard(item, queue, correctAnswer) : new QueueCard(item, queue);
}

/** Empty for pictures and sounds. */
function answerTextOf({ cardType, q }: CardItem): string {
  // The revealed face is needed because only there does the asked cloze carry its mark.
  const { answer, question } = cardFace(q, cardType, true);
  // A cloze card has no separate answer, so its marked pieces are taken: "mito" and "chondrion"
  // give "mitochondrion". Strings are skipped first, since `in` throws on them.
  const covered = answer ?? question.filter((item) => typeof item === "object" && REVEALED_CLOZE in item);
  return toStringWithoutMedia(covered, { knowledgeBaseId: q.owner }).trim();
}

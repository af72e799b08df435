import { BACKWARD_CARD_TYPE, type CardType } from "#client/records/card_fields.ts";
import { RichTextElementKind } from "#client/records/rich_text.ts";
import type { CardItem } from "../../queue_items.ts";
import { answerLinesOf } from "./answer_lines.ts";
import { hiddenAncestorOf } from "./card_hierarchy.ts";
import { type CardFace, cardFace, plainLine } from "./card_text.ts";

interface AskedFaceOptions {
  isRevealed?: boolean;
  /** Of a picture whose parts are asked in turn: the one that is asked now. */
  step?: CardType;
  /** For the eyes of the user alone. */
  withPrivateLines?: boolean;
}

/**
 * What a card asks and what it wants to hear, with all that practice shows of it: backwards, the answer may be the line above
 * the note, and the question the lines below it. Forwards, the answer may be in these. Reactive.
 */
export function askedFaceOf(
  { cardType, q }: Pick<CardItem, "cardType" | "q">,
  { isRevealed, step, withPrivateLines }: AskedFaceOptions = {},
): CardFace {
  const zib = q.reactOnUpdates() ?? q;
  const face = cardFace(zib, cardType, isRevealed, step);
  if (cardType !== BACKWARD_CARD_TYPE) return face;
  const described = hiddenAncestorOf({ cardType, q });
  // Most texts go where the note may go: to models and voices. A private line of a note that is not must not go along.
  const asked = answerLinesOf(q).filter(({ zib: line }) => withPrivateLines || !line.getDirectlyHasPrivatePowerup());
  const lines = asked.flatMap(({ zib: line }, i) => [...(i > 0 ? [", "] : []), ...plainLine(line.key)]);
  if (described) {
    const below = lines.length > 0 ? [{ i: RichTextElementKind.CARD_DELIMITER } as const, ...lines] : [];
    const text = [...plainLine(zib.key, zib.value), ...below];
    return { question: [{ kind: "text", text }], answer: plainLine(described.key), hint: face.hint };
  }
  return lines.length > 0 ? { ...face, question: [{ kind: "text", text: lines }] } : face;
}

/*
 * Turns a queue card into the texts that the insights are made from. Lines and ancestors go
 * through textForAi one by one, and those that come back empty are dropped instead of leaving a
 * blank entry.
 */
import { ancestorsOf, hiddenAncestorOf } from "../card/card_hierarchy.ts";
import { answerOfFace, plainLine, textForAi } from "../card/card_text.ts";
import { ListCard } from "../card/list_card.ts";
import { OutlineQueueCard } from "../card/outline_queue_card.ts";
import type { SpacedRepetitionBase } from "../card/spaced_repetition_base.ts";
import { acronymOf, type InsightTexts } from "./insight_sections.ts";

/** Both sides, as a model is told of them. */
export function textsOfCard(card: SpacedRepetitionBase): InsightTexts {
  const { q } = card.item;
  const { face } = card;
  const asked = hiddenAncestorOf(card.item);
  const context = ancestorsOf(q).filter((zib) => zib !== asked);
  const lines =
    card instanceof OutlineQueueCard ? card.lines.flatMap(({ zib }) => textForAi(zib, plainLine(zib.key)) || []) : [];
  // A card that is no OutlineQueueCard has no lines, so their joined text is empty and the answer
  // is taken from the face.
  return {
    question: textForAi(
      q,
      face.question.flatMap((part) => (part.kind === "blank" ? ["____"] : part.text)),
    ),
    answer: lines.join("\n") || textForAi(q, answerOfFace(face)),
    acronym: card instanceof ListCard ? acronymOf(lines) : undefined,
    ancestors: context.flatMap((zib) => textForAi(zib, plainLine(zib.key)) || []),
  };
}

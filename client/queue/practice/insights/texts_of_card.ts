import { toStringWithoutMedia } from "#client/model/rich_text/plain_text.ts";
import { ancestorsOf, hiddenAncestorOf } from "../card/card_hierarchy.ts";
import { answerOfFace, plainLine } from "../card/card_text.ts";
import { ListCard } from "../card/list_card.ts";
import { OutlineQueueCard } from "../card/outline_queue_card.ts";
import type { SpacedRepetitionBase } from "../card/spaced_repetition_base.ts";
import { acronymOf, type InsightTexts } from "./insight_sections.ts";

/** Both sides, as a model is told of them. */
export function textsOfCard(card: SpacedRepetitionBase): InsightTexts {
  const { q } = card.item;
  const text = (richText: Parameters<typeof toStringWithoutMedia>[0]) =>
    toStringWithoutMedia(richText, { knowledgeBaseId: q.owner }).trim();
  const { face } = card;
  const asked = hiddenAncestorOf(card.item);
  const context = ancestorsOf(q).filter((zib) => zib !== asked);
  const lines = card instanceof OutlineQueueCard ? card.lines.map(({ zib }) => text(plainLine(zib.key))) : [];
  return {
    question: text(face.question.flatMap((part) => (part.kind === "blank" ? ["____"] : part.text))),
    answer: lines.join("\n") || text(answerOfFace(face)),
    acronym: card instanceof ListCard ? acronymOf(lines) : undefined,
    ancestors: context.flatMap((zib) => text(plainLine(zib.key)) || []),
  };
}

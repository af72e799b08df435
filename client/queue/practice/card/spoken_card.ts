import { toStringWithoutMedia } from "#client/model/rich_text/plain_text.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { ZibType } from "#client/records/stored_codes.ts";
import { translate } from "#client/runtime/translate.ts";
import { ancestorsOf, hiddenAncestorOf, isDescriptor } from "./card_hierarchy.ts";
import { answerOfFace, type CardFace, plainLine } from "./card_text.ts";
import { ListCard } from "./list_card.ts";
import { MultipleChoiceCard } from "./multiple_choice_card.ts";
import { OutlineQueueCard } from "./outline_queue_card.ts";
import type { SpacedRepetitionBase } from "./spaced_repetition_base.ts";

/** A side of the card as it is read aloud, by default the one that is shown. Reactive. */
export function readingOf(card: SpacedRepetitionBase, isAnswer = card.revealedAnswer) {
  const step = card instanceof ListCard ? card.currentLine?.zib._id : card.testedType;
  return {
    key: `${card.item.cardId} ${step} ${isAnswer ? "answer" : "question"}`,
    label: isAnswer ? translate("Answer") : translate("Question"),
    texts: spokenTexts(card, isAnswer),
    about: [card.item.q, ...linesBelow(card)] as const,
  };
}

/** What a voice says of that side, one text after the other. Reactive. */
export function spokenTexts(card: SpacedRepetitionBase, isAnswer = card.revealedAnswer): string[] {
  const texts = isAnswer ? answerTexts(card) : [...contextTexts(card), questionOf(card.face)];
  if (card instanceof MultipleChoiceCard && !isAnswer) texts.push(...card.options.map(lineText));
  return texts.filter((text) => text.trim() !== "");
}

function answerTexts(card: SpacedRepetitionBase): string[] {
  if (card instanceof MultipleChoiceCard) return card.options.filter((option) => card.isCorrect(option)).map(lineText);
  if (card instanceof ListCard || card instanceof OutlineQueueCard) return linesBelow(card).map(lineText);
  return [textOf(answerOfFace(card.face))];
}

/** Options and answers that stand in lines of their own. They may be private where the question is not. */
function linesBelow(card: SpacedRepetitionBase): readonly ZibObject[] {
  if (card instanceof MultipleChoiceCard) return card.options;
  if (card instanceof ListCard) return card.currentLine ? [card.currentLine.zib] : [];
  return card instanceof OutlineQueueCard ? card.askedLines.map(({ zib }) => zib) : [];
}

/** Where a line makes sense only below others, they are read first, as far up as one that stands for itself. */
function contextTexts({ item: { cardType, q } }: SpacedRepetitionBase): string[] {
  const { CardCluster } = BuiltInPowerupCode;
  if (q.hasPowerup(CardCluster)) return [];
  const above = ancestorsOf(q);
  const from = above.findLastIndex((zib) => !isDescriptor(zib) || zib.hasPowerup(CardCluster));
  const context = above.slice(Math.max(0, from));
  const [top] = context;
  if (!top) return [];
  const areConcepts = top.getType() === ZibType.CONCEPT && q.getType() === ZibType.CONCEPT;
  const isLeftOut = !isDescriptor(q) && (top.isTaggedAsDocument() || areConcepts);
  const asked = hiddenAncestorOf({ cardType, q });
  const lines = context.slice(isLeftOut ? 1 : 0).filter((zib) => zib !== asked);
  return lines.map((zib) => textOf(plainLine(zib.key)));
}

/** A voice says formulas in words. */
const textOf = (text: RichText) => toStringWithoutMedia(text, { latexDelimiters: true });

const lineText = (zib: ZibObject) => textOf(plainLine(zib.key, zib.value));

/** What is asked for is a pause. */
const questionOf = ({ question }: CardFace): string =>
  question.map(({ kind, text }) => (kind === "blank" || kind === "hiddenCloze" ? " … " : textOf(text))).join("");

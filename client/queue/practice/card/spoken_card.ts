import { deepGetZibIdsFromRichText, toStringWithoutMedia } from "#client/model/rich_text/plain_text.ts";
import { isShared } from "#client/model/zib/shared_text.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { ZibType } from "#client/records/stored_codes.ts";
import { translate } from "#client/runtime/translate.ts";
import { ancestorsOf, hiddenAncestorOf, isDescriptor } from "./card_hierarchy.ts";
import { answerOfFace, type CardFace, plainLine, withPlainRaisedText } from "./card_text.ts";
import { ListCard } from "./list_card.ts";
import { MultipleChoiceCard } from "./multiple_choice_card.ts";
import { OutlineQueueCard } from "./outline_queue_card.ts";
import type { SpacedRepetitionBase } from "./spaced_repetition_base.ts";

interface SpokenPart {
  /** The line that has the text. */
  zib: ZibObject;
  text: RichText;
}

/** A side of the card as it is read aloud, by default the one that is shown. Reactive. */
export function readingOf(card: SpacedRepetitionBase, isAnswer = card.revealedAnswer) {
  const parts = spokenParts(card, isAnswer);
  return {
    key: `${card.partKey} ${isAnswer ? "answer" : "question"}`,
    label: isAnswer ? translate("Answer") : translate("Question"),
    texts: textsOf(parts),
    about: [card.item.q, ...notesIn(parts)] as const,
  };
}

/** Whether a server may hear or read answers: who is asked for a private line, or a private name, says just that. Reactive. */
export const isAnswerShared = (card: SpacedRepetitionBase): boolean => readingOf(card, true).about.every(isShared);

/** What a voice says of that side, one text after the other. Reactive. */
export const spokenTexts = (card: SpacedRepetitionBase, isAnswer = card.revealedAnswer): string[] =>
  textsOf(spokenParts(card, isAnswer));

/** A voice says formulas in words. It never says the name of a private note that is gone. */
const textsOf = (parts: readonly SpokenPart[]): string[] =>
  parts.flatMap(({ zib, text }) => {
    const options = { knowledgeBaseId: zib.owner, latexDelimiters: true, hidesZib: () => false };
    const words = toStringWithoutMedia(withPlainRaisedText(text), options);
    return words.trim() ? [words] : [];
  });

/** All whose words are heard, also as names within other texts. */
const notesIn = (parts: readonly SpokenPart[]): ZibObject[] =>
  parts.flatMap(({ zib, text }) => [
    zib,
    ...deepGetZibIdsFromRichText(text, zib.owner).flatMap((id) => getZibCollection(zib.owner).findOne(id) ?? []),
  ]);

function spokenParts(card: SpacedRepetitionBase, isAnswer: boolean): SpokenPart[] {
  const { face, item } = card;
  if (!isAnswer) {
    const options = card instanceof MultipleChoiceCard ? card.options.map(lineOf) : [];
    return [...contextOf(card), { zib: item.q, text: questionOf(face) }, ...options];
  }
  if (card instanceof MultipleChoiceCard) return card.options.filter((option) => card.isCorrect(option)).map(lineOf);
  if (card instanceof ListCard) return card.currentLine ? [lineOf(card.currentLine.zib)] : [];
  if (card instanceof OutlineQueueCard) return card.askedLines.map(({ zib }) => lineOf(zib));
  return [{ zib: item.q, text: answerOfFace(face) }];
}

/** Where a line makes sense only below others, they are read first, as far up as one that stands for itself. */
function contextOf({ item: { cardType, q } }: SpacedRepetitionBase): SpokenPart[] {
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
  return lines.map((zib) => ({ zib, text: plainLine(zib.key) }));
}

const lineOf = (zib: ZibObject): SpokenPart => ({ zib, text: plainLine(zib.key, zib.value) });

/** What is asked for is a pause. */
const questionOf = ({ question }: CardFace): RichText =>
  question.flatMap(({ kind, text }) => (kind === "blank" || kind === "hiddenCloze" ? [" … "] : text));

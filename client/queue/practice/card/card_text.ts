import { type LatexClozeOptions, renderLatexClozes } from "#client/editor/formulas/latex_clozes.ts";
import { detectTextDirection } from "#client/editor/line/text_direction.ts";
import { coverItemsOfDocument } from "#client/model/payloads/cover_clozes.ts";
import { type Picture, sideImageWithCloze } from "#client/model/payloads/pictures.ts";
import { areasOfImageElement, clozeOrderForImageElement } from "#client/model/rich_text/clozes.ts";
import {
  isRichTextDrawingItem,
  isRichTextImageItem,
  isRichTextTextItem,
  textOfItem,
  withText,
  wordsOfHint,
} from "#client/model/rich_text/elements.ts";
import { replaceLatexClozes } from "#client/model/rich_text/latex_clozes.ts";
import { toStringWithoutMedia } from "#client/model/rich_text/plain_text.ts";
import { isReadingOf } from "#client/model/rich_text/readings.ts";
import { trim } from "#client/model/rich_text/tidying.ts";
import { sharedText } from "#client/model/zib/shared_text.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BACKWARD_CARD_TYPE, type CardType, FORWARD_CARD_TYPE } from "#client/records/card_fields.ts";
import type { OcclusionCardInfo } from "#client/records/drawing_item.ts";
import { type RichText, RichTextElementKind, type RichTextItem, RichTextMark } from "#client/records/rich_text.ts";
import { type ZibDocument, ZibFieldKeys } from "#client/records/zib_fields.ts";

const { CARD_HINT_BACK, CARD_HINT_FRONT, CLOZE, CLOZE_HINT, MULTILINE_CARD_HINT, SUPERSCRIPT } = RichTextMark;

type MaybeText = RichText | null | undefined;

export interface CardTexts {
  key?: MaybeText;
  value?: MaybeText;
  /** The card of one cloze hides all others too. */
  hide_all_test_one?: boolean | null;
  /** With the image that stands beside the text. */
  [ZibFieldKeys.POWERUP_SLOTS]?: ZibDocument[typeof ZibFieldKeys.POWERUP_SLOTS];
  /** With what is covered on its pages. */
  [ZibFieldKeys.DRAWING]?: ZibDocument[typeof ZibFieldKeys.DRAWING];
}

/** A stretch of a question. */
export type QuestionPart =
  | { kind: "text"; text: RichText }
  /** What is asked for. */
  | { kind: "blank"; text: RichText; clozeId: string; hint?: string }
  /** One side of a note that is asked for beside the other. */
  | { kind: "answer"; text: RichText; hint?: string }
  /** An image or drawing of which a part may be asked for. */
  | {
      kind: "picture";
      text: RichText;
      image: Picture;
      clozeId: string;
      hidesOthers: boolean;
      /** One card asks for its parts in turn. */
      isInOrder: boolean;
    }
  /** What another card of the note asks for. */
  | { kind: "otherCloze" | "hiddenCloze"; text: RichText };

export interface CardFace {
  question: readonly QuestionPart[];
  /** Stands below the question. Nothing where the question itself has the blank. */
  answer?: RichText;
  /** What is covered on a page of the note. It shows there. */
  label?: RichText;
  /** Stands in the place of the answer until that is shown. */
  hint?: string;
}

/**
 * What a card of the note shows. A card that asks for lines below the note has its answer in these; one that asks for the parts
 * of a picture in turn is at `step`.
 */
export function cardFace(texts: CardTexts, cardType: CardType, isRevealed = false, step = cardType): CardFace {
  const { key, value } = texts;
  if (cardType === FORWARD_CARD_TYPE) return sides(key, value, lastHint(texts, CARD_HINT_FRONT));
  if (cardType === BACKWARD_CARD_TYPE) return sides(value, key, lastHint(texts, CARD_HINT_BACK));
  const hidesOthers = !!texts.hide_all_test_one;
  const asked = { clozeIdToTest: cardType, revealTestedZib: isRevealed, hideAllClozes: hidesOthers };
  const line = joined(withoutCardHints(key), withoutCardHints(value)).map((item) => withLatexBlanks(item, asked));
  const shown = [...line, ...sideImageWithCloze(texts, cardType).flatMap((image) => [" ", image])];
  return {
    question: splitAtClozes(shown, { clozeId: step, hidesOthers, isInOrder: step !== cardType }),
    label: labelAmong(
      coverItemsOfDocument(texts).map((item) => (item.deletedAt ? undefined : item.occlusionCard)),
      cardType,
    ),
  };
}

type Asked = Pick<QuestionPart & { kind: "picture" }, "clozeId" | "hidesOthers" | "isInOrder">;

/** What the user has to think of. */
export function answerOfFace({ answer, label = [], question }: CardFace): RichText {
  const texts = question.flatMap((part) => {
    if (part.kind === "picture") return [labelOfArea(part.image, part.clozeId)];
    return part.kind === "blank" ? [part.text] : [];
  });
  const known = [...texts, label].filter((text) => text.length > 0);
  return answer ?? known.flatMap((text, i) => (i > 0 ? [" ", ...text] : text));
}

function labelOfArea(image: Picture, clozeId: string): RichText {
  if (clozeId === image.imgId) {
    const labels = clozeOrderForImageElement(image).map((id) => labelOfArea(image, id));
    return labels.filter((label) => label.length > 0).flatMap((label, i) => (i > 0 ? [", ", ...label] : label));
  }
  return labelAmong(areasOfImageElement(image), clozeId);
}

type Cover = Partial<Pick<OcclusionCardInfo, "cId" | "detectedText" | "label">>;

/** What the user has written for a covered part, or else what was read in the image. */
function labelAmong(covers: readonly (Cover | null | undefined)[], clozeId: string): RichText {
  const areas = covers.filter((area) => area?.cId === clozeId);
  const label = areas.map((area) => (area?.label?.length ? area.label : area?.detectedText)).find(Boolean) ?? [];
  return typeof label === "string" ? [label] : label;
}

/** To be read: without hints, and without the marks of clozes, which are for writing. */
export function plainLine(key: MaybeText, value?: MaybeText): RichText {
  const isClozeHint = (item: RichTextItem) => isRichTextTextItem(item) && item[CLOZE_HINT];
  const line = joined(withoutCardHints(key), withoutCardHints(value)).filter((item) => !isClozeHint(item));
  return line.map((item) => withLatexBlanks(withoutCloze(item)));
}

/**
 * As somebody types or says it: without the readings that Japanese words have above them, and with exponents that are known as such
 * where the mark for that is lost. "10³" is not "103", nor "2ⁿ" "2n".
 */
export function withPlainRaisedText(text: RichText): RichText {
  const kept: RichTextItem[] = [];
  for (const item of text) {
    const isRaised = isRichTextTextItem(item) && item[SUPERSCRIPT];
    if (!isRaised) kept.push(item);
    else if (/^[-−+\d]+$/.test(item.text))
      kept.push({ ...item, text: item.text.replace(/./g, (sign) => raised[sign]!) });
    // Voices may pass over raised letters.
    else if (/^[-−+\dnx]+$/.test(item.text))
      kept.push({ ...item, text: item.text.length > 1 ? `^(${item.text})` : `^${item.text}` });
    else if (!isReadingOf(item.text, kept.at(-1))) kept.push(item);
  }
  return kept;
}

/** With readings in the place of the characters that they stand above: "たべる" for "食べる". */
export function withReadings(text: RichText): RichText {
  const read: RichTextItem[] = [];
  for (const item of text) {
    const before = read.at(-1);
    if (isRichTextTextItem(item) && item[SUPERSCRIPT] && isReadingOf(item.text, before))
      read.splice(
        -1,
        1,
        withText(
          before!,
          textOfItem(before)!.replace(/\p{Script=Han}+$/u, () => item.text),
        ),
      );
    else read.push(item);
  }
  return read;
}

const raised: Record<string, string> = {
  ...{ "-": "⁻", "−": "⁻", "+": "⁺", 0: "⁰", 1: "¹", 2: "²", 3: "³" },
  ...{ 4: "⁴", 5: "⁵", 6: "⁶", 7: "⁷", 8: "⁸", 9: "⁹" },
};

/** Of the note of a card or of a line below it. */
export type ReadText = (zib: ZibObject, text: RichText) => string;

export const wholeText: ReadText = ({ owner }, text) => toStringWithoutMedia(text, { knowledgeBaseId: owner }).trim();

/** As a model gets it: private notes don't exist for it. */
export const textForAi: ReadText = (zib, text) => sharedText(zib, text, { excludeAudio: true }).trim();

/** The hint that a line of an answer has while it is hidden. */
export const lineHintOf = (texts: CardTexts): string | undefined => lastHint(texts, MULTILINE_CARD_HINT);

export function textDirectionOf(text: RichText): "ltr" | "rtl" {
  return detectTextDirection(text.map((item) => textOfItem(item) ?? "").join(""));
}

function sides(question: MaybeText, answer: MaybeText, hint: string | undefined): CardFace {
  return { question: [{ kind: "text", text: trim(plainLine(question)) }], answer: trim(plainLine(answer)), hint };
}

function joined(key: RichText, value: RichText): RichText {
  return value.length > 0 ? [...key, { i: RichTextElementKind.CARD_DELIMITER }, ...value] : key;
}

function splitAtClozes(line: RichText, asked: Asked): QuestionPart[] {
  const parts: QuestionPart[] = [];
  for (let start = 0, end = 1; start < line.length; start = end++) {
    const clozeId = clozeIdOf(line[start]);
    while (end < line.length && clozeIdOf(line[end]) === clozeId) end++;
    const text = plainLine(line.slice(start, end));
    if (clozeId === undefined) {
      for (const part of splitAtPictures(text, asked)) if (part.text.length > 0) parts.push(part);
    } else if (clozeId === asked.clozeId)
      parts.push({ kind: "blank", text, clozeId, hint: hintIn(line[end], CLOZE_HINT) });
    else parts.push({ kind: asked.hidesOthers ? "hiddenCloze" : "otherCloze", text });
  }
  return parts;
}

function splitAtPictures(text: RichText, asked: Asked): QuestionPart[] {
  const isCovered = (item: RichTextItem): item is Picture =>
    (isRichTextImageItem(item) || isRichTextDrawingItem(item)) && clozeOrderForImageElement(item).length > 0;
  const at = text.findIndex(isCovered);
  if (at < 0) return [{ kind: "text", text }];
  const image = text[at] as Picture;
  return [
    { kind: "text", text: text.slice(0, at) },
    { kind: "picture", text: [image], image, ...asked },
    ...splitAtPictures(text.slice(at + 1), asked),
  ];
}

type HintMark = typeof CARD_HINT_FRONT | typeof CARD_HINT_BACK | typeof CLOZE_HINT | typeof MULTILINE_CARD_HINT;

function lastHint({ key, value }: CardTexts, mark: HintMark): string | undefined {
  return [...(key ?? []), ...(value ?? [])].map((item) => hintIn(item, mark)).findLast(Boolean);
}

/** Nothing for one that was begun and left empty. */
function hintIn(item: RichTextItem | undefined, mark: HintMark): string | undefined {
  if (!item || !isRichTextTextItem(item) || !item[mark]) return undefined;
  return wordsOfHint(item) || undefined;
}

function withoutCardHints(text: MaybeText): RichText {
  const isHint = (item: RichTextItem) =>
    isRichTextTextItem(item) && (item[CARD_HINT_FRONT] || item[CARD_HINT_BACK] || item[MULTILINE_CARD_HINT]);
  return text?.filter((item) => !isHint(item)) ?? [];
}

/** A hint may carry the id of its cloze, and is no part of what that covers. */
function clozeIdOf(item: RichTextItem | undefined): string | undefined {
  if (typeof item !== "object" || (isRichTextTextItem(item) && item[CLOZE_HINT])) return undefined;
  return (CLOZE in item && item[CLOZE]) || undefined;
}

function withoutCloze(item: RichTextItem): RichTextItem {
  if (clozeIdOf(item) === undefined) return item;
  const { [CLOZE]: _, ...rest } = item as object & { [CLOZE]?: string };
  return rest as RichTextItem;
}

/** A formula has its clozes in its source, and so its blanks. Without a cloze that is asked for, it is only read. */
function withLatexBlanks(item: RichTextItem, asked?: LatexClozeOptions): RichTextItem {
  if (typeof item === "string" || item.i !== RichTextElementKind.LATEX || !item.latexClozes?.length) return item;
  const text = asked
    ? renderLatexClozes(item.text, asked).text
    : replaceLatexClozes(item.text, ({ answer }) => `{${answer}}`);
  return { ...item, text, latexClozes: undefined };
}

import { isRichTextTextItem } from "#client/model/rich_text/elements.ts";
import { BACKWARD_CARD_TYPE, type CardType, FORWARD_CARD_TYPE } from "#client/records/card_fields.ts";
import { type RichText, RichTextElementKind, type RichTextItem, RichTextMark } from "#client/records/rich_text.ts";

const { CARD_HINT_BACK, CARD_HINT_FRONT, CLOZE, CLOZE_HINT, HIDDEN_CLOZE, MULTILINE_CARD_HINT, REVEALED_CLOZE } =
  RichTextMark;

export interface CardTexts {
  key?: RichText | null;
  value?: RichText | null;
  /** The card of one cloze hides all others too. */
  hide_all_test_one?: boolean | null;
}

export interface CardFace {
  question: RichText;
  /** Stands below the question once it is revealed. Nothing where the question itself has the blank. */
  answer?: RichText;
}

/** What a card of the note shows. A card that asks for lines below the note has its answer in these. */
export function cardFace(texts: CardTexts, cardType: CardType, isRevealed: boolean): CardFace {
  const key = texts.key ?? [];
  const value = texts.value ?? [];
  // The hint of the side that is asked for says too little or too much.
  if (cardType === FORWARD_CARD_TYPE) {
    return { question: withoutClozes(key), answer: withoutHint(withoutClozes(value), CARD_HINT_BACK) };
  }
  if (cardType === BACKWARD_CARD_TYPE) {
    return { question: withoutClozes(value), answer: withoutHint(withoutClozes(key), CARD_HINT_FRONT) };
  }
  const line = texts.value ? [...key, { i: RichTextElementKind.CARD_DELIMITER } as const, ...value] : key;
  return { question: withBlank(line, cardType, { isRevealed, hidesOthers: !!texts.hide_all_test_one }) };
}

/** What stands for a cloze that another card of the note asks for, where all are hidden. */
export const HIDDEN_TEXT = "\u2012";

interface BlankOptions {
  isRevealed: boolean;
  hidesOthers?: boolean;
}

/** The cloze that is asked is a blank with its hint, or marked once it is revealed. Others are plain text. */
export function withBlank(text: RichText, clozeId: string, { hidesOthers, isRevealed }: BlankOptions): RichText {
  const shown: RichTextItem[] = [];
  for (let i = 0; i < text.length; i++) {
    const id = clozeIdOf(text[i]!);
    if (id === undefined) {
      shown.push(text[i]!);
      continue;
    }
    const start = i;
    while (clozeIdOf(text[i + 1]) === id) i++;
    const covered = text.slice(start, i + 1);
    const hint = hintIn(text[i + 1], CLOZE_HINT);
    if (hint !== undefined) i++;
    const isAsked = id === clozeId;
    if (isAsked && !isRevealed) shown.push(blank(hint));
    else if (isAsked) shown.push(...covered.map((item) => withoutCloze(item, { [REVEALED_CLOZE]: true })));
    else if (hidesOthers) shown.push({ i: RichTextElementKind.TEXT, text: HIDDEN_TEXT, [HIDDEN_CLOZE]: true });
    else shown.push(...covered.map((item) => withoutCloze(item)));
  }
  return shown.map((item) => withoutLatexClozes(item, clozeId, isRevealed));
}

/** Two notes that are named right after each other would read as one. */
export function separateAdjacentZibReferences(text: RichText): RichText {
  const isReference = (item: RichTextItem | undefined) =>
    typeof item === "object" && item.i === RichTextElementKind.ZIB;
  return text.flatMap((item, i) => (isReference(item) && isReference(text[i - 1]) ? [",", item] : [item]));
}

/** The marks of a cloze are for writing. */
export function withoutClozes(text: RichText): RichText {
  return text
    .filter((item) => !isRichTextTextItem(item) || !item[CLOZE_HINT])
    .map((item) => withoutLatexClozes(withoutCloze(item), undefined, true));
}

/** The hint that a line of the answer has while it is hidden. */
export function lineHintOf(text: RichText | null | undefined): string | undefined {
  return text?.map((item) => hintIn(item, MULTILINE_CARD_HINT)).find((hint) => hint !== undefined);
}

export function withoutLineHint(text: RichText | null | undefined): RichText {
  return withoutHint(withoutClozes(text ?? []), MULTILINE_CARD_HINT);
}

export const blank = (hint: string | undefined): RichTextItem => ({
  i: RichTextElementKind.TEXT,
  text: hint ? `? ${hint}` : "?",
  [HIDDEN_CLOZE]: true,
  [CLOZE]: "asked",
});

type HintMark = typeof CARD_HINT_FRONT | typeof CARD_HINT_BACK | typeof MULTILINE_CARD_HINT;

function hintIn(item: RichTextItem | undefined, mark: typeof CLOZE_HINT | typeof MULTILINE_CARD_HINT) {
  return item && isRichTextTextItem(item) && item[mark] ? item.text : undefined;
}

function withoutHint(text: RichText, hint: HintMark): RichText {
  return text.filter((item) => !isRichTextTextItem(item) || !item[hint]);
}

function clozeIdOf(item: RichTextItem | undefined): string | undefined {
  return typeof item === "object" && CLOZE in item ? item[CLOZE] : undefined;
}

function withoutCloze(item: RichTextItem, marks: object = {}): RichTextItem {
  if (clozeIdOf(item) === undefined) return item;
  const { [CLOZE]: _, ...rest } = item as object & { [CLOZE]?: string };
  return { ...rest, ...marks } as RichTextItem;
}

/** A formula names its clozes in its source: "{{c1::x^2}}". */
function withoutLatexClozes(item: RichTextItem, askedId: string | undefined, isRevealed: boolean): RichTextItem {
  if (typeof item === "string" || item.i !== RichTextElementKind.LATEX || !item.latexClozes?.length) return item;
  const text = item.text.replace(/\{\{(\w+)::(.*?)\}\}(?!\})/gs, (_, id: string, covered: string) => {
    if (id !== askedId) return covered;
    return isRevealed ? `\\boxed{${covered}}` : "\\boxed{?}";
  });
  return { ...item, text, latexClozes: undefined };
}

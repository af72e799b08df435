import { BACKWARD_CARD_TYPE, type CardType, FORWARD_CARD_TYPE } from "#client/records/card_fields.ts";
import type { CoverDrawing } from "./covered_pictures.ts";
import { clozeIdOf, type FormulaSigns } from "./field_text.ts";
import type { AnkiNoteType } from "./records.ts";

/** What becomes of one note, told by the places of its fields and cards. */
export interface NotePlan {
  key: number | undefined;
  /** Further clozes stand in the same line, so that each has its card. */
  moreOfKey: number[];
  value?: number;
  /** Other fields that its cards show. */
  details: number[];
  /** Fields that no card shows. */
  others: number[];
  /** Nothing for a card that the line itself doesn't ask. */
  cardTypeOf(ord: number): CardType | undefined;
  /** Cards of further templates are those of a detail. */
  detailCardOf(ord: number): DetailCard | undefined;
}

/** Asks for the field, or by the field for the line. */
interface DetailCard {
  field: number;
  cardType: typeof FORWARD_CARD_TYPE | typeof BACKWARD_CARD_TYPE;
}

/**
 * Chooses by what the cards show: the first field of the question is the line's key, the first one that the answer adds its
 * value. A second card that asks the other way round is the backward card. `isFilled` tells of the fields of one note, `hasWords`
 * of those with more than numbers, pictures and sounds, and `hasSound` of those with sounds.
 */
export function planNote(
  type: AnkiNoteType,
  isFilled: (field: number) => boolean,
  hasWords: (field: number) => boolean = isFilled,
  hasSound: (field: number) => boolean = () => false,
): NotePlan {
  const fieldsOf = (format: string) => fieldsInTemplate(format).map((name) => type.fieldNames.indexOf(name));
  const filledIn = (format: string) => [...new Set(fieldsOf(format))].filter((field) => field >= 0 && isFilled(field));
  const filled = type.fieldNames.map((_, field) => field).filter(isFilled);
  const sides = type.templateData.map(({ front, back }) => ({
    front: filledIn(withoutTypedFields(front)),
    back: filledIn(back),
  }));
  const shown = new Set(sides.flatMap(({ front, back }) => [...front, ...back]));
  // Anki plays a sound that only a comment names.
  const named = type.templateData.flatMap(({ front, back }) => namesIn(front + back));
  const isHeard = (field: number) => hasSound(field) && named.includes(type.fieldNames[field]!);
  const withRest = (key: number | undefined, moreOfKey: number[], value: number | undefined) => {
    const rest = filled.filter((field) => field !== key && field !== value && !moreOfKey.includes(field));
    return {
      key,
      moreOfKey,
      value,
      details: rest.filter((field) => shown.has(field) || isHeard(field)),
      others: rest.filter((field) => !shown.has(field) && !isHeard(field)),
    };
  };
  if (type.isClozeModel) {
    const clozes = type.templateData[0]?.front.match(/\{\{\s*(?:[\w-]+:)*cloze:[^}]*\}\}/g)?.join("") ?? "";
    const [key = filled[0], ...moreOfKey] = filledIn(clozes);
    return {
      ...withRest(key, moreOfKey, undefined),
      cardTypeOf: (ord) => clozeIdOf(ord + 1),
      detailCardOf: () => undefined,
    };
  }
  const [first, ...further] = sides;
  const key = first?.front[0] ?? filled[0];
  const added = first?.back.filter((field) => !first.front.includes(field) && field !== key) ?? [];
  const isCount = (field: number) => !!type.countingFields?.includes(type.fieldNames[field]!);
  const words = added.filter((field) => !isCount(field));
  const value = (words.some(hasWords) ? words : added)[0];
  const backward = further.findIndex(
    ({ front, back }) => value !== undefined && front[0] === value && back.includes(key!),
  );
  const rest = withRest(key, [], value);
  /** Its answer may show the line as it is read, in another field. Where the question shows how it is read, it asks how it is written. */
  const answersWithReading = ({ front, back }: (typeof sides)[number]) =>
    value !== undefined && back.includes(value) && !front.includes(value) && readingsIn(type).has(value);
  const cardOf = ({ front, back }: (typeof sides)[number]): DetailCard | undefined => {
    const [asked] = front;
    if (asked === key) {
      const field = back.find((shown) => !front.includes(shown) && rest.details.includes(shown));
      return field === undefined ? undefined : { field, cardType: FORWARD_CARD_TYPE };
    }
    const answersWithLine = back.includes(key!) || answersWithReading({ front, back });
    const asksForLine = rest.details.includes(asked!) && !front.includes(key!) && answersWithLine;
    return asksForLine ? { field: asked!, cardType: BACKWARD_CARD_TYPE } : undefined;
  };
  // Of two that ask the same, the first one is the card.
  const detailCards = further.map((side, i) => (i === backward ? undefined : cardOf(side)));
  const isSame = (one?: DetailCard, other?: DetailCard) =>
    one?.field === other?.field && one?.cardType === other?.cardType;
  return {
    ...rest,
    detailCardOf(ord) {
      const card = detailCards[ord - 1];
      return detailCards.findIndex((other) => isSame(card, other)) === ord - 1 ? card : undefined;
    },
    cardTypeOf: (ord) => {
      // A question that nothing answers is never asked.
      if (value === undefined) return undefined;
      return ord === 0 ? FORWARD_CARD_TYPE : ord === backward + 1 ? BACKWARD_CARD_TYPE : undefined;
    },
  };
}

/**
 * The fields with readings such as "私[わたし]", by their places. `isHidden`: the question shows the words alone, since it asks how
 * they are read.
 */
export function readingsIn({ fieldNames, templateData }: AnkiNoteType): Map<number, { isHidden: boolean }> {
  const fieldsBehind = (filter: string, format: string) =>
    [...format.matchAll(new RegExp(`\\{\\{\\s*(?:[\\w-]+:)*${filter}:(?:[\\w-]+:)*([^}]+?)\\s*\\}\\}`, "g"))].map(
      ([, name]) => fieldNames.indexOf(name!),
    );
  const formats = templateData.map(({ front, back }) => front + back).join("");
  const hidden = fieldsBehind("kanji", templateData[0]?.front ?? "");
  const fields = ["furigana", "kana", "kanji"].flatMap((filter) => fieldsBehind(filter, formats));
  return new Map(fields.map((field) => [field, { isHidden: hidden.includes(field) }]));
}

/** Fields that stand between the signs of formulas, by their places. */
export function formulaSignsIn({ fieldNames, templateData }: AnkiNoteType): Map<number, FormulaSigns> {
  const formats = templateData.map(({ front, back }) => front + back).join("");
  const texts = formats.matchAll(/(\[latex\])(.*?)(\[\/latex\])/gis);
  // Scripts have such signs too.
  const formulas = formats.matchAll(/(\[\$\$?\]|\\[([])\s*(\{\{[^}]*\}\})\s*(\[\/\$\$?\]|\\[)\]])/g);
  const signs = new Map<number, FormulaSigns>();
  for (const [, open, text, close] of [...texts, ...formulas]) {
    for (const name of namesIn(text!)) signs.set(fieldNames.indexOf(name), [open!.toLowerCase(), close!]);
  }
  return signs;
}

/** The picture is the line, and its only card asks for the first cover. */
export function planPicture(plan: NotePlan, fieldValues: readonly string[], { fields, name }: CoverDrawing): NotePlan {
  const picture = fieldValues.findIndex((value, field) => !fields.includes(field) && /<img\b/i.test(value));
  const { key, value, details, others } = plan;
  const shown = [key, value, ...details].filter((field) => field !== undefined && field !== picture) as number[];
  return {
    key: picture,
    moreOfKey: [],
    details: shown.sort((a, b) => a - b),
    // Its number is for the program that drew the covers.
    others: others.filter((field) => field !== picture && !name?.startsWith(fieldValues[field]!)),
    cardTypeOf: (ord) => (ord === 0 ? clozeIdOf(1) : undefined),
    detailCardOf: () => undefined,
  };
}

/** A question has a box for what is typed there, and doesn't show the field. */
const withoutTypedFields = (front: string) => front.replace(/\{\{\s*type:[^}]*\}\}/g, "");
export const hasTypedField = ({ templateData: [first] }: AnkiNoteType): boolean =>
  !!first && withoutTypedFields(first.front) !== first.front;

/** The names of the fields that a card's side shows, in order. */
const fieldsInTemplate = (format: string) => namesIn(format.replace(/<!--.*?-->/gs, ""));

function namesIn(format: string): string[] {
  const names = [...format.matchAll(/\{\{\s*([^#^/}][^}]*?)\s*\}\}/g)].map(([, name]) => name!);
  return names.map((name) => name.slice(name.lastIndexOf(":") + 1).trim()).filter((name) => name !== "FrontSide");
}

import { translate } from "#client/runtime/translate.ts";
import { speakFormula } from "#client/ui/formulas/spoken_formula.ts";

/** What stands for formatting and says nothing. Other signs are words: "F#", "x > 5", "2*3". */
const SIGNS = /`+|[*_]{2,}|(?<![\p{L}\p{N})])[*_](?=\S)|(?<=\S)[*_](?![\p{L}\p{N}(])/gu;
/** Of a heading, a quote or a list. "> 5" is an answer. */
const ROW_SIGNS = /^[ \t]*(?:#{1,6}|>+(?!\s*\d)|\*)(?=\s)/gm;

/** Formulas between dollar signs, and what stands around them without a gap. */
const UNIT = /(?:\$\$[^$]+\$\$|\$(?=[^\s)])[^$\n]+(?<=\S)\$|\S)+/g;
const FORMULA = /\$\$([^$]+)\$\$|\$(?=[^\s)])([^$\n]+)(?<=\S)\$/g;
/** In the place of a formula, where only its place matters. */
export const FORMULA_SIGN = "\uFFFC";

/** A word or a formula as it stands on screen. */
export interface SpokenUnit {
  /** Without signs of formatting. */
  shown: string;
  /** Where it begins in what is said. */
  start: number;
}

/** Of a text with formulas: what a voice says, without what only the eye needs. */
export function speechOf(text: string): { said: string; units: SpokenUnit[] } {
  let said = "";
  const units: SpokenUnit[] = [];
  for (const [unit] of text.replace(ROW_SIGNS, "").matchAll(UNIT)) {
    const formulas = unit.replace(FORMULA, (_, block?: string, inline?: string) => speakFormula(block ?? inline!));
    const own = speakNumber(formulas.replace(SIGNS, "")).trim();
    if (!own) continue;
    if (said) said += " ";
    units.push({ shown: unit.replace(FORMULA, FORMULA_SIGN).replace(SIGNS, ""), start: said.length });
    said += own;
  }
  return { said, units };
}

export const speakableText = (text: string): string => speechOf(text).said;

/** Voices stumble over this one. */
const speakNumber = (text: string) =>
  text.replace(/\b1,000,000(\+)?(?!\d|,|\.\d)/g, (_, plus?: string) =>
    plus ? translate("one million plus") : translate("one million"),
  );

const MOST_WORDS = 200;
const MOST_LETTERS = 1500;

/**
 * Whole sentences, as many as a voice says in a minute or two: a long text begins as soon as a short one. The parts make up the text,
 * also where a table is one long sentence.
 */
export function partsOfSpeech(text: string, mostWords = MOST_WORDS): string[] {
  const parts: string[] = [];
  let wordCount = Number.POSITIVE_INFINITY;
  const sentences = new Intl.Segmenter(undefined, { granularity: "sentence" }).segment(text);
  for (const piece of [...sentences].flatMap(({ segment }) => piecesOf(segment, mostWords))) {
    const words = countWords(piece);
    if (wordCount + words > mostWords || parts.at(-1)!.length + piece.length > MOST_LETTERS) {
      parts.push("");
      wordCount = 0;
    }
    parts[parts.length - 1] += piece;
    wordCount += words;
  }
  return parts;
}

const countWords = (text: string) => text.split(/\s+/).filter(Boolean).length;

/** Between words, or somewhere within where a script has no blanks. */
function piecesOf(sentence: string, mostWords: number): string[] {
  if (countWords(sentence) <= mostWords && sentence.length <= MOST_LETTERS) return [sentence];
  const words = sentence.match(/\S+\s*|\s+/g) ?? [];
  return words.flatMap((word) => word.match(/.{1,500}/gsu) ?? []);
}

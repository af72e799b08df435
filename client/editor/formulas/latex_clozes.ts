import { latexClozeIdsIn, replaceLatexClozes } from "#client/model/rich_text/latex_clozes.ts";
import { type LatexElement, type RichText, RichTextElementKind } from "#client/records/rich_text.ts";
import type { LineText } from "../line/needs.ts";

export function formulaElement(source: string, block = false): LatexElement {
  const { text, latexClozes } = readSource(source.trim());
  return { i: RichTextElementKind.LATEX, text, ...(block && { block }), ...(latexClozes && { latexClozes }) };
}

const withSigns = /^(?:\$\$?((?:[^$\\]|\\.)+)\$?\$?|\\\((.*)\\\)|\\\[(.*)\\\])$/s;
/** "5\$" ends with a price. */
const closingSigns = /(?<=(?:^|[^\\])(?:\\\\)*)\$\$?$/;

/** What was typed into a formula, which people may close as they have begun it. A pasted one brings its signs along. */
export function readSource(typed: string): Pick<LatexElement, "text" | "latexClozes"> {
  const [, ...sources] = withSigns.exec(typed.trim()) ?? [];
  const text = sources.find((source) => source !== undefined)?.trim() ?? typed.replace(closingSigns, "");
  const clozeIds = [...new Set(latexClozeIdsIn(text))];
  return { text, latexClozes: clozeIds.length > 0 ? clozeIds : undefined };
}

export interface LatexClozeOptions {
  /** The cloze that a card asks for now. */
  clozeIdToTest?: string;
  /** No card asks for it: the user has switched it off. */
  isClozeDisabled?(clozeId: string): boolean;
  /** The answer is shown. */
  revealTestedZib?: boolean;
  hideAllClozes?: boolean;
}

/** The source to typeset: what is asked for in blue, other clozes of a card and those that no card asks for in grey. */
export function renderLatexClozes(
  source: string,
  options: LatexClozeOptions = {},
): { text: string; clozeIds: string[] } {
  const { clozeIdToTest, isClozeDisabled, revealTestedZib = false, hideAllClozes = false } = options;
  const text = replaceLatexClozes(source, ({ answer, clozeId, hint, innerIds }) => {
    const isTested = clozeId === clozeIdToTest;
    const isGrey = isClozeDisabled?.(clozeId) || (clozeIdToTest !== undefined && !isTested);
    const color = isGrey ? "\\gray" : "\\blue";
    // One that is still empty must be seen to be clicked.
    if (clozeIdToTest === undefined) return `${color}{${answer.trim() ? answer : "\\square"}}`;
    // What is asked for may stand within another one.
    const isHidden = isTested ? !revealTestedZib : hideAllClozes && !innerIds.includes(clozeIdToTest);
    const shown = isHidden ? `[${hint ? `\\text{${asWords(hint)}}` : "..."}]` : answer;
    return `${color}{${shown}}`;
  });
  return { text, clozeIds: latexClozeIdsIn(source) };
}

/** Signs that would end or break the text of a formula are ordinary in a hint, unless it has a formula of its own. */
function asWords(hint: string): string {
  return /\$.+\$/.test(hint)
    ? hint
    : hint.replace(/(?<!\\)[$%#&_^]/g, (sign) => `\\${sign}${sign === "^" ? "{}" : ""}`);
}

/** Of two texts that become one: the second with other ids for those blanks whose ids the first has too, and which became which. */
export function withFreeLatexClozes(
  text: LineText,
  first: LineText,
): { text: LineText; newIds: ReadonlyMap<string, string> } {
  const idsIn = ({ key, value = [] }: LineText) =>
    [...key, ...value].flatMap((item) => (isFormula(item) ? latexClozeIdsIn(item.text) : []));
  const taken = idsIn(first);
  const used = [...taken, ...idsIn(text)];
  const newIds = new Map<string, string>();
  for (const id of new Set(idsIn(text).filter((each) => taken.includes(each)))) {
    newIds.set(id, nextLatexClozeId(used));
    used.push(newIds.get(id)!);
  }
  const renamed = (richText: RichText): RichText =>
    richText.map((item) => {
      if (!isFormula(item)) return item;
      const source = replaceLatexClozes(
        item.text,
        ({ answer, clozeId, hint }) =>
          `{{${[newIds.get(clozeId) ?? clozeId, answer, ...(hint ? [hint] : [])].join("::")}}}`,
      );
      return { ...item, ...readSource(source) };
    });
  const { key, value } = text;
  return newIds.size > 0
    ? { text: { key: renamed(key), ...(value && { value: renamed(value) }) }, newIds }
    : { text, newIds };
}

const isFormula = (item: RichText[number]): item is LatexElement =>
  typeof item !== "string" && item.i === RichTextElementKind.LATEX;

/** For a new cloze: a card of its own, or the same card as the last one. `usedIds` are those of all formulas in the line. */
export function nextLatexClozeId(usedIds: readonly string[], joinsLast = false): string {
  const numbers = usedIds.map((id) => Number.parseInt(id.slice(1), 10)).filter((number) => !Number.isNaN(number));
  return `c${Math.max(1, Math.max(0, ...numbers) + (joinsLast ? 0 : 1))}`;
}

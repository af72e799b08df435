import { type LatexElement, RichTextElementKind } from "#client/records/rich_text.ts";

export interface LatexCloze {
  clozeId: string;
  /** Of the opening braces. */
  startIndex: number;
  /** Behind the closing braces. */
  endIndex: number;
  answer: string;
  hint?: string;
}

export function formulaElement(source: string, block = false): LatexElement {
  const { text, latexClozes } = readSource(source.trim());
  return { i: RichTextElementKind.LATEX, text, ...(block && { block }), ...(latexClozes && { latexClozes }) };
}

/** What was typed into a formula, which people may close as they have begun it. */
export function readSource(typed: string): Pick<LatexElement, "text" | "latexClozes"> {
  const text = typed.replace(/\$\$$/, "");
  const clozeIds = [...new Set(latexClozesIn(text).map(({ clozeId }) => clozeId))];
  return { text, latexClozes: clozeIds.length > 0 ? clozeIds : undefined };
}

const clozeStart = /\{\{(c\d+)::/g;

/** In order. A cloze ends where its braces are balanced: formulas are full of braces of their own. */
export function latexClozesIn(source: string): LatexCloze[] {
  const clozes: LatexCloze[] = [];
  clozeStart.lastIndex = 0;
  for (let start = clozeStart.exec(source); start; start = clozeStart.exec(source)) {
    const from = clozeStart.lastIndex;
    const { end, hintAt } = contentAt(source, from);
    if (end < 0) continue;
    const hint = hintAt < 0 ? undefined : source.slice(hintAt + 2, end);
    const answer = source.slice(from, hintAt < 0 ? end : hintAt);
    clozes.push({ clozeId: start[1], startIndex: start.index, endIndex: end + 2, answer, hint });
    clozeStart.lastIndex = end + 2;
  }
  return clozes;
}

/** Where the closing braces begin, and the "::" before a hint. -1 for what is not there. */
function contentAt(source: string, from: number): { end: number; hintAt: number } {
  let depth = 0;
  let hintAt = -1;
  for (let at = from; at < source.length; at++) {
    if (source[at] === "\\") at++;
    else if (source[at] === "{") depth++;
    else if (source[at] === "}" && depth > 0) depth--;
    else if (source.startsWith("}}", at)) return { end: at, hintAt };
    else if (depth === 0 && hintAt < 0 && source.startsWith("::", at)) hintAt = at;
  }
  return { end: -1, hintAt };
}

export interface ClozeOptions {
  /** The cloze that a card asks for now. */
  clozeIdToTest?: string;
  isClozeDisabled?(clozeId: string): boolean;
  /** The answer is shown. */
  revealTestedZib?: boolean;
  hideAllClozes?: boolean;
}

/** The source to typeset: what is asked for in blue, everything else that is covered in grey. */
export function renderLatexClozes(
  source: string,
  { clozeIdToTest, isClozeDisabled, revealTestedZib = false, hideAllClozes = false }: ClozeOptions = {},
): { text: string; clozeIds: string[] } {
  const clozes = latexClozesIn(source);
  let text = "";
  let at = 0;
  for (const { clozeId, startIndex, endIndex, answer, hint } of clozes) {
    const isTested = clozeId === clozeIdToTest;
    const isGray = isClozeDisabled?.(clozeId) || (clozeIdToTest !== undefined && !isTested);
    const isShown = clozeIdToTest === undefined || (isTested ? revealTestedZib : !hideAllClozes);
    const hidden = hint ? `[\\text{${hint}}]` : "[...]";
    text += `${source.slice(at, startIndex)}\\${isGray ? "gray" : "blue"}{${isShown ? answer : hidden}}`;
    at = endIndex;
  }
  return { text: text + source.slice(at), clozeIds: clozes.map(({ clozeId }) => clozeId) };
}

/** For a new cloze: a card of its own, or the same card as the last one. `usedIds` are those of all formulas in the line. */
export function nextLatexClozeId(usedIds: readonly string[], joinsLast = false): string {
  const numbers = usedIds.map((id) => Number.parseInt(id.slice(1), 10)).filter((number) => !Number.isNaN(number));
  return `c${Math.max(1, Math.max(0, ...numbers) + (joinsLast ? 0 : 1))}`;
}

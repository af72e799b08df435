/** A cloze in the source of a formula: `{{c1::x^2}}`, or with a hint `{{c1::x^2::hint}}`. */
export interface LatexCloze {
  clozeId: string;
  answer: string;
  hint?: string;
  /** Of the clozes within the answer. */
  innerIds: readonly string[];
}

/** The ids of the clozes, in the order in which they begin. */
export function latexClozeIdsIn(source: string): string[] {
  return idsOf(clozesIn(source));
}

/** The source with something else in the place of each cloze. An answer comes with its own clozes replaced. */
export function replaceLatexClozes(source: string, write: (cloze: LatexCloze) => string): string {
  const replaced = (from: number, to: number, clozes: readonly PlacedCloze[]): string => {
    let text = "";
    let at = from;
    for (const { clozeId, start, answerStart, answerEnd, end, inner } of clozes) {
      const answer = replaced(answerStart, answerEnd, inner);
      const hint = source.slice(answerEnd + 2, end - 2) || undefined;
      text += source.slice(at, start) + write({ clozeId, answer, hint, innerIds: idsOf(inner) });
      at = end;
    }
    return text + source.slice(at, to);
  };
  return replaced(0, source.length, clozesIn(source));
}

interface PlacedCloze {
  clozeId: string;
  /** Of the opening braces. */
  start: number;
  answerStart: number;
  answerEnd: number;
  /** Behind the closing braces. */
  end: number;
  inner: readonly PlacedCloze[];
}

const idsOf = (clozes: readonly PlacedCloze[]): string[] =>
  clozes.flatMap(({ clozeId, inner }) => [clozeId, ...idsOf(inner)]);

const DEEPEST = 20;
const opening = /\{\{(c\d+)::/y;

/** Formulas are full of braces of their own, so a cloze ends where they are balanced. */
function clozesIn(source: string): PlacedCloze[] {
  const closed: PlacedCloze[] = [];
  const open: { clozeId: string; start: number; answerStart: number; hintAt?: number; braces: number }[] = [];
  for (let at = 0; at < source.length; at++) {
    const around = open.at(-1);
    if (source[at] === "\\") at++;
    else if (source[at] === "{") {
      opening.lastIndex = at;
      const found = open.length < DEEPEST && around?.hintAt === undefined ? opening.exec(source) : null;
      if (found) {
        open.push({ clozeId: found[1], start: at, answerStart: opening.lastIndex, braces: 0 });
        at = opening.lastIndex - 1;
      } else if (around) around.braces++;
    } else if (around && source[at] === "}" && around.braces > 0) around.braces--;
    else if (around && source.startsWith("}}", at)) {
      const { braces: _, hintAt: answerEnd = at, ...cloze } = open.pop()!;
      const firstInner = closed.findLastIndex(({ start }) => start < cloze.start) + 1;
      closed.push({ ...cloze, answerEnd, end: at + 2, inner: closed.splice(firstInner) });
      at++;
    } else if (around?.braces === 0 && around.hintAt === undefined && source.startsWith("::", at)) around.hintAt = at;
  }
  return closed;
}

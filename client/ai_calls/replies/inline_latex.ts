const LINE_START = /^([ \t]*(?:(?:[-*+]|\d+[.)])[ \t]+|>[ \t]*)*|.*<li>\s*)(?=<inline-latex>)/gm;

/** Markdown would take a formula at the start of a line, or of an item of a list, for a block of HTML. Whoever draws the text leaves the sign out. */
export function protectLineStartInlineLatex(text: string): string {
  return text.replace(LINE_START, `$1${BEFORE_FORMULA}`);
}

export const BEFORE_FORMULA = "\u200B";

/** For texts that have to fit into a line. */
export function collapseLineBreaks(text: string): string {
  return text.replace(/\s*\n\s*/g, " ");
}

const CODE = /(```[\s\S]*?(?:```|$)|`[^`\n]*`)/;
const WORD_END = /[A-Za-z\d.]*$/;
const WORD_START = /^[A-Za-z\d.]*/;

/** Models write "H$_2$O", of which the typesetter would make three things. This makes it one formula. */
export function mergeGluedInlineLatex(text: string): string {
  if (!text.includes("$")) return text;
  return text
    .split(CODE)
    .map((piece, n) => (n % 2 === 0 ? mergeOutsideCode(piece) : piece))
    .join("");
}

function mergeOutsideCode(text: string): string {
  // Every second piece is what stands between two dollar signs.
  const pieces = text.split(/\$([^$\n]+)\$/);
  let merged = pieces[0];
  for (let n = 1; n < pieces.length; n += 2) {
    const isGlued = /[A-Za-z\d]$/.test(merged) || /^[A-Za-z\d]/.test(pieces[n + 1]);
    if (!isGlued || !mayTakeNeighbours(pieces[n])) {
      merged += `$${pieces[n]}$${pieces[n + 1]}`;
      continue;
    }
    const before = WORD_END.exec(merged)![0];
    let formula = wordToLatex(before) + pieces[n];
    while (/^[A-Za-z\d.]+$/.test(pieces[n + 1]) && mayTakeNeighbours(pieces[n + 2])) {
      formula += wordToLatex(pieces[n + 1]) + pieces[n + 2];
      n += 2;
    }
    const after = WORD_START.exec(pieces[n + 1])![0];
    merged = `${merged.slice(0, merged.length - before.length)}$${formula}${wordToLatex(after)}$${pieces[n + 1].slice(after.length)}`;
  }
  return merged;
}

/**
 * An index or exponent belongs to what stands before it, a sign with a name to what touches it, as in "5 $\mu$m". With a blank at its
 * end it is text between two prices.
 */
const mayTakeNeighbours = (latex: string | undefined) =>
  latex !== undefined && !/^\s|\s$/.test(latex) && /^[_^]|[_^]\{?[^{}]*\}?$|^\\[A-Za-z]\S*$/.test(latex);

const wordToLatex = (word: string) => word.replace(/[A-Za-z]+/g, "\\text{$&}");

import { plainWords } from "./grade_answer.ts";

/** Words of an answer, of which some are not in the right one. */
interface ComparedWord {
  text: string;
  isWrong: boolean;
}

/** Marks the words that stand outside of the longest row of words that both have in the same order. */
export function findUnmatchedWords(given: string, reference: string): ComparedWord[] {
  const texts = given.split(/\s+/).filter(Boolean);
  const words = texts.map(plainWords);
  const sought = reference.split(/\s+/).map(plainWords).filter(Boolean);
  /** By place in both: how long the common row from there is. */
  const common = Array.from({ length: words.length + 1 }, () => new Array<number>(sought.length + 1).fill(0));
  for (let i = words.length - 1; i >= 0; i--) {
    for (let j = sought.length - 1; j >= 0; j--) {
      const isSame = words[i] === sought[j];
      common[i][j] = isSame ? common[i + 1][j + 1] + 1 : Math.max(common[i + 1][j], common[i][j + 1]);
    }
  }
  let j = 0;
  return texts.map((text, i) => {
    while (j < sought.length && words[i] !== sought[j] && common[i + 1][j] < common[i][j + 1]) j++;
    const isFound = j < sought.length && words[i] === sought[j];
    if (isFound) j++;
    return { text, isWrong: !isFound && words[i] !== "" };
  });
}

interface LanguagePiece {
  text: string;
  /** "trigger": what calls for a form, written [[so]]. "form": the form, written {so}. */
  role?: "trigger" | "form";
}

export const splitLanguageMarks = (text: string): LanguagePiece[] =>
  text
    .split(/(\[\[.+?\]\]|\{.+?\})/s)
    .filter((piece) => piece !== "")
    .map((piece) => {
      if (/^\[\[.+\]\]$/s.test(piece)) return { text: piece.slice(2, -2), role: "trigger" };
      return /^\{.+\}$/s.test(piece) ? { text: piece.slice(1, -1), role: "form" } : { text: piece };
    });

import { diffArrays } from "diff";
import { plainWords } from "./grade_answer.ts";

/** Words of an answer, of which some are not in the right one. */
interface ComparedWord {
  text: string;
  isWrong: boolean;
}

/** Marks the words that stand outside of the longest row of words that both have in the same order. */
export function findUnmatchedWords(given: string, reference: string): ComparedWord[] {
  const texts = given.split(/\s+/).filter(Boolean);
  const sought = reference.split(/\s+/).map(plainWords).filter(Boolean);
  let place = 0;
  return diffArrays(texts.map(plainWords), sought).flatMap(({ added, count, removed }) => {
    if (added) return [];
    const own = texts.slice(place, place + count);
    place += count;
    return own.map((text) => ({ text, isWrong: removed && plainWords(text) !== "" }));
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

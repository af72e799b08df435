import { cleanPdfText } from "../raster/pdf_text.ts";
import type { PdfTextCursor, PdfTextLayout } from "./text_layout.ts";

export interface SelectedPDFTextData {
  text: string;
  /** What stands around it, so that a card can take the whole sentence. Blanks at the edges belong to these two. */
  textBefore: string;
  textAfter: string;
}

const LETTERS_AROUND = 200;

export function selectedTextOf(layout: PdfTextLayout, start: PdfTextCursor, end: PdfTextCursor): SelectedPDFTextData {
  const selected = layout.extractTextBetweenCursors(start, end);
  const text = selected.trim();
  const leading = selected.slice(0, selected.length - selected.trimStart().length);
  const trailing = selected.slice(leading.length + text.length);
  const pageOf = ({ boxIndex }: PdfTextCursor) => layout.buildPageTextIndex(layout.boxes[boxIndex]!.pageNumber).text;
  const before = pageOf(start).slice(0, layout.offsetOf(start)).slice(-LETTERS_AROUND);
  const after = pageOf(end).slice(layout.offsetOf(end)).slice(0, LETTERS_AROUND);
  return {
    text: cleanPdfText(text),
    textBefore: cleanPdfText(before + leading, false),
    textAfter: cleanPdfText(trailing + after, false),
  };
}

/** The sentence that the selection is part of, or those that it is part of, and where in it the selection stands. */
export function sentenceAround({ text, textBefore, textAfter }: SelectedPDFTextData): { text: string; start: number } {
  const joined = textBefore + text + textAfter;
  const [from, to] = [textBefore.length, textBefore.length + text.length];
  const ends = [...joined.matchAll(SENTENCE)].map(({ index, 0: sentence }) => index + sentence.length);
  const start = ends.findLast((end) => end <= from) ?? 0;
  const end = ends.find((each) => each >= to) ?? joined.length;
  const sentence = joined.slice(start, end);
  const trimmed = sentence.trim();
  if (!trimmed) return { text: joined, start: from };
  return { text: trimmed, start: from - start - (sentence.length - sentence.trimStart().length) };
}

/** It ends with one of the three signs, before a capital letter, or with the text. */
const SENTENCE = /[^.!?]+?(?:[.!?]|(?=\s+[A-Z])|$)/g;

import { getWholeSentenceRanges } from "#client/runtime/values/sentences.ts";
import { cleanPdfText } from "../raster/pdf_text.ts";
import type { PdfTextCursor, PdfTextLayout } from "./text_layout.ts";

export interface SelectedPDFTextData {
  text: string;
  /** What stands around it in its paragraph, so that a card can take the whole sentence. Blanks at the edges belong to these two. */
  textBefore: string;
  textAfter: string;
  /** Where it begins in the text of its page, which goes down one column after the other. */
  place?: number;
}

const LETTERS_AROUND = 1000;

export function selectedTextOf(layout: PdfTextLayout, start: PdfTextCursor, end: PdfTextCursor): SelectedPDFTextData {
  const selected = layout.extractTextBetweenCursors(start, end);
  const text = selected.trim();
  const leading = selected.slice(0, selected.length - selected.trimStart().length);
  const trailing = selected.slice(leading.length + text.length);
  const [first, last] = layout.paragraphAround(start, end);
  const before = layout.extractTextBetweenCursors(first, start).replace(/^\s*•\s*/, "");
  const after = layout.extractTextBetweenCursors(end, last);
  return {
    text: cleanPdfText(text),
    textBefore: cleanPdfText(before.slice(-LETTERS_AROUND) + leading, false),
    textAfter: cleanPdfText(trailing + after.slice(0, LETTERS_AROUND), false),
    place: layout.offsetOf(start),
  };
}

/** The sentence that the selection is part of, or those that it is part of, and where in it the selection stands. */
export function sentenceAround({ text, textBefore, textAfter }: SelectedPDFTextData): { text: string; start: number } {
  const joined = textBefore + text + textAfter;
  const [from, to] = [textBefore.length, textBefore.length + text.length];
  const sentences = getWholeSentenceRanges(joined);
  const start = sentences.findLast((each) => each.start <= from)?.start ?? 0;
  const end = sentences.find((each) => each.end >= to)?.end ?? joined.length;
  const sentence = joined.slice(start, end);
  const trimmed = sentence.trim();
  if (!trimmed) return { text: joined, start: from };
  return { text: trimmed, start: from - start - (sentence.length - sentence.trimStart().length) };
}

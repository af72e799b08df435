import { partedWords, withoutParts } from "#client/runtime/values/texts.ts";
import { PromiseMap } from "#client/runtime/waiting/promise_map.ts";
import type { PageTextBoxes, TextBox } from "../engine/pdf_types.ts";

const SENTENCE_ENDS = /[.!?。！？؟।]+/g;

/** The text of one page as people would copy it, line by line. */
export function textOfBoxes(boxes: readonly TextBox[]): string {
  // A broken line would get into notes; a word that is parted there is joined by the blank.
  return cleanPdfText(boxes.map(({ text, hasEOL }) => (hasEOL ? `${text} ` : text)).join(""));
}

/** Joins words that were parted at the end of a line. Behind a blank or a number the sign is a minus, a dash or a range. */
export function cleanPdfText(text: string, trim = true): string {
  const cleaned = withoutParts(text, partedWords(text)).replaceAll("  ", " ");
  return trim ? cleaned.trim() : cleaned;
}

export function normalizeSentenceEnds(text: string): string {
  return text.replace(SENTENCE_ENDS, ".");
}

/** The beginning of a document's text, in which each page begins with a line "PAGE 1:". */
export function makePdfTextSample(text: string): string {
  const words = text
    .replace(/^PAGE \d+:\s*$/gm, "")
    .split(/\s+/)
    .filter(Boolean);
  return words.slice(0, 1000).join(" ").slice(0, 8000);
}

const textsByPdf = new WeakMap<object, PromiseMap<number, string>>();

/** Read once for each page of an open PDF. Empty for a page that cannot be read, which is tried again next time. */
export function getTextOnPage(
  pdf: { getTextBoxesOnPage(pageNumbers: readonly number[]): Promise<PageTextBoxes[]> },
  pageNumber: number,
): Promise<string> {
  const texts = textsByPdf.get(pdf) ?? new PromiseMap<number, string>();
  textsByPdf.set(pdf, texts);
  const read = async () => textOfBoxes((await pdf.getTextBoxesOnPage([pageNumber]))[0]?.textBoxes ?? []);
  return texts.getOrAsk(pageNumber, read).catch(() => "");
}

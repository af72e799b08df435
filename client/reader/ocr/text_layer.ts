/** From this share of pages without text on, the whole PDF counts as scanned. */
const SHARE_OF_SCANNED = 0.5;
/** Stamps and page numbers are less; the page itself is a picture then. */
const WORDS_OF_A_PAGE = 20;
const SHARE_OF_UNREADABLE = 0.2;

export interface OcrNeed {
  hasNoTextLayer: boolean;
  /** Nothing when the text that is there is enough. */
  run?: { forceOcr: boolean };
}

/** Whether an open PDF needs its text recognised, and on all pages or only on those without any. */
export function ocrNeedOf(pageTexts: readonly string[], wasWithoutTextLayer: boolean): OcrNeed {
  const isEmpty = pageTexts.every((text) => text.trim() === "");
  const isCorrupted = wasWithoutTextLayer && pageTexts.some(looksLikeCorruptedPdfText);
  const emptyPages = pageTexts.filter((text) => text.trim() === "").length;
  const isScanned = pageTexts.length > 0 && emptyPages / pageTexts.length >= SHARE_OF_SCANNED;
  return {
    hasNoTextLayer: isEmpty || isCorrupted,
    ...((isScanned || isCorrupted) && { run: { forceOcr: isEmpty || isCorrupted || !isRealContent(pageTexts) } }),
  };
}

/** Letters without a meaning stand for glyphs that the file does not explain. */
export function looksLikeCorruptedPdfText(text: string): boolean {
  const letters = [...text.replace(/\s/g, "")];
  const unreadable = letters.filter((letter) => /[\p{Co}\p{Cc}\p{Cn}\uFFFD]/u.test(letter)).length;
  return letters.length > 0 && unreadable / letters.length > SHARE_OF_UNREADABLE;
}

function isRealContent(pageTexts: readonly string[]): boolean {
  const written = pageTexts.filter((text) => text.trim() !== "");
  const words = written.reduce((sum, text) => sum + text.trim().split(/\s+/).length, 0);
  return written.length > 0 && words / written.length >= WORDS_OF_A_PAGE;
}

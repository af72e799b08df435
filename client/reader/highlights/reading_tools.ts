import type { OpenedPdf, ReadingTools } from "../canvas/opened_pdf.ts";

/** Called when a PDF is laid below a canvas. Its pages may not be known yet. */
export function openReadingTools(_pdf: OpenedPdf): ReadingTools {
  return { drawHighlightsInView: () => {}, removeAreaHighlights: async () => {}, dispose: () => {} };
}

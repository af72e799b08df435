/*
 * Keeps the highlights of one PDF grouped by page. The groups are made when a page is first asked
 * for, and dropped whenever the index below reports a change.
 */
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { HighlightIndex } from "./highlight_index.ts";
import { pdfIdOfHighlight } from "./highlight_zibs.ts";
import { type PdfHighlight, readPdfHighlight, rectsOfHighlight, sizeOfHighlight } from "./pdf_highlight.ts";

/** The highlights of an open PDF, by page. */
export class PdfHighlightIndex extends HighlightIndex<PdfHighlight> {
  private byPage?: Map<number, PdfHighlight[]>;

  constructor(pdfZib: ZibObject) {
    super(pdfZib, {
      powerupCode: BuiltInPowerupCode.PDFHighlight,
      read: (zib) => (pdfIdOfHighlight(zib) === pdfZib._id ? readPdfHighlight(zib) : undefined),
    });
    // Dropped, not mended: the next onPage groups everything anew.
    this.changes.addListener(() => {
      this.byPage = undefined;
    });
  }

  /** From the lowest to the topmost. */
  onPage(pageNumber: number): readonly PdfHighlight[] {
    this.byPage ??= groupByPage(this.getHighlights());
    return this.byPage.get(pageNumber) ?? [];
  }
}

function groupByPage(highlights: readonly PdfHighlight[]): Map<number, PdfHighlight[]> {
  const byPage = new Map<number, PdfHighlight[]>();
  for (const highlight of highlights) {
    // The set enters a highlight once for each page: lines on pages 3, 3 and 4 give one entry on 3
    // and one on 4.
    for (const pageNumber of new Set(rectsOfHighlight(highlight).map((rect) => rect.pageNumber!))) {
      const onPage = byPage.get(pageNumber);
      if (onPage) onPage.push(highlight);
      else byPage.set(pageNumber, [highlight]);
    }
  }
  // Larger ones come first, so a small highlight within a large one lies above it.
  for (const onPage of byPage.values()) onPage.sort((a, b) => sizeOfHighlight(b) - sizeOfHighlight(a));
  return byPage;
}

/*
 * Keeps the DOM marks of text highlights in step with the pages in view and turns highlights into
 * plain coloured boxes for output. Drawing compares what the index has for these pages with a map
 * of what already stands, adds what is new and takes out what is left over. Both ways share one
 * function that builds a container for a highlight on a page, and lookups find these containers
 * again by their data attributes.
 */
import type { OpenedPdf, PageMark } from "../canvas/opened_pdf.ts";
import {
  isAreaHighlight,
  type PdfHighlight,
  rectsOfHighlight,
  scaledRectToWorkspace,
  sizeOfHighlight,
} from "./pdf_highlight.ts";
import type { PdfHighlightIndex } from "./pdf_highlight_index.ts";

/** The marked words on the pages in view. They lie between the page and what is drawn on it, and take no pointer. */
export class HighlightsLayer {
  private readonly element = document.createElement("div");
  /** By highlight and page. */
  private readonly shown = new Map<string, { highlight: PdfHighlight; element: HTMLElement }>();

  constructor(
    private readonly pdf: OpenedPdf,
    private readonly index: PdfHighlightIndex,
  ) {
    this.element.className = "pdf-highlights";
    pdf.canvas.underlay.append(this.element);
  }

  dispose(): void {
    this.element.remove();
  }

  /** After a change of the highlights, of the pages in view or of their places. */
  draw(): void {
    const pages = this.pdf.renderer.getPDFPageNumberToWorkspaceRect();
    const left = new Set(this.shown.keys());
    for (const pageNumber of this.pdf.renderer.getPDFPageNumbersInView()) {
      const page = pages.get(pageNumber);
      if (!page) continue;
      // The place is part of the key, so a page that moves from y 100 to y 120 makes its old keys
      // miss: its marks are drawn anew and the old ones go in the last loop.
      const place = [page.x, page.y, page.width, page.height].join();
      for (const highlight of this.index.onPage(pageNumber)) {
        // An area has an item of the canvas.
        if (isAreaHighlight(highlight)) continue;
        const key = `${highlight.zib._id} ${pageNumber} ${place}`;
        // This must come before the check for an unchanged highlight, or marks that can stay would
        // be removed below.
        left.delete(key);
        const known = this.shown.get(key);
        if (known?.highlight === highlight) continue;
        known?.element.remove();
        const element = drawHighlight(highlight, pageNumber, page);
        this.element.append(element);
        this.shown.set(key, { highlight, element });
      }
    }
    // Here remain marks of highlights that are gone, of pages out of view and of pages that stood
    // elsewhere.
    for (const key of left) {
      this.shown.get(key)!.element.remove();
      this.shown.delete(key);
    }
  }

  /** For print and export: as on light paper, whatever the theme. */
  marksOnPage(pageNumber: number): PageMark[] {
    const page = this.pdf.renderer.getPDFPageNumberToWorkspaceRect().get(pageNumber);
    const highlights = this.index.onPage(pageNumber);
    if (!page || highlights.length === 0) return [];
    const paper = document.createElement("div");
    paper.className = "light";
    // With the page at the origin, the boxes are measured from its own corner.
    const place = { ...page, x: 0, y: 0 };
    paper.append(...highlights.map((highlight) => drawHighlight(highlight, pageNumber, place)));
    // The style sheet knows their colours.
    document.body.append(paper);
    const marks = [...paper.querySelectorAll<HTMLElement>(".zq-pdf-highlight-rect")].map((element) => {
      const { left, top, width, height } = element.style;
      // Reads "12.5px" as 12.5. The index that map also passes is ignored by parseFloat.
      const [x, y, w, h] = [left, top, width, height].map(Number.parseFloat) as [number, number, number, number];
      return { x, y, width: w, height: h, color: getComputedStyle(element).backgroundColor };
    });
    // Not earlier: computed colours can be read only while the elements are in the document.
    paper.remove();
    return marks;
  }

  elementsOf({ id, zib }: PdfHighlight): Element[] {
    // A highlight across two pages in view has a container on each. Nothing is found for one that
    // isn't drawn, so draw first.
    const containers = [
      ...this.element.querySelectorAll(`[data-highlight-id="${CSS.escape(id)}"], [data-zib-id="${zib._id}"]`),
    ];
    return containers.flatMap((container) => [...container.querySelectorAll(".zq-pdf-highlight-rect")]);
  }
}

function drawHighlight(highlight: PdfHighlight, pageNumber: number, page: Parameters<typeof scaledRectToWorkspace>[1]) {
  const container = document.createElement("div");
  container.className = "pdf-viewer__highlight-container";
  container.dataset.highlightId = highlight.id;
  container.dataset.zibId = highlight.zib._id;
  container.dataset.highlight = highlight.color;
  // They are drawn in any order.
  const level = -Math.round(1_000_000 * sizeOfHighlight(highlight));
  for (const rect of rectsOfHighlight(highlight)) {
    // The rest of a highlight that crosses a page break goes into the other page's container.
    if (rect.pageNumber !== pageNumber) continue;
    const { left, top, width, height } = scaledRectToWorkspace(rect, page);
    const element = container.appendChild(document.createElement("div"));
    element.className = "zq-pdf-highlight-rect";
    // The larger highlight lies lower: size 0.02 gives -20000, size 0.005 gives -5000, so a small
    // one inside it stays visible.
    element.style.cssText = `left:${left}px;top:${top}px;width:${width}px;height:${height}px;z-index:${level}`;
  }
  return container;
}

/*
 * Finds the link under a point of the screen from lists that are read ahead of time. A map by page
 * number is the shared state: pages near the view fill it, and looking up a link reads nothing
 * else. A page whose links have not arrived therefore answers as if it had none. When another file
 * takes the place of the old one, the map has to be emptied.
 */
import { DCClientPoint } from "#client/drawing/items/points.ts";
import type { PageCanvas } from "#client/drawing/page_canvas.ts";
import type { LinkAnnotation } from "../engine/pdf_types.ts";
import type { PdfRendererModule } from "./pdf_renderer.ts";

/** The links of a PDF: to one of its pages, or to a site. What else a file asks to open is not opened. */
export class PdfLinks {
  private readonly linksByPage = new Map<number, readonly LinkAnnotation[]>();

  constructor(
    private readonly canvas: PageCanvas,
    private readonly renderer: PdfRendererModule,
    private readonly showPage: (pageNumber: number) => void,
  ) {}

  /** Read before the pointer comes there. */
  loadInView(): void {
    for (const pageNumber of this.renderer.getPDFPageNumbersInView()) {
      // An entry also stands for a request under way, so a page is asked for once. A failure
      // removes it, and the next call asks again.
      if (this.linksByPage.has(pageNumber)) continue;
      this.linksByPage.set(pageNumber, []);
      this.renderer.getLinkAnnotationsOnPage(pageNumber).then(
        (links) => this.linksByPage.set(pageNumber, links.filter(leadsSomewhere)),
        () => this.linksByPage.delete(pageNumber),
      );
    }
  }

  clear(): void {
    this.linksByPage.clear();
  }

  openAt(clientX: number, clientY: number): boolean {
    const link = this.linkAt(clientX, clientY);
    if (!link) return false;
    const { targetPageNumber, url } = link;
    if (targetPageNumber) this.showPage(targetPageNumber);
    else window.open(url, "_blank", "noopener,noreferrer");
    return true;
  }

  linkAt(clientX: number, clientY: number): LinkAnnotation | undefined {
    const { x, y } = this.canvas.zoomModule.clientToWorkspacePoint(new DCClientPoint(clientX, clientY));
    for (const [pageNumber, page] of this.renderer.getPDFPageNumberToWorkspaceRect()) {
      // Height alone picks the page. With a page at x 0, y 1000 and a link at left 50, top 20, the
      // point (60, 1025) lies 10 right of the link's edge and 5 below it.
      if (y < page.y || y > page.y + page.height) continue;
      return this.linksByPage.get(pageNumber)?.find(({ left, top, width, height }) => {
        const [right, below] = [x - page.x - left, y - page.y - top];
        return right >= 0 && right <= width && below >= 0 && below <= height;
      });
    }
    return undefined;
  }
}

function leadsSomewhere({ targetPageNumber, url }: LinkAnnotation): boolean {
  // A page number suffices; an address must begin with one of these schemes, so a relative one is
  // dropped.
  return targetPageNumber !== undefined || /^(https?|mailto):/i.test(url ?? "");
}

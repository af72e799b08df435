import { pageRects } from "../items/pages.ts";
import type { DrawingCanvasStore } from "../store/canvas_store.ts";

/** The sheets of paper below everything, in workspace units. */
export class PagesView {
  readonly element = document.createElement("div");
  readonly dispose: () => void;

  constructor(private readonly store: DrawingCanvasStore) {
    this.element.className = "absolute left-0 top-0 origin-top-left";
    this.dispose = store.pageChanges.addListener(() => this.draw());
    this.draw();
  }

  private draw(): void {
    const pages = this.store.getPagesInfo();
    const sheets = pageRects(pages).map(({ x, y, width, height }, i) => {
      const sheet = document.createElement("div");
      const background = pages[i]!.background ?? "blank";
      sheet.className = "drawing-page absolute";
      sheet.dataset.background = background;
      sheet.style.cssText = `left:${x}px;top:${y}px;width:${width}px;height:${height}px`;
      return sheet;
    });
    this.element.replaceChildren(...sheets);
  }
}

/*
 * Shows each page of the store as an absolutely placed div and builds them all anew whenever the
 * store reports a change of pages. Given a callback for adding pages, it also puts a button below
 * the last sheet; a click only calls back, and the sheets follow through the store's event.
 */
import { translate } from "#client/runtime/translate.ts";
import { pageRects, ROOM_BELOW_PAGES } from "../items/pages.ts";
import type { Box } from "../items/points.ts";
import type { DrawingCanvasStore } from "../store/canvas_store.ts";
import { CANVAS_CONTROL } from "./pointer_input.ts";

/** The sheets of paper below everything, in workspace units. */
export class PagesView {
  readonly element = document.createElement("div");
  readonly dispose: () => void;

  constructor(
    private readonly store: DrawingCanvasStore,
    /** Nothing where the pages are given. */
    private readonly addPage?: () => void,
  ) {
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
    // Drops the old button too, so it has to be appended again after this.
    this.element.replaceChildren(...sheets);
    const last = pageRects(pages).at(-1);
    if (this.addPage && last) this.element.append(this.makeAddButton(last, this.addPage));
  }

  private makeAddButton({ x, y, width, height }: Box, addPage: () => void): HTMLButtonElement {
    const button = document.createElement("button");
    button.type = "button";
    button.className = "drawing-add-page";
    button.textContent = translate("Add page");
    button.dataset.test = "Drawing Add Page";
    // PointerInput returns early from a press on it, which would otherwise start a stroke and
    // capture the pointer.
    button.setAttribute(CANVAS_CONTROL, "");
    // The middle of the last page, halfway down the room below it: x 200 and width 850 give 625.
    button.style.cssText = `left:${x + width / 2}px;top:${y + height + ROOM_BELOW_PAGES / 2}px`;
    button.addEventListener("click", addPage);
    return button;
  }
}

import { make } from "./cell_drawing.ts";

/** What must still be below it: the last rows need no names any more. */
const LEAST_BELOW = 80;
const LINE_ABOVE = 28;

/** A copy of the header at the top of the view, while the header itself has scrolled away. */
export class StickyHeader {
  readonly element = make("div", "outline-table-sticky");
  private readonly inside = make("div", "outline-table-sticky-inside");
  /** Asking the browser while a copy comes would cost a layout. */
  private scrolled = 0;

  constructor(
    private readonly parts: { header: HTMLElement; scroller: HTMLElement; viewport: HTMLElement; linesAbove: number },
  ) {
    const { scroller, viewport, linesAbove } = parts;
    this.element.append(this.inside);
    this.element.hidden = true;
    // The browser would leave the padding of the scrolling element free. The lines around the table stand there first.
    const padding = getComputedStyle(viewport).paddingTop;
    this.element.style.top = `calc(${linesAbove * LINE_ABOVE}px - ${padding})`;
    const followScroll = () => {
      this.scrolled = scroller.scrollLeft;
      this.showScrolled();
    };
    scroller.addEventListener("scroll", followScroll, { passive: true });
  }

  /** With the places of both as just measured. */
  update(view: DOMRect, body: DOMRect): void {
    const isShown = body.top < view.top && body.bottom > view.top + LEAST_BELOW && this.parts.header.offsetHeight > 1;
    if (isShown === !this.element.hidden) return;
    this.element.hidden = !isShown;
    this.draw();
  }

  draw(): void {
    if (this.element.hidden) {
      // Whoever looks for the name of a column must not find it there.
      this.inside.replaceChildren();
      return;
    }
    const copy = this.parts.header.cloneNode(true) as HTMLElement;
    for (const text of copy.querySelectorAll("[contenteditable]")) text.removeAttribute("contenteditable");
    copy.style.setProperty("--columns", this.parts.header.parentElement!.style.getPropertyValue("--columns"));
    this.inside.replaceChildren(copy);
    this.showScrolled();
  }

  private showScrolled(): void {
    this.element.style.setProperty("--scrolled", `${this.scrolled}px`);
  }
}

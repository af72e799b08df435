import { Tracker } from "#client/runtime/signals/tracker.ts";
import { chosenLinesOf } from "../choosing/line_choosing.ts";
import type { OutlineAddition } from "../needs.ts";
import type { OutlineOnScreen } from "../outlines_on_screen.ts";
import { shiftsOfLines } from "./line_shifts.ts";
import "./line_shifting.css";

/** Below the top of the view: what is read stands there. */
const READ_AT = 100;
const LAST_LINE_AT = 75;

/**
 * On narrow screens deep lines have little room at the right. So they go to the left as far as the line needs it that has come to the
 * top of the view, which the last line can too.
 */
export class LineShifting implements OutlineAddition {
  private readonly step: number;
  private readonly following: { stop(): void };
  private isChoosing = false;
  private frame = 0;

  constructor(private readonly outline: OutlineOnScreen) {
    const { controller, signal, view } = outline;
    this.step = Number.parseFloat(getComputedStyle(view.element).getPropertyValue("--indent-step")) || 0;
    view.scroller.style.overflowX = "hidden";
    view.scroller.addEventListener("scroll", () => this.shiftSoon(), { signal, passive: true });
    // Ticks stand below each other.
    this.following = Tracker.autorun(() => {
      this.isChoosing = chosenLinesOf(controller).isActive.get();
      this.shiftSoon();
    }, "lineShifting");
  }

  update(): void {
    const { scroller } = this.outline.view;
    // What is below the lines would keep a view high that has become lower, as above a keyboard.
    if (scroller.clientHeight - Number.parseFloat(scroller.style.paddingBottom) < READ_AT)
      scroller.style.paddingBottom = "";
    scroller.style.paddingBottom = `${Math.max(0, scroller.clientHeight - READ_AT - LAST_LINE_AT)}px`;
    this.shiftSoon();
  }

  dispose(): void {
    cancelAnimationFrame(this.frame);
    this.following.stop();
    const { style } = this.outline.view.scroller;
    style.paddingBottom = style.overflowX = "";
  }

  private shiftSoon(): void {
    this.frame ||= requestAnimationFrame(() => {
      this.frame = 0;
      this.shift();
    });
  }

  private shift(): void {
    const { element, scroller } = this.outline.view;
    const readAt = scroller.getBoundingClientRect().top + READ_AT;
    const rows = [...element.querySelectorAll<HTMLElement>(".outline-line")];
    const lines = rows.map((row) => ({
      top: row.getBoundingClientRect().top,
      indent: Number(row.style.getPropertyValue("--indent")) * this.step,
    }));
    const shifts = this.isChoosing ? [] : shiftsOfLines(lines, readAt, this.step);
    for (const [at, row] of rows.entries()) row.style.setProperty("--shift", `${shifts[at] ?? 0}px`);
  }
}

/*
 * Shows a drawing as SVG markup inside a line and draws it again when its element or the notes
 * that hold its items change. A tracked run reads these and starts draw, which loads the items and
 * fills the host later. Such draws can overlap, so only the newest promise may write, and none may
 * after dispose.
 */
import { knowledgeBaseAt } from "#client/editor/line/view/knowledge_base_at.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import "#client/model/payloads/drawing_holders.ts";
import { drawingOf, readLinkedDrawing } from "#client/model/payloads/linked_drawings.ts";
import { isForCards } from "#client/records/drawing_item.ts";
import type { DrawingElement } from "#client/records/rich_text.ts";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { isDarkMode } from "#client/ui/theme/dark_mode.ts";
import { compareZOrder, readItem } from "../items/drawing_item.ts";
import { coversIn } from "../occlusion/line_covers.ts";
import { loadFormulas } from "../render/svg_formulas.ts";
import { itemsToSvg } from "../render/svg_markup.ts";
import "./drawing.css";

const DEFAULT_SIZE = 800;

/** A drawing as a line shows it: one picture, and no canvas. It follows what is drawn elsewhere. */
export class InlineDrawing {
  private drawn?: Promise<void>;
  private readonly watch: { stop(): void };
  /** With the first stroke it names the notes that hold all later ones: those are then watched too. */
  private readonly element: ReactiveVar<DrawingElement>;
  private readonly knowledgeBaseId: string;
  private isGone = false;

  constructor(
    private readonly host: HTMLElement,
    element: DrawingElement,
  ) {
    host.classList.add("line-drawing");
    this.knowledgeBaseId = knowledgeBaseAt(host);
    this.element = new ReactiveVar(element, Object.is, "InlineDrawing.element");
    this.watch = Tracker.autorun(() => {
      const shown = this.element.get();
      // The result is dropped: this read makes the run depend on the notes, and draw reads the
      // items itself.
      getZibCollection(this.knowledgeBaseId).findManyAsyncReactive(drawingOf(shown).itemZibIds);
      this.draw(shown, isDarkMode());
    }, "InlineDrawing");
  }

  update(element: DrawingElement): void {
    this.element.set(element);
  }

  dispose(): void {
    this.isGone = true;
    this.watch.stop();
  }

  private draw(element: DrawingElement, isDark: boolean): void {
    const { bounds } = drawingOf(element);
    // Without fixed bounds each missing side counts as 800, so a width of 400 alone gives 400 by
    // 800.
    const { width, height } =
      bounds?.type === "fixed"
        ? bounds
        : { width: element.width ?? DEFAULT_SIZE, height: element.height ?? DEFAULT_SIZE };
    this.host.style.aspectRatio = `${width} / ${height}`;
    // A drawing of 720 by 400 whose element has a width of 360 is shown at half size, 360 by 200.
    this.host.style.width = `${element.width ?? width}px`;
    const drawn = readLinkedDrawing(this.knowledgeBaseId, element).then(async (stored) => {
      const ink = stored.filter((item) => !isForCards(item));
      const items = ink.flatMap((item) => readItem(item) ?? []).sort(compareZOrder);
      await loadFormulas(items);
      // A later one is on its way.
      if (this.isGone || this.drawn !== drawn) return;
      const part = { x: 0, y: 0, width, height };
      this.host.innerHTML = itemsToSvg(items, part, { isDark, hasFormulaStyles: true });
      this.host.append(...coversIn(element, part));
    });
    // Set before the callback above can run, since promise callbacks wait until the running code
    // has ended. The check there compares with it.
    this.drawn = drawn;
  }
}

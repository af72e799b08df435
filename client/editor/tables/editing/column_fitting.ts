import { renderLine } from "#client/editor/line/view/draw_line.ts";
import { setColumnWidths } from "#client/model/tables/table_edits.ts";
import type { TableBlock } from "../table_block.ts";
import { make } from "../view/cell_drawing.ts";

const LEAST_FITTED = 70;
const PADDING = 18;
/** Of the window, for a column that was narrow. */
const MOST = 0.8;
const NARROW = 150;
/** So many texts of rows out of sight are measured, the longest first. */
const MOST_MEASURED = 50;
/** Widths that differ by less are the same to the eye. */
const TOLERANCE = 0.05;

type Widths = ReadonlyMap<string, number>;

/** What the next press brings: all columns in sight, each as wide as its content, or the widths of the user again. */
export type FitMode = "fit" | "expand" | "stored";

/** The widths of a table's columns, as the user or one of three layouts has them. */
export class ColumnFitting {
  mode: FitMode = "fit";
  /** Of the user, before the first layout. */
  private saved: Widths | undefined;
  private isChanged = false;

  constructor(private readonly block: TableBlock) {}

  /** By hand. The others stay as wide as they are. The next press starts with the page again. */
  async setWidths(widths: Widths): Promise<void> {
    this.isChanged = true;
    this.saved = undefined;
    if (this.mode === "stored") this.mode = "fit";
    await this.write(new Map([...this.current, ...widths]));
  }

  async fitColumn(columnId: string): Promise<void> {
    const width = Math.max(LEAST_FITTED, widthOfContent(this.block, columnId));
    const isNarrow = this.block.view.widthOf(columnId) < NARROW;
    await this.setWidths(new Map([[columnId, isNarrow ? Math.min(width, innerWidth * MOST) : width]]));
  }

  async advance(): Promise<void> {
    const { block, saved } = this;
    if (this.mode === "stored" && saved) {
      this.isChanged = true;
      this.mode = "fit";
      this.saved = undefined;
      await this.write(saved);
      return;
    }
    if (this.isChanged) this.saved = this.current;
    this.isChanged = false;
    const { columns } = block.notes.grid;
    const toPage = new Map(columns.map((id) => [id, widthOnPage(block)]));
    if (this.mode === "fit") {
      this.mode = "expand";
      await this.write(toPage);
      return;
    }
    const toContent = new Map(columns.map((id) => [id, Math.max(LEAST_FITTED, widthOfContent(block, id))]));
    const isOwn = this.saved && !areSame(this.saved, toPage) && !areSame(this.saved, toContent);
    this.mode = isOwn ? "stored" : "fit";
    await this.write(toContent);
  }

  private get current(): Widths {
    const { notes, view } = this.block;
    return new Map(notes.grid.columns.map((id) => [id, view.widthOf(id)]));
  }

  private async write(widths: Widths): Promise<void> {
    await this.block.edits.write("table-width", (table) => setColumnWidths(table, widths));
  }
}

const areSame = (one: Widths, other: Widths) =>
  [...one].every(([id, width]) => Math.abs((other.get(id) ?? 0) - width) <= width * TOLERANCE);

function widthOnPage({ notes, view }: TableBlock): number {
  const { paddingLeft, paddingRight } = getComputedStyle(view.scroller);
  const room = view.scroller.clientWidth - Number.parseFloat(paddingLeft) - Number.parseFloat(paddingRight);
  return Math.max(LEAST_FITTED, Math.floor(room / notes.grid.columns.length));
}

/** Rows out of sight have no elements: their longest texts are drawn to be measured. */
function widthOfContent({ notes, view }: TableBlock, columnId: string): number {
  const cells = view.element.querySelectorAll(`[data-column="${CSS.escape(columnId)}"] > .outline-table-cell-inside`);
  const texts = notes.rows.map((rowId) => {
    const text = notes.textOf({ rowId, columnId });
    return { text, size: JSON.stringify(text).length };
  });
  const longest = texts.sort((a, b) => b.size - a.size).slice(0, MOST_MEASURED);
  const drawn = longest.map(({ text }) => {
    const line = make("div", "outline-table-text linear-editor");
    renderLine(line, text);
    return make("div", "outline-table-cell-inside", line);
  });
  const holder = make("div", "outline-table-measure", ...[...cells].map((cell) => cell.cloneNode(true)), ...drawn);
  document.body.append(holder);
  const width = holder.offsetWidth;
  holder.remove();
  return Math.ceil(width) + PADDING;
}

import type { TableRowText } from "#client/model/tables/new_tables.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { TimeSlices } from "#client/runtime/time_slices.ts";
import { parseHTMLString } from "./html_lines.ts";
import { isTableOfData } from "./html_parts.ts";
import { parsePageInSlices } from "./inert_page.ts";

const FORMATTED = "a, b, strong, i, em, u, s, code, img, br, p, li, math, [style]";

/** Names the table of this application that was copied. */
export const COPIED_TABLE = "data-kessaro-table";

export interface HtmlTable {
  rows: TableRowText[];
  copiedId?: string;
}

/** The cells of a table, as spreadsheet programs copy them. Nothing when there is anything beside it, or no more than one column. */
export async function tableOfHtml(html: string): Promise<HtmlTable | undefined> {
  if (!/<table[\s>]/i.test(html)) return undefined;
  const slices = new TimeSlices();
  const page = await parsePageInSlices(html, slices);
  const [table, ...others] = page.querySelectorAll("table");
  if (!table || others.length > 0 || !isTableOfData(table)) return undefined;
  for (const unseen of page.querySelectorAll("style, script, title")) unseen.remove();
  if (page.textContent?.trim() !== table.textContent.trim()) return undefined;
  const rows: TableRowText[] = [];
  /** By column: how many rows a merged cell from above still reaches into. */
  const covered: number[] = [];
  for (const row of table.rows) {
    await slices.pause();
    const cells: RichText[] = [];
    const leaveCovered = () => {
      for (; covered[cells.length]! > 0; cells.push([])) covered[cells.length]!--;
    };
    for (const cell of row.cells) {
      leaveCovered();
      for (let part = 0; part < cell.colSpan; part++) {
        covered[cells.length] = cell.rowSpan - 1;
        cells.push(part === 0 ? textOf(cell) : []);
      }
    }
    leaveCovered();
    // In most of them the first row has the names, whatever the program says of it.
    rows.push({ isHeader: rows.length === 0, cells });
  }
  const width = Math.max(...rows.map(({ cells }) => cells.length));
  const copiedId = table.getAttribute(COPIED_TABLE) ?? undefined;
  return copiedId || (rows.length > 1 && width > 1) ? { rows, copiedId } : undefined;
}

function textOf(cell: HTMLTableCellElement): RichText {
  const words = cell.textContent.replace(/\s+/g, " ").trim();
  // Most cells of large tables are bare.
  if (!cell.querySelector(FORMATTED)) return words ? [words] : [];
  const lines = parseHTMLString(cell.innerHTML, { isPiece: true });
  return lines.flatMap(({ key }, at) => (at > 0 ? [" ", ...key] : key));
}

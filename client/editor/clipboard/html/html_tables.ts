import type { TableRowText } from "#client/model/tables/new_tables.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { TimeSlices } from "#client/runtime/waiting/time_slices.ts";
import { captionOf, rowsOfTable } from "./html_lines.ts";
import { isEquation, isTableOfData } from "./html_parts.ts";
import { parsePage, parsePageInSlices } from "./inert_page.ts";

const TYPE = "data-kessaro-table-type";
const ORIGINAL = "originalZibId";

/** Names the table of this application that was copied. */
export function markCopiedTable(element: HTMLTableElement, tableId: string, isSimple: boolean): void {
  element.setAttribute(TYPE, isSimple ? "simple" : "advanced");
  element.setAttribute("zib", "true");
  element.setAttribute(ORIGINAL, tableId);
  element.setAttribute("portalId", tableId);
}

export interface HtmlTable {
  rows: TableRowText[];
  copiedId?: string;
}

/** The texts of its cells, all rows of one width, if there are no words beside them. */
export function cellsOfHtml(html: string): RichText[][] | undefined {
  const table = /<table[\s>]/i.test(html) ? soleTableOf(parsePage(html)) : undefined;
  if (!table) return undefined;
  const rows = [...rowsOfTable(table, false)];
  const width = Math.max(...rows.map(({ cells }) => cells.length));
  return rows.map(({ cells }) => [...cells, ...Array<RichText>(width - cells.length).fill([])]);
}

function soleTableOf(page: HTMLElement): HTMLTableElement | undefined {
  const [table, ...others] = page.querySelectorAll("table");
  if (!table || others.length > 0 || isEquation(table) || !(isTableOfData(table) || isColumn(table))) return undefined;
  for (const unseen of page.querySelectorAll("style, script, title")) unseen.remove();
  return page.textContent?.trim() === table.textContent.trim() ? table : undefined;
}

const layout = "td + td, th + *, pre, ul, ol, h1, h2, h3, h4, h5, h6, p + p, div + div";

/** Cells below each other, as of a spreadsheet. Letters lay themselves out in one column, too. */
function isColumn(table: HTMLTableElement): boolean {
  const isBroken = (cell: Element) => cell.querySelector("br") !== null && cell.textContent.trim() !== "";
  return table.rows.length > 1 && !table.querySelector(layout) && ![...table.querySelectorAll("td, th")].some(isBroken);
}

/** The cells of a table, as spreadsheet programs copy them. Nothing when there are words beside or above it, or no more than one column. */
export async function tableOfHtml(html: string): Promise<HtmlTable | undefined> {
  if (!/<table[\s>]/i.test(html)) return undefined;
  const slices = new TimeSlices();
  const table = soleTableOf(await parsePageInSlices(html, slices));
  if (!table || captionOf(table).length > 0) return undefined;
  const rows: TableRowText[] = [];
  for (const row of rowsOfTable(table)) {
    rows.push(row);
    await slices.pause();
  }
  const width = Math.max(...rows.map(({ cells }) => cells.length));
  const copiedId = (table.hasAttribute(TYPE) && table.getAttribute(ORIGINAL)) || undefined;
  return copiedId || (rows.length > 1 && width > 1) ? { rows, copiedId } : undefined;
}

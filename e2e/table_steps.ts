import type { Page } from "playwright-core";
import { expect } from "vitest";
import { press } from "./press.ts";
import { writeDocument } from "./written_notes.ts";

/** What the tests of tables do again and again. The page is asked for each time, as a restart brings another one. */
export function tablesOn(page: () => Page) {
  /** Row by row, with a star at the cell where the user is. */
  const cells = () =>
    page().evaluate(() =>
      [...document.querySelectorAll(".outline-table-row")].map((row) =>
        [...row.querySelectorAll(".outline-table-cell")]
          .map(
            (cell) => cell.textContent.replace(/[\u200B\u2060\uFEFF]/g, "") + (cell.matches(".is-active") ? "*" : ""),
          )
          .join("|"),
      ),
    );
  const shown = (...rows: string[]) => expect.poll(() => cells()).toEqual(rows);

  async function choose(...path: string[]): Promise<void> {
    for (const label of path) await page().locator("[role^=menuitem]").getByText(label, { exact: true }).click();
  }

  /** In a document of its own, with the user in its first cell. */
  async function beginTable(title: string): Promise<void> {
    await writeDocument(page(), title, "/t");
    await page().getByText("Table", { exact: true }).first().waitFor();
    await press(page(), "Enter");
    await expect.poll(async () => (await cells())[1]).toBe("*||");
  }

  /** What other programs would get. */
  const copy = () =>
    page().evaluate(() => {
      const clipboardData = new DataTransfer();
      const event = new ClipboardEvent("copy", { clipboardData, bubbles: true, cancelable: true });
      document.activeElement!.dispatchEvent(event);
      return Object.fromEntries(clipboardData.types.map((type) => [type, clipboardData.getData(type)]));
    });

  return { cells, shown, choose, beginTable, copy };
}

/*
 * Checks how `PageData` shares, splits and repeats its requests, against a source that notes the
 * page numbers of each call and fails while one of them is marked as broken.
 */
import { expect, test } from "vitest";
import type { TextBox } from "../engine/pdf_types.ts";
import { PageData, type PageDataSource } from "./page_data.ts";

function openBook() {
  const asked: number[][] = [];
  const broken = new Set<number>();
  const source = {
    async getTextBoxesOnPage(pageNumbers: readonly number[]) {
      asked.push([...pageNumbers]);
      if (pageNumbers.some((pageNumber) => broken.has(pageNumber))) throw new Error("damaged");
      return pageNumbers.map((pageNumber) => ({ pageNumber, textBoxes: [{ text: `Page ${pageNumber}` } as TextBox] }));
    },
  } as Partial<PageDataSource> as PageDataSource;
  return { data: new PageData(async () => source), asked, broken };
}

test("pages are asked for once, in parts, and answered as they were asked for", async () => {
  const { data, asked } = openBook();
  const [first, second] = await Promise.all([data.getPageTextsOnPages([3, 1, 3]), data.getPageTextsOnPages([1, 2])]);
  expect([first, second]).toEqual([
    ["Page 3", "Page 1", "Page 3"],
    ["Page 1", "Page 2"],
  ]);
  // The second call begins while the first is under way: page 1 is taken from there, and only page
  // 2 is left to ask for.
  expect(asked).toEqual([[3, 1], [2]]);
  await data.textBoxes.get(Array.from({ length: 45 }, (_, i) => i + 1));
  // Pages 1 to 3 are known by now, so 42 of the 45 are left.
  expect(asked.slice(2).map(({ length }) => length)).toEqual([20, 20, 2]);
});

test("what has failed is asked for again", async () => {
  const { data, asked, broken } = openBook();
  broken.add(2);
  await expect(data.getPageTextsOnPages([1, 2])).rejects.toThrow("damaged");
  broken.clear();
  expect(await data.getPageTextsOnPages([1, 2])).toEqual(["Page 1", "Page 2"]);
  // Page 1 was in the batch that failed, so the second call asks for it again together with page
  // 2.
  expect(asked).toHaveLength(2);
});

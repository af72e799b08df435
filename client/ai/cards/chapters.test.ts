import { expect, test } from "vitest";
import type { CardSection } from "./card_run.ts";
import { type ContentsEntry, chaptersOfContents, sectionsOfPages } from "./chapters.ts";

const texts = Array.from({ length: 30 }, (_, i) => `p${i + 1}`);
const shown = ({ title, text, children }: CardSection): unknown =>
  children ? { [title]: children.map(shown) } : `${title}: ${text.replace(/\n.*\n/s, "-").replace("\n", "-")}`;
const entry = (title: string, page?: number, entries: ContentsEntry[] = []): ContentsEntry => ({
  title,
  page,
  entries,
});

test("a book falls into its chapters, long ones into their parts or into blocks of pages, and no page is lost", () => {
  const long = entry("Cells", 5, [entry("Walls", 7), entry("Pumps", 10), entry("Gates", 10)]);
  const book = entry("The book", 1, [long, entry("Nowhere"), entry("Leaves", 15), entry("Index", 2), entry("End", 30)]);
  expect(sectionsOfPages(texts, chaptersOfContents([book], 30)).map(shown)).toEqual([
    "(Introduction): p1-p4",
    { Cells: ["(Introduction): p5-p6", "Walls: p7-p9", "Pumps · Gates: p10-p14"] },
    { Leaves: ["Pages 15 to 22: p15-p22", "Pages 23 to 29: p23-p29"] },
    "End: p30",
  ]);
});

test("without chapters there are blocks of pages, and none of empty ones", () => {
  const scanned = texts.map((text, i) => (i < 8 ? "" : text));
  expect(sectionsOfPages(scanned, []).map(({ title }) => title)).toEqual([
    "Pages 9 to 16",
    "Pages 17 to 24",
    "Pages 25 to 30",
  ]);
});

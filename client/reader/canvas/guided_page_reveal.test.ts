/*
 * Checks how the pages of the section being read and the pages revealed by hand together decide
 * what is hidden.
 */
import { expect, test } from "vitest";
import { FastSession } from "#client/settings/fast_session.ts";
import { GuidedReadingPageReveal } from "./guided_page_reveal.ts";

test("only the pages of another section of the same PDF are hidden, until they are asked for", () => {
  const pages = new GuidedReadingPageReveal("pdf");
  const hidden = () => [1, 2, 3, 4].filter((page) => pages.isHidden(page));
  // Replaces the shared reading state, while `pages` remains one object and keeps what was
  // revealed.
  const read = (sourceZibId: string, pages: number[]) =>
    FastSession.guidedReading.set({ learnPdfSectionId: "a", sourcesToRead: [{ sourceZibId, pages }] });
  expect(hidden()).toEqual([]);
  read("pdf", [2, 3]);
  expect(hidden()).toEqual([1, 4]);
  pages.reveal(4);
  expect(hidden()).toEqual([1]);
  // A section whose pages nobody knows hides none.
  read("pdf", []);
  expect(hidden()).toEqual([]);
  read("other", [2]);
  // No entry matches "pdf" now.
  expect(hidden()).toEqual([]);
});

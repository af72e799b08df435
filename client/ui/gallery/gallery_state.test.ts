/*
 * Checks which samples an address brings up, and that writing the state leaves foreign parameters
 * alone.
 */
import { expect, test } from "vitest";
import type { GalleryPage } from "./gallery_page.ts";
import { readGalleryState, shownPages, writeGalleryState } from "./gallery_state.ts";

const pageOf = (title: string, ...names: string[]): GalleryPage => ({
  title,
  samples: names.map((name) => ({ name, show: () => null })),
});
/**
 * Both pages have a "Waiting": a search must find the two, and `only` just the one on the open
 * page.
 */
const pages = [pageOf("Buttons", "Plain", "Waiting"), pageOf("Practice", "Waiting", "Today's goal")];

test.each([
  ["", "Practice: Waiting, Today's goal"],
  ["?q=wait", "Buttons: Waiting; Practice: Waiting"],
  ["?q=%20Practice%20", "Practice: Waiting, Today's goal"],
  ["?only=Waiting&q=goal", "Practice: Waiting"],
  ["?width=huge&q=nothing", ""],
])("the address %j shows %j", (address, expected) => {
  const shown = shownPages(pages, pages[1]!, readGalleryState(address));
  expect(shown.map(({ title, samples }) => `${title}: ${samples.map(({ name }) => name).join(", ")}`).join("; ")).toBe(
    expected,
  );
});

test("the address keeps what it has of others", () => {
  const state = readGalleryState("?dark=&q=wait&width=phone");
  // The empty `q` is deleted rather than written as `q=`, while `dark`, which the state doesn't
  // know, stays.
  expect(writeGalleryState({ ...state, q: "" }, "?dark=&q=wait")).toBe("?dark=&width=phone");
});

/*
 * Checks how waitForPdfViewer ends for a viewer that registers only after the wait has begun: with
 * the viewer once its file is open, with nothing on failure or when the time is up.
 */
import { expect, test } from "vitest";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { type PdfViewer, registerViewer, waitForPdfViewer } from "./open_viewers.ts";

test.each([
  ["brings a viewer once its file is open", "open", "a.pdf"],
  ["ends with a file that cannot be opened", "failed", undefined],
  ["ends when nobody would wait any longer", "opening", undefined],
])("waiting for a PDF %s", async (_, end, expected) => {
  const state = new ReactiveVar("opening");
  const viewer = {
    sourceId: "a.pdf",
    setPage: () => {},
    isReady: () => state.get() === "open",
    hasFailed: () => state.get() === "failed",
  } as Partial<PdfViewer> as PdfViewer;
  // Only the case that stays at "opening" ends by time, so it alone gets a short limit.
  const found = waitForPdfViewer("a.pdf", end === "opening" ? 20 : undefined);
  await Promise.resolve();
  const forget = registerViewer(viewer);
  await Promise.resolve();
  state.set(end);
  expect((await found)?.sourceId).toBe(expected);
  forget();
});

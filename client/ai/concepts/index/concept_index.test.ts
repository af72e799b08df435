/*
 * Runs `findConceptsInText` against a `fetch` that fails, with the clock in the test's hands.
 */
import { expect, test, vi } from "vitest";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { findConceptsInText } from "./concept_index.ts";

test("a text on screen asks for the terms again a minute after they could not be loaded", async () => {
  vi.useFakeTimers();
  vi.spyOn(console, "warn").mockReturnValue();
  const fetched = vi.spyOn(globalThis, "fetch").mockRejectedValue(new TypeError("Failed to fetch"));
  const texts = ["The cell", "The wall"].map((text) =>
    Tracker.autorun(() => void findConceptsInText(text, "queue"), "findConcepts"),
  );
  // Two texts share one request, and the rest after its failure lasts 60 seconds: 59 falls short
  // of it, 61 is past it.
  await vi.advanceTimersByTimeAsync(59_000);
  expect(fetched).toHaveBeenCalledTimes(1);
  await vi.advanceTimersByTimeAsync(2_000);
  expect(fetched).toHaveBeenCalledTimes(2);
  // Stopped texts no longer react when the second rest ends.
  for (const text of texts) text.stop();
  await vi.advanceTimersByTimeAsync(120_000);
  expect(fetched).toHaveBeenCalledTimes(2);
});

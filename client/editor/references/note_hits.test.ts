/*
 * Checks the label of a suggestion for a hit with front and back, with the back alone, and with
 * neither.
 */
import { expect, test } from "vitest";
import type { ZibHit } from "#client/search/search_hits.ts";
import { suggestionOfHit } from "./note_hits.tsx";

test("a note without a front is named by its back", () => {
  const labelOf = (text: string, valueText: string) =>
    suggestionOfHit({ type: "zib", zibId: "a", path: [], text, valueText } as unknown as ZibHit).label;
  expect([labelOf("a", "b"), labelOf("", "b"), labelOf("", "")]).toEqual(["a → b", "b", "Untitled"]);
});

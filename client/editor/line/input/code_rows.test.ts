/*
 * Runs shiftCodeRows on texts with the selection drawn in, then draws the resulting selection into
 * the new text and compares the two as one string.
 */
import { expect, test } from "vitest";
import { linearEditorTextToRichText, richTextToLinearEditorText } from "../items/conversion.ts";
import { LinearEditor } from "../items/linear_editor.ts";
import { setSelectionOffset } from "../items/transforms.ts";
import { shiftCodeRows } from "./code_rows.ts";

/** The ends of the selection are "|". */
test.each<[string, 1 | -1, string]>([
  ["a\nb|c\nd", 1, "a\n  b|c\nd"],
  ["a|b\nc|d\ne", 1, "  a|b\n  c|d\ne"],
  ["a\n| b", -1, "a\n|b"],
  ["   a|\n\tb|", -1, " a|\nb|"],
  ["a|", -1, "a|"],
])("the rows of %j go by %i", (before, direction, after) => {
  // A single bar leaves end equal to start, which is a caret. The lengths leave out the bars
  // themselves, so "a|b\nc|d\ne" gives 1 and 4.
  const [start, end = start] = before
    .split("|")
    .slice(0, -1)
    .map((_, i, all) => all.slice(0, i + 1).join("").length);
  const core = new LinearEditor(richTextToLinearEditorText([before.replaceAll("|", "")]));
  setSelectionOffset(core, start!, end);
  shiftCodeRows(core, direction);
  const text = String(linearEditorTextToRichText(core.text)[0]);
  const { anchor, focus } = core.selectionOffsets()!;
  const marked = `${text.slice(0, anchor)}|${text.slice(anchor, focus)}${focus > anchor ? "|" : ""}${text.slice(focus)}`;
  expect(marked).toBe(after);
});

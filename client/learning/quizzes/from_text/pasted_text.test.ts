/*
 * Pins which signs before a row survive: a list's numbers go, while the days of dates and mixed
 * plus and minus signs stay.
 */
import { expect, test } from "vitest";
import { outlineOfText } from "./pasted_text.ts";

test.each([
  ["# Cells\n\n1. They live. They grow.\n2. They part.", "# Cells\n- They live.\n- They grow.\n- They part."],
  ["24. Dezember: Heiligabend\n25. Dezember: Weihnachten", "- 24. Dezember: Heiligabend\n- 25. Dezember: Weihnachten"],
  ["+ quiet\n- heavy\n> a", "- + quiet\n- - heavy\n- a"],
  ["- a\n- b", "- a\n- b"],
])("%j as bullets", (text, outline) => {
  expect(outlineOfText(text).join("\n")).toBe(outline);
});

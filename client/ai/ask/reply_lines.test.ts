/*
 * Checks how a model's plain-text outline becomes a tree of lines, and how repeated lines in that
 * tree are merged. `shown` flattens a tree to indented rows, so that nesting, text and number are
 * compared together.
 */
import { expect, test } from "vitest";
import { mergeGeneratedOutline, type ReplyLine, readReplyLines } from "./reply_lines.ts";

/** One a line, with what stands below it further in. */
const shown = (lines: readonly ReplyLine[], depth = 0): string[] =>
  lines.flatMap(({ text, number, children }) => [
    `${"  ".repeat(depth)}${text}${number ? ` (${number})` : ""}`,
    ...shown(children, depth + 1),
  ]);

test("an outline keeps the numbers of its lines, and what stands below headings", () => {
  const reply = [
    "# Cells",
    "- A membrane [3]",
    "  - of lipids [NEW]",
    "* Count x[12a]",
    "## Pumps",
    "1. Ions [4]",
    "-  [5]",
    "",
  ];
  // A heading's level is its indent plus a tenth of its hashes, less one: -0.9 for Cells and -0.8
  // for Pumps. So Pumps stands below Cells, and bullets that are not indented stand below either.
  expect(shown(readReplyLines(reply.join("\n")))).toEqual([
    "Cells",
    "  A membrane (3)",
    "    of lipids",
    "  Count x[12a]",
    "  Pumps",
    "    Ions (4)",
    "     (5)",
  ]);
});

test("a sentence that ends behind its number has one sign, and none where it had none", () => {
  const known = ["", "Cell", "# Cell", ""];
  const reply = "- A cell. [1].\n- A “cell.” [1].\n- A cell [1].\n- Cell [1].\n- # Cell [2].\n- <image> [3].\n- [3].";
  const texts = readReplyLines(reply, (number) => known[number]).map(({ text }) => text);
  // Only the third line takes the full stop from behind its number. The others end in a sign
  // already, as `<image>` does with its bracket, or equal the known text, be it empty.
  expect(texts).toEqual(["A cell.", "A “cell.”", "A cell.", "Cell", "# Cell", "<image>", ""]);
});

test("the sign behind a number may be one of another script", () => {
  const lines = readReplyLines("- 细胞有膜 [1]。\n- 它们有核。[2]。\n- 还有壁 [new]。");
  expect(shown(lines)).toEqual(["细胞有膜。 (1)", "它们有核。 (2)", "还有壁。"]);
});

test("repeated new lines are one, headings and known lines stay apart", () => {
  const lines = readReplyLines("# A\n- x\n  - one\n- x\n  - two\n- y [1]\n- y [2]\n# A\n- z");
  expect(shown(mergeGeneratedOutline(lines))).toEqual([
    "A",
    "  x",
    "    one",
    "    two",
    "  y (1)",
    "  y (2)",
    "A 2",
    "  z",
  ]);
});

/*
 * Checks how links find places within a file, and how exported names are taken off lines.
 * LinePlaces fixes the ids on one reading of a text and puts them on a second reading in the same
 * order, so both must come from the same text.
 */
import { expect, test } from "vitest";
import { textToLineTree } from "#client/editor/clipboard/markdown/text_lines.ts";
import type { FileLine } from "./file_documents.ts";
import { LinePlaces, settled } from "./import_markdown.ts";

test("a heading is the line of a page that stands below the same one", async () => {
  const lines = [
    { id: "work", text: "Work" },
    { id: "notes of work", text: "Notes", above: "Work" },
    { id: "home", text: "Home" },
    { id: "fly", text: "#idea fly", above: "Home" },
    { id: "notes of home", text: "Notes", above: "Home" },
    { id: "ideas in a list", text: "Ideas", above: "Notes" },
  ];
  // "Ideas" is known only below "Notes" but stands below the title here, so it matches nothing and
  // gets a new id. The two known "Notes" are told apart by the heading above them.
  const read = await textToLineTree("# Wednesday\n\n## Home\n\n#idea fly ^fly\n\n### Notes\n\n- a\n\n## Ideas");
  const places = new LinePlaces(read, new Set(["^fly"]), { documentId: "day", title: "Wednesday", lines });
  expect(["Wednesday", "Home", "^fly", "Notes", "Ideas"].map((name) => places.find(name))).toEqual([
    "day",
    "home",
    "fly",
    "notes of home",
    expect.stringMatching(/^\w{17}$/),
  ]);
});

test("each heading and each named line has an id of its own", async () => {
  const text = "# Cells\n\na ^x\n\n## Parts _of_ it\n\n# Example\n\n# Example\n\n# Example 1\n\nb ^x\n\nc ^y";
  const read = () => textToLineTree(text) as Promise<FileLine[]>;
  const places = new LinePlaces(await read(), new Set(["^x"]), { documentId: "file", title: "Cells", lines: [] });
  const lines = await read();
  places.nameLines(lines);
  const all = (some: readonly FileLine[]): FileLine[] => some.flatMap((line) => [line, ...all(line.children)]);
  // The second "Example" becomes "example-1", so the heading "Example 1" has to move on to
  // "example-1-1".
  const names = ["cells", "^X", "Parts _of_ it", "example", "example-1", "example-1-1"];
  const ids = all(lines).flatMap(({ id }) => id ?? []);
  expect(names.map((name) => places.find(name))).toEqual(ids);
  expect(new Set(ids).size).toBe(6);
  // The first "^x" has taken the name, and no link uses "^y", so both of these stay as text.
  expect(all(lines).flatMap(({ id, key }) => (id ? [] : key))).toEqual(["b ^x", "c ^y"]);
});

test.each([
  ["5.a4 Bf5 ^line-1", ["5.a4 Bf5"]],
  ["6.Ne5 >> Nbd7 ^line-12 #chess", ["6.Ne5", "Nbd7"]],
  ["Which? ^line-2 >> >\n  - b", ["Which?"]],
  ["**Bf5** ^line-1", [{ i: "m", text: "Bf5", b: true }]],
  // Other programs, and people, mean something by theirs.
  ["a ^a1b2c3", ["a ^a1b2c3"]],
  ["see ^line-1 below", ["see ^line-1 below"]],
  ["x^line-1", ["x^line-1"]],
  ["```\n  a ^line-1\n  ```", ["a ^line-1"]],
])("the name of a line from our own files is taken off: %s", async (text, words) => {
  const [line] = await textToLineTree(`- ${text}`);
  // Only a space, "^line-" and digits at the very end of a text are cut, and code stays untouched.
  const { key, value = [] } = settled(line!, new Map(), new Map());
  expect([...key, ...value]).toEqual(words);
});

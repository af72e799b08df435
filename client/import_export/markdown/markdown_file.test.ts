/*
 * Checks how Markdown files of a folder are read on import: front matter, links between files,
 * heading names and a title that repeats the file name. Most cases call the exported functions
 * directly with small texts and compare whole results, so a change in spacing or order shows up
 * too. The folder and heading tests keep state between calls, which makes the order of their steps
 * part of what they check.
 */
import { expect, test } from "vitest";
import { textToLineTree } from "#client/editor/clipboard/markdown/text_lines.ts";
import { FolderPaths, headingNames, readFrontMatter, rewriteLinks, withoutTitle } from "./markdown_file.ts";

// A single row that is no field, such as "and more text", turns the whole block back into body
// text. Unknown fields keep their spelling and are joined by a blank row.
test.each([
  [
    "---\ntitle: \"Cells\"\ntags: [bio, #lab]\naliases:\n  - Cell\n  - 'Zelle'\n---\ntext",
    "Cells",
    "bio,lab",
    "Cell,Zelle",
    "text",
  ],
  ["---\r\ntag: a\r\n---\r\n", undefined, "a", "", ""],
  ["---\nGröße: klein\n作者: a\ntags: [b]\n---\n", undefined, "b", "", "", "Größe: klein\n\n作者: a"],
  ["---\ntype: feature\ntags: a\nby:\n  - me\n---\ntext", undefined, "a", "", "text", "type: feature\n\nby:\n  - me"],
  ["---\nNote: x\nand more text\n---", undefined, "", "", "---\nNote: x\nand more text\n---"],
  ["---\njust a divider\n---\ntext", undefined, "", "", "---\njust a divider\n---\ntext"],
  ["text\n---\ntags: x\n---", undefined, "", "", "text\n---\ntags: x\n---"],
])("%j", (text, title, tags, aliases, body, fields = "") => {
  const read = readFrontMatter(text);
  expect(read).toEqual({
    frontMatter: {
      title,
      tags: tags.split(",").filter(Boolean),
      aliases: aliases.split(",").filter(Boolean),
    },
    fields,
    body,
  });
});

test("a name in quotes may have a comma", () => {
  // The quote in 5" pipe has no partner, so the entry is split at commas and keeps its sign.
  const { frontMatter } = readFrontMatter('---\naliases: ["Berg, Anna", \'Berg, A.\', Anna, 5" pipe]\n---\n');
  expect(frontMatter.aliases).toEqual(["Berg, Anna", "Berg, A.", "Anna", '5" pipe']);
});

test("a link means the file that is nearest to where it stands", () => {
  const paths = new FolderPaths([
    "a/README.md",
    "b/README.md",
    "b/img/cell wall.png",
    "Other page.md",
    "C #1.png",
    "C.md",
    "C#.md",
  ]);
  const find = (target: string, from = "b/x.md") => paths.find(target, from);
  expect([find("README.md"), find("README", "a/y.md"), find("../Other%20page.md#part"), find("C%20%231.png")]).toEqual([
    "b/README.md",
    "a/README.md",
    "Other page.md",
    "C #1.png",
  ]);
  // The longest name is tried first: "C#part" is no file, so it is cut at the "#" and "C" finds
  // C.md, while "C#" already finds C#.md.
  expect([find("C#"), find("C#part"), find("C%23.md")]).toEqual(["C#.md", "C.md", "C#.md"]);
  expect([find("../C#"), find("C##part"), find("C #1.png")]).toEqual(["C#.md", "C#.md", "C #1.png"]);
  // The uncut target ends in "/C", and C.md is the only file of that name. The "#" in it forbids
  // that guess, so the shorter "Other page" gets its turn.
  expect(find("Other page#B/C")).toBe("Other page.md");
  // Two files are called README.md, so a wrong folder leaves the choice open; "Other page.md"
  // exists once and is taken.
  expect([find("b/README", "a/c/y.md"), find("../gone/README.md"), find("img/Other page")]).toEqual([
    "b/README.md",
    undefined,
    "Other page.md",
  ]);
  expect(paths.find("img/Other page", "b/x.md", false)).toBeUndefined();
  // Aliases come after the checks above because they change later answers. README stays a file
  // here, since aliases count only when no file fits.
  paths.addAliases("C.md", ["Der Kohlenstoff", "README"]);
  paths.addAliases("C#.md", ["der Kohlenstoff"]);
  expect([find("der kohlenstoff#part"), find("README")]).toEqual(["C.md", "b/README.md"]);
  expect([find("cell wall.png", "a/y.md"), find("https://b/README.md"), find("#part"), find("gone")]).toEqual([
    "b/img/cell wall.png",
    undefined,
    undefined,
    undefined,
  ]);
});

test("headings have the names that links use for them", () => {
  const nameOf = headingNames();
  // The second "End" takes "end-1", so "End 1" must move on to "end-1-1", and the third "End"
  // continues its own count with "end-2".
  expect(["Class: `URL` & more", "End", "End", "End 1", "End", "[a](b.md) Größe?"].map(nameOf)).toEqual([
    "class-url--more",
    "end",
    "end-1",
    "end-1-1",
    "end-2",
    "a-größe",
  ]);
});

test("links get new addresses, but not in code", () => {
  const text =
    "![alt](img/a%20b.png) ![[a b.png|200]] [[x\\|cell]] [other](<x y.md>) [[x|words]] [[x]] [[x#y]] `[[x]]` ``[a](`x`)`` [web](http://x) [![a](b.png)](c) #[[x]] ![](a%20(1).png) [[x] y](x.md) ![](a.png 'A') ![](a.png =9x) ![](a b/c (1).png \"A\")";
  // The first letter of the target in each address shows which part of the link was read as its
  // target.
  const targetOf = (target: string) =>
    target.startsWith("http") ? undefined : { address: `TO:${target[0]}`, isPlace: target.includes("#") };
  expect(rewriteLinks(text, targetOf)).toBe(
    "![alt](TO:i) ![|200](TO:a) [cell](TO:x) [other](TO:x) [words](TO:x) [x](TO:x) [](TO:x) `[[x]]` ``[a](`x`)`` [web](http://x) [![a](TO:b)](TO:c) #[[x]] ![](TO:a) [[x] y](TO:x) ![](TO:a) ![](TO:a) ![](TO:a)",
  );
});

test("a heading that only repeats the name of its file is left out", async () => {
  const read = async (text: string) => withoutTitle(await textToLineTree(text), "Cells").map(({ key }) => key[0]);
  expect(await read("# Cells\n\nwall\n\n## Parts")).toEqual(["wall", "Parts"]);
  // A second heading of the first level means "Cells" is not above everything, so it stays.
  expect(await read("# Cells\n\nwall\n\n# Water")).toEqual(["Cells", "Water"]);
  expect(await read("# Cells, again\n\nwall")).toEqual(["Cells, again"]);
});

test("a row of pictures without an end takes no time", () => {
  // Work, not time: a busy machine changes nothing.
  const start = process.cpuUsage();
  // No bracket is ever closed, so a pattern that backtracks over the rest from each opening would
  // become very slow.
  const text = "![a ".repeat(2000);
  expect(rewriteLinks(text, () => undefined)).toBe(text);
  // User time comes in microseconds, so the limit is four seconds of processor work.
  expect(process.cpuUsage(start).user / 1e6).toBeLessThan(4);
});

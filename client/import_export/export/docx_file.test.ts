/*
 * Checks the XML that `docxFormatter` writes and the archive that `packDocx` builds around it. The
 * first test goes all the way, from lines to a body to a zip that is read back. The others look
 * only at single lines, with patterns that pick out the few tags in question.
 */
import { BlobReader, TextWriter, ZipReader } from "@zip.js/zip.js/lib/zip-core-native.js";
import { expect, test } from "vitest";
import { type RichText, RichTextElementKind } from "#client/records/rich_text.ts";
import { packDocx } from "./docx_file.ts";
import { docxFormatter } from "./docx_formatter.ts";
import type { ExportedLine } from "./tree_formatters.ts";

const options = { knowledgeBaseId: "a/1" };
const picture = (name: string) => ({ i: RichTextElementKind.IMAGE, url: `%LOCAL_FILE%${name}` }) as const;

test("a picture that is shown twice is in the file once, with all its parts, and a lost one is left out", async () => {
  const line = (text: RichText) => docxFormatter.formatText({ text, isPortal: false }, 12, "", options);
  // XML doesn't allow the vertical tab, so it has to vanish, while the ampersand is escaped.
  const lines = line(["a & b\v", picture("x.png")]) + line([picture("x.png"), picture("lost.png")]);
  // The content is no real PNG: packing copies the bytes and takes the size from the fields.
  const png = { content: new Blob(["png"]), width: 1200, height: 600 };
  const bytes = await packDocx(docxFormatter.formatBody(lines, ["T"], options), async (name) =>
    name === "x.png" ? [png, png] : [],
  );
  const members = await new ZipReader(new BlobReader(new Blob([bytes]))).getEntries();
  // Two parts, not four: the second use of the picture finds the first one's parts by name.
  expect(members.filter(({ filename }) => filename.includes("media"))).toHaveLength(2);
  const main = members.find(({ filename }) => filename === "word/document.xml");
  const text = main && !main.directory ? await main.getData(new TextWriter()) : "";
  expect(text.match(/r:embed="picture1_2"/g)).toHaveLength(2);
  expect(text).toContain(">a &amp; b</w:t>");
  // As wide as the list leaves room.
  expect(text).toContain('<wp:extent cx="3562350" cy="1781175"/>');
  expect(text).not.toContain("lost");
});

test("only lines with a bullet on screen have one, and lists within lists have their signs", () => {
  const write = (line: Omit<ExportedLine, "text" | "isPortal">) =>
    docxFormatter.formatText({ text: ["a"], isPortal: false, ...line }, 0, "", options);
  const lines = [{}, { kind: { hasNoBullet: true } }, { number: 2, listDepth: 3 }, { kind: { headingLevel: 5 } }];
  // `exec` returns the leftmost hit, so "ind " means that no numbering came before the indent.
  expect(lines.map((line) => /numId|ind |Heading\d/.exec(write(line))?.[0])).toEqual([
    "numId",
    "ind ",
    "ind ",
    "Heading5",
  ]);
  // The number is written as text in the line, Roman at this depth.
  expect(write({ number: 2, listDepth: 3 })).toContain(">II. </w:t>");
});

test("Arabic and Hebrew run from the right, and names in other letters among them from the left", () => {
  const write = (...text: RichText) => {
    const line = docxFormatter.formatText({ text, isPortal: false }, 0, "", options);
    const runs = [...line.matchAll(/<w:r>(<w:rPr><w:rtl\/><\/w:rPr>)?<w:t [^>]*>([^<]*)/g)];
    // Runs from the right are wrapped in an array, after a first entry for the direction of the
    // whole line.
    return [line.includes("<w:bidi/>"), ...runs.map(([, isFromRight, words]) => (isFromRight ? [words] : words))];
  };
  // Brackets and spaces at the border go with the direction of the line, not with the name.
  expect(write("قال «سعيد» (Said 1978) في")).toEqual([true, ["قال «سعيد» ("], "Said 1978", [") في"]]);
  expect(write("كتاب", ").")).toEqual([true, ["كتاب"], [")."]]);
  // Digits don't decide the direction; the first letter does.
  expect(write("1. שלום!")).toEqual([true, ["1. שלום!"]]);
  // The vowel signs and the opening quote stay within the Arabic, but the closing quote at its end
  // falls to the French.
  expect(write("le mot (كِتَاب «قديم»), c’est")).toEqual([false, "le mot (", ["كِتَاب «قديم"], "»), c’est"]);
  expect(write("Mu\u0308nchen")).toEqual([false, "Mu\u0308nchen"]);
  expect(write("日本語 a & b")).toEqual([false, "日本語 a &amp; b"]);
});

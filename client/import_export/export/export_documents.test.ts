/*
 * Checks what formatZibTree writes as Markdown, plain text, HTML and the text of a Word document,
 * often down to exact spaces. A test builds a small tree with openOutline, whose result finds a
 * line by its name, changes lines and compares the written text. Some read the Markdown back with
 * textToLineTree to see that kinds survive. Services are replaced through provide before the text
 * that needs them is written. File paths are checked apart, without a tree.
 */
import { expect, test, vi } from "vitest";
import { type CopiedLine, linesToHtml, readLines } from "#client/editor/clipboard/copied_lines.ts";
import { applyLineKind } from "#client/editor/clipboard/line_writing.ts";
import { textToLineTree } from "#client/editor/clipboard/markdown/text_lines.ts";
import { pictureEditors } from "#client/editor/images/needs.ts";
import { formatOfZib, kindOfLook } from "#client/editor/outline/notes/zib_look.ts";
import { passages } from "#client/editor/references/needs.ts";
import { searchEngine } from "#client/model/search_portals/needs.ts";
import { makeSimpleTable } from "#client/model/tables/new_tables.ts";
import { createChildZib } from "#client/model/zib/new_zib.ts";
import { openOutline } from "#client/model/zib/test_zibs.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { type RichText, RichTextElementKind, RichTextMark } from "#client/records/rich_text.ts";
import {
  EmbeddedSearchKind,
  FieldLocation,
  FieldType,
  SearchPortalViewType,
  ZibType,
} from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { setCurrentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { provide } from "#libs/shared/service.ts";
import { docxFormatter } from "./docx_formatter.ts";
import { formatZibTree } from "./export_documents.ts";
import { planExportFilePaths } from "./file_paths.ts";
import { HeadingPlaces } from "./heading_places.ts";
import { htmlFormatter, markdownFormatter, type TreeFormatter, textFormatter } from "./tree_formatters.ts";

// Option b is right in none of the cases and has to come back as a wrong one each time.
test.each([["a"], ["c"], ["a", "c"]])(
  "a question comes back from Markdown with its right options: %s %s",
  async (...right) => {
    const zib = await openOutline("doc\n  Which?\n    a\n    b\n    c\n  again");
    const rightBelow = async (id: string) => {
      const options = await zib(id).childrenZibAsync();
      return options
        .filter((option) => option.getIsCorrectMultipleChoiceAnswerCardItem())
        .map((option) => option.getKeyAsString());
    };
    for (const name of ["a", "b", "c"]) {
      await applyLineKind(zib(name), { isCardItem: true, isChoice: true });
      await zib(name).update({ [ZibFieldKeys.MULTIPLE_CHOICE_CORRECT_ANSWER]: right.includes(name) });
    }
    // Makes sure of the starting state, so that a failure below can be blamed on the way through
    // Markdown.
    expect(await rightBelow("Which?")).toEqual(right);
    const markdown = await formatZibTree(zib("doc"), markdownFormatter, { knowledgeBaseId: zib("doc").owner });
    const [title] = await textToLineTree(markdown);
    const [question] = title!.children;
    await applyLineKind(zib("again"), question!.kind!);
    for (const [i, { key, kind }] of question!.children.entries())
      await applyLineKind(await createChildZib(zib("again"), { key }, i), kind!);
    expect(await rightBelow("again")).toEqual(right);
  },
);

test("code that is a card asks the same in Markdown, and has its back below it elsewhere", async () => {
  const zib = await openOutline("doc\n  a\n  b\n    c\n  d", { a: { key: ["print(1 + 1)\nx"], value: ["2"] } });
  const [first] = await zib("doc").childrenZibAsync();
  for (const line of [first!, zib("b"), zib("d")]) await applyLineKind(line, { codeLanguage: "python" });
  await applyLineKind(zib("c"), { isCardItem: true });
  const write = (formatter: TreeFormatter) =>
    formatZibTree(zib("doc"), formatter, { knowledgeBaseId: zib("doc").owner });
  const markdown = await write(markdownFormatter);
  // Code that asks for an answer isn't written as a fenced block: a and b become inline code, with
  // a break tag between the two lines of a. Only d, which asks nothing, keeps its fence.
  expect(markdown).toBe("# doc\n\n- `print(1 + 1)`<br>`x` >> 2\n- `b` >> >\n    - c\n- ```python\n  d\n  ```\n");
  const [title] = await textToLineTree(markdown);
  expect(title!.children.map(({ value, children }) => [value, children[0]?.kind?.isCardItem])).toEqual([
    [["2"], undefined],
    [undefined, true],
    [undefined, undefined],
  ]);
  // Plain text has no title and no signs of code; the answer of a stands below it at the same
  // depth, while c keeps its four spaces.
  expect(await write(textFormatter)).toBe("print(1 + 1)\nx\n2\nb\n    c\nd\n");
});

test("lines of elsewhere stand in Markdown like others, and below a sign in a text", async () => {
  const zib = await openOutline("doc\n  a\n  portal\n  b\nother\n  shown");
  await zib("portal").update({ [ZibFieldKeys.KEY]: [], [ZibFieldKeys.TYPE]: ZibType.PORTAL });
  await zib("shown").addToPortal("portal");
  const write = (formatter: TreeFormatter) =>
    formatZibTree(zib("doc"), formatter, { knowledgeBaseId: zib("doc").owner });
  expect(await write(markdownFormatter)).toBe("# doc\n\n- a\n- shown\n- b\n");
  // What names the document elsewhere is none of its lines.
  await zib("portal").update({ [ZibFieldKeys.EMBEDDED_SEARCH_ID]: EmbeddedSearchKind.TEXT_REFERENCE });
  expect(await write(markdownFormatter)).toBe("# doc\n\n- a\n- b\n");
  // Plain text keeps the portal that the Markdown above has just left out. The line shown stands
  // one level below the sign, whose number of dashes is left open.
  expect(await write(textFormatter)).toMatch(/^a\n-+ Portal -+\n {4}shown\nb\n$/);
});

test("details of a card are no answers", async () => {
  const zib = await openOutline("doc\n  Organelles\n    nucleus\n    by Hooke");
  await applyLineKind(zib("nucleus"), { isCardItem: true });
  await applyLineKind(zib("by Hooke"), { isExtraDetail: true });
  const markdown = await formatZibTree(zib("doc"), markdownFormatter, { knowledgeBaseId: zib("doc").owner });
  const [title] = await textToLineTree(markdown);
  // Both lines come back below the question, but only the card item as one; the double negation
  // turns a missing kind into false.
  expect(title!.children[0]!.children.map(({ kind }) => !!kind?.isCardItem)).toEqual([true, false]);
});

test("a table says what no line says, with its options as words, and leads to rows and lines in files of their own", async () => {
  const { Slot, UsedAsTag, SearchPortal } = BuiltInPowerupCode;
  const having = (code: string) => ({ applied_powerups: { [code]: { v: true } } });
  // Names in the outline serve as ids, so a reference can be written before the lines exist.
  const to = (_id: string) => ({ i: "q", _id }) as const;
  const row = { type_parents: { tag: { t: true } } };
  const outline =
    "doc\n  table\n  r1\n    c1\n    c3\n  r2\n    c2\nother\n  Part\ntag\n  Price\n  See\n  Kind\n    Hut";
  // The fields given here replace the words of c1, c2 and c3 by references to columns of the tag,
  // with the cell in the value. r1 fills Price and Kind, r2 fills See.
  const zib = await openOutline(outline, {
    tag: having(UsedAsTag),
    Price: having(Slot),
    See: { ...having(Slot), [ZibFieldKeys.GENERATE_CARDS_FOR_COLUMN]: "forward" },
    Kind: { ...having(Slot), [ZibFieldKeys.FIELD_TYPE]: FieldType.SINGLE_SELECT },
    r1: row,
    r2: row,
    c1: { key: [to("Price")], value: ["3"] },
    c2: { key: [to("See")], value: [to("Part")] },
    c3: { key: [to("Kind")], value: [to("Hut")] },
  });
  const knowledgeBaseId = zib("doc").owner;
  await zib("table").setViewType(SearchPortalViewType.TABLE);
  await zib("table").setPowerupProperty(SearchPortal, PowerupSlotCodes.SearchPortal.Query, ["query: #", to("tag")]);
  // Nobody has looked at it yet.
  const run = async () => {
    // Adds r2 before r1, while the expected table has r1 on top, so the order of adding isn't the
    // order of rows.
    for (const id of ["r2", "r1"]) await zib(id).addToPortal("table", { placeAmongItems: true });
  };
  // The rest of the engine stays as it was. This has to be in place before the first write, as
  // nothing else here puts rows into the table.
  provide(searchEngine, { ...searchEngine(), run });
  const write = (...files: string[]) => {
    const places = new HeadingPlaces(knowledgeBaseId, (id) => ["doc", "other", ...files].includes(id));
    // A named line leads to its place in other.md, a document with a file of its own to that file.
    // Without an address a reference stays in double brackets, as for Price.
    const addressOfZib = (id: string) =>
      places.placeOf(id) ? `other.md#${places.placeOf(id)!.name}` : files.includes(id) ? `${id}.md` : undefined;
    return formatZibTree(zib("doc"), markdownFormatter, { knowledgeBaseId, places, addressOfZib });
  };
  const lines =
    "- r1 #tag\n    - [[Price]]: 3\n    - [[Kind]]: [[Hut]]\n- r2 #tag\n    - [[See]] >> [Part](other.md#^line-1)\n";
  // The rows stand as lines below doc with all their values, so the table would repeat them and is
  // left out.
  expect(await write()).toBe(`# doc\n\n${lines}`);
  // With r1 in a file of its own, its values no longer stand as lines here, and the table is
  // written. Its first cell leads to that file, and Hut is a plain word instead of a reference.
  expect(await write("r1")).toBe(
    "# doc\n\n- table\n\n| Name | Price | See | Kind |\n| --- | --- | --- | --- |\n| [r1](r1.md) | 3 |  | Hut |\n| r2 |  | [Part](other.md#^line-1) |  |\n\n- r2 #tag\n    - [[See]] >> [Part](other.md#^line-1)\n",
  );
});

test("what only tables show of a line is in files that are read back, and in no others", async () => {
  const having = (code: string) => ({ applied_powerups: { [code]: { v: true } } });
  const zib = await openOutline("doc\n  Bob\n    salary\n    talks\ntag\n  Salary", {
    tag: having(BuiltInPowerupCode.UsedAsTag),
    Salary: { ...having(BuiltInPowerupCode.Slot), [ZibFieldKeys.FIELD_LOCATION]: FieldLocation.ONLY_IN_TABLE },
    Bob: { type_parents: { tag: { t: true } } },
    salary: { key: [{ i: "q", _id: "Salary" }], value: ["5000"] },
  });
  const write = (formatter: TreeFormatter, root = "doc") =>
    formatZibTree(zib(root), formatter, { knowledgeBaseId: zib("doc").owner });
  // Plain text of doc leaves the salary out. With Bob as the root it is written, and Markdown has
  // it as the format that is read back.
  expect(await write(textFormatter)).toBe("Bob\n    talks\n");
  expect(await write(textFormatter, "Bob")).toBe("Salary: 5000\ntalks\n");
  expect(await write(markdownFormatter)).toContain("5000");
});

test("lines in columns stand below each other, and options apart", async () => {
  const { Columns, SingleColumn, Slot } = BuiltInPowerupCode;
  const having = (code: string) => ({ applied_powerups: { [code]: { v: true } } });
  const to = (_id: string) => ({ i: "q", _id }) as const;
  const zib = await openOutline(
    "doc\n  side by side\n    left\n      a\n    right\n      b\n  set\ntag\n  Topics\nWar\nPeace",
    {
      "side by side": { key: [], ...having(Columns) },
      left: { key: [], ...having(SingleColumn) },
      right: { key: [], ...having(SingleColumn) },
      Topics: having(Slot),
      set: { key: [to("Topics")], value: [to("War"), to("Peace")] },
    },
  );
  const text = await formatZibTree(zib("doc"), textFormatter, { knowledgeBaseId: zib("doc").owner });
  // Neither the frame nor its two columns have words, so a and b stand without indentation; the
  // two references in the value of set are parted by a comma.
  expect(text).toBe("a\nb\nTopics: War, Peace\n");
});

test("a link to a note without a file names it", async () => {
  const link = {
    i: RichTextElementKind.TEXT,
    text: "the theory",
    b: true,
    [RichTextMark.INLINE_LINK]: "Cell theory",
  } as const;
  const zib = await openOutline("doc\n  a\nCell theory", { a: { key: [link] } });
  const markdown = await formatZibTree(zib("doc"), markdownFormatter, { knowledgeBaseId: zib("doc").owner });
  // No addressOfZib is given, so the link names the note in double brackets, with the shown words
  // behind the bar. The bold marks stand outside the brackets.
  expect(markdown).toBe("# doc\n\n- **[[Cell theory|the theory]]**\n");
});

test("a footnote is one in Markdown too, behind all lines, and has a raised number where formats know such", async () => {
  const zib = await openOutline("doc\n  a\n    [^1]: below\n      more\n  Footnote");
  // Looked up by its full text, sign included. The type parent makes it a footnote, and the pinned
  // reference in the key of a is where its number shows.
  const footnote = zib("[^1]: below");
  await footnote.addTypeParent(zib("Footnote"));
  await zib("a").update({ [ZibFieldKeys.KEY]: ["a", { i: "q", _id: footnote._id, pin: true }] });
  const markdown = await formatZibTree(zib("doc"), markdownFormatter, { knowledgeBaseId: zib("doc").owner });
  // The note moves to the end, but the line below it stays under a.
  expect(markdown).toBe("# doc\n\n- a[^1]\n    - more\n- Footnote\n\n[^1]: below\n");
  const page = await formatZibTree(zib("doc"), htmlFormatter, { knowledgeBaseId: zib("doc").owner });
  const items = ["<li>a<sup>1</sup>", "<li><sup>1</sup> below", "<li>more</li>", "<li>Footnote</li>"];
  expect(page.match(/<li>.*/g)).toEqual(items);
});

test("footnotes of several texts have numbers of their own in one file", async () => {
  const zib = await openOutline("doc\n  a\n    b\n      [^1]: z\n    [^1]: x\n    [^2]: y\nFootnote");
  const notes = ["[^1]: x", "[^2]: y", "[^1]: z"].map(zib);
  for (const note of notes) await note.addTypeParent(zib("Footnote"));
  const [x, y, z] = notes.map(({ _id }) => ({ i: "q", _id, pin: true }) as const);
  await zib("a").update({ [ZibFieldKeys.KEY]: ["a", x!, y!] });
  await zib("b").update({ [ZibFieldKeys.KEY]: ["b", z!, x!] });
  const write = (formatter: TreeFormatter) =>
    formatZibTree(zib("doc"), formatter, { knowledgeBaseId: zib("doc").owner });
  // Two notes were typed as 1, so they are counted anew by first citation: x 1, y 2, z 3. The
  // notes at the end keep the order of the outline, where z stands above x and y.
  expect((await write(markdownFormatter)).match(/.*\[\^.*/g)).toEqual([
    "- a[^1][^2]",
    "    - b[^3][^1]",
    "[^3]: z",
    "[^1]: x",
    "[^2]: y",
  ]);
  expect(await write(htmlFormatter)).toContain("<li><sup>3</sup> z</li>");
});

test("the numbers of footnotes rise after their paragraphs were moved, from the lowest one, and what was typed stays", async () => {
  // y is typed as 44 but cited first, and x as 43 but cited second, as if b had been moved above
  // a. The two lines with a typed 3 are plain text that isn't made a footnote.
  const zib = await openOutline(
    "doc\n  b\n    [^44]: y\n  a\n    [^43]: x\n    [^*]: z\n  typed[^3]\n  [^3]: Durkheim\nFootnote",
  );
  const notes = ["[^44]: y", "[^43]: x", "[^*]: z"].map(zib);
  for (const note of notes) await note.addTypeParent(zib("Footnote"));
  const [y, x, z] = notes.map(({ _id }) => ({ i: "q", _id, pin: true }) as const);
  await zib("b").update({ [ZibFieldKeys.KEY]: ["b", y!] });
  await zib("a").update({ [ZibFieldKeys.KEY]: ["a", x!, z!] });
  const write = (formatter: TreeFormatter) =>
    formatZibTree(zib("doc"), formatter, { knowledgeBaseId: zib("doc").owner });
  // Counting starts at 43, the lowest number among the footnotes, so b gets 43 and a 44. The star
  // is no number and stays.
  const lines = ["b43", "43 y", "a44*", "44 x", "* z", "typed[^3]", "[^3]: Durkheim"];
  const plain = (text: string) => text.replace(/<[^>]*>/g, "").trim();
  expect((await write(htmlFormatter)).match(/<li>.*/g)!.map(plain)).toEqual(lines);
  expect((await write(docxFormatter)).split("\n").map(plain)).toEqual(["doc", ...lines, ""]);
});

test("a line has a name for those that lead there from the exported files, and for no others", async () => {
  const to = (_id: string) => ({ key: [{ i: "q", _id } as const] });
  const zib = await openOutline("doc\n  a\n  b\n  portal\nother\n  c\nhome\n  d\n  e", {
    portal: { [ZibFieldKeys.KEY]: [], [ZibFieldKeys.TYPE]: ZibType.PORTAL },
    c: to("b"),
    d: to("a"),
    e: to("a"),
  });
  const knowledgeBaseId = zib("doc").owner;
  // A call makes new places, so names start again at line-1. The documents it writes are also
  // those whose references count.
  const writeAll = async (...names: string[]) => {
    const places = new HeadingPlaces(knowledgeBaseId, (id) => names.includes(id));
    const addressOfZib = (id: string) => places.placeOf(id)?.name;
    const texts: string[] = [];
    for (const name of names)
      texts.push(await formatZibTree(zib(name), markdownFormatter, { knowledgeBaseId, places, addressOfZib }));
    return texts;
  };
  // c leads to b, so b gets a name. d and e lead to a, but home isn't among the files, so a gets
  // none.
  expect(await writeAll("doc", "other")).toEqual(["# doc\n\n- a\n- b ^line-1\n", "# other\n\n- [b](^line-1)\n"]);
  expect(await writeAll("doc")).toEqual(["# doc\n\n- a\n- b\n"]);
  // What a portal shows stands in the file, too.
  await zib("e").addToPortal("portal");
  expect(await writeAll("doc")).toEqual(["# doc\n\n- a ^line-1\n- b\n- [a](^line-1)\n"]);
  // As a search for text references the portal adds no lines to the file, so e no longer counts
  // and a loses its name.
  await zib("portal").update({ [ZibFieldKeys.EMBEDDED_SEARCH_ID]: EmbeddedSearchKind.TEXT_REFERENCE });
  expect(await writeAll("doc")).toEqual(["# doc\n\n- a\n- b\n"]);
});

test("the picture beside a line stands behind its answer, also where the line is copied", async () => {
  const zib = await openOutline("doc\n  a", { a: { value: ["b"] } });
  const picture = { i: "i", url: "https://host/p.png", title: "p" } as const;
  await applyLineKind(zib("a"), { sidePicture: [picture] });
  const markdown = await formatZibTree(zib("doc"), markdownFormatter, { knowledgeBaseId: zib("doc").owner });
  expect(markdown).toBe("# doc\n\n- a >> b![p](https://host/p.png)\n");
  // Copying takes the look of the line as a kind. The way through JSON and readLines shows that
  // the picture survives as plain data.
  const kind = kindOfLook(formatOfZib(zib("a")));
  const [line] = readLines(JSON.parse(JSON.stringify([{ key: ["a"], value: ["b"], kind, children: [] }])));
  expect(line!.kind?.sidePicture).toEqual([picture]);
  expect(linesToHtml([line!])).toMatch(/b<img[^>]+p\.png/);
});

test("a document that is a card has its answer in its file", async () => {
  const zib = await openOutline("doc\n  a", { doc: { value: ["b"] } });
  const markdown = await formatZibTree(zib("doc"), markdownFormatter, { knowledgeBaseId: zib("doc").owner });
  // The heading holds just the name, so doc is written again as the first line, with its answer
  // behind it.
  expect(markdown).toBe("# doc\n\n- doc >> b\n- a\n");
});

test("quotes say where they are from, and cards don't", async () => {
  const outline = "doc\n  quote\n  card\n  moved\nKeller 2019\n  Page 1\n    mark";
  const pinned = (text: string) => [`${text} `, { i: "q", _id: "mark", pin: true }] as const;
  const zib = await openOutline(outline, {
    quote: { key: pinned("28 percent.") },
    card: { key: ["Pupils"], value: pinned("28 percent") },
  });
  // Pins are known for mark and for moved, which is a quoted passage itself and needs no reference
  // to one.
  const ids = ["mark", "moved"].map((name) => zib(name)._id);
  const source = { colour: "Yellow", sourceId: zib("Keller 2019")._id };
  const citeBy = (page?: string) =>
    provide(passages, {
      open: async () => false,
      pinOf: ({ _id }) => (ids.includes(_id) ? { ...source, page } : undefined),
    });
  citeBy("Page 1");
  const write = (name: string, formatter: TreeFormatter) =>
    formatZibTree(zib(name), formatter, { knowledgeBaseId: zib("doc").owner });
  // The source follows quote and moved. In the card the pinned reference leaves nothing but the
  // space before it.
  expect(await write("doc", markdownFormatter)).toBe(
    "# doc\n\n- 28 percent. ([[Keller 2019]], Page 1)\n- Pupils >> 28 percent \n- moved ([[Keller 2019]], Page 1)\n",
  );
  expect(await write("doc", textFormatter)).toContain("28 percent. (Keller 2019, Page 1)\n");
  expect(await write("Keller 2019", textFormatter)).toBe("Page 1\n    mark\n");
  // linesToHtml is given no knowledge base, unlike formatZibTree, so the current one is set before
  // it is called.
  setCurrentKnowledgeBaseId(zib("doc").owner);
  const copied = (line: Omit<CopiedLine, "children">) => linesToHtml([{ ...line, children: [] }]);
  expect(copied({ key: [...pinned("28 percent.")] })).toBe("<ul><li>28 percent. (Keller 2019, Page 1)</li></ul>");
  expect(copied({ key: ["Pupils"], value: [...pinned("28 percent")] })).not.toContain("Keller");
  // An article has no pages.
  citeBy();
  expect(await write("doc", textFormatter)).toContain("28 percent. (Keller 2019)\n");
  // The delimiter makes the second cell a card within one text, so it has to leave out the source,
  // while the first cell names it.
  const cells = [pinned("In a cell."), ["Pupils", { i: RichTextElementKind.CARD_DELIMITER }, ...pinned("28 percent")]];
  await makeSimpleTable(await createChildZib(zib("doc")), [{ cells: cells as RichText[] }]);
  expect(await write("doc", textFormatter)).toContain("In a cell. (Keller 2019) | Pupils → 28 percent \n");
  // Leaves passages without pins behind, so that lines of later tests aren't cited.
  provide(passages, { open: async () => false, pinOf: () => undefined });
});

test("a document names what it was made from, with the files beside it, or at its end where it is sent alone", async () => {
  const zib = await openOutline("doc\n  text\nusers\nspeech\npage");
  const { AudioRecording, Link, UploadedFile } = BuiltInPowerupCode;
  await zib("users").setPowerupProperty(UploadedFile, PowerupSlotCodes.UploadedFile.URL, ["%LOCAL_FILE%a.pdf"]);
  await zib("page").setPowerupProperty(Link, PowerupSlotCodes.Link.URL, ["https://a.b/c"]);
  const sounds = [AudioRecording, PowerupSlotCodes.AudioRecording.AudioFileNames, '["b.mp3","gone.mp3"]'] as const;
  await zib("speech").setPowerupPropertyAsEnum(...sounds);
  for (const name of ["users", "speech", "page"]) await zib("doc").addSource(zib(name));
  const keepFile = async (address: string, name: string) => (/gone/.test(address) ? undefined : `files/${name}`);
  const options = { knowledgeBaseId: zib("doc").owner, keepFile };
  const write = (name: string, addressOfZib?: (id: string) => string | undefined) =>
    formatZibTree(zib(name), markdownFormatter, { ...options, addressOfZib });
  expect(await write("users")).toBe("# users\n\n- [users.pdf](files/users.pdf)\n");
  // A source with a file of its own is linked there; speech gives the one recording that keepFile
  // could keep, and page its web address.
  expect(await write("doc", (id) => (id === zib("users")._id ? "users.md" : undefined))).toBe(
    "# doc\n\n- [users](users.md)\n- [speech.mp3](files/speech.mp3)\n- [page](https://a.b/c)\n- text\n",
  );
  const kept = vi.fn(keepFile);
  // Cuts the XML into paragraphs and strips tags, quotes and breaks. The instruction of a link
  // isn't a tag, so HYPERLINK and the address stay in the text.
  const paragraphsOf = async (name: string) => {
    const document = await formatZibTree(zib(name), docxFormatter, { ...options, keepFile: kept });
    return document.split("</w:p>").map((paragraph) => paragraph.replace(/<[^>]*>|&quot;|\n/g, ""));
  };
  // A Word document is sent alone, so the sources follow the text, and those with files are just
  // named.
  expect(await paragraphsOf("doc")).toEqual(["doc", "text", "users", "speech", " HYPERLINK https://a.b/c page", ""]);
  // Has to stand before the next call, where users keeps its own file.
  expect(kept).not.toHaveBeenCalled();
  expect(await paragraphsOf("users")).toEqual(["users", " HYPERLINK files/users.pdf users.pdf", ""]);
});

test("what was written by hand goes out as a picture", async () => {
  const zib = await openOutline("doc\n  a");
  await zib("doc").addPowerupByCode(BuiltInPowerupCode.HandwrittenDocument);
  provide(pictureEditors, { drawnDocument: async () => "<svg/>" });
  const keepDrawing = vi.fn((name: string) => `files/${name}`);
  const markdown = await formatZibTree(zib("doc"), markdownFormatter, { knowledgeBaseId: "a/1", keepDrawing });
  expect(markdown).toBe("# doc\n\n- ![Drawing](files/doc.svg)\n- a\n");
  // The name is made from the title of the document, and the drawing is handed on unchanged.
  expect(keepDrawing).toHaveBeenCalledWith("doc.svg", "<svg/>");
});

test("what stands below one of two documents of one name has a folder of its own", () => {
  const documents = ["Lecture", "lecture"].flatMap((title) => [
    { id: title, title },
    { id: `${title}/a`, title: "a", folderId: title },
  ]);
  const paths = planExportFilePaths(documents, "md");
  // The titles differ in case alone, which some file systems take for one name. The second gets a
  // 2, and its folder has to carry the same name, or both a.md would land in one folder.
  expect([...paths.values()]).toEqual(["Lecture.md", "Lecture/a.md", "lecture 2.md", "lecture 2/a.md"]);
  // One word in two Unicode spellings, with the accent as part of the letter and as a sign behind
  // it. They count as one name, yet the second keeps its spelling before the 2.
  const accents = ["Caf\u00e9", "Cafe\u0301"].map((title) => ({ id: title, title }));
  expect([...planExportFilePaths(accents, "md").values()]).toEqual(["Caf\u00e9.md", "Cafe\u0301 2.md"]);
});

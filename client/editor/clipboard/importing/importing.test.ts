/*
 * Runs the import of files and lines on a model that is connected to a test server. The tests
 * share that one model and knowledge base, and nothing is cleared between them, so notes made by
 * one are still there for the next. Most of them make notes or documents, pass raw text or paths
 * through the import functions, and then check the resulting notes.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { closeModels, openModel } from "#client/model/test_model.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";

let server: TestServer;
const knowledgeBaseId = "userA";
let model: Awaited<ReturnType<typeof openModel>> & typeof import("#client/model/zib/new_zib.ts");
let importing: typeof import("./imported_lines.ts") & typeof import("./imported_documents.ts");
beforeAll(async () => {
  server = await TestServer.start();
  model = { ...(await openModel(server)), ...(await import("#client/model/zib/new_zib.ts")) };
  importing = { ...(await import("./imported_lines.ts")), ...(await import("./imported_documents.ts")) };
});
afterAll(async () => {
  await closeModels();
  await server.stop();
});

/**
 * Reads the note from the collection by its id. The ids in parsed text are untyped, hence
 * `String`.
 */
const find = (id: unknown) => model.getZibCollection(knowledgeBaseId).findOne(String(id))!;
const names = (zibs: readonly ZibObject[]) => zibs.map((zib) => zib.getKeyAsString());

test("the lines of a file become what their signs say, and its footnotes are gathered at its end", async () => {
  const document = await importing.makeDocumentForImportedFile("Cells.md", {}, knowledgeBaseId);
  const add = (parent: ZibObject, text: string) => model.createChildZib(parent, { key: [text] });
  const heading = await add(document, "## Parts%[1](first)");
  // The back "A)" holds no answer. It says that the lines below are choices, so it is cleared and
  // the question becomes a multiple-choice card.
  const question = await add(heading, "Which?>>A)");
  // The second line gets a powerup that marks it as an aside, so it is passed over when the lines
  // below become card items.
  const below = [await add(question, "yes%[2](second)"), await add(question, "why #[[Extra Card Detail]]")];
  // The arrow splits its line into front "a" and back "b". In "Q >>> A" the sign is ">>" and the
  // back begins with ">", so "A" becomes the first child.
  const others = [
    await add(document, "{{[[DONE]]}} read"),
    await add(document, "a ← b"),
    await add(document, "Q >>> A"),
  ];
  const progress: number[] = [];
  const ids = [heading, question, ...below, ...others].map(({ _id }) => _id);
  // No note has the id "gone". It is skipped but still counts in the first phase, whose last
  // report is 0.9 * 7 / 8 = 0.7875. The second phase covers the seven notes found and ends at 0.9
  // + 0.1 = 1.
  await importing.reformatImportedZibs(knowledgeBaseId, [...ids, "gone"], (done) => progress.push(done));
  // This has to follow the reformatting, which makes the tagged footnote notes that are gathered
  // here.
  await importing.moveFootnotesUnderFootnotesZib(document);

  const [, asked, option, detail, done, backward, listed] = ids.map(find);
  expect([asked.value, asked.getIsMultiChoiceCard()]).toEqual([null, true]);
  expect([option.getIsCardItem(), detail.getIsCardItem(), detail.getIsExtraCardDetail()]).toEqual([true, false, true]);
  expect([done.key, done.getTodoStatus()]).toEqual([["read"], "Finished"]);
  expect(backward).toMatchObject({ key: ["a"], value: ["b"] });
  const [answer] = await listed.childrenZibAsync();
  expect([listed.value, answer.key, answer.getIsCardItem()]).toEqual([null, ["A"], true]);
  const footnotes = (await document.childrenZibAsync()).at(-1)!;
  expect(names([footnotes, ...(await footnotes.childrenZibAsync())]).sort()).toEqual([
    "Footnotes",
    "[^1]: first",
    "[^2]: second",
  ]);
  // `toSorted` compares numbers as text, which gives the right order for these parts between 0 and
  // 1.
  expect(progress).toEqual(progress.toSorted());
  expect(progress.at(-1)).toBe(1);
});

test("names stand for the notes that the import has made; others are made once", async () => {
  const { createZib } = model;
  const [listed, page, tags] = await Promise.all(
    ["x", "y", "z"].map((key) => createZib(knowledgeBaseId, { key: [key] })),
  );
  // "Listed" is found in the dictionary and shows its other words. The second link finds `page` by
  // its decoded file name, without the folder. "New" is in neither map, so a note is made for it.
  const { parsedRichText, newTypeParents } = await importing.parseUnformattedRichTextToFormatted(
    ["[[Listed|words]][a](Some/The%20Page.md)[[**New**]][b](c.pdf)[d](c.pdf) @home"],
    knowledgeBaseId,
    {
      MarkdownDialect: "OBSIDIAN",
      ReferenceTextToZibDict: new Map([["Listed", [listed]]]),
      NotionMode: true,
      fileNameToZib: new Map([["The Page.md", page]]),
      TagWithStub: true,
      TagsFromSingleWordTagsWithSingleAtSign: true,
      AssignTagParent: tags._id,
    },
  );
  const [words, file, made, link, sameLink] = parsedRichText as unknown as Record<string, unknown>[];
  expect([words, file]).toEqual([
    { i: "m", text: "words", qId: listed._id },
    { i: "q", _id: page._id },
  ]);
  expect([find(made._id).key, names(find(made._id).typeParentZib())]).toEqual([
    [{ i: "m", text: "New", b: true }],
    ["Stub"],
  ]);
  // Both links to c.pdf lead to one note, so the second finds what the first has made.
  expect([find(link.qId).hasPowerup(BuiltInPowerupCode.Link), sameLink.qId]).toEqual([true, link.qId]);
  expect(newTypeParents).toMatchObject([{ key: ["home"], parent: tags._id }]);
});

test.each(["Year", "History"])(
  "a column or an option (%s) is no tag of a text that arrives, unless somebody has tagged notes with it",
  async (name) => {
    const { createChildZib, createZib } = model;
    const [table, note] = [await createZib(knowledgeBaseId), await createZib(knowledgeBaseId)];
    const column = await createChildZib(table, { key: ["Year"] });
    await column.addPowerupByCode(BuiltInPowerupCode.Slot);
    // For "Year" the dictionary offers the column itself, for "History" an option below it.
    const named = name === "Year" ? column : await createChildZib(column, { key: [name] });
    const names = { ReferenceTextToZibDict: new Map([[name, [named]]]) };
    const tagOfText = async () => {
      const found = await importing.parseUnformattedRichTextToFormatted([`1914 #${name}`], knowledgeBaseId, names);
      return found.newTypeParents[0]!;
    };
    // The calls run one after the other, so the second can find the tag that the first made at the
    // top level.
    const tags = [await tagOfText(), await tagOfText()];
    expect(tags[0]).toMatchObject({ key: [name], parent: null });
    expect(tags[1]).toBe(tags[0]);
    // Once a note carries the column or option as its tag, the same text resolves to it instead of
    // the new tag.
    await note.addTypeParent(named);
    expect((await tagOfText())._id).toBe(named._id);
  },
);

test("a loose file that is named after a day is that day's page; in a folder it is a document like others", async () => {
  const make = (path: string) => importing.makeDocumentForImportedFile(path, {}, knowledgeBaseId);
  const { dayOfDailyDocument } = await import("#client/model/daily/daily_documents.ts");
  // "3rd" is read as "3", so the first two titles give the same day and the same page. With a
  // folder in the path, the title isn't read as a day at all.
  const [loose, again, filed] = [
    await make("March 3rd, 2021.md"),
    await make("2021-03-03.md"),
    await make("Work/Logs/March 3rd, 2021.md"),
  ];
  expect([dayOfDailyDocument(loose), again._id, dayOfDailyDocument(filed)]).toEqual([
    "2021-03-03",
    loose._id,
    undefined,
  ]);
  expect(names(filed.getAncestors()).sort()).toEqual(["Logs", "March 3rd, 2021", "Work"]);
  // Each call starts with an empty folder map, so the folders are found again by their names and
  // not made twice.
  expect((await make("Work/Logs/Other.md")).parent).toBe(filed.parent);
  // Without footnotes the function returns before it makes a "Footnotes" note, so the document
  // stays empty.
  expect(await importing.moveFootnotesUnderFootnotesZib(filed)).toEqual([]);
  expect(await filed.childrenZibAsync()).toEqual([]);
});

test("a page that a link has made becomes that of its file, unless the folder of others has taken it", async () => {
  const page = await model.createZib(knowledgeBaseId, { key: ["Recipes"] });
  const make = (path: string, note: typeof page) =>
    importing.makeDocumentForImportedFile(path, {}, knowledgeBaseId, undefined, new Map(), note);
  // In the first path the folder "Recipes" is the page itself, which therefore stays at the top
  // and becomes the document. By the second call it is a folder, so it is left alone and a new
  // note is made below "Travel".
  const made = [await make("Recipes/Recipes.md", page), await make("Travel/Recipes.md", page)];
  expect(made.map((each) => names(each.getAncestors()))).toEqual([["Recipes"], ["Travel", "Recipes"]]);
  const tips = await model.createZib(knowledgeBaseId, { key: ["Tips"] });
  // This page is no folder, so it is moved below "Travel" and used as the document.
  expect(await make("Travel/Tips.md", tips)).toBe(tips);
});

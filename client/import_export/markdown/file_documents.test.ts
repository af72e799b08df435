/*
 * Makes documents for files within an import, writes lines into them, and reads the notes back
 * through the model. The ids from makeFileDocuments are what writer.add needs where lines follow.
 * One server, one model and one owner serve all tests, and nothing is cleared between them, so a
 * new test needs paths and names of its own.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { textToLineTree } from "#client/editor/clipboard/markdown/text_lines.ts";
import { closeModels, openModel } from "#client/model/test_model.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";
import type { MadeDocument } from "./file_documents.ts";

const owner = "userA";
let server: TestServer;
let model: Awaited<ReturnType<typeof openModel>>;
beforeAll(async () => {
  server = await TestServer.start();
  model = await openModel(server);
  (await import("#client/cards/provide_cards.ts")).provideCards();
});
afterAll(async () => {
  await closeModels();
  await server.stop();
});

test("the page of a day keeps its title, and its lines come first", async () => {
  const { runImport } = await import("../writing/import_writer.ts");
  const { makeFileDocuments } = await import("./file_documents.ts");
  const importDay = (...texts: string[]) =>
    runImport(owner, {}, async (writer) => {
      const path = "2026-03-04.md";
      // All files here share one path, and so one day. Differing sources and titles must not lead
      // to a second page.
      const read = texts.map((text) => ({ path, source: `file:${text}`, title: text, tags: [], aliases: [] }));
      const ids = (await makeFileDocuments(owner, read)).map(({ id }) => id);
      const lines = await Promise.all(texts.map((text) => textToLineTree(`- ${text} 1\n- ${text} 2`)));
      // With "new" and "newer" the same id stands twice in one call. writeFileLines writes its
      // collected notes before it takes up a document again, so that "newer 1" is placed after
      // "new 2", which it couldn't see otherwise.
      await writer.add({ notes: [], files: ids.map((documentId, i) => ({ documentId, lines: lines[i]! })) });
      return ids;
    });
  const [id] = await importDay("old");
  expect(await importDay("new", "newer")).toEqual([id, id]);
  const day = (await model.getZibCollection(owner).findOneAsync(id!))!;
  // The title "new" was passed, but makeFileDocuments leaves the key of a daily page alone.
  expect(day.getKeyAsString()).toContain("March");
  expect((await day.childrenZibAsync()).map((line) => line.getKeyAsString())).toEqual([
    "old 1",
    "old 2",
    "new 1",
    "new 2",
    "newer 1",
    "newer 2",
  ]);
});

test("a file that comes again brings only its new lines, which stand where they stand there", async () => {
  const { runImport } = await import("../writing/import_writer.ts");
  const { makeFileDocuments } = await import("./file_documents.ts");
  const importDay = (text: string, alias: string) =>
    runImport(owner, {}, async (writer) => {
      const file = { path: "2026-05-06.md", source: `file:${text}`, tags: [], aliases: [alias] };
      const [{ id, lines }] = (await makeFileDocuments(owner, [file])) as [MadeDocument];
      await writer.add({ notes: [], files: [{ documentId: id, lines: await textToLineTree(text) }] });
      return { id, lines };
    });
  const [start, end] = [
    "# Morning\n\n- woke\n  - at six\n- woke",
    "# Evening\n\n- [[Tom]] was **late**\n- A >> b\n- $x$",
  ];
  await importDay(`${start}\n\n${end}`, "Wed");
  // A string pattern replaces its first match only: "alarm" comes before the first "woke" of the
  // morning, and the second "woke" stays as it is.
  const { id, lines } = await importDay(
    `${start.replace("- woke", "- alarm\n- woke")}\n- ran\n\n# Noon\n\n- woke\n\n${end.replace("$x$", "$y$\n- $x$")}\n- slept`,
    "Wednesday",
  );
  expect(lines.map(({ text }) => text)).toContain("Evening");
  const day = (await model.getZibCollection(owner).findOneAsync(id))!;
  const textsBelow = async (zib: typeof day): Promise<unknown[]> =>
    Promise.all(
      (await zib.childrenZibAsync()).map(async (line) => [line.getKeyAsString(), ...(await textsBelow(line))]),
    );
  // The two equal lines "woke" pair with the two that the page has, while the one below "Noon" is
  // new, because lines are compared with those below the same parent only.
  expect(await textsBelow(day)).toEqual([
    ["Morning", ["alarm"], ["woke", ["at six"]], ["woke"], ["ran"]],
    ["Noon", ["woke"]],
    ["Evening", ["Tom was late"], ["A"], ["y"], ["x"], ["slept"]],
  ]);
  expect(day.getAliases().map(({ alias }) => alias)).toEqual([["Wed"], ["Wednesday"]]);
});

test("what stands in a folder is below the page of that file, whatever its title, and not below another one with its name", async () => {
  const { runImport } = await import("../writing/import_writer.ts");
  const { makeFileDocuments } = await import("./file_documents.ts");
  // "Lecture 2.md" comes first and has the title "Lecture", so a search by title for the folder of
  // "Lecture/a.md" could end there. Pages precede what is in their folders, since without
  // folderIds makeFileDocuments knows only the ids of files it has already handled.
  const titles = { "Lecture 2.md": "Lecture", "Lecture.md": undefined, "Lecture/a.md": undefined };
  const files = Object.entries({
    ...titles,
    "AC DC.md": "AC/DC",
    "AC DC/b.md": undefined,
    "AC DC/Live/c.md": undefined,
  }).map(([path, title]) => ({
    ...{ path, title, source: `file:${path}` },
    ...{ tags: [], aliases: [] },
  }));
  const made = await runImport(owner, {}, () => makeFileDocuments(owner, files));
  const documents = await model.getZibCollection(owner).findManyAsync(made.map(({ id }) => id));
  const idOf = (path: string) => made[files.findIndex((file) => file.path === path)]?.id;
  const parentOf = (path: string) => documents.find(({ _id }) => _id === idOf(path))?.parent;
  expect([parentOf("Lecture/a.md"), parentOf("AC DC/b.md")]).toEqual([idOf("Lecture.md"), idOf("AC DC.md")]);
  // A folder without a page of its own.
  const live = await model.getZibCollection(owner).findOneAsync(parentOf("AC DC/Live/c.md")!);
  // The nearest file with an id is "AC DC.md", at index 1 after "AC DC/Live.md", so slice(-2)
  // leaves "Live/c.md" to be made below it, and "Live" becomes a page between.
  expect([live?.getKeyAsString(), live?.parent]).toEqual(["Live", idOf("AC DC.md")]);
});

test("files fill the pages that links have made, which stay where they are folders of others", async () => {
  const { runImport } = await import("../writing/import_writer.ts");
  const { makeFileDocuments } = await import("./file_documents.ts");
  const { createZib } = await import("#client/model/zib/new_zib.ts");
  const names = ["puddle", "Own", "Topics", "Work/Plan", "Alps/Snow", "Snow", "Rock", "Rain/Puddle"];
  // Eight pages are made but seven are bound; "Rain/Puddle" only has to exist. The name alps holds
  // the page "Alps/Snow", not one for the folder.
  const [puddle, own, topics, plan, alps, snow, rock] = await Promise.all(
    names.map((name) => createZib(owner, { key: [name] })),
  );
  // Pages made by links are found through the search, so they have to be stored and indexed before
  // the import starts. Otherwise the files would get new documents.
  await model.flush();
  await (await import("#client/search/index_upkeep.ts")).prepareSearchIndex(owner);
  const paths = [
    "Rain/Puddle.md",
    "Own/Own.md",
    "Topics/a.md",
    "Work/Topics.md",
    "My/Work/Plan.md",
    "Alps.md",
    "Alps/Snow.md",
    "Snow.md",
    "Alps/Rock.md",
    "Rock.md",
  ];
  const files = paths.map((path) => ({ path, source: `file:${path}`, tags: [], aliases: [] }));
  const ids = (await runImport(owner, {}, () => makeFileDocuments(owner, files))).map(({ id }) => id);
  const documents = await Promise.all(ids.map((id) => model.getZibCollection(owner).findOneAsync(id)));
  expect(ids.slice(0, 2)).toEqual([puddle!._id, own!._id]);
  // A filled page takes the file's own name: "puddle" becomes "Puddle", and "Work/Plan" becomes
  // "Plan" below "Work".
  expect([documents[0], documents[4]].map((each) => each!.getKeyAsString())).toEqual(["Puddle", "Plan"]);
  // Of two files with one name, each has its own links, also where its folder has a page.
  expect([ids[4], ids[6], ids[7], ids[9]]).toEqual([plan!._id, alps!._id, snow!._id, rock!._id]);
  const parents = await Promise.all(documents.slice(0, 5).map((document) => document!.parentZibAsync()));
  expect(parents.map((parent) => parent?.getKeyAsString())).toEqual(["Rain", undefined, "Topics", "Work", "Work"]);
  // "Work/Topics.md" has the name of this page too, but the page is already the folder of
  // "Topics/a.md". Filling it would move it below "Work" along with that file.
  expect([parents[2]!._id, parents[2]!.parent ?? undefined]).toEqual([topics!._id, undefined]);
});

test("a file becomes a document with its lines as they are", async () => {
  const { runImport } = await import("../writing/import_writer.ts");
  const { makeFileDocuments } = await import("./file_documents.ts");
  const lines = await textToLineTree("# Parts\n\n- [x] done\n  - below\n- Capital >> Paris");
  const id = await runImport(owner, {}, async (writer) => {
    const file = { path: "Bio/Cells.md", source: "file:Bio/Cells.md", tags: ["lab"], aliases: ["Zelle"] };
    const [{ id }] = (await makeFileDocuments(owner, [file])) as [MadeDocument];
    await writer.add({ notes: [], files: [{ documentId: id, lines }] });
    return id;
  });
  const document = (await model.getZibCollection(owner).findOneAsync(id))!;
  expect([document.getKeyAsString(), (await document.parentZibAsync())?.getKeyAsString()]).toEqual(["Cells", "Bio"]);
  const [heading] = await document.childrenZibAsync();
  const [done, card] = await heading!.childrenZibAsync();
  // The list stands below the heading, though the text doesn't indent it, and ">>" parts the key
  // "Capital" from the value "Paris".
  expect([heading!.getFontSize(), done!.getTodoStatus(), card!.value]).toEqual(["H1", "Finished", ["Paris"]]);
  expect((await done!.childrenZibAsync()).map(({ key }) => key)).toEqual([["below"]]);
});

test("files that come one group after the other name one page and one tag, however they write it", async () => {
  const { runImport } = await import("../writing/import_writer.ts");
  const { makeFileDocuments } = await import("./file_documents.ts");
  const importFiles = (...texts: string[]) =>
    runImport(owner, {}, async (writer) => {
      const made: MadeDocument[] = [];
      for (const [i, text] of texts.entries()) {
        const file = { path: `${text}.md`, source: `file:${text}`, tags: [i === 0 ? "Mine" : "MINE"], aliases: [] };
        // One call for each file, so the tags are read anew each time, and "MINE" has to find the
        // "Mine" that an earlier call has just made.
        made.push(...(await makeFileDocuments(owner, [file])));
      }
      for (const [i, { id: documentId }] of made.entries())
        await writer.add({ notes: [], files: [{ documentId, lines: await textToLineTree(texts[i]!) }] });
      return made.map(({ id }) => id);
    });
  const ids = await importFiles(
    "[[Later Page]] #Garden #mine",
    "[[later page]] #garden",
    "[[Other]] [[LATER PAGE]] #GARDEN",
  );
  const namedIn = async (id: string) => {
    const document = (await model.getZibCollection(owner).findOneAsync(id))!;
    const [line] = await document.childrenZibAsync();
    const named = [document.typeParentZibAsync(), line!.zibsBeingReferencedAsync(), line!.typeParentZibAsync()];
    return (await Promise.all(named)).map((zibs) => zibs.map((zib) => zib.getKeyAsString()));
  };
  // The first spelling names the page for all later ones, also between tags of a file and tags in
  // a line: "#mine" leads to the "Mine" made for the first file, which keepNamedNote holds until
  // the search knows it.
  expect(await Promise.all(ids.map(namedIn))).toEqual([
    [["Mine"], ["Later Page"], ["Garden", "Mine"]],
    [["Mine"], ["Later Page"], ["Garden"]],
    [["Mine"], ["Other", "Later Page"], ["Garden"]],
  ]);
});

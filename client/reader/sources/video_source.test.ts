/*
 * Runs the notes for videos and web pages against a test server: one note for a video, the order
 * of pages below their site, the privacy of new sources, and one undo step for each source added.
 * The first test opens the model and the later ones go on using it, so they depend on it having
 * run. The modules under test are imported inside the tests, once the model is open.
 */
import { afterAll, expect, test, vi } from "vitest";
import { closeModels, openModel } from "#client/model/test_model.ts";
import { RemoveReason } from "#client/records/remove_reason.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";

const server = await TestServer.start();
afterAll(async () => {
  // The models go first, while the server they were opened on still runs.
  await closeModels();
  await server.stop();
});

test("a video has one note, also after an earlier one was removed", async () => {
  await openModel(server);
  const { removeZibs } = await import("#client/model/removal/removal.ts");
  const { currentKnowledgeBaseId } = await import("#client/storage/ids/current_knowledge_base.ts");
  const { videoSourceOf } = await import("./video_source.ts");
  const open = async (address: string) => (await videoSourceOf(address, currentKnowledgeBaseId()))!;
  // Two spellings of one video: both carry the id abcdefghijk.
  const [long, short] = ["https://www.youtube.com/watch?v=abcdefghijk", "https://youtu.be/abcdefghijk"];
  const first = await open(long);
  expect((await open(short))._id).toBe(first._id);
  await removeZibs([first], RemoveReason.TEST);
  const second = await open(long);
  expect(second._id).not.toBe(first._id);
  // The short address has to lead to the second note, though that one no longer has the id derived
  // from the video.
  expect((await open(short))._id).toBe(second._id);
});

test("what was saved from one site stands in order there", async () => {
  const { currentKnowledgeBaseId } = await import("#client/storage/ids/current_knowledge_base.ts");
  const { videoSourceOf } = await import("./video_source.ts");
  const open = async (id: string) =>
    (await videoSourceOf(`https://www.youtube.com/watch?v=${id}`, currentKnowledgeBaseId()))!;
  // The one that belongs last is saved first, so the order of saving alone would fail the check
  // below.
  const [last, first] = [await open("zzzzzzzzzzz"), await open("aaaaaaaaaaa")];
  const site = await first.parentZibAsync();
  const inOrder = (await site!.childrenZibAsync()).map(({ _id }) => _id);
  expect(inOrder.indexOf(first._id)).toBeLessThan(inOrder.indexOf(last._id));
});

test("a page that gets its title later takes its place by that", async () => {
  const { currentKnowledgeBaseId } = await import("#client/storage/ids/current_knowledge_base.ts");
  const { createZib } = await import("#client/model/zib/new_zib.ts");
  const { addSourceAt } = await import("./address_source.ts");
  const { keepArticle } = await import("../web/web_source.ts");
  vi.stubGlobal("kessaroShell", { invoke: async () => {} });
  const document = await createZib(currentKnowledgeBaseId(), { key: ["Animals"] });
  // Neither the order of adding nor that of the paths matches the titles: sorted by title, the
  // pages come as /2, /3, /1.
  const titles = { "/1": "Dogs", "/2": "Ants", "/3": "Cats" };
  for (const [path, title] of Object.entries(titles)) {
    const source = await addSourceAt(`https://animals.example${path}`, document);
    await keepArticle(source, { title, html: "" });
  }
  // Adding a known address gives its page again, so three titles and no fourth page are expected
  // below.
  const source = await addSourceAt("https://animals.example/1", document);
  const pages = await (await source.parentZibAsync())!.childrenZibAsync();
  expect(pages.map((page) => page.getKeyAsString())).toEqual(["Ants", "Cats", "Dogs"]);

  // From here on a new page becomes private with its document, while one that was there before
  // stays as it was.
  await document.setIsPrivate(true);
  const added = [
    await addSourceAt("https://animals.example/1", document),
    await addSourceAt("https://a.example", document),
  ];
  expect(added.map((each) => each.refind()!.getDirectlyHasPrivatePowerup())).toEqual([false, true]);
});

test("a source is added with one step, whether its page was known or not", async () => {
  const { currentKnowledgeBaseId } = await import("#client/storage/ids/current_knowledge_base.ts");
  const { getOrCreateLinkZib } = await import("#client/editor/clipboard/named_notes.ts");
  const { undoHistory } = await import("#client/model/undo/undo_history.ts");
  const { createZib } = await import("#client/model/zib/new_zib.ts");
  const { addSourceAt } = await import("./address_source.ts");
  const document = await createZib(currentKnowledgeBaseId(), { key: ["Plants"] });
  // One page is known beforehand, one is new and one is a video, so three ways of adding are
  // counted.
  await getOrCreateLinkZib("https://plants.example/moss", currentKnowledgeBaseId());
  const addresses = ["https://plants.example/moss", "https://plants.example/fern", "https://youtu.be/plantsplant"];
  for (const address of addresses) {
    const { length } = undoHistory.describe().undo;
    await addSourceAt(address, document);
    expect(undoHistory.describe().undo.length).toBe(length + 1);
  }
});

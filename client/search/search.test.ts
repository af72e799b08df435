/*
 * Checks the search of notes from the outside, through an app that talks to a test server. The
 * tests share one server, one app and one knowledge base, and what they make mostly stays there,
 * so a test needs words that no other test's notes answer. A typical test writes notes, asks for a
 * few words and compares the texts of the hits, whose order counts unless the test sorts them
 * first. Some wait explicitly for the index to be flushed before they read it.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { closeModels } from "#client/model/test_model.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { RemoveReason } from "#client/records/remove_reason.ts";
import { RichTextElementKind } from "#client/records/rich_text.ts";
import { PortalType, ZibType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";
import type { ZibSearchInfo } from "./search_info.ts";
import { openSearch } from "./test_search.ts";

let server: TestServer;
let app: Awaited<ReturnType<typeof openSearch>>;
// The app is opened on the server, so the server has to be running first; the teardown goes the
// other way round.
beforeAll(async () => {
  server = await TestServer.start();
  app = await openSearch(server);
});
afterAll(async () => {
  await closeModels();
  await server.stop();
});

/**
 * Without a parent the note is made at the top of the knowledge base. As `fields` is spread last,
 * a `key` in it replaces the one made of `text`, which is why some tests pass an empty text.
 */
const make = (text: string, parent?: ZibObject, fields = {}) =>
  parent
    ? app.createChildZib(parent, { key: [text], ...fields })
    : app.createZib(app.knowledgeBaseId, { key: [text], ...fields });
/**
 * Serves both as a piece of a note's text and as a piece of a query.
 */
const referenceTo = (zib: ZibObject) => ({ i: RichTextElementKind.ZIB, _id: zib._id });

test("finds notes by the beginnings of their words and of those above them", async () => {
  const biology = await make("Biology", undefined, { type: ZibType.CONCEPT });
  await make("Photosynthesis in leaves", biology);
  await make("Photo album");
  expect(await app.find("photo")).toEqual(["Photo album", "Photosynthesis in leaves"]);
  // Only "Photosynthesis in leaves" answers both words, "bio" through the note above it. What
  // follows it in the list is left open.
  expect((await app.find("bio photo"))[0]).toBe("Photosynthesis in leaves");
  // "Photo album" answers the word too but doesn't stand below Biology. The context note itself
  // would not count as being below itself.
  expect(await app.find("photo", { parentContextId: biology._id })).toEqual(["Photosynthesis in leaves"]);
});

test("notes of exactly these names are found at once, the best one of each, also by an alias", async () => {
  // The names are in small letters because the lowercased text of each row is looked up among
  // them. With 5 + 200 = 205 names and 100 to a statement, the lookup takes three rounds: 100, 100
  // and 5.
  const asked = [
    "krebs cycle",
    "äpfel & birnen",
    "tca",
    "nobody",
    "…",
    ...Array.from({ length: 200 }, (_, i) => `no ${i}`),
  ];
  await make("Krebs cycle of today");
  // Shares its lowercased name with the concept made next. Rows are taken by bucket and then by
  // number, and only the first of a name is reported, so the concept has to sort before this line.
  await make("krebs cycle", await make("Some line"));
  const cycle = await make("Krebs Cycle", undefined, { type: ZibType.CONCEPT });
  const fruit = await make("Äpfel & Birnen");
  await cycle.addAlias(["TCA"]);
  // Looking up names reads the index as it is, without preparing it as a search does, so the new
  // notes and the alias must have arrived there.
  await app.waitForSearchToFlush(app.knowledgeBaseId);
  const found: [string, string][] = [];
  await app.findNotesNamed(new Set(asked), app.knowledgeBaseId, (...hit) => found.push(hit));
  expect(Object.fromEntries(found)).toEqual({ "krebs cycle": cycle._id, "äpfel & birnen": fruit._id, tca: cycle._id });
});

// The second text is in Han script, so searching for it also records that Chinese text was found,
// unless that is known already.
test.each(["ha ha ha ha ha", "哈哈哈哈哈哈"])("finds %s, which is one word many times", async (text) => {
  await make(text);
  expect(await app.find(text)).toContain(text);
});

test("what is renamed, emptied, removed and brought back shows in the results", async () => {
  const chapter = await make("Tectonics");
  const line = await make("Plates drift", chapter);
  const naming = await app.createZib(app.knowledgeBaseId, { key: ["See ", referenceTo(line)] });
  // A note need not hold every word: "Tectonics" answers just one of the two, and comes after the
  // line that has the other one above it.
  expect(await app.find("tectonics plates")).toEqual(["Plates drift", "Tectonics", "See Plates drift"]);

  await chapter.update({ key: ["Geology"] });
  // The line itself was not written again; its answer changes because the words above it did.
  expect((await app.find("geology plates"))[0]).toBe("Plates drift");
  expect(await app.find("tectonics")).toEqual([]);

  await line.update({ key: ["Continents wander"] });
  // The text of a referring note contains that of the note it refers to, so one renaming has to
  // reach both.
  expect(await app.find("continents")).toEqual(["Continents wander", "See Continents wander"]);

  await naming.update({ key: [] });
  expect(await app.find("continents")).toEqual(["Continents wander"]);

  await line.remove(RemoveReason.EDITOR_REMOVE_DEPRECATED);
  expect(await app.find("continents")).toEqual([]);
  // The removal was the last change, so a single undo brings the line back, while the emptied note
  // stays empty.
  await app.undoHistory.undo();
  expect(await app.find("continents")).toEqual(["Continents wander"]);
});

test("a row is found by its whole name also where the columns of many others answer its words", async () => {
  const table = await make("Nutrition");
  for (const letter of "BCDEFGHIJK") {
    // "a" is also the beginning of "Amount", and "vitamin" stands above it, so these ten rows all
    // answer "vitamin a".
    await make("Amount", await make(`Vitamin ${letter}`, table), { type: ZibType.DESCRIPTOR });
  }
  await make("Vitamin A", table);
  const found = await app.find("vitamin a", { numResults: 8, wantsNamed: true });
  // When eight such names fill the list, the row is looked up by its whole text and takes the
  // place of the last one: 7 + 1 = 8.
  expect([found.length, found.at(-1)]).toEqual([8, "Vitamin A"]);
});

test("a reference finds what refers to it, a tag narrows that down", async () => {
  const [anna, project] = [await make("Anna"), await make("Project")];
  const letter = await app.createZib(app.knowledgeBaseId, { key: ["Letter to ", referenceTo(anna)] });
  await app.createZib(app.knowledgeBaseId, { key: ["Call ", referenceTo(anna)] });
  await letter.addTypeParent(project);
  const query = [referenceTo(anna)];
  // A query without words gives each hit a cost of 0, and equal costs are ordered by id, so the
  // texts are sorted before comparing.
  expect((await app.find(query)).sort()).toEqual(["Call Anna", "Letter to Anna"]);
  // The sets are intersected: the two notes that refer to Anna, and the one tagged with the
  // project.
  expect(await app.find(query, { typeParentIdsFilter: [project._id] })).toEqual(["Letter to Anna"]);
  // "cal" is answered by one note only. As fewer than the default of 6 were found, the other notes
  // that refer to Anna are added without having to match.
  expect(await app.find([referenceTo(anna), "cal"])).toEqual(["Call Anna", "Letter to Anna"]);
});

test("notes that all name each other don't keep the others from being found", async () => {
  const web = await Promise.all(Array.from({ length: 30 }, (_, i) => make(`web${i}`)));
  // Each of the 30 notes gets references to all 30, itself included, so following references
  // without a bound would never end.
  for (const zib of web) await zib.update({ key: [...zib.key!, " ", ...web.map(referenceTo)] });
  await make("Spider");
  expect(await app.find("spider")).toEqual(["Spider"]);
});

test("a quotation is shown once, though its source stands behind it", async () => {
  const marked = await make("We signed.");
  const pin = { ...referenceTo(marked), pin: true };
  await app.createZib(app.knowledgeBaseId, { key: ["He said: We signed. ", pin, " In March."] });
  // The pinned reference adds no text of its own, which leaves the two spaces around it side by
  // side.
  expect((await app.find("signed")).sort()).toEqual(["He said: We signed.  In March.", "We signed."]);
  expect(await app.find([referenceTo(marked)])).toHaveLength(1);
});

test("finds aliases under their own name", async () => {
  const city = await make("New York");
  await city.addAlias("Big Apple");
  await app.waitForSearchToFlush(app.knowledgeBaseId);
  const hits = await app.search("big app", null, { knowledgeBaseId: app.knowledgeBaseId });
  // Hits are kept by note and alias together, so the city comes twice: under its alias, and as
  // itself with `a` being null.
  expect(hits.map(({ q, a }) => [q?._id, a?.text])).toEqual([
    [city._id, ["Big Apple"]],
    [city._id, undefined],
  ]);
});

test("finds a phrase though its words have readings above them", async () => {
  const reading = (text: string) => ({ i: "m" as const, text, sup: true as const });
  // The readings cut the phrase into three pieces, yet it must be found as if they were joined,
  // and the reading by itself as well.
  const key = ["病院", reading("びょういん"), "へ行", reading("い"), "きます"];
  await app.createZib(app.knowledgeBaseId, { key });
  expect(await app.find("病院へ行きます")).toHaveLength(1);
  expect(await app.find("びょういん")).toHaveLength(1);
});

test("offers to make a note unless there is one of that name in the same place", async () => {
  const options = { addNewZibPlaceholder: true };
  await make("Volcano");
  expect(await app.find("Volcan", options)).toEqual(["Volcano", "(newZib)"]);
  // Neither the query nor the note has a parent, so both count as being in the same place and
  // nothing is offered.
  expect(await app.find("Volcano", options)).toEqual(["Volcano"]);
  expect(await app.find("Xylophone", options)).toEqual(["(newZib)"]);
  // It stands before poor hits, as those are that only name a good one.
  await app.createZib(app.knowledgeBaseId, { key: ["See ", referenceTo(await make("Lava flows"))] });
  // With two words the limit is 3000 - 3000 * 2 = -3000, and the offer goes before the first hit
  // that costs more than that.
  expect(await app.find("lava flo", options)).toEqual(["Lava flows", "(newZib)", "See Lava flows"]);
});

test("names of the program's own kinds are free for notes that a text refers to", async () => {
  const kind = await make("Calendar", undefined, { [ZibFieldKeys.REPRESENTS_POWERUP]: BuiltInPowerupCode.Calendar });
  await app.waitForSearchToFlush(app.knowledgeBaseId);
  // Collects over both looks, so a single id at the end also proves that the first look reported
  // nothing.
  const found: string[] = [];
  const look = () => app.findNotesNamed(new Set(["calendar"]), app.knowledgeBaseId, (_, id) => found.push(id));
  await look();
  const own = await make("Calendar");
  await app.waitForSearchToFlush(app.knowledgeBaseId);
  await look();
  // The note for the kind still exists under its id, so it was passed over and not merely gone.
  expect([kind.refind()?._id, found]).toEqual([kind._id, [own._id]]);
});

test("hidden notes are reported once, as the note that shows them", async () => {
  const row = await make("Table row");
  const hidden = { [ZibFieldKeys.IS_NOT_SHOWN_IN_EDITOR]: true };
  const cells = await Promise.all(Array.from({ length: 8 }, () => make("marmot", row, hidden)));
  // Hidden inside something hidden: the search has to go up to the row, not just to the cell.
  await make("marmot inside", cells[0], hidden);
  await make("marmots sleep");
  // Nine hidden hits turn into the same row and are kept once, at the lowest cost.
  expect((await app.find("marmot")).sort()).toEqual(["Table row", "marmots sleep"]);
  // The row is the line being typed in, so the hits that it stands for go with it.
  expect(await app.find("marmot", { searchContextZibId: row._id })).toEqual(["marmots sleep"]);
  expect(await app.find("marmot", { parentContextId: row._id })).toEqual([]);
});

test("a note counts as a tag as soon as another one is tagged with it", async () => {
  const tag = await make("Quarterly");
  const numTagged = async () => {
    let count: number | undefined;
    // Used as a probe: it notes the number that the index entry holds. `count` stays undefined if
    // no entry was asked about, so the 0 expected first shows that the note was reached.
    const filterFn = (entry: ZibSearchInfo) => !!(count = entry.NUM_TYPE_CHILDREN_LAZY_CACHE);
    await app.find("quarterly", { filterFn });
    return count;
  };
  expect(await numTagged()).toBe(0);
  for (const count of [1, 2]) {
    await (await make("Report")).addTypeParent(tag);
    expect(await numTagged()).toBe(count);
  }
});

test("a column and the values in it are no tags, unless somebody has tagged notes with one", async () => {
  const column = await make("Writer", await make("Novels"), { [ZibFieldKeys.APPLIED_POWERUPS]: { y: { v: true } } });
  const value = { key: [referenceTo(column)], value: ["Austen"] };
  // The key is a reference to the column, so this value reads "Writer" as well, which makes two
  // hits of that name.
  await make("", await make("Emma"), value);
  expect(await app.find("writer")).toEqual(["Writer", "Writer"]);
  expect(await app.find("writer", { wantsTag: true })).toEqual([]);
  await (await make("Jane")).addTypeParent(column);
  // Being used as a tag lets the column through; the value that refers to it still has no notes
  // tagged with it.
  expect(await app.find("writer", { wantsTag: true })).toEqual(["Writer"]);
});

test("says of hits whether they stand in something private", async () => {
  const diary = await make("Diary");
  await make("Walrus dream", diary);
  await make("Walrus facts");
  await diary.setIsPrivate(true);
  await app.waitForSearchToFlush(app.knowledgeBaseId);
  const hits = await app.searchRows("walrus", { knowledgeBaseId: app.knowledgeBaseId });
  // Only the diary was made private. The line below it counts as private because the whole path
  // above a hit is looked at.
  expect(hits.flatMap((hit) => (hit.type === "zib" && hit.isPrivate ? hit.text : []))).toEqual(["Walrus dream"]);
  expect(hits).toHaveLength(2);
});

test("an emptied index stays empty while notes are written, and has them all when it is prepared", async () => {
  await make("Glacier one");
  await app.deleteSearchCacheForKnowledgeBase(app.knowledgeBaseId);
  await make("Glacier two");
  // Preparing does nothing here, so the index is read as it stands; even the note written after
  // the emptying is not in it.
  expect(await app.find("glacier", { prepareCache: async () => {} })).toEqual([]);
  expect((await app.find("glacier")).sort()).toEqual(["Glacier one", "Glacier two"]);
});

test("a quoted phrase has to be there as it is", async () => {
  await make("the quick brown fox");
  // Has both words, but not next to each other in the quoted order.
  await make("brown and quick");
  expect(await app.find('"quick brown"')).toEqual(["the quick brown fox"]);
  // Also where a part of it refers to another note.
  const bear = await make("brown bear");
  await make("", undefined, { key: ["a slow ", referenceTo(bear), " sleeps"] });
  // The phrase runs across the border between the note's own text and that of the note it refers
  // to.
  expect(await app.find('"slow brown"')).toEqual(["a slow brown bear sleeps"]);
});

test("lists the lines of a document, those in its portals too, with their tags", async () => {
  const { readLinesBelow } = await import("./lines_below.ts");
  const [document, elsewhere, tag] = [await make("Document"), await make("Elsewhere"), await make("urgent")];
  const call = await make("Call", document, { value: ["today"] });
  await call.addTypeParent(tag);
  const inner = await make("Inner", call);
  const portal = await app.createChildZib(document, { type: ZibType.PORTAL, portalType: PortalType.PORTAL });
  await (await make("Foreign", elsewhere)).addToPortal(portal._id);
  await app.waitForSearchToFlush(app.knowledgeBaseId);

  const lines = (await readLinesBelow(document._id, app.knowledgeBaseId)).filter(({ text }) => text.trim() !== "");
  // A line from a portal is listed under the portal's id and with what stands above the portal,
  // not with "Elsewhere", its own parent. `aboveIds` runs from the document downwards.
  expect(lines.map((line) => [line.text.trim(), line.shownById, line.aboveIds, line.tagIds]).sort()).toEqual([
    ["Call today", call._id, [document._id], [tag._id]],
    ["Foreign", portal._id, [document._id], []],
    ["Inner", inner._id, [document._id, call._id], []],
  ]);
});

test("the database server may be restarted while notes are being listed", async () => {
  const folder = await make("Constellations");
  await Promise.all(Array.from({ length: 120 }, (_, index) => make(`Star number ${index}`, folder)));
  // Deliberately not awaited yet: the short pause lets the work begin, so that the restart falls
  // into the middle of it.
  const listing = app.waitForSearchToFlush(app.knowledgeBaseId);
  await new Promise((resolve) => setTimeout(resolve, 60));
  await server.restart();
  app.tellServer();
  await listing;
  // Polled, as the index may take a while to catch up. Without `numResults` no more than 6 of the
  // 120 would come back.
  await expect.poll(() => app.find("star", { numResults: 200 })).toHaveLength(120);
});

test("goes on where a killed process stopped", async () => {
  const late = await make("Written in the last moment");
  await app.flush();
  // This thread's index never hears of it again, as after a crash.
  const next = await openSearch(server);
  expect(await next.find("last moment")).toEqual(["Written in the last moment"]);
  await server.query("kessaro-userA", "DELETE FROM quanta WHERE _id = ?", late._id);
});

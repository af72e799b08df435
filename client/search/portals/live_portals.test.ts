/*
 * Runs live search portals end to end and compares the texts of the rows they show with what is
 * expected. One server and one open client serve the whole run, and notes stay behind after a
 * test, so tags and words must differ wherever a query could find the notes of another test. The
 * usual path is to make notes, put a watched list over them with `makeList`, edit something and
 * let `expectRows` wait until the list has caught up. Where `rowsOf` is read without waiting, an
 * awaited call has come first that must already have brought the rows. Spies on the clock or on
 * shared prototypes are restored inside the test, since later ones use the same client.
 */
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { closeModels } from "#client/model/test_model.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { RemoveReason } from "#client/records/remove_reason.ts";
import { RichTextElementKind } from "#client/records/rich_text.ts";
import {
  EmbeddedSearchKind,
  FieldType,
  SearchPortalOrder,
  SearchPortalViewType,
  SortDirection,
} from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { sleep } from "#client/runtime/waiting/sleep.ts";
import type { ClientCollection } from "#client/storage/documents/client_collection.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";
import { openSearch } from "../test_search.ts";

let server: TestServer;
let app: Awaited<ReturnType<typeof open>>;
// The server has to run before `open`, which hands it to `openSearch`. Closing goes the other way
// round: models first, then the server.
beforeAll(async () => {
  server = await TestServer.start();
  app = await open();
});
afterAll(async () => {
  await closeModels();
  await server.stop();
});

/**
 * Gathers what the tests call into one object. `provideSearchPortals` runs before the object is
 * handed out, so no test can make a list earlier than that.
 */
async function open() {
  const search = await openSearch(server);
  const { provideSearchPortals } = await import("./provide_search_portals.ts");
  const { holdRows } = await import("./portal_rows.ts");
  const watching = await import("#client/model/search_portals/watching.ts");
  provideSearchPortals();
  return { ...search, ...watching, holdRows };
}

/**
 * A reference to a note as a rich text element. It stands between strings in keys, slot values and
 * queries, as in `[" #", to(tag)]`.
 */
const to = (zib: ZibObject) => ({ i: RichTextElementKind.ZIB, _id: zib._id });
/**
 * `fields` is spread after `key`, so a key given there replaces `text`: `make("", undefined, {
 * key: ["Read ", to(document)] })` makes a note with the reference, not an empty one. Without a
 * parent the note is made directly in the knowledge base.
 */
const make = (text: string, parent?: ZibObject, fields = {}) =>
  parent
    ? app.createChildZib(parent, { key: [text], ...fields })
    : app.createZib(app.knowledgeBaseId, { key: [text], ...fields });

/** A list that somebody looks at. */
async function makeList(query: Parameters<ZibObject["setSearchPortalQuery"]>[0], fields = {}) {
  const portal = await make("list", undefined, fields);
  await portal.setViewType(SearchPortalViewType.LIST);
  // Written a second time so that the given fields hold whatever setting the view type has stored.
  if (Object.keys(fields).length > 0) await portal.update(fields);
  await portal.setSearchPortalQuery(query);
  // Watching begins when view, fields and query are in place, so the list is not watched in a
  // half-made state.
  app.watchSearchPortalQuery(portal);
  return portal;
}

/**
 * Goes through the context of the portal itself, so what counts is what is visible there, in
 * display order. Of a grouped portal this gives the groups; called on a group, it gives the rows
 * in that group.
 */
const rowsOf = (portal: ZibObject) =>
  portal
    .portalContext(portal._id)
    .visibleChildrenZib()
    .map((row) => row.getKeyAsString());
/**
 * Rows are written some time after the edit, so this asks again until texts and order are equal,
 * and fails when `waitFor` gives up. It passes at the first moment of equality: it shows that a
 * state is reached, not that it lasts.
 */
const expectRows = (portal: ZibObject, ...rows: string[]) => vi.waitFor(() => expect(rowsOf(portal)).toEqual(rows));

// The day of the list runs on past midnight. At 23:50 on 9 March and at 00:30 on the 10th, "today"
// means the 9th; at 04:01 it means the 10th. Only the interval functions are faked, so that
// ordinary timeouts go on in real time.
test("what is due today changes when the page of today does, at four in the morning", async () => {
  // Before the first list: they share one clock.
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  const { getOrCreateDailyDocument } = await import("#client/model/daily/daily_documents.ts");
  const tag = await make("Task");
  const due = await make("Due", tag, { field_type: FieldType.DATE });
  await due.setIsSlot(true);
  // Months count from zero, so 2 is March.
  const day = new Date(2026, 2, 9, 23, 50);
  for (const [name, date] of [
    ["today", day],
    ["tomorrow", new Date(2026, 2, 10)],
  ] as const) {
    const task = await make(name);
    await task.addTypeParent(tag);
    // The value of the slot is a reference to the daily document of that date, not a date as text.
    await task.setSlotValue(due._id, [to((await getOrCreateDailyDocument(date, app.knowledgeBaseId))!)]);
  }
  const now = vi.spyOn(Date, "now").mockReturnValue(day.getTime());
  const portal = await makeList([" #", to(tag), " and ", to(due), ' slot date is "today" ""']);
  await expectRows(portal, "today");
  now.mockReturnValue(new Date(2026, 2, 10, 0, 30).getTime());
  // Replacing `Date.now` fires no timer. Going forward by a minute lets intervals of up to that
  // length run and see the new time.
  vi.advanceTimersByTime(60_000);
  const { makeZibMatchSearchQuery } = await import("../query/match_making.ts");
  const row = await make("written at night");
  await row.addTypeParent(tag);
  const exps = { exp: "Expression", refType: "Date", dateRelativeMatcher: "Today" } as const;
  // Fills the slot so that the note meets "Today" at 00:30. It has to join the row of the 9th, and
  // both must go at 04:01: what is written after midnight gets the same day that the list looks
  // for.
  await makeZibMatchSearchQuery(row, { exp: "GetSlot", slotZibId: due._id, exps });
  await expectRows(portal, "today", "written at night");
  now.mockReturnValue(new Date(2026, 2, 10, 4, 1).getTime());
  vi.advanceTimersByTime(60_000);
  await expectRows(portal, "tomorrow");
  now.mockRestore();
  vi.useRealTimers();
});

// A filter may hide rows without costing them their places. The order by hand is d2, b2, a1, c1;
// the filter leaves a1 and c1, and without it all four must stand as before, not with b2 and d2
// added at the end.
test("rows have the order that the user gave them when a filter is gone again", async () => {
  const tag = await make("Order");
  const rows = await Promise.all(["a1", "b2", "c1", "d2"].map((name) => make(name, tag)));
  for (const row of rows) await row.addTypeParent(tag);
  const portal = await makeList([" #", to(tag)]);
  // The notes were made at the same time, so only their number is waited for. Their order is set
  // by hand next.
  await vi.waitFor(() => expect(rowsOf(portal)).toHaveLength(4));
  await portal.setZibOrderInPortal([rows[3]!, rows[1]!, rows[0]!, rows[2]!]);
  await portal.setSearchFilter(['contains "1"']);
  await expectRows(portal, "a1", "c1");
  await portal.setSearchFilter([]);
  await expectRows(portal, "d2", "b2", "a1", "c1");
});

// Covers both ways in which a list can look for a word: by a query, and by its own text when it
// has no query. In both, rows that can't be found for want of an index must be held, not taken out
// and added again without their places.
test.each(["quince", "medlar"])("rows with “%s” keep their order while the search index is made anew", async (word) => {
  const rows = await Promise.all([1, 2, 3].map((number) => make(`${word} ${number}`)));
  await app.waitForSearchToFlush(app.knowledgeBaseId);
  // Older versions look for the words that the list has as its text.
  const portal = word === "quince" ? await makeList([`contains "${word}"`]) : await make(word);
  await portal.setViewType(SearchPortalViewType.LIST);
  app.watchSearchPortalQuery(portal);
  await portal.runSearchPortalQuery({ forceRun: true });
  await vi.waitFor(() => expect(rowsOf(portal)).toHaveLength(3));
  await portal.setZibOrderInPortal([rows[2]!, rows[0]!, rows[1]!]);
  // What was edited lately is found without the index.
  const now = Date.now.bind(Date);
  // An hour ahead, the notes no longer count as edited lately. The real function is bound
  // beforehand, as the replacement would otherwise call itself.
  const clock = vi.spyOn(Date, "now").mockImplementation(() => now() + 3_600_000);
  await app.deleteSearchCacheForKnowledgeBase(app.knowledgeBaseId);
  // This run meets an index that isn't whole. `LivePortal` still looks for the same as when it
  // last found everything, so `findsTextsLater` holds the rows, and the next line can expect all
  // three without waiting.
  await portal.runSearchPortalQuery({ forceRun: true });
  expect(rowsOf(portal)).toEqual([`${word} 3`, `${word} 1`, `${word} 2`]);
  await app.prepSearchCache(app.knowledgeBaseId);
  clock.mockRestore();
  // With the index back, a row that no longer matches has to go. Holding rows must end once texts
  // can be found again.
  await rows[0]!.update({ key: ["pear"] });
  await expectRows(portal, `${word} 3`, `${word} 2`);
});

test("a list of words loses what was renamed right before it looks again", async () => {
  const row = await make("damson 1");
  await app.waitForSearchToFlush(app.knowledgeBaseId);
  const portal = await make("damson");
  await portal.setViewType(SearchPortalViewType.LIST);
  app.watchSearchPortalQuery(portal);
  await portal.runSearchPortalQuery({ forceRun: true });
  await expectRows(portal, "damson 1");
  await sleep(1500);
  // It looks a second later.
  await make("apricot");
  // Leaves about a tenth of the second, so the new name is written just before the list looks. An
  // answer from an index that still has the old name would keep the row.
  await sleep(900);
  await row.update({ key: ["pear"] });
  await expectRows(portal);
});

// The title is found in other letter case and with curly quotes. Having only some of its words, or
// the words in another order, is not enough, and a line that holds a reference to the document
// instead of its words is left out.
test("lines that say the title of a document are listed below it, not those that refer to it, and undo takes the list", async () => {
  const document = await make('Essay on "Hamlet"');
  for (const text of ["An essay on tea", "Print the essay on “Hamlet” today", "On essays and Hamlet"]) await make(text);
  await make("", undefined, { key: ["Read ", to(document)] });
  await app.waitForSearchToFlush(app.knowledgeBaseId);
  const list = (await document.addEmbeddedSearch(EmbeddedSearchKind.TEXT_REFERENCE))!;
  // Results stand in groups below the list. Exactly one group is expected, already there when
  // `addEmbeddedSearch` is done.
  const [group, ...others] = list.childrenZibLazy();
  expect([rowsOf(group!), others]).toEqual([["Print the essay on “Hamlet” today"], []]);
  // One step takes back the list together with the group that its run has made, and leaves the
  // document alone.
  await app.undoHistory.undo();
  expect([list.refind(), document.refind()?.getKeyAsString()]).toEqual([undefined, 'Essay on "Hamlet"']);
});

test("names that were written long ago are found by small letters in any alphabet", async () => {
  // Lower-casing İ in JavaScript gives an i followed by a combining dot, which is not the plain i
  // of "istanbul". The third name is spelled as U and a combining diaeresis, two characters for
  // one letter.
  const names = ["Иван Петров", "İstanbul", "U\u0308bung"];
  for (const name of names) await make(name);
  await app.waitForSearchToFlush(app.knowledgeBaseId);
  const now = Date.now.bind(Date);
  // An hour ahead again, so that the names have to come from the index and not from a look through
  // recent edits.
  const clock = vi.spyOn(Date, "now").mockImplementation(() => now() + 3_600_000);
  const found = await Promise.all(
    ["иван петров", "istanbul", "übung"].map(async (words) => {
      const portal = await makeList([`contains "${words}"`]);
      await portal.runSearchPortalQuery({ forceRun: true });
      return rowsOf(portal);
    }),
  );
  clock.mockRestore();
  // `Promise.all` keeps the order of the words, so each list is compared with the name at the same
  // position and must have that row alone.
  expect(found).toEqual(names.map((name) => [name]));
});

// While notes are still arriving, a listed row that doesn't match may only be lacking its tag.
// `mayMissRows` then holds such rows, and the list is written again when everything is here:
// "late" has its tag by then and stays first, "lost" has none and goes.
test("rows that another window has placed keep their places while some of them are still coming in", async () => {
  const tag = await make("Sent");
  const [first, last] = [await make("first", tag), await make("last", tag)];
  for (const row of [first, last]) await row.addTypeParent(tag);
  const portal = await makeList([" #", to(tag)]);
  await expectRows(portal, "first", "last");
  const { getZibCollection } = await import("#client/model/zib/zib_lookup.ts");
  let receiveRest = () => {};
  // The resolver is taken out of the promise, so the test decides when the notes count as
  // received.
  const received = new Promise<void>((resolve) => (receiveRest = resolve));
  const receiving = vi.spyOn(getZibCollection(app.knowledgeBaseId), "whenReceived").mockReturnValue(received);
  // Not tagged: as if the note with the tag were still on its way.
  const [late, lost] = [await make("late", tag), await make("lost", tag)];
  await portal.setZibOrderInPortal([late, lost, first, last]);
  await portal.runSearchPortalQuery({ forceRun: true });
  await late.addTypeParent(tag);
  // Must come before `receiveRest`. The end of receiving makes the list write again and ask
  // `whenReceived` once more; if the mock still answered with a promise, the rows would be held
  // again and "lost" would stay.
  receiving.mockRestore();
  receiveRest();
  await expectRows(portal, "late", "first", "last");
});

// The merged list names "pears", which lacks the tag, and leaves out "apples", which has it. The
// portal has to put both right by itself, with no edit to either note.
test("rows of a former query that come back from another device go again", async () => {
  const { getZibCollection } = await import("#client/model/zib/zib_lookup.ts");
  const tag = await make("Fruit");
  const [former, apples] = [await make("pears"), await make("apples")];
  await apples.addTypeParent(tag);
  const portal = await makeList([" #", to(tag)]);
  await expectRows(portal, "apples");
  const collection = getZibCollection(app.knowledgeBaseId) as unknown as ClientCollection;
  // Of two lists without a time, both sides take the greater one.
  const portal_included = { "~": { d: "a0" }, [former._id]: { d: "a0" } };
  await collection.mergeFromServer([{ doc: { ...collection.findOneRaw(portal._id)!, portal_included } }]);
  await expectRows(portal, "apples");
});

test("removed rows that come back by undo stand at their places", async () => {
  const { forgetRemovedRows } = await import("#client/model/tables/row_writing.ts");
  const { writeGuarantee } = await import("#client/storage/locks/write_guarantee.ts");
  const tag = await make("Undone");
  const rows = await Promise.all(["one", "two", "three"].map((name) => make(name, tag)));
  for (const row of rows) await row.addTypeParent(tag);
  const portal = await makeList([" #", to(tag)]);
  await vi.waitFor(() => expect(rowsOf(portal)).toHaveLength(3));
  await portal.setZibOrderInPortal(rows);
  // Held until the row is both removed and forgotten, so that the list isn't written between the
  // two steps.
  const release = app.holdRows(portal);
  await writeGuarantee("removeRows", async () => {
    await rows[1]!.remove(RemoveReason.DELETE_ROW);
    await forgetRemovedRows(portal, [rows[1]!._id]);
  });
  release();
  await expectRows(portal, "one", "three");
  // Undo brings "two" back as a note. It has to stand between its neighbours again, not at the end
  // as a new match would.
  await app.undoHistory.undo();
  await expectRows(portal, "one", "two", "three");
});

test("rows that were removed with another table come back by undo in the order that the user gave them", async () => {
  const { removeZibs } = await import("#client/model/removal/removal.ts");
  const tag = await make("Shared");
  const home = await make("Home");
  const rows = await Promise.all(["one", "two", "three", "four"].map((name) => make(name, home)));
  for (const row of rows) await row.addTypeParent(tag);
  const portal = await makeList([" #", to(tag)]);
  await vi.waitFor(() => expect(rowsOf(portal)).toHaveLength(4));
  await portal.setZibOrderInPortal([rows[3]!, rows[1]!, rows[0]!, rows[2]!]);
  // Taken out of Home, so this row outlives the removal of Home that takes the other three.
  await rows[0]!.setParent(undefined);
  await removeZibs([home], RemoveReason.EDITOR_REMOVE_DEPRECATED, { skipLargeDeletionConfirmation: true });
  await expectRows(portal, "one");
  await app.undoHistory.undo();
  await expectRows(portal, "four", "two", "one", "three");
  // Who comes back without having been removed is new here.
  const second = rows[1]!.refind()!;
  // The note still exists while it lacks the tag. `notePlaces` remembers places only for notes
  // that are gone, so this one loses its place and comes in last when the tag returns.
  await second.removeTypeParent(tag);
  await expectRows(portal, "four", "one", "three");
  await second.addTypeParent(tag);
  await expectRows(portal, "four", "one", "three", "two");
});

test("a copy of the columns of a simple table comes and goes whole with undo and redo", async () => {
  const { createBlankTable } = await import("#client/model/tables/new_tables.ts");
  const { duplicateTable } = await import("#client/model/tables/table_copies.ts");
  const page = await make("Page");
  // The copy takes over the columns and no rows. The single row expected at the end is one that
  // the table has made for itself in its run.
  const copy = await duplicateTable(await createBlankTable(page, 0, true), "structure");
  app.watchSearchPortalQuery(copy);
  await copy.runSearchPortalQuery({ forceRun: true });
  const rowIds = copy.directlyIncludedZibIds();
  // Longer than the 50 ms of the `soon` timer in `LivePortal`, so a run that is still due begins
  // before the undo.
  await sleep(300);
  await app.undoHistory.undo();
  // The original table is the one child that is left.
  expect(page.numChildren()).toBe(1);
  // A row that it made by itself while it went would bar the way back.
  await sleep(300);
  await app.undoHistory.redo();
  // The id must be the same as before: redo brings the first row back, and the table doesn't make
  // a second one.
  expect([rowIds.length, copy.refind()?.directlyIncludedZibIds()]).toEqual([1, rowIds]);
});

test("the table that an older version has put below a tag waits for new rows when its last one goes", async () => {
  const tag = await make("Planets");
  const row = await make("Pluto");
  await row.addTypeParent(tag);
  const table = await make("", tag);
  await table.setViewType(SearchPortalViewType.TABLE);
  // This kind of embedded list is removed when it becomes empty, unless it is shown as a table.
  // `isRemovedWhenEmpty` tells the two apart.
  await table.update({ [ZibFieldKeys.EMBEDDED_SEARCH_ID]: EmbeddedSearchKind.TYPE_CHILD });
  app.watchSearchPortalQuery(table);
  await table.runSearchPortalQuery({ forceRun: true });
  expect(table.directlyIncludedZibIds()).toEqual([row._id]);
  await row.removeTypeParent(tag);
  await table.runSearchPortalQuery({ forceRun: true });
  // A removed table would give undefined here, so the empty list shows both that the row is gone
  // and that the table still stands.
  expect(table.refind()?.directlyIncludedZibIds()).toEqual([]);
});

test("a list on screen follows edits, moves, removals and undo, and undo does not stop at its rows", async () => {
  const document = await make("Physics");
  const first = await make("Kinetic energy", document);
  // Both conditions have to hold. "Mass" stands in the document but lacks the word, so it comes in
  // with its new text; "Kinetic energy" keeps the word and goes when it leaves the document.
  const portal = await makeList(['contains "energy" and ^', to(document)]);
  await expectRows(portal, "Kinetic energy");

  const { undoHistory } = app;
  const second = await make("Mass", document);
  await second.update({ key: ["Mass is energy"] });
  await expectRows(portal, "Kinetic energy", "Mass is energy");
  // A single undo has to reach the text. If writing the rows were a step of its own, it would take
  // back the row and leave the text as "Mass is energy".
  await undoHistory.undo();
  await expectRows(portal, "Kinetic energy");
  expect(second.getKeyAsString()).toBe("Mass");
  await undoHistory.redo();
  await expectRows(portal, "Kinetic energy", "Mass is energy");

  await first.setParent(undefined);
  await expectRows(portal, "Mass is energy");
  await second.remove(RemoveReason.EDITOR_REMOVE_DEPRECATED);
  await expectRows(portal);
  // The entries themselves must be gone from the stored fields, not just hidden from view.
  await vi.waitFor(() => expect([portal.portal_included, portal.portal_hidden_state]).toEqual([{}, {}]));
});

// The conditions are functions because the document that the second one refers to is made only
// inside the test.
test.each([
  ["has no value yet", () => [" all ( )"]],
  ["only says where to look", (document: ZibObject) => [" ^", to(document)]],
])("a list whose condition %s finds nothing, also not what is written meanwhile", async (_, conditionOn) => {
  const document = await make("Chemistry");
  const portal = await makeList(conditionOn(document));
  await portal.runSearchPortalQuery();
  const { PortalSearch } = await import("./portal_search.ts");
  // The spy still calls the real method. It records on which search each call was made and what it
  // returned.
  const testing = vi.spyOn(PortalSearch.prototype, "findAmong");
  const { contexts, results } = testing.mock;
  // Lists of earlier tests may be asked about the same note, so only calls for this portal count.
  const isAsked = (search: unknown) => search instanceof PortalSearch && search.portal._id === portal._id;
  const answers = () => results.filter((_, i) => isAsked(contexts[i])).map(({ value }) => value);
  await make("Acids", document);
  // No rows would prove nothing if the list had not yet looked at the new note. First it has to be
  // asked, then each answer must be empty.
  await vi.waitFor(() => expect(answers()).not.toEqual([]));
  expect((await Promise.all(answers())).flat()).toEqual([]);
  testing.mockRestore();
  await portal.setSearchPortalQuery(['contains "acids" and ^', to(document)]);
  await expectRows(portal, "Acids");
});

test("a list that was taken back with its rows comes back with all of them, in their order", async () => {
  const { writeGuarantee } = await import("#client/storage/locks/write_guarantee.ts");
  const tag = await make("Returning");
  const rows: ZibObject[] = [];
  let portal!: ZibObject;
  // Notes, list and first run are joined under one guarantee. Setting the order comes after it,
  // hence two undos: one for the order, one for everything before.
  await writeGuarantee("makeList", async () => {
    for (const name of ["one", "two", "three"]) {
      rows.push(await make(name, tag));
      await rows.at(-1)!.addTypeParent(tag);
    }
    portal = await makeList([" #", to(tag)]);
    await portal.runSearchPortalQuery();
  });
  await portal.setZibOrderInPortal(rows.toReversed());
  await expectRows(portal, "three", "two", "one");

  // The keys are held down.
  const { undoHistory } = app;
  // The second undo is called before the first has ended, so the list may still be busy with rows
  // while it is being taken back.
  await Promise.all([undoHistory.undo(), undoHistory.undo()]);
  expect(portal.refind({ reactive: false })).toBeUndefined();
  await Promise.all([undoHistory.redo(), undoHistory.redo()]);
  // A list that comes back is another object than the one that was removed, so it has to be looked
  // up again.
  const again = portal.refind({ reactive: false })!;
  await expectRows(again, "three", "two", "one");
  // The returned list must still be live, and a new match goes behind the rows with restored
  // places.
  await make("four", tag).then((row) => row.addTypeParent(tag));
  await expectRows(again, "three", "two", "one", "four");
});

test("a table goes with the undo of its making also while it still has the name that was typed into it", async () => {
  const { createBlankTable } = await import("#client/model/tables/new_tables.ts");
  const table = await createBlankTable(await make("doc"), 0, true);
  const tag = await table.getTagForSearchPortalAsync();
  app.watchSearchPortalQuery(table);
  await tag!.update({ key: ["Planets"] });
  await table.runSearchPortalQuery();
  // Waits until the new name has reached the table. That write follows from renaming the tag and
  // must not need an undo of its own: two undos have to be enough for the name and the making.
  await vi.waitFor(() => expect(table.key).toEqual(["Planets"]));
  await Promise.all([app.undoHistory.undo(), app.undoHistory.undo()]);
  expect([table, tag].map((zib) => zib!.refind({ reactive: false }))).toEqual([undefined, undefined]);
});

test("a table made in the editor has the name of its tag, also when undo brings the former one back", async () => {
  const { createBlankTable } = await import("#client/model/tables/new_tables.ts");
  const table = await createBlankTable(await make("doc"), 0, true);
  const tag = await table.getTagForSearchPortalAsync();
  app.watchSearchPortalQuery(table);
  await tag!.update({ key: ["Planets"] });
  await table.runSearchPortalQuery();
  await tag!.update({ key: ["Moons"] });
  await vi.waitFor(() => expect(table.key).toEqual(["Moons"]));
  // Undo gives the tag its former name, and the table has to follow it as it would any other
  // renaming.
  await app.undoHistory.undo();
  await vi.waitFor(() => expect(table.key).toEqual(["Planets"]));
});

test("a list looks through its rows once behind an edit that says so", async () => {
  const { portalRowsChanged, withoutLooks } = await import("./portal_rows.ts");
  const tag = await make("Pasted");
  const portal = await makeList([" #", to(tag)]);
  const looks: string[] = [];
  // `LivePortal` sends this event at the end of each pass that shows matches, so the number of
  // events stands for the number of looks. Portals are not told apart here, so events of other
  // lists count as well.
  const stop = portalRowsChanged.addListener(({ portalId }) => looks.push(portalId));
  await withoutLooks(portal, async () => {
    // Making and tagging twenty notes is forty edits. Looking after each would far exceed the
    // limit of ten below.
    for (let i = 0; i < 20; i++) await (await make(`${i}`, tag)).addTypeParent(tag);
  });
  await vi.waitFor(() => expect(rowsOf(portal)).toHaveLength(20));
  stop();
  // Writing the rows down is a change, too.
  expect(looks.length).toBeLessThan(10);
});

test("one that nobody looks at changes only when it is told to", async () => {
  const tag = await make("Later");
  const portal = await makeList([" #", to(tag)]);
  app.unwatchSearchPortalQuery(portal);
  const line = await make("line");
  await line.addTypeParent(tag);
  // Without `forceRun`, a list that isn't watched stays as it is, even when asked by name. The
  // forced run below finds the line.
  await portal.runSearchPortalQuery();
  expect(rowsOf(portal)).toEqual([]);
  await portal.runSearchPortalQuery({ forceRun: true });
  expect(rowsOf(portal)).toEqual(["line"]);
});

// The filter must hold for the query as a whole: (a or b) and c gives ac, bc and abc. Bound to the
// last term alone, a or (b and c) would list "with a" and "with ab" too. Without the filter, six
// of the eight notes match, the two others being the one without tags and "with c".
test("the filter narrows the whole query down, and goes again", async () => {
  const [a, b, c] = [await make("a"), await make("b"), await make("c")];
  for (const tags of [[], [a], [b], [c], [a, b], [a, c], [b, c], [a, b, c]]) {
    const zib = await make(`with ${tags.map((tag) => tag.getKeyAsString()).join("")}`);
    for (const tag of tags) await zib.addTypeParent(tag);
  }
  const portal = await makeList([" #", to(a), " or #", to(b)]);
  await portal.setSearchFilter([" #", to(c)]);
  await expectRows(portal, "with ac", "with bc", "with abc");
  await portal.setSearchFilter([]);
  await vi.waitFor(() => expect(rowsOf(portal)).toHaveLength(6));
});

test("a row follows its cells, and a sorted table its column", async () => {
  const tag = await make("Rock");
  const size = await make("Size", tag, { field_type: FieldType.NUMBER });
  await size.setIsSlot(true);
  const rows: ZibObject[] = [];
  // "1,200" has to be read as the number 1200. Sorted downwards as text, "5" would come first.
  for (const [name, value] of [
    ["small", "5"],
    ["large", "1,200"],
    ["middle", "300"],
  ] as const) {
    const row = await make(name);
    await row.addTypeParent(tag);
    await row.setSlotValue(size._id, [value]);
    rows.push(row);
  }
  const sort = { table_sort: [{ id: "1", zibId: size._id, order: SortDirection.DESCENDING }] };
  const portal = await makeList([" #", to(tag)], sort);
  await expectRows(portal, "large", "middle", "small");
  await portal.setSearchFilter([to(size), ' slot number greaterThan "100"']);
  await expectRows(portal, "large", "middle");

  // While rows are held, "small" (now 2000) is added at the end, and "large" (now 7) stays
  // although the filter no longer lets it through. On release the list is sorted and cleared in
  // one go: 2000, then 300.
  const release = app.holdRows(portal);
  await rows[1]!.setSlotValue(size._id, ["7"]);
  await rows[0]!.setSlotValue(size._id, ["2000"]);
  await expectRows(portal, "large", "middle", "small");
  release();
  await expectRows(portal, "small", "middle");
});

test("results stand together by document, in groups that stay", async () => {
  const tag = await make("Idea");
  const documents = [await make("One", undefined, { createdAt: 1 }), await make("Two", undefined, { createdAt: 2 })];
  for (const document of documents) await document.addPowerupByCode("o");
  const ideas = [await make("1a", documents[0]), await make("2a", documents[1]), await make("1b", documents[0])];
  for (const idea of ideas) await idea.addTypeParent(tag);
  const portal = await makeList([" #", to(tag)]);
  await portal.update({ view_type: undefined, search_portal_order: SearchPortalOrder.DOCUMENT });
  const groups = () => portal.portalContext(portal._id).visibleChildrenZib();
  // The group of the document with the later `createdAt` stands first; within a group the ideas
  // keep the order in which they were made.
  await vi.waitFor(() => expect(groups().map(rowsOf)).toEqual([["2a"], ["1a", "1b"]]));
  const before = groups();
  await ideas[0]!.removeTypeParent(tag);
  await vi.waitFor(() => expect(groups().map(rowsOf)).toEqual([["2a"], ["1b"]]));
  // The group that lost a row is still the same group. Making groups anew at each run would give
  // other notes here.
  expect(groups()).toEqual(before);
});

test("who deletes the first row of an emptied table finds it in the trash, also after writing into the next one", async () => {
  const { createSimpleTableFromRows } = await import("#client/model/tables/new_tables.ts");
  const { removeZibs } = await import("#client/model/removal/removal.ts");
  const table = await createSimpleTableFromRows([{ cells: ["Tea"] }], app.knowledgeBaseId);
  app.watchSearchPortalQuery(table);
  const seen = new Set<string>();
  for (const name of ["Tea", "Milk", "Bread"]) {
    // Waits for a first row with an id not seen before. In the first round that is the row with
    // "Tea"; later it is the blank one that the emptied table makes for itself. The table is
    // looked up anew at each try.
    const row = await vi.waitFor(async () => {
      const [first] = await table.refind()!.directlyIncludedZibAsync();
      expect(first && !seen.has(first._id)).toBe(true);
      return first!;
    });
    seen.add(row._id);
    await row.update({ key: [name] });
    await removeZibs([row], RemoveReason.DELETE_ROW, { skipLargeDeletionConfirmation: true });
  }
  // Three rounds, three different notes: writing into the next row never went into one that had
  // been deleted.
  expect(seen.size).toBe(3);
});

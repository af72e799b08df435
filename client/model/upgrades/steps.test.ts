/*
 * Runs upgrade steps on documents and settings in a model opened on a test server, and compares
 * what is stored afterwards. Steps are looked up by number in `globalUpgrades`; a table covers
 * those that a few small documents can show, and separate tests cover failures, retries, large
 * drawings and settings. One server and one model serve the whole run, so tests keep apart by
 * using knowledge bases of their own, while settings and the sign-in are shared and depend on the
 * order of the tests. Most checks are made again after a second run, since a step must be
 * repeatable.
 */
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import type { ImageElement, RichText } from "#client/records/rich_text.ts";
import type { ZibDocument } from "#client/records/zib_fields.ts";
import { sleep } from "#client/runtime/waiting/sleep.ts";
import { callServerApi } from "#client/storage/backend/backend_request.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";
import { closeModels, openModel } from "../test_model.ts";

// Vitest lifts this above the imports, so `callServerApi` is already the mock when it is imported,
// and a test can choose the backend's answer.
vi.mock("#client/storage/backend/backend_request.ts");

/**
 * The upgrades are imported here, once the model is open on the server. A static import at the top
 * would load them before `beforeAll` has started anything.
 */
async function openUpgrades() {
  return { ...(await openModel(server)), ...(await import("./global_upgrades.ts")) };
}

let server: TestServer;
let model: Awaited<ReturnType<typeof openUpgrades>>;
beforeAll(async () => {
  server = await TestServer.start();
  model = await openUpgrades();
  const { UserDataStore } = await import("#client/settings/user_data_store.ts");
  await UserDataStore.installedPlugins.currentlyInstalled.set({ cloze_hints: { v: true } });
});
// The models close first, while the server they were opened on still runs.
afterAll(async () => {
  await closeModels();
  await server.stop();
});

/**
 * The partial type lets a case name just the fields it is about; the record admits fields of
 * former versions that the document type does not list.
 */
type Fields = Partial<ZibDocument> & Record<string, unknown>;

/** Powerups with their slots, as Zibs hold them today: {d: {s: "…"}}. */
function powerups(slotsByCode: Record<string, Record<string, string>>): Fields {
  // {g: {p: "Author"}} gives the slot g_p the value {v: {v: ["Author"], s: "Author"}}: the text is
  // held both as rich text and as a plain string.
  const slots = Object.entries(slotsByCode).flatMap(([code, values]) =>
    Object.entries(values).map(([slot, text]) => [`${code}_${slot}`, { v: { v: [text], s: text } }]),
  );
  // Built from the codes and not from the slots, so {g: {}} still applies g, with no slot filled.
  const applied = Object.keys(slotsByCode).map((code) => [code, { v: true }]);
  return { applied_powerups: Object.fromEntries(applied), powerup_slots: Object.fromEntries(slots) };
}

const latex = { i: "x" as const, text: "x^2" };
const blank = (cId: string) => ({ i: "m" as const, text: " ", cId });
/**
 * `updatedAt` is what tells two copies of the same stroke apart: in the case with two holders, the
 * copy with 2 stays and the one with 1 is cleared.
 */
const item = (text: string, updatedAt: number) => ({ i: { _id: "stroke", type: "path", text: [text], updatedAt } });

/** What stands in a knowledge base before the steps, and what of it is different afterwards. Null: it is gone. */
const cases: [name: string, steps: number[], before: Record<string, Fields>, after: Record<string, Fields | null>][] = [
  [
    "broken order keys",
    [28],
    { parent: {}, broken: { parent: "parent", f: "a00" }, good: { parent: "parent", f: "a1" } },
    { broken: { f: "a0", brokenIndex: "a00" }, good: { f: "a1", brokenIndex: null } },
  ],
  [
    "clozes of formulas",
    [29],
    { line: { key: [latex, blank("c"), "!"] }, other: { key: [{ ...latex, cId: "d" }, blank("c")] } },
    {
      line: { key: [{ ...latex, cId: "c" }, "!"], keyLatexMigrationBackup: [latex, blank("c"), "!"] },
      other: { key: [{ ...latex, cId: "d" }, blank("c")] },
    },
  ],
  [
    "daily documents without a date",
    [26, 108],
    {
      titled: { key: ["March 9th, 2026"], ...powerups({ d: {} }) },
      timed: { key: ["Renamed"], ...powerups({ d: { s: String(new Date(2020, 4, 1, 12).getTime() / 1000) } }) },
      unknown: { key: ["Renamed too"], createdAt: new Date(2019, 6, 3).getTime(), ...powerups({ d: {} }) },
    },
    {
      titled: { singleton_key: "p.d.2026-03-09" },
      timed: { singleton_key: "p.d.2020-05-01" },
      unknown: { singleton_key: "p.d.2019-07-03" },
    },
  ],
  [
    "hints for clozes that a plugin kept",
    [83],
    {
      plugin: { rcrt: "closeHints" },
      line: {
        key: ["a ", blank("c")],
        type_parents: { plugin: { t: true } },
        powerup_slots: { closeHints_hints: { v: { s: '{"c":"first","d":"second"}' } } },
      },
    },
    {
      line: {
        key: ["a ", blank("c"), { i: "m", text: "first", clozeHint: true }],
        backupKey: ["a ", blank("c")],
      },
    },
  ],
  [
    "tabs in code",
    [48],
    { code: { key: ["a\tb", { i: "q", _id: "x" }], ...powerups({ cd: {} }) } },
    { code: { key: ["a    b", { i: "q", _id: "x" }] } },
  ],
  [
    "tags",
    [37, 50, 62],
    {
      tag: {},
      instance: { type_parents: { tag: { t: true } } },
      unused: powerups({ g: {} }),
      named: powerups({ g: { p: "Author" } }),
      author: { type_parents: { named: { t: true } } },
    },
    {
      tag: { applied_powerups: { g: { v: true } } },
      unused: { applied_powerups: { g: { v: false } } },
      named: { powerup_slots: { g_p: { v: { s: "Author" } }, g_n: { v: { v: ["Author"], s: "Author" } } } },
    },
  ],
  [
    "properties become descriptors",
    [75],
    {
      book: powerups({ g: {} }),
      writer: { parent: "book", ...powerups({ y: {} }) },
      novel: { type_parents: { book: { t: true } } },
      value: { parent: "novel", type: 1, key: [{ i: "q", _id: "writer" }], value: ["Woolf"] },
    },
    { value: { type: 2, is_type_changed_by_descriptor_migration: true, type_before_descriptor_migration: 1 } },
  ],
  [
    "portals for groups of results",
    [67],
    {
      search: { type: 4, portalType: 2, search_portal_order: "document" },
      group: { type: 4, portalType: 1, parent: "search", t: "x" },
      line: {},
      stray: { type: 4, portalType: 1, parent: "line", t: "x" },
    },
    { group: {}, stray: null },
  ],
  [
    "right answers",
    [80],
    {
      question: powerups({ mc: {} }),
      late: { parent: "question", f: "a0", createdAt: 5000 },
      right: { parent: "question", f: "a1", createdAt: 2500 },
      first: { parent: "question", f: "a2", createdAt: 1000 },
    },
    {
      late: { multiple_choice_correct_answer: null },
      right: { multiple_choice_correct_answer: true },
      first: { multiple_choice_correct_answer: null },
    },
  ],
  [
    "exams without a date",
    [82],
    {
      undated: powerups({ o: { s: "Draft" }, de: { s: "Exam" } }),
      dated: powerups({ o: { s: "Draft" }, de: { s: "Exam", e: "2030-01-02", r: "2030-01-01" } }),
    },
    {
      undated: { powerup_slots: { de_s: { v: { s: "Active" } } } },
      dated: { powerup_slots: { de_s: { v: { s: "Exam" } } } },
    },
  ],
  [
    "templates",
    [60],
    {
      template: { key: ["Book"], ...powerups({ te: {} }) },
      line: { parent: "template" },
      tag: powerups({ g: {} }),
      default: { parent: "tag", ...powerups({ tt: {} }) },
      instance: { template_source_id: "default" },
      ofLine: { template_source_id: "line" },
    },
    {
      template: { applied_powerups: { te: { v: false }, g: { v: true } } },
      instance: { template_source_id: null, powerup_slots: { at_t: { v: { v: [{ i: "q", _id: "default" }] } } } },
      ofLine: { template_source_id: "line" },
    },
  ],
  [
    "tables that came with a template",
    [130],
    {
      tag: {},
      column: { parent: "tag", key: ["Who"], ...powerups({ y: {} }) },
      table: { view_type: 1 },
      copy: { parent: "table", template_source_id: "tag" },
      property: { parent: "copy", key: [{ i: "q", _id: "column" }], template_source_id: "column" },
      row: { parent: "copy", template_source_id: "first", type_parents: { tag: { t: true } } },
    },
    {
      property: { key: ["Who"], applied_powerups: { y: { v: true } }, template_source_id: "column" },
      row: { type_parents: { tag: { t: false }, copy: { t: true } } },
    },
  ],
  [
    "lists of documents in the sidebar",
    [121],
    {
      sidebar: { rcrt: "s" },
      finished: { deprecated_represents_powerup_enum: "o.s.Finished" },
      list: {
        type: 4,
        portalType: 2,
        parent: "sidebar",
        key: ["query: ", { i: "q", _id: "finished" }],
        portal_included: { two: { d: "a1" }, one: { d: "a0" }, inFolder: { d: "a2" } },
      },
      one: { f: undefined, ...powerups({ o: {} }) },
      two: { f: undefined, ...powerups({ o: {} }) },
      inFolder: { f: undefined, parent: "one", ...powerups({ o: {} }) },
    },
    { one: { f: "a0" }, two: { f: "a1" }, inFolder: { f: null } },
  ],
  [
    "hidden columns",
    [88],
    { table: { hidden_columns: [{ zibId: "column" }], ...powerups({ sp: {} }) } },
    {
      table: { hidden_columns: null, powerup_slots: { sp_h: { v: { v: [{ i: "q", _id: "column", _hct: "hide" }] } } } },
    },
  ],
  [
    "pages, recordings and flashcards of files",
    [34, 46, 97, 98, 99],
    {
      file: powerups({ f: { u: "file.pdf" } }),
      heading: { parent: "file", type: undefined, key: ["3"], ...powerups({ r: { s: "H1" } }) },
      page: { parent: "file", key: [" Page 4"] },
      video: powerups({ f: { gf: "[1]", ait: "true" }, vi: { u: "film" } }),
      recording: { key: ["Link"], ...powerups({ b: { a: '["one.mp3"]' } }) },
    },
    {
      file: { title_generation_state: "UserEdited" },
      heading: { applied_powerups: { r: { v: false }, pn: { v: true } } },
      page: { applied_powerups: { pn: { v: true } } },
      video: { generated_flashcards: [1], applied_powerups: { f: { v: false }, vi: { v: true } } },
      recording: {
        key: [],
        migratedLinkToAudio: true,
        applied_powerups: { b: { v: false }, au: { v: true } },
        powerup_slots: { au_a: { v: { s: '["one.mp3"]' } } },
      },
    },
  ],
  [
    "items of a drawing that lie on two holders",
    [106],
    {
      canvas: { drawing_items: { stroke: item("old", 1) }, ...powerups({ dp: {} }) },
      holder: { parent: "canvas", drawing_items: { stroke: item("new", 2) }, ...powerups({ dr: {} }) },
    },
    { canvas: { drawing_items: { stroke: { i: null } } }, holder: { drawing_items: { stroke: item("new", 2) } } },
  ],
  [
    "what was learnt from a file",
    [115, 124],
    { file: { learn_pdf_state: { filteredOutline: [1], parts: 2, updatedAt: 3 }, ...powerups({ f: {} }) } },
    {
      file: {
        learn_pdf_state: { parts: 2, updatedAt: 3 },
        learn_pdf_generation: { parts: 2, updatedAt: 3, sectionOrder: [] },
      },
    },
  ],
];

// The name of a case is also the id of its knowledge base, so equal document ids such as "line" or
// "tag" in several cases do not meet. In "broken order keys", for example, step 28 turns `f` from
// "a00" into "a0" and keeps "a00" in `brokenIndex`; the second run must leave both as they are,
// and the good key must never get a `brokenIndex`.
test.each(cases)("%s", async (name, steps, before, after) => {
  const { createZib, getZibCollection, globalUpgrades } = model;
  for (const [_id, fields] of Object.entries(before)) await createZib(name, { _id, ...fields });
  // Steps may run again, after a failure or for another knowledge base.
  for (let run = 0; run < 2; run++) {
    // All steps of a case run in the order listed before anything is compared, so the expected
    // fields are the joint result, as with 37, 50 and 62 for tags.
    for (const step of steps) await globalUpgrades.get(step)!.action({ knowledgeBaseId: name });
    for (const [id, fields] of Object.entries(after)) {
      const zib = getZibCollection(name).findOneRaw(id);
      // In a case, null for a field means null or absent. `toMatchObject` would tell the two
      // apart, so expected fields that hold nothing are collected here and written as null into a
      // copy. This reaches top-level fields only; a null deeper inside, such as the `i` of a
      // stroke, has to be stored as null.
      const cleared = Object.keys(fields ?? {}).filter((field) => (zib?.[field] ?? null) === null);
      // A document that is gone stays undefined here instead of becoming an object of nulls, which
      // the last check relies on.
      const found = zib && { ...zib, ...Object.fromEntries(cleared.map((field) => [field, null])) };
      // Fields that a case does not name may hold anything, so `group: {}` just says that the
      // document still exists. The id is passed as the message, to show which document failed.
      if (fields) expect(found, id).toMatchObject(fields);
      else expect(found, id).toBeUndefined();
    }
  }
});

// `v` is the mark of the form and `u` changes with an edit. Both documents must end with the mark,
// but only the one whose content had to be changed may get a new `u`.
test("what came from another device is marked as being of today's form, which is no edit: that would bring back what is removed", async () => {
  const { createZib, getZibCollection } = model;
  const { may2026UpgradeZibsBatch } = await import("./on_demand.ts");
  const [received, older] = [await createZib("received", { v: 0 }), await createZib("received", { v: 0 })];
  // Gives the second document content for the batch to convert, while the first needs nothing but
  // the mark.
  await older.update({ crt: { d: {} } });
  // Lets the clock move on, so that a `u` set by the batch cannot equal the one recorded next.
  await sleep(5);
  // Recorded after the update above, whose own change of `u` must not count.
  const before = [received.u, older.u];
  await may2026UpgradeZibsBatch([received, older], "test");
  // Fetched again by id, so the comparison does not rest on the objects that were handed to the
  // batch.
  const after = [received, older].map(({ _id }) => getZibCollection("received").findOne(_id)!);
  expect(after.map(({ v }) => v)).toEqual([5, 5]);
  expect(after.map(({ u }, i) => u === before[i])).toEqual([true, false]);
});

test("links that are called by their address get the title of their page, and others keep their name", async () => {
  const { createZib, getZibCollection, globalUpgrades } = model;
  const { provide } = await import("#libs/shared/service.ts");
  const { pageTitles } = await import("./needs.ts");
  const { setErrorReporter } = await import("#client/diagnostics/error_reporter.ts");
  const { nameLinks } = await import("./link_titles.ts");
  const picture: ImageElement = { i: "i", url: "local://a.png" };
  // A link is to be renamed if its name is its own address or empty. A name in words or a picture
  // stays, and so does the address when no title can be had.
  const links: [id: string, name: RichText, expected: RichText][] = [
    ["film", ["https://site/film"], ["Title of film"]],
    ["unnamed", [], ["Title of unnamed"]],
    ["named", ["My notes on it"], ["My notes on it"]],
    ["renamed", ["https://site/renamed"], ["Named meanwhile"]],
    ["untitled", ["https://site/untitled"], ["https://site/untitled"]],
    ["gone", ["https://site/gone"], ["https://site/gone"]],
    ["pictured", [picture], [picture]],
  ];
  // Each address ends in the id of its document, which lets the stub below tell from the address
  // alone which link is asked for.
  for (const [_id, key] of links)
    await createZib("links", { _id, key, ...powerups({ b: { u: `https://site/${_id}` } }) });
  const nameOf = (id: string) => getZibCollection("links").findOne(id)!.key;
  const asked: string[] = [];
  // Stands in for fetching a page: it notes each request and then answers with a title, with
  // nothing, or with an error, depending on the id.
  const titleOf = async (address: string) => {
    const id = address.split("/").at(-1)!;
    asked.push(id);
    if (id === "gone") throw new Error("404");
    // Renames the link while its title is still on the way. The title that then arrives must be
    // dropped, so the name has to be checked again after the wait and not only before it.
    if (id === "renamed")
      await getZibCollection("links")
        .findOne(id)!
        .update({ key: ["Named meanwhile"] });
    return id === "untitled" ? undefined : `Title of ${id}`;
  };
  // Keeps the function that puts the former provider back; it is called at the end.
  const restore = provide(pageTitles, { titleOf });
  const reports = vi.fn();
  setErrorReporter(reports);
  // The step itself asks for no title. Fetching is left to `nameLinks`, and the empty list checked
  // below covers both the step and a call made while offline.
  await globalUpgrades.get(49)!.action({ knowledgeBaseId: "links" });
  vi.stubGlobal("navigator", { onLine: false });
  await nameLinks("links");
  expect(asked).toEqual([]);
  vi.stubGlobal("navigator", { onLine: true });
  await nameLinks("links");
  expect(links.map(([id]) => nameOf(id))).toEqual(links.map(([, , expected]) => expected));
  // The failures come in one report: "gone" threw and "untitled" had no title, which makes 2. The
  // order of the ids is left open.
  expect(reports.mock.calls[0]![1]).toEqual({
    extra: { numFailures: 2, firstZibIds: expect.arrayContaining(["gone", "untitled"]) },
  });
  // `splice(0)` also empties the list, so the requests of later starts are counted from zero.
  // "renamed" was asked for although its title was dropped; "named" and "pictured" never were.
  expect(asked.splice(0).toSorted()).toEqual(["film", "gone", "renamed", "unnamed", "untitled"]);
  // Later starts ask again only for what told no title, and not for ever.
  for (let start = 0; start < 9; start++) await nameLinks("links");
  // Nine more starts bring only four more requests for each of the two. With the first attempt
  // that makes five, after which a link is given up.
  expect(asked.toSorted()).toEqual([...Array(4).fill("gone"), ...Array(4).fill("untitled")]);
  // Stubbed globals and the provider would otherwise last into the tests that follow.
  vi.unstubAllGlobals();
  restore();
});

test("a canvas that lay on one note is spread over several, with every item as it was", async () => {
  const { createZib, flush, getZibCollection, globalUpgrades } = model;
  // `size` sets the length of `p` and so the weight of the item, while `more` adds fields that may
  // change how it has to be treated.
  const stroke = (_id: string, size: number, more = {}) => ({
    i: { _id, type: "squiggle", p: "x".repeat(size), ...more },
    ",u": 7,
  });
  const itemsOf = (sizes: readonly number[], name: string, more?: object) =>
    Object.fromEntries(sizes.map((size, i) => [`${name}${i}`, stroke(`${name}${i}`, size, more)]));
  // The numbers are the items on each holder, the note itself first. "long" has 250 items of 4,500
  // characters, over 1.1 million together, and is cut into 100, 100 and 50. "small" has 150 items
  // but just 1,500 characters and stays whole, so the count alone is no reason to split. In
  // "heavy" each item gets a holder of its own, and in "trash" deleted items are spread like
  // living ones.
  const canvases: [id: string, fields: Fields, holders: number[]][] = [
    ["long", { drawing_items: itemsOf(Array(250).fill(4500), "long") }, [100, 100, 50]],
    ["heavy", { drawing_items: itemsOf([300_000, 300_000, 1_200_000], "heavy") }, [1, 1, 1]],
    ["small", { drawing_items: itemsOf(Array(150).fill(10), "small") }, [150]],
    // Cards are made from the document alone.
    ["covers", { drawing_items: itemsOf([600_000, 600_000], "covers", { occlusionCard: { cId: "c" } }) }, [2]],
    ["trash", { drawing_items: itemsOf([600_000, 600_000], "trash", { deletedAt: 5 }) }, [1, 1]],
  ];
  for (const [_id, fields] of canvases) await createZib("canvases", { _id, ...fields, ...powerups({ dp: {} }) });
  // As heavy as "trash", but with `dr` in place of `dp` and below a line. Such a drawing must not
  // be split, which is checked at the end of each run.
  const inLine = { drawing_items: itemsOf([600_000, 600_000], "inLine"), ...powerups({ dr: {} }) };
  await createZib("canvases", { _id: "line" });
  await createZib("canvases", { _id: "inLine", parent: "line", ...inLine });
  const zib = (id: string) => getZibCollection("canvases").findOne(id)!;
  // Reads living and deleted items together, or a lost item in "trash" would go unnoticed. Sorting
  // by id makes the result independent of the holder an item lies on.
  const read = async (id: string) => {
    const items = [...(await zib(id).getAllAliveDrawingItems()), ...(await zib(id).getAllDeletedDrawingItems())];
    return items.sort((a, b) => (a._id < b._id ? -1 : 1));
  };
  const readAll = () => Promise.all(canvases.map(([id]) => read(id)));
  const before = await readAll();
  await flush();
  const upgrade = () => globalUpgrades.get(109)!.action({ knowledgeBaseId: "canvases" });
  // Only the first insert fails; the spy then passes calls on to the real method, so the runs
  // below work normally.
  vi.spyOn(getZibCollection("canvases"), "insert").mockRejectedValueOnce(new Error("no room"));
  await expect(upgrade()).rejects.toThrow("no room");
  // After a failed insert each item must still be readable, so none may be taken off its note
  // before the new holder exists.
  expect(await readAll()).toEqual(before);
  // The second run must find nothing more to split: the same counts on the same number of holders.
  for (let run = 0; run < 2; run++) {
    await upgrade();
    await flush();
    for (const [id, , expected] of canvases) {
      // The note comes first and then its children in the order returned, so the expected numbers
      // check the sequence of the holders too.
      const holders = [zib(id), ...(await zib(id).getDrawingItemChildrenZibs())];
      expect(holders.map((holder) => holder.getNumDirectlyStoredDrawingItems())).toEqual(expected);
    }
    expect(await readAll()).toEqual(before);
    expect(zib("inLine").getNumDirectlyStoredDrawingItems()).toBe(2);
  }
  // Who changes an item finds it at its new place.
  await zib("long").setDrawingItemDiffs__RUNS_IN_WORKER__({
    changedItems: (await read("long")).map((item) => ({ ...item, color: "red" })),
    deletedItemIds: [],
  });
  // All 250 items were written back with a colour. Had they been stored on the note itself, its
  // count would have grown; unchanged counts show that each one was updated on its own holder.
  const holders = [zib("long"), ...(await zib("long").getDrawingItemChildrenZibs())];
  expect(holders.map((holder) => holder.getNumDirectlyStoredDrawingItems())).toEqual([100, 100, 50]);
});

test("what the user chose in former versions goes on, and what was chosen since stays", async () => {
  const { createSetting } = await import("#client/settings/setting_definition.ts");
  const { UserDataStore: settings } = await import("#client/settings/user_data_store.ts");
  // Writes under the former key through a definition made on the spot, as an older version would
  // have left it. The keys need not match the property names in `UserDataStore`:
  // "previewZibOnHoverNew" is read back as `previewZibOnHover`.
  const old = (key: string, value: unknown) => createSetting<unknown>({ key, syncType: "Sync" }).set(value);
  await old("optOutOfAIFeatures", true);
  await old("previewZibOnHoverNew", true);
  await old("overrideAiGenerationLanguage", { value: "de" });
  await old("MagicCopyPasteUserOptions", { modelKind: "fast", genMode: "notes" });
  await old("textToSpeechVoice", "Anna");
  await old("enableAIImageOcclusion", false);
  await old("enableConceptHoverUnderlines2", "nowhere");
  // Stands for a choice made since. "nowhere" would switch both the queue and the AI tutor off,
  // but the queue already has a stored value, so the result is [true, false].
  await settings.showConceptUnderlinesInQueue.set(true);
  const run = async () => {
    for (const step of [76, 85, 93, 94, 95, 112, 116, 117]) {
      await model.globalUpgrades.get(step)!.action({ knowledgeBaseId: "userA" });
    }
  };
  await run();
  // Opting out turns into `ai: false`, the language object into its bare value, and the disabled
  // flag into a list entry. `modelKind` and `genMode` survive next to the added `model`.
  expect({
    ai: settings.enableAIFeatures.get(),
    preview: settings.previewZibOnHover.get(),
    language: settings.overrideAiGenerationLanguage.get(),
    options: settings.magicCopyPasteUserOptions.get(),
    voice: settings.textToSpeechVoice.get(),
    disabled: settings.disabledAiFeatures.get(),
    underlines: [settings.showConceptUnderlinesInQueue.get(), settings.showConceptUnderlinesInAITutor.get()],
  }).toEqual({
    ai: false,
    preview: "queue-and-editor",
    language: "de",
    options: { modelKind: "fast", genMode: "notes", model: "gemini-2.5-flash-lite" },
    voice: "Anna",
    disabled: ["ai_image_occlusion"],
    underlines: [true, false],
  });
  // The old settings are still stored when the steps run again, so only the stored new values keep
  // them from being carried over a second time. An empty list counts as a choice like any other.
  await settings.enableAIFeatures.set(true);
  await settings.disabledAiFeatures.set([]);
  await run();
  expect([settings.enableAIFeatures.get(), settings.disabledAiFeatures.get()]).toEqual([true, []]);
});

test("the backend's list of knowledge bases is taken over once, and never an empty one", async () => {
  const { UserDataStore } = await import("#client/settings/user_data_store.ts");
  const { SignInStore } = await import("#client/storage/backend/sign_in.ts");
  const { fixKBList } = await import("./settings.ts");
  // Sets the backend's next answer, runs the upgrade and returns the ids that are stored
  // afterwards, whether or not the answer was taken over.
  const ids = async (answer: unknown) => {
    vi.mocked(callServerApi).mockResolvedValue(answer);
    await fixKBList();
    return UserDataStore.knowledgeBases.get().map(({ _id }) => _id);
  };
  // Nobody is signed in yet, so the answer is ignored and `before` is the list as it stood. This
  // holds only as long as no earlier test signs in, since the store is shared.
  const before = await ids([{ _id: "nobody is signed in" }]);
  SignInStore.set({ user: { _id: "userA" }, token: "t" });
  // Neither an empty list nor an answer that is no list may replace anything. They must not set
  // the flag either, or the next answer would be refused.
  expect([await ids([]), await ids({})]).toEqual([before, before]);
  // The awaits run one after the other: "a" is stored and sets the flag, so "b" is no longer asked
  // for and "a" remains.
  expect([await ids([{ _id: "a" }]), await ids([{ _id: "b" }])]).toEqual([["a"], ["a"]]);
});

test("of a setting that was stored twice nothing is lost", async () => {
  const { getSettingsCollection } = model;
  // The step visits the collections of the knowledge base it is given, so this id has to be the
  // one passed to it below.
  const settings = getSettingsCollection("SyncKB", "userA");
  await settings.insert({ key: "counts", value: { monday: { v: 1 }, tuesday: { v: 2 } } });
  // Inserted second and therefore the newest: its tuesday, 3, wins over 2.
  await settings.insert({ key: "counts", value: { tuesday: { v: 3 } } });
  await model.globalUpgrades.get(33)!.action({ knowledgeBaseId: "userA" });
  const stored = settings.find({ key: "counts" }).fetch();
  // Comparing the whole array also proves that a single document is left, with monday carried over
  // from the removed one.
  expect(stored.map(({ value }) => value)).toEqual([{ monday: { v: 1 }, tuesday: { v: 3 } }]);
});

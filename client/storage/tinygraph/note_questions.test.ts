/*
 * Checks the answers of the note questions on small graphs. Each test describes its Zibs as
 * records under readable string ids, has `makeGraph` build a graph from them, and turns ids into
 * the numbers that most questions take with `numberOf`. Expected lists are compared in order, so a
 * wrong sequence fails as a wrong member does. Three tests share `outline`, so a change to it can
 * alter what they expect of views, of zooming and of document order.
 */
import { expect, test } from "vitest";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { PortalHiddenState, PortalType, ZibType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys as Z, type ZibDocument } from "#client/records/zib_fields.ts";
import { makeGraph, type TestZib } from "./test_graph.ts";

const document: TestZib = { powerups: [BuiltInPowerupCode.Document] };
/**
 * Items map an id to its order key `d`, which decides their place: with `closed: "a1", open:
 * "a0"`, `open` comes first, however the object is written. An item shows its children only if it
 * is also in `expanded`, and `states` then sets single children apart.
 */
const portal = (items: Record<string, string>, expanded: string[], states: Record<string, PortalHiddenState> = {}) =>
  ({
    [Z.TYPE]: ZibType.PORTAL,
    [Z.PORTAL_TYPE]: PortalType.PORTAL,
    [Z.PORTAL_DIRECTLY_INCLUDED_ZIB]: Object.fromEntries(Object.entries(items).map(([id, d]) => [id, { d }])),
    [Z.PORTAL_EXPANDED_ZIB]: Object.fromEntries(expanded.map((id) => [id, { e: true }])),
    [Z.PORTAL_HIDDEN_EXPLICITLY_INCLUDED_STATE]: Object.fromEntries(
      Object.entries(states).map(([id, h]) => [id, { h }]),
    ),
  }) as Partial<ZibDocument>;

/**
 * `closed` is collapsed in its own page but expanded in `portal` and `nested`, so the same Zib
 * looks different by where it is seen. `nested` and `folded` have both `closed` and its child
 * `closed 1` as items, to show what becomes of an item that lies below another.
 */
const outline: Record<string, TestZib> = {
  notes: document,
  open: { parent: "notes", orderKey: "a0" },
  "open 1": { parent: "open", orderKey: "a0" },
  "open 2": {
    parent: "open",
    orderKey: "a1",
    fields: { [Z.HIDDEN_EXPLICTLY_INCLUDED_STATE]: PortalHiddenState.HIDDEN },
  },
  "open 3": { parent: "open", orderKey: "a2" },
  closed: { parent: "notes", orderKey: "a1", fields: { [Z.IS_COLLAPSED]: true } },
  "closed 1": { parent: "closed", orderKey: "a0" },
  "closed 1 1": { parent: "closed 1" },
  elsewhere: document,
  portal: { parent: "elsewhere", fields: portal({ closed: "a1", open: "a0" }, ["closed"]) },
  nested: { fields: portal({ open: "a0", "closed 1": "a0", closed: "a0" }, ["closed"]) },
  folded: { fields: portal({ "closed 1": "a0", closed: "a0" }, []) },
  top: {},
  partly: {
    parent: "top",
    fields: portal({ open: "a0" }, ["open"], { "open 3": PortalHiddenState.EXPLICITLY_INCLUDED }),
  },
};

test("each outline shows what is open and not hidden in it", async () => {
  const { graph, numberOf } = await makeGraph(outline);
  // The root's own collapsed state does not count: `closed` lists its children when it is the
  // root. `portal` stops at `closed 1`, which it does not expand. In `partly`, including `open 3`
  // explicitly leaves out its sibling `open 1`. `nested` lists `closed 1` once, below `closed`,
  // and `folded` not at all, since `closed` is folded there. `elsewhere` shows its portal as one
  // line, without the items.
  const cases: [string, string[]][] = [
    ["notes", ["notes", "open", "open 1", "open 3", "closed"]],
    ["closed", ["closed", "closed 1", "closed 1 1"]],
    ["portal", ["portal", "open", "closed", "closed 1"]],
    ["partly", ["partly", "open", "open 3"]],
    ["nested", ["nested", "open", "closed", "closed 1"]],
    ["folded", ["folded", "closed"]],
    ["elsewhere", ["elsewhere", "portal"]],
  ];
  for (const [root, expected] of cases) {
    const { nodesInView } = graph.fetchZibForBuildTreeOfZibsNumberIds(numberOf(root));
    expect(graph.zibIdToNumberIdMapper.getOnlyPresentStringIdsFromCache(nodesInView), root).toEqual(expected);
  }
});

test("a Zib is opened in the nearest page that shows it, else through a portal, else below the top Zib that shows it", async () => {
  const children = Array.from({ length: 10 }, (_, index) => [`line ${index}`, { parent: "long" }]);
  const { graph, numberOf } = await makeGraph({
    ...outline,
    long: { parent: "open" },
    ...Object.fromEntries(children),
  });
  // Each case is the Zib, then the expected document and portal; the two differ only where a
  // portal does the showing. `long` has ten children and opens as its own page, while the
  // childless `open 1` opens in `notes`. `closed 1` is folded away in `notes`, so `portal` shows
  // it. No portal shows `closed 1 1`, which leaves `closed`, the highest Zib that does.
  const cases: [string, string, string][] = [
    ["notes", "notes", "notes"],
    ["open 1", "notes", "notes"],
    ["long", "long", "long"],
    ["closed 1", "elsewhere", "portal"],
    ["closed 1 1", "closed", "closed"],
    ["partly", "top", "top"],
  ];
  for (const [zib, documentId, portalId] of cases)
    expect(await graph.getDocumentZoomInformation(numberOf(zib)), zib).toEqual({ documentId, portalId });
});

test("a document was edited when a line in it was, but not when a document below it was", async () => {
  const at = (minute: number) => ({ u: minute * 60_000 });
  const { graph, numberOf } = await makeGraph({
    folder: { ...document, fields: at(10) },
    "line of folder": { parent: "folder", fields: at(20) },
    inner: { ...document, parent: "line of folder", fields: at(30) },
    line: { parent: "inner", fields: at(40) },
    "line below": { parent: "line", fields: at(50) },
  });
  // `folder` takes minute 20 from its line, not 30 from `inner`, because a document below ends the
  // search. `inner` takes 50 from two levels down.
  const edited = graph.getNoteRecords([numberOf("folder"), numberOf("inner")]).map((note) => note.updated_at_estimate);
  expect(edited).toEqual([20 * 60_000, 50 * 60_000]);
  const minute = (number: number) => new Date(number * 60_000).toISOString();
  expect(await graph.get_documents_edited_in_date_range(minute(15), minute(25))).toEqual(["folder"]);
  expect(await graph.get_documents_edited_in_date_range(minute(45), minute(60))).toEqual(["inner"]);
});

test("a day that somebody has only looked at is empty, although its first line is there", async () => {
  const day: TestZib = { powerups: [BuiltInPowerupCode.Document, BuiltInPowerupCode.DailyDocument] };
  const line = { key: [], fields: { [Z.TYPE]: ZibType.DEFAULT_TYPE } };
  // Only `seen` counts as empty. A portal without items is already content in `listing`, and in
  // `indented` the first line is blank but has a child.
  const { graph, numberOf } = await makeGraph({
    seen: day,
    blank: { parent: "seen", ...line },
    written: day,
    words: { parent: "written", ...line, key: ["words"] },
    listing: day,
    list: { parent: "listing", key: [], fields: portal({}, []) },
    indented: day,
    above: { parent: "indented", ...line },
    below: { parent: "above" },
  });
  const days = ["seen", "written", "listing", "indented"];
  expect(graph.getNoteRecords(days.map(numberOf)).map((note) => note.is_empty)).toEqual([true, false, false, false]);
});

test("what tables show in their columns is nothing that opens below a line", async () => {
  const { graph, numberOf } = await makeGraph({
    card: {},
    deck: { parent: "card", fields: { [Z.IS_NOT_SHOWN_IN_EDITOR]: true } },
    heading: {},
    line: { parent: "heading" },
  });
  expect(["card", "heading"].map((zib) => graph.anyChildShownInEditor(numberOf(zib)))).toEqual([false, true]);
});

test("Zibs come as a reader meets them, one document after the other", async () => {
  const { graph } = await makeGraph(outline);
  const ids = ["closed 1 1", "portal", "open 3", "elsewhere", "open"];
  // Place in the tree counts here, not visibility: `closed 1 1` is listed although `closed` is
  // collapsed.
  expect(await graph.getZibIdsInDocumentOrder(ids)).toEqual(["open", "open 3", "closed 1 1", "elsewhere", "portal"]);
  // The second argument keeps what lies in that Zib's own tree, itself included. `portal` drops
  // out although it shows `open`.
  expect(await graph.getZibIdsInDocumentOrder(ids, "open")).toEqual(["open", "open 3"]);
});

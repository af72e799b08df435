import { beforeAll, expect, test, vi } from "vitest";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { PortalType, ZibType } from "#client/records/stored_codes.ts";
import type { ZibDocument } from "#client/records/zib_fields.ts";
import { provide } from "#libs/shared/service.ts";
import { registerBuiltInPowerups } from "../powerups/registry.ts";
import { idsOf, openOutline } from "../zib/test_zibs.ts";
import type { ZibObject } from "../zib/zib_object.ts";
import { zibNavigation } from "./needs.ts";
import { createDocument } from "./new_documents.ts";

const document = { applied_powerups: { [BuiltInPowerupCode.Document]: { v: true } } };
/**
 * A portal that shows one Zib. Fields in more come last and win, which is how a test opens the
 * shown Zib inside the portal.
 */
const portalTo = (id: string, more?: Partial<ZibDocument>): Partial<ZibDocument> => ({
  type: ZibType.PORTAL,
  portalType: PortalType.PORTAL,
  portal_included: { [id]: { d: "a0" } },
  ...more,
});

beforeAll(() => {
  registerBuiltInPowerups([]);
  // There are no settings here in which uses and visits could be counted.
  vi.spyOn(console, "error").mockImplementation(() => {});
});

test.each<[string, (zib: ZibObject) => Promise<void>, { isDocument: boolean; isFolder: boolean; status?: string }]>([
  ["a line that stops being a folder", (zib) => zib.setIsFolder(false), { isDocument: false, isFolder: false }],
  ["a line that becomes a folder", (zib) => zib.setIsFolder(true), { isDocument: true, isFolder: true }],
  [
    "a folder that stops being one",
    async (zib) => {
      // Made a document first, so it is still one after the folder is gone, with the status Draft.
      // The last case goes the other way: ending the document ends the folder too.
      await zib.setIsDocument(true);
      await zib.setIsFolder(true);
      await zib.setIsFolder(false);
    },
    { isDocument: true, isFolder: false, status: "Draft" },
  ],
  [
    "a pinned document whose status is toggled",
    async (zib) => {
      await zib.setDocumentStatus("Pinned");
      await zib.toggleDocumentStatus();
    },
    { isDocument: true, isFolder: false, status: "Finished" },
  ],
  [
    "a folder that is no document any more",
    async (zib) => {
      await zib.setIsFolder(true);
      await zib.setIsDocument(false);
    },
    { isDocument: false, isFolder: false },
  ],
])("%s", async (_, act, expected) => {
  const zib = (await openOutline("a"))("a");
  await act(zib);
  const after = { isDocument: zib.isTaggedAsDocument(), isFolder: zib.isFolder(), status: zib.getDocumentStatus() };
  // A case that names no status expects none; one that does overrides the undefined.
  expect(after).toEqual({ status: undefined, ...expected });
});

test("a new document is the first of its folder, or of all", async () => {
  const zib = await openOutline("old", { old: document });
  const kb = zib("old").owner;
  // Created without a folder around it, so it goes to the top, before old. Inside it, two is
  // created after one and therefore stands first.
  const folder = await createDocument(kb, { isFolder: true });
  await createDocument(kb, { folder, fields: { key: ["one"] } });
  await createDocument(kb, { folder, fields: { key: ["two"] } });
  expect([folder.getDocumentStatus(), folder.isExplicitFolder()]).toEqual(["Draft", true]);
  expect(folder.childrenZibLazy().map(({ key }) => key)).toEqual([["two"], ["one"]]);
  const { sections } = await zib("old").getTinyGraph().getDocumentSidebarData();
  expect(sections.at(-1)!.children.map(({ zibId }) => zibId)).toEqual([folder._id, "old"]);
});

test("the list of sources holds each once and goes when it is empty", async () => {
  const zib = await openOutline("doc\none\ntwo");
  // The undefined entry is skipped and the second mention of one is dropped, leaving one and two
  // in the order first given.
  await zib("doc").setSources([zib("one"), undefined, zib("two"), zib("one")]);
  expect(idsOf(await zib("doc").getSourcesAsync())).toEqual(["one", "two"]);
  expect(idsOf(await zib("two").documentsThisIsASourceOfAsync())).toEqual(["doc"]);
  // The function gets the current sources. None is called three, so the list becomes empty and the
  // power-up must go with it.
  await zib("doc").setSources((current) => current.filter(({ _id }) => _id === "three"));
  expect(zib("doc").hasPowerup(BuiltInPowerupCode.Sources)).toBe(false);
});

/**
 * The generated lines are indented like line and property, so they are ten more children of other.
 */
const OUTLINE = `
  doc
    a
      b
    portal
    closed
      hidden
  other
    line
    property
      option
        finer
  ${Array.from({ length: 10 }, (_, i) => `\n    child${i}`).join("")}
`;
/**
 * The portal in doc shows line, which lives below other. That gives line two places where it could
 * be shown.
 */
const FIELDS = {
  doc: document,
  portal: portalTo("line"),
  closed: { is_collapsed: true },
  property: { applied_powerups: { [BuiltInPowerupCode.Slot]: { v: true } } },
};

// Each row gives the line, then the document and the portal expected for it. Without a portal in
// between, both are the same Zib. The line hidden is not shown in doc, because closed is
// collapsed, so closed itself becomes the document.
test.each([
  ["in its document", "b", "doc", "doc"],
  ["through a portal", "line", "doc", "portal"],
  ["by itself with ten children", "other", "other", "other"],
  ["in the closed line around it", "hidden", "closed", "closed"],
])("a line is shown %s, whoever works it out", async (_, id, documentId, portalId) => {
  const zib = await openOutline(OUTLINE, FIELDS);
  expect(await zib(id).getDocumentZoomInformationAsync()).toEqual({ documentId, portalId });
  expect(await zib(id).getDocumentZoomInformationTinyGraph()).toEqual({ documentId, portalId });
});

test("going to a line opens its document there, unless it has a page of its own", async () => {
  const zib = await openOutline(OUTLINE, FIELDS);
  const shown: unknown[] = [];
  // The spread of an empty object only satisfies the type: just the two functions below exist when
  // the test runs.
  provide(zibNavigation, {
    ...({} as ReturnType<typeof zibNavigation>),
    // Answering true for a means that its page has been opened, so showLine must not be called for
    // it. Four calls of goToZib therefore leave three entries.
    openSpecialPage: async ({ _id }) => _id === "a",
    showLine: async (line) => void shown.push([line.document._id, line.portalId, line.zib._id, line.anchorId]),
  });
  await zib("a").goToZib();
  await zib("line").goToZib();
  await zib("finer").goToZib();
  // The override makes a the document instead of doc, and a null anchor means that no line is
  // anchored.
  await zib("b").goToZib({ anchorZibId: null, documentIdOverride: "a" });
  expect(shown).toEqual([
    ["doc", "portal", "line", "line"],
    ["option", "option", "finer", "finer"],
    ["a", "a", "b", undefined],
  ]);
});

test("what stands below is followed through portals, and portals that show each other end", async () => {
  // p shows far, which contains q, and q shows doc, which contains p. Without the set of visited
  // ids this circle would never end.
  const outline = "doc\n  p\nfar\n  in\n    deep\n  q\nend";
  const zib = await openOutline(outline, {
    p: portalTo("far", { portal_expanded: { far: { e: true } } }),
    q: portalTo("doc", { portal_expanded: { doc: { e: true } } }),
  });
  const below = (options: object) => zib("doc").allDescendantIdsAndZibInDescendantPortalsAsync(new Set(), options);
  expect(await below({})).toEqual(["p", "far", "in", "q"]);
  // Everything below far is followed, so deep appears and q is opened as well. The second p is
  // listed as being in view in q, but not entered again.
  expect(await below({ recurseAllDescendantsInPortals: true })).toEqual(["p", "far", "in", "deep", "q", "doc", "p"]);
  // The variant that doesn't wait opens portals inside portals by itself, yet keeps to what is in
  // view, so deep is absent.
  expect(zib("doc").allDescendantIdsAndZibInDescendantPortals()).toEqual(["p", "far", "in", "q", "doc", "p"]);
  expect(idsOf(zib("in").allPortalsAndDocumentsVisibleIn())).toEqual(["far", "p"]);
});

/*
 * Runs portal making and the text, Markdown and HTML copies on small outlines. Each test opens an
 * indented outline with extra fields for some Zibs, then reads results through `portalContext`.
 * Lines are looked up by their text, which serves as their id.
 */
import { expect, test } from "vitest";
import { PortalType, ZibType } from "#client/records/stored_codes.ts";
import "./outline_text.ts";
import { idsOf, openOutline } from "../zib/test_zibs.ts";

/**
 * Every item gets the same order key, and no ids give an empty portal.
 */
const portalTo = (...ids: string[]) => ({
  type: ZibType.PORTAL,
  portalType: PortalType.PORTAL,
  portal_included: Object.fromEntries(ids.map((id) => [id, { d: "a0" }])),
});

test("a Zib is shown in its own place, in a portal that is there, or in a new one beside the anchor", async () => {
  const fields = { a: { is_collapsed: true }, p: portalTo() };
  const zib = await openOutline("doc\n  a\n    a1\n  b\n  p\nelsewhere\n  e", fields);
  // `a1` is at home below `doc`, so the collapsed `a` is opened and the anchor `b` has no effect.
  expect(await zib("doc").makeVisibleInDocumentOrCreatePortal("b", zib("a1"))).toBe(zib("doc"));
  expect(zib("a1").portalContext("doc").filteredIsVisibleInPortal()).toBe(true);
  expect(await zib("p").makeVisibleInDocumentOrCreatePortal(undefined, zib("e"))).toBe(zib("p"));
  // `e` is not below `doc`, so a portal is made at position 0 + 1, directly behind `a`.
  const portal = await zib("doc").makeVisibleInDocumentOrCreatePortal("a", zib("e"));
  expect(zib("doc").childrenZibLazy()).toEqual([zib("a"), portal, zib("b"), zib("p")]);
  for (const each of [zib("p"), portal!]) {
    expect(idsOf(each.portalContext(each._id).visibleChildrenZib())).toEqual(["e"]);
  }
});

test("an outline as text has a line for each Zib that it shows, and ends where portals show each other", async () => {
  const fields = {
    p: { ...portalTo("q", "a"), key: [] },
    q: { ...portalTo("p"), key: [] },
    hidden: { hidden_state: 3 as const },
  };
  const zib = await openOutline("a\n  b\n    c\n  hidden\n  p\nq", fields);
  // `p` shows `q` and `a`, while `q` shows `p` again. The repeated `p` gets no line, and the inner
  // `a` comes without its children.
  const { text, zibsByLineNumber } = zib("a").portalContext("a").buildCopyRawText({ withLineNumbers: true });
  expect(text.split("\n")).toEqual([
    "- a [1]",
    "    - b [2]",
    "        - c [3]",
    "    -  [4]",
    "        -  [5]",
    "        - a [6]",
  ]);
  expect(zibsByLineNumber.get(6)).toEqual({ zib: zib("a"), portalId: "p" });
});

test("Markdown of an outline keeps the formats of lines", async () => {
  const zib = await openOutline("a\n  b\n  c", {
    a: { applied_powerups: { r: { v: true } }, powerup_slots: { r_s: { v: { v: ["H2"], s: "H2" } } } },
    b: { applied_powerups: { cd: { v: true } } },
    c: { applied_powerups: { t: { v: true } } },
  });
  const view = zib("a").portalContext("a");
  expect(view.buildCopyMarkdown().text).toBe("- ## a\n    - ```\nb\n```\n    - [ ] c");
  // Further lines of the code block get six spaces: four for the level and two for the width of "-
  // ".
  const drawn = "- ## a\n    - ```\n      b\n      ```\n    - [ ] c";
  expect(view.buildCopyMarkdown({ indentsBreaks: true }).text).toBe(drawn);
});

test("HTML of an outline nests its lists, and holds no markup of the texts", async () => {
  const zib = await openOutline("a\n  b\n    c\n      d\n  e\n  left out", { e: { key: ["<e>"] } });
  const filterZib = ({ _id }: { _id: string }) => _id !== "left out";
  expect(zib("a").portalContext("a").buildCopyHtml({ filterZib })).toBe(
    "<li>a<ul><li>b<ul><li>c<ul><li>d</li></ul></li></ul></li><li>&#60;e&#62;</li></ul></li>",
  );
});

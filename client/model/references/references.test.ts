/*
 * Checks the walks along references, the choice of what an export takes along and the backlink
 * indicator. Each test builds a small outline from indented text, adds fields to some of its
 * lines, and then names the Zibs by the text of their lines.
 */
import { expect, test } from "vitest";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { RichTextElementKind } from "#client/records/rich_text.ts";
import { PortalType, ZibType } from "#client/records/stored_codes.ts";
import { idsOf, openOutline } from "../zib/test_zibs.ts";

const to = (_id: string) => ({ i: RichTextElementKind.ZIB, _id });
const portalTo = (...ids: string[]) => ({
  type: ZibType.PORTAL,
  portalType: PortalType.PORTAL,
  portal_included: Object.fromEntries(ids.map((id) => [id, { d: "a0" }])),
});

test("chains of references lead through keys, and through values only at their end", async () => {
  // The chain is b, named in a's key, a in c's value, c in d's key.
  const zib = await openOutline("a\nb\nc\nd", {
    a: { key: [to("b")] },
    c: { value: [to("a")] },
    d: { key: [to("c")] },
  });
  expect(await zib("b").deepReferenceZibsIdsAsync()).toEqual(["a", "c", "d"]);
  // c comes in through a value, so the walk stops there and d is missing.
  expect(zib("b").deepReferenceZibsIdsAsyncReactiveKeysOnly()).toEqual(["a", "c"]);
});

test("an export takes along what is shown, and of what is named only what makes the name readable", async () => {
  const outline =
    "doc\n  line\nperson\n  secret\ncity\nelse\n  shown\n    below\n  other\nportal\ncolumn\n  option\ncell";
  const zib = await openOutline(outline, {
    column: { applied_powerups: { [BuiltInPowerupCode.Slot]: { v: true } } },
    cell: { key: [to("column")], value: [to("option")] },
    line: { value: [to("person")] },
    person: { key: ["of ", to("city")], value: [to("other")] },
    portal: portalTo("shown"),
  });
  const handled = new Map();
  // `doc` is there as the parent and `city` because person's key names it. `secret` and `other`
  // stay out, as only person's name is needed.
  expect(idsOf(await zib("line").allZibNeededForExporting(handled))).toEqual(["line", "doc", "person", "city"]);
  // The shared map already holds `line` as "whole", so nothing is left to add.
  expect(idsOf(await zib("line").allZibNeededForExporting(handled))).toEqual([]);
  expect([...handled.values()]).toEqual(["whole", "name", "name", "name"]);
  const ofCell = new Map();
  await zib("cell").allZibNeededForExporting(ofCell);
  // Both are first queued as "name" and then raised to "record", as a property and its option.
  expect(Object.fromEntries(ofCell)).toEqual({ cell: "whole", column: "record", option: "record" });
  // `else` comes along only as the parent of `shown`; `below` doesn't.
  expect(idsOf(await zib("portal").allZibNeededForExporting(handled))).toEqual(["portal", "shown", "else"]);
});

test("the indicator names each document once, and none where the parent is shown", async () => {
  const outline = "doc\n  a\n    b\none\n  p1\n  p2\ntwo\n  p3";
  const zib = await openOutline(outline, { p1: portalTo("b"), p2: portalTo("b"), p3: portalTo("a", "b") });
  // `p1` and `p2` stand in the same document, so the first one counts. `p3` also shows a, the
  // parent of b, and so `two` is left out.
  expect(zib("b").documentsInBacklinkIndicatorAsyncReactive()).toEqual([{ zib: zib("one"), portal: zib("p1") }]);
});

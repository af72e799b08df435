import { beforeAll, expect, test } from "vitest";
import { RichTextElementKind, RichTextMark } from "#client/records/rich_text.ts";
import { PortalType, ZibType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { provide } from "#libs/shared/service.ts";
import { mergeDialogs } from "../needs.ts";
import { registerBuiltInPowerups } from "../powerups/registry.ts";
import { idsOf, openOutline } from "../zib/test_zibs.ts";

const to = (_id: string) => ({ i: RichTextElementKind.ZIB, _id });
const OUTLINE = `
  doc
    a
      a1
    b
      b1
      b2
    c
      c1
  other
    r
    portal
`;

beforeAll(() => registerBuiltInPowerups([]));

test("everything that hangs on the merged ones passes to the survivor", async () => {
  const zib = await openOutline(OUTLINE, {
    r: {
      key: [to("b"), " and ", to("c")],
      value: [{ i: RichTextElementKind.TEXT, text: "x", [RichTextMark.INLINE_LINK]: "b" }],
    },
    b: { value: ["back"], type_parents: { other: { t: true } } },
    b1: { type_parents: { c: { t: true } } },
    portal: { type: ZibType.PORTAL, portalType: PortalType.PORTAL, portal_included: { c: { d: "a0" } } },
  });
  await zib("b").setPowerupPropertyAsEnum("t", "s", "Finished");
  await zib("other").setPowerupProperty("sp", "q", ["query: ", to("c")]);
  expect(await zib("a").mergeAll([zib("b"), zib("c")])).toBe(true);

  expect([zib("b"), zib("c")]).toEqual([undefined, undefined]);
  expect(idsOf(zib("a").childrenZibLazy())).toEqual(["a1", "b1", "b2", "c1"]);
  expect(zib("r").key).toEqual([to("a"), " and ", to("a")]);
  expect(zib("r").value).toMatchObject([{ [RichTextMark.INLINE_LINK]: "a" }]);
  expect(zib("other").getPowerupPropertyReferencedZibIds("sp", "q")).toEqual(["a"]);
  expect([zib("a").value, zib("a").getPowerupProperty("t", "s")]).toEqual([["back"], "Finished"]);
  expect([zib("a").typeParentIds(), zib("b1").typeParentIds()]).toEqual([["other"], ["a"]]);
  expect(idsOf(zib("portal").portalContext("portal").visibleChildrenZib())).toEqual(["a"]);
  expect(zib("a").zibIdsMergedIntoThis()).toEqual(["b", "c"]);
});

test("a merge that is refused or given up leaves everything as it was", async () => {
  const zib = await openOutline(OUTLINE, {
    a: { value: ["one"] },
    b: { value: ["two"] },
    c: { [ZibFieldKeys.REPRESENTS_POWERUP]: "x" },
  });
  const before = structuredClone({ ...zib("a") });
  expect(await zib("a1").merge(zib("a"))).toBe(false);
  expect(await zib("a").merge(zib("c"))).toBe(false);
  expect(await zib("a").mergeAndSetAlias(zib("b"))).toBeUndefined();
  expect({ ...zib("a") }).toEqual(before);
  expect(idsOf(zib("doc").childrenZibLazy())).toEqual(["a", "b", "c"]);
});

test("of all differing values the user chooses one", async () => {
  const zib = await openOutline(OUTLINE, { a: { value: ["1"] }, b: { value: ["2"] }, c: { value: ["3"] } });
  const restore = provide(mergeDialogs, { chooseValue: async (zibs) => zibs[2] });
  await zib("a").mergeAll([zib("b"), zib("c")]);
  restore();
  expect(zib("a").value).toEqual(["3"]);
});

test("with an alias, references read as before and a portal takes the place", async () => {
  const zib = await openOutline(OUTLINE, { r: { key: [to("b")] } });
  const portal = await zib("a").mergeAndSetAlias(zib("b"));
  expect(zib("r").getKeyAsString()).toBe("b");
  expect(zib("doc").childrenZibLazy()).toEqual([zib("a"), portal, zib("c")]);
  expect(idsOf(portal!.portalContext(portal!._id).visibleChildrenZib())).toEqual(["a"]);
});

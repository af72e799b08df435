/*
 * Checks how a search portal builds its query, how many results it may show and which instances a
 * tag lists. The tests open a small outline written as text, change it through the methods of its
 * Zibs and compare ids, texts or numbers.
 */
import { beforeEach, expect, test } from "vitest";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { RichTextElementKind } from "#client/records/rich_text.ts";
import { EmbeddedSearchKind, SearchPortalOrder, SearchPortalViewType } from "#client/records/stored_codes.ts";
import { registerBuiltInPowerups } from "../powerups/registry.ts";
import * as RichTextStore from "../rich_text/rich_text_store.ts";
import { idsOf, openOutline } from "../zib/test_zibs.ts";

const to = (_id: string) => ({ i: RichTextElementKind.ZIB, _id });
const { Filter, Query } = PowerupSlotCodes.SearchPortal;

beforeEach(() => registerBuiltInPowerups([]));

test("the filter narrows down a query of the query language, and no other text", async () => {
  const zib = await openOutline("p\nT\nU");
  const setSlot = (slot: string, value: Parameters<typeof RichTextStore.clean>[0]) =>
    zib("p").setPowerupProperty(BuiltInPowerupCode.SearchPortal, slot, value);
  await setSlot(Query, ["query: #", to("T")]);
  await setSlot(Filter, ["query: #", to("U")]);
  const text = () => RichTextStore.toString(zib("p").getSearchPortalQuery().query, { knowledgeBaseId: zib("p").owner });
  // Both values lose their marker before they are joined: " #T" is put in brackets after one new
  // marker, and " #U" follows inside " and (" and ") ".
  expect(text()).toBe("query: ( #T and ( #U) )");
  expect(zib("p").getTagForSearchPortal()?._id).toBe("T");
  // The filter is still stored here, but plain words are passed on without it.
  await setSlot(Query, ["words"]);
  expect(text()).toBe("words");
  // An empty filter is stored as undefined and not as a bare marker, which would count as a
  // filter.
  await zib("p").setSearchFilter([]);
  expect(zib("p").getPowerupPropertyAsRichText(BuiltInPowerupCode.SearchPortal, Filter)).toBeUndefined();
});

// An order other than FLAT_LIST lowers the limit to 1000 unless the portal is a table. Without an
// order it stays at 3000.
test.each([
  [{ search_portal_order: SearchPortalOrder.FLAT_LIST }, 3000],
  [{ search_portal_order: SearchPortalOrder.CREATION_DATE, view_type: SearchPortalViewType.TABLE }, 3000],
  [{ search_portal_order: SearchPortalOrder.CREATION_DATE, view_type: SearchPortalViewType.LIST }, 1000],
  [{}, 3000],
])("a portal with %j shows at most %i results", async (fields, most) => {
  expect((await openOutline("p", { p: fields }))("p").getMaxSearchPortalResults()).toBe(most);
});

test("a tag shows its instances in one portal, however often that is asked for", async () => {
  const tagged = (...ids: string[]) => ({ type_parents: Object.fromEntries(ids.map((id) => [id, { t: true }])) });
  // Here b is an instance of tag only by way of kind, so it shows whether nested instances are
  // included.
  const zib = await openOutline("tag\na\nkind\n  b", { a: tagged("tag"), kind: tagged("tag"), b: tagged("kind") });
  // Both calls start before either has finished, so the lock in addEmbeddedSearch decides that the
  // second gets nothing.
  const made = await Promise.all([1, 2].map(() => zib("tag").addEmbeddedSearch(EmbeddedSearchKind.TYPE_CHILD)));
  expect([made[1], zib("tag").numChildren()]).toEqual([undefined, 1]);
  expect(idsOf(await made[0]!.getSearchResults())).toEqual(["a", "kind", "b"]);
  await made[0]!.setSearchPortalDontIncludeNestedDescendants(true);
  expect(idsOf(await made[0]!.getSearchResults())).toEqual(["a", "kind"]);
});

import { beforeAll, expect, test } from "vitest";
import { registerBuiltInPowerups } from "#client/model/powerups/registry.ts";
import * as RichTextStore from "#client/model/rich_text/rich_text_store.ts";
import { openOutline } from "#client/model/zib/test_zibs.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { RichTextElementKind, type RichTextItem } from "#client/records/rich_text.ts";
import { FieldType } from "#client/records/stored_codes.ts";
import { makeZibMatchSearchQuery } from "./match_making.ts";
import { zibMatchesSearchQuery } from "./matching/matches.ts";
import { parseQueryTextToSearchQuery } from "./query_text.ts";

beforeAll(() => registerBuiltInPowerups([]));

const to = (_id: string): RichTextItem => ({ i: RichTextElementKind.ZIB, _id });
const parse = (text: string) =>
  parseQueryTextToSearchQuery(
    RichTextStore.clean(["query:", ...text.split(/\{(\w+)\}/).map((part, i) => (i % 2 ? to(part) : part))]),
  )!;

async function open() {
  const column = (field_type: FieldType) => ({
    field_type,
    applied_powerups: { [BuiltInPowerupCode.Slot]: { v: true } },
  });
  const zib = await openOutline("T\n  size\n  kind\n    A\n    B\n  image\nD\n  line\nnew\nfull\n  image1", {
    new: { key: [] },
    full: { key: ["key"], value: ["value"] },
    size: column(FieldType.NUMBER),
    kind: column(FieldType.SINGLE_SELECT),
    image: column(FieldType.IMAGE),
    image1: { key: [to("image")], value: [{ i: RichTextElementKind.IMAGE, url: "x" }] },
  });
  const look = (id: string) => ({
    tags: zib(id).typeParentIds(),
    text: RichTextStore.toString(zib(id).getText(), { knowledgeBaseId: zib(id).owner }),
    cells: zib(id)
      .childrenZibLazy()
      .map(
        ({ key, value }) =>
          `${(key![0] as any)._id} ${RichTextStore.toString(value, { knowledgeBaseId: zib(id).owner })}`,
      ),
  });
  return { zib, look };
}

test.each<[string, string, Partial<ReturnType<Awaited<ReturnType<typeof open>>["look"]>>]>([
  ["new", '#{T} and contains "tea"', { tags: ["T"], text: "tea" }],
  // The text can't be added, so the tag is not either.
  ["full", '#{T} and contains "tea"', { tags: [], text: "key - value" }],
  // What holds already needs nothing.
  ["line", "^{D} and #{T}", { tags: ["T"] }],
  ["new", '{size} slot number greaterThan "5"', { cells: ["size 6"] }],
  ["new", "{kind} slot select is [{A}{B}]", { cells: ["kind B"] }],
  ["full", "{image} slot object is notEmpty and #{T}", { cells: ["image [Image]"], tags: ["T"] }],
  ["new", "{image} slot object is notEmpty and #{T}", { cells: [], tags: [] }],
  // A flashcard's answer is not overwritten.
  ["full", "card IsDue checkbox is checked and #{T}", { text: "key - value", tags: ["T"] }],
])("%s is made to match %s", async (id, query, result) => {
  const { zib, look } = await open();
  await makeZibMatchSearchQuery(zib(id), parse(query));
  expect(look(id)).toMatchObject(result);
});

test.each(["not #{T}", '{size} slot number lessThan "-5"', "^^{D}", "zibType: concept"])(
  "afterwards %s holds",
  async (text) => {
    const { zib } = await open();
    await zib("new").addTypeParent(zib("T"));
    await zib("size").update({ field_type: text.includes("date") ? FieldType.DATE : FieldType.NUMBER });
    await makeZibMatchSearchQuery(zib("new"), parse(text));
    expect(await zibMatchesSearchQuery(zib("new"), parse(text))).toBe(true);
  },
);

/*
 * Checks that a note is changed so that it meets a search query, as a new row in a filtered list
 * needs. Most cases open a small outline, write the query as text, apply it to one note and then
 * look at its tags, text and cells. Others don't fix the outcome and ask the matching code whether
 * the condition now holds. The days of date conditions are tested on a model with a test server,
 * where the cell refers to a daily document.
 */
import { beforeAll, expect, test } from "vitest";
import { registerBuiltInPowerups } from "#client/model/powerups/registry.ts";
import * as RichTextStore from "#client/model/rich_text/rich_text_store.ts";
import { closeModels, openModel } from "#client/model/test_model.ts";
import { openOutline } from "#client/model/zib/test_zibs.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { RichTextElementKind, type RichTextItem } from "#client/records/rich_text.ts";
import type { DateCondition } from "#client/records/search_query.ts";
import { FieldType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";
import { makeZibMatchSearchQuery } from "./match_making.ts";
import { zibMatchesSearchQuery } from "./matching/matches.ts";
import { parseQueryTextToSearchQuery } from "./query_text.ts";

beforeAll(() => registerBuiltInPowerups([]));

const to = (_id: string): RichTextItem => ({ i: RichTextElementKind.ZIB, _id });
/**
 * Ids in braces become references. Splitting by a pattern with a group puts the captured ids at
 * the odd positions: "#{T} and" gives "#", "T" and " and". A text that doesn't parse gives no
 * query, which the assertion hides, so the texts here must be valid.
 */
const parse = (text: string) =>
  parseQueryTextToSearchQuery(
    RichTextStore.clean(["query:", ...text.split(/\{(\w+)\}/).map((part, i) => (i % 2 ? to(part) : part))]),
  )!;

/**
 * Each case opens its own outline, since making a note match changes it. The note "new" starts
 * empty, while "full" already has both halves and an image in a cell.
 */
async function open() {
  // A column is a line under the tag that is marked as a slot and has a field type.
  const column = (field_type: FieldType) => ({
    field_type,
    applied_powerups: { [BuiltInPowerupCode.Slot]: { v: true } },
  });
  const zib = await openOutline(
    "T\n  size\n  note\n  meaning\n  kinds\n  kind\n    A\n    B\n  image\nD\n  line\nnew\nfull\n  image1",
    {
      new: { key: [] },
      full: { key: ["key"], value: ["value"] },
      size: column(FieldType.NUMBER),
      note: column(FieldType.TEXT),
      meaning: column(FieldType.DEFINITION),
      kinds: column(FieldType.MULTI_SELECT),
      kind: column(FieldType.SINGLE_SELECT),
      image: column(FieldType.IMAGE),
      image1: { key: [to("image")], value: [{ i: RichTextElementKind.IMAGE, url: "x" }] },
    },
  );
  // Cells are shown as the id of their column and their text, such as "size 6". This takes for
  // granted that each child of the note starts with a reference to its column.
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

// Only the parts named in a result are compared, but a list among them must agree in full, so an
// empty list of cells or tags proves that nothing was added. For a number greater than 5 the cell
// gets 6. Two conditions on one column add up: "tea" and "milk" end in the same cell. An image
// can't be made up, so "new" gets no tag either, while "full" has one and does.
test.each<[string, string, Partial<ReturnType<Awaited<ReturnType<typeof open>>["look"]>>]>([
  ["new", '#{T} and contains "tea"', { tags: ["T"], text: "tea" }],
  // The text can't be added, so the tag is not either.
  ["full", '#{T} and contains "tea"', { tags: [], text: "key - value" }],
  // What holds already needs nothing.
  ["line", "^{D} and #{T}", { tags: ["T"] }],
  ["new", '{size} slot number greaterThan "5"', { cells: ["size 6"] }],
  ["new", "{kind} slot select is [{A}{B}]", { cells: ["kind B"] }],
  ["new", '{note} slot contains "tea" and {note} slot contains "milk"', { cells: ["note tea milk"] }],
  [
    "new",
    "{kinds} slot multi_select contains [{A}] and {kinds} slot multi_select contains [{B}]",
    { cells: ["kinds AB"] },
  ],
  // It is the second half of the row itself.
  ["new", '{meaning} slot contains "tea"', { text: " - tea", cells: [] }],
  ["full", "{image} slot object is notEmpty and #{T}", { cells: ["image [Image]"], tags: ["T"] }],
  ["new", "{image} slot object is notEmpty and #{T}", { cells: [], tags: [] }],
  // A flashcard's answer is not overwritten.
  ["full", "card IsDue checkbox is checked and #{T}", { text: "key - value", tags: ["T"] }],
])("%s is made to match %s", async (id, query, result) => {
  const { zib, look } = await open();
  await makeZibMatchSearchQuery(zib(id), parse(query));
  expect(look(id)).toMatchObject(result);
});

// There are many ways to meet these conditions, so the result is judged by the matching code
// instead of by an exact value.
test.each(["not #{T}", '{size} slot number lessThan "-5"', "^^{D}", "zibType: concept"])(
  "afterwards %s holds",
  async (text) => {
    const { zib } = await open();
    // The tag is given first so that the condition without it has something to take away.
    await zib("new").addTypeParent(zib("T"));
    await zib("size").update({ field_type: text.includes("date") ? FieldType.DATE : FieldType.NUMBER });
    await makeZibMatchSearchQuery(zib("new"), parse(text));
    expect(await zibMatchesSearchQuery(zib("new"), parse(text))).toBe(true);
  },
);

// The query names the kind by its code, but what the row receives is the note that represents this
// code in the outline, here "kind".
test("a list of a plugin's kind gives it to new rows", async () => {
  const code = "books.book";
  const zib = await openOutline("kind\nnew", { kind: { [ZibFieldKeys.REPRESENTS_POWERUP]: code } });
  await makeZibMatchSearchQuery(zib("new"), { exp: "Expression", refType: "HasPowerup", powerupCode: code });
  expect(zib("new").typeParentIds()).toEqual(["kind"]);
});

test("a cell gets a day for which the condition holds", async () => {
  const server = await TestServer.start();
  const { createZib, getZibCollection } = await openModel(server);
  const { createChildZib } = await import("#client/model/zib/new_zib.ts");
  const { makeZibMatchSearchQuery } = await import("./match_making.ts");
  const { dayMatches } = await import("./matching/value_tests.ts");
  const { dayOfDailyDocument } = await import("#client/model/daily/daily_documents.ts");
  const column = await createChildZib(await createZib("userA"), { field_type: FieldType.DATE });
  await column.setIsSlot(true);
  // The first three have fixed days. With equal ends only that one day is left, which shows that
  // both ends belong to the range. The others name no fixed day.
  const conditions: Omit<DateCondition, "refType">[] = [
    { matcherType: "isBefore", date: "2026-03-10" },
    { matcherType: "isBetween", date: "2026-03-10", optionalDate: "2026-03-10" },
    { matcherType: "isBetween", date: "2026-03-10", optionalDate: "2026-03-12" },
    {
      matcherType: "isRelativeToToday",
      relativeDateModifier: "past",
      relativePeriodOffset: 2,
      relativeDatePeriod: "week",
    },
    { matcherType: "isNotEmpty" },
  ];
  const days: (string | undefined)[] = [];
  for (const condition of conditions) {
    const row = await createZib("userA");
    // The same object serves as the condition in the query and for the check below, so both judge
    // by the same rule.
    const exps = { exp: "Expression", refType: "Date", ...condition } as const;
    await makeZibMatchSearchQuery(row, { exp: "GetSlot", slotZibId: column._id, exps });
    // The first item of the cell must be a reference, whose document tells the day.
    const [item] = (await row.getSlotValueAsync(column._id)) ?? [];
    const document = await getZibCollection("userA").findOneAsync((item as { _id: string })._id);
    days.push(dayOfDailyDocument(document!));
    // This holds for all conditions, including those whose day can't be written down beforehand.
    expect(dayMatches(exps, days.at(-1))).toBe(true);
  }
  // Before the 10th gives the day just before it, and between the 10th and the 12th gives the
  // 11th.
  expect(days.slice(0, 3)).toEqual(["2026-03-09", "2026-03-10", "2026-03-11"]);
  // The models are closed while their server is still running, and the server stops last.
  await closeModels();
  await server.stop();
});

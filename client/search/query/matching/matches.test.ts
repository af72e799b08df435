/*
 * Checks which notes a query finds, from the query's text down to the ids of the matches. Small
 * outlines are opened as knowledge bases, with fields added to single notes by their id, and
 * `find` parses a query, runs it and joins the ids found. The expected strings therefore also fix
 * the order of the results, which is the order of the outline unless a rank is given. The first
 * group covers single conditions and their combinations, the second the filters of a table, and
 * the last two tests cover search options.
 */
import { beforeAll, expect, test } from "vitest";
import { registerBuiltInPowerups } from "#client/model/powerups/registry.ts";
import * as RichTextStore from "#client/model/rich_text/rich_text_store.ts";
import { openOutline } from "#client/model/zib/test_zibs.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { RichTextElementKind, type RichTextItem } from "#client/records/rich_text.ts";
import { FieldType, PortalType, ZibType } from "#client/records/stored_codes.ts";
import type { ZibDocument } from "#client/records/zib_fields.ts";
import { parseQueryTextToSearchQuery } from "../query_text.ts";
import { findMatches, zibMatchesSearchQuery } from "./matches.ts";

type Zib = (id: string) => ReturnType<Awaited<ReturnType<typeof openOutline>>>;

const to = (_id: string): RichTextItem => ({ i: RichTextElementKind.ZIB, _id });
/**
 * Tags are keyed by the id of the tag note, so one note can carry several.
 */
const tagged = (...ids: string[]) => ({ type_parents: Object.fromEntries(ids.map((id) => [id, { t: true }])) });
const column = (field_type: FieldType): Partial<ZibDocument> => ({
  field_type,
  applied_powerups: { [BuiltInPowerupCode.Slot]: { v: true } },
});
/**
 * A cell is a child of its row: the key refers to the column and the value holds the content.
 */
const cell = (slot: string, ...value: RichTextItem[]): Partial<ZibDocument> => ({ key: [to(slot)], value });

/** References are written {id}. */
const parse = (text: string) =>
  parseQueryTextToSearchQuery(
    RichTextStore.clean(["query:", ...text.split(/\{(\w+)\}/).map((part, i) => (i % 2 ? to(part) : part))]),
  )!;
/**
 * The owner is read from the note T, so each outline used here needs a line with that id.
 */
const find = async (zib: Zib, text: string, options?: Parameters<typeof findMatches>[2]) => {
  const { owner } = zib("T");
  const numbers = await findMatches(owner, parse(text), options);
  return getZibCollection(owner)
    .findManyFromNumberIds(numbers)
    .map(({ _id }) => _id)
    .join(" ");
};

// Queries and notes below name built-in powerups, which have to be registered before an outline is
// opened.
beforeAll(() => registerBuiltInPowerups([]));

// b carries only the tag sub, which itself carries T, so `#` finds b and `!#` doesn't. A negation
// or `^` alone has no candidates and finds nothing, though it narrows down what `#{T}` finds. An
// empty text holds for every note but brings in none.
test.each([
  ["#{T}", "a sub b"],
  ["!#{T}", "a sub"],
  ['#{T} and contains "ENERGY"', "a"],
  ['contains "nerg"', "a energy"],
  ["not #{T}", ""],
  ["#{T} and not !#{T}", "b"],
  ["^{doc}", ""],
  ["#{T} and ^{doc}", "a b"],
  ["#{T} and ^^{doc}", "a"],
  // Inherited from the line above.
  ["{person}", "line"],
  ["#{T} and {person}", "a"],
  // Through the name of the person.
  ["{city}", "line person"],
  ["@{b}", "doc other"],
  ["*{person}", "line"],
  ["any ( #{T} or zibType: concept )", "a sub b"],
  ["#{T} and zibType: concept", "sub"],
  ["#{T} or #{sub} or not #{T}", "a sub b"],
  ['#{T} and contains ""', "a sub b"],
  [`hasPowerup "${BuiltInPowerupCode.Document}"`, "doc other"],
  ["#{T} and card IsDue checkbox is checked", ""],
  ["#{T} and not card IsDue checkbox is checked", "a sub b"],
])("%s finds %j", async (text, found) => {
  const document = { applied_powerups: { [BuiltInPowerupCode.Document]: { v: true } } };
  // b stands under other and is shown in doc through the portal. That is why `^{doc}` accepts b,
  // `^^{doc}` doesn't, and `@{b}` finds both documents.
  const outline = "T\ndoc\n  line\n    a\n  portal\nsub\nother\n  b\nperson\ncity\nenergy";
  const zib = await openOutline(outline, {
    doc: document,
    other: document,
    line: { key: ["by ", to("person")] },
    person: { key: ["from ", to("city")] },
    a: { ...tagged("T"), key: ["much ", to("energy")] },
    sub: { ...tagged("T"), type: ZibType.CONCEPT },
    b: tagged("sub"),
    portal: { type: ZibType.PORTAL, portalType: PortalType.PORTAL, portal_included: { b: { d: "a0" } } },
  });
  expect(await find(zib, text)).toBe(found);
});

/**
 * The children of T are the columns. The row four has only the tag sub, so it belongs to the table
 * through an instance of T, and three, sub and four have no cells at all.
 */
const table = async () =>
  openOutline(
    `T
  size
  kind
    A
    B
  done
  note
  meaning
  when
one
  size1
  kind1
  note1
two
  size2
  kind2
  done2
  note2
    line
  when2
three
sub
four`,
    {
      ...Object.fromEntries(["one", "two", "three", "sub"].map((id) => [id, tagged("T")])),
      two: { ...tagged("T"), value: ["a couple"] },
      four: tagged("sub"),
      size: column(FieldType.NUMBER),
      kind: column(FieldType.SINGLE_SELECT),
      done: column(FieldType.CHECKBOX),
      note: column(FieldType.TEXT),
      meaning: column(FieldType.DEFINITION),
      when: column(FieldType.DATE),
      size1: cell("size", "1,200"),
      size2: cell("size", "300"),
      kind1: cell("kind", to("A")),
      kind2: cell("kind", to("B")),
      done2: cell("done", "Yes"),
      note1: cell("note", "tea"),
      note2: cell("note", "own"),
      when2: cell("when", "c. 1450"),
    },
  );

// Numbers are compared by value: "1,200" is above 500 and 300 isn't, while only 300 lies between
// 200 and "1,000". A missing checkbox cell counts as unchecked, so one, three, sub and four pass
// that filter.
test.each([
  ['{size} slot number greaterThan "500"', "one"],
  // A row without the cell has an empty one.
  ['{size} slot number isEmpty ""', "three sub four"],
  ["{done} slot checkbox is unchecked", "one three sub four"],
  ["{kind} slot select is [{A}]", "one"],
  ['{kind} slot single_select is "A"', "one"],
  ['{kind} slot single_select isNot "A"', "two three sub four"],
  ["{kind} slot select is [{A}{B}]", "one two"],
  // Words that are no day fill a cell, too.
  ['{when} slot date isEmpty "" ""', "one three sub four"],
  ['{when} slot date isNotEmpty "" ""', "two"],
  // A cell with lines: one of them, or its own value.
  ['{note} slot contains "line"', "two"],
  ['{note} slot contains "own"', "two"],
  ['{note} slot doesNotContain "line"', "one three sub four"],
  // A definition stands in the row itself, and the cells of that are no lines of it.
  ['{meaning} slot contains "couple"', "two"],
  ['{meaning} slot contains "own"', ""],
  // The column with the names, also for the instances of instances.
  ['{T} slot contains "o"', "one two four"],
  // The column had another type when the filter was made.
  ["{size} slot checkbox is checked", "one two three sub four"],
  ["{deleted} slot checkbox is checked", "one two three sub four"],
  ['{size} slot (number greaterThan "200" and number lessThan "1,000")', "two"],
])("the table of a tag with the filter %s has %s", async (filter, found) => {
  // The brackets keep the whole filter as one operand of the And. Each case opens a table of its
  // own.
  expect(await find(await table(), `#{T} and (${filter})`)).toBe(found);
});

test("with direct instances only, no condition brings in those of other tags", async () => {
  const zib = await table();
  // The name four contains an "o" as well, but its tag is sub, so the option has to keep it out.
  expect(await find(zib, '#{T} and ({T} slot contains "o")', { onlyDirectTags: true })).toBe("one two");
  // Without the option, the test of a single note still accepts the inherited tag.
  expect(await zibMatchesSearchQuery(zib("four"), parse("#{T}"))).toBe(true);
});

test("a search that may end early finds those first that rank first", async () => {
  // Four matches are more than the limit of 2, and only then does the rank count.
  const zib = await openOutline("T\na\nb\nc\nd", { a: tagged("T"), b: tagged("T"), c: tagged("T"), d: tagged("T") });
  const oldest = await find(zib, "#{T}");
  // The rank is the note's own number, so the newest come first. The ids have one letter each: the
  // last three characters of "a b c d" are "c d", turned round to "d c".
  expect(await find(zib, "#{T}", { limit: 2, rankOf: (note) => note })).toBe(
    oldest.slice(-3).split(" ").reverse().join(" "),
  );
});

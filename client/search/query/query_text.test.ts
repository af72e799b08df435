/*
 * Checks that query texts and query trees turn into each other without loss, and tries the helpers
 * that work on whole trees. Small helpers build rich texts from strings with {id} in them and turn
 * them back. Fixed rows cover older and hand-typed forms and texts that must be refused, while
 * random trees are written, read back and compared. The last tests cover the canonical text, the
 * split for chips and builder, and emptiness.
 */
import fc from "fast-check";
import { expect, test } from "vitest";
import * as RichTextStore from "#client/model/rich_text/rich_text_store.ts";
import type { RichText } from "#client/records/rich_text.ts";
import * as words from "#client/records/search_query.ts";
import { parseQueryTextToSearchQuery, searchQueryToText } from "./query_text.ts";
import { canonicalSearchQueryText, EMPTY_FILTER_EXPRESSION, queryIsEmpty, splitSearchQuery } from "./query_trees.ts";

type SearchQuery = words.SearchQuery;
const to = (id: string) => RichTextStore.createRichTextWithSingleReferenceFromId(id);
/** References are written {id}. */
const rich = (text: string): RichText => text.split(/\{(\w+)\}/).flatMap((part, i) => (i % 2 ? to(part) : [part]));
/**
 * The way back from `rich`, so that canonical texts can be compared as strings.
 */
const plain = (text: RichText) =>
  text.map((item) => (typeof item === "string" ? item : `{${(item as any)._id}}`)).join("");
/**
 * Puts the prefix in front that the parser asks for; without it the rows would count as plain
 * words and give undefined.
 */
const parse = (text: string) => parseQueryTextToSearchQuery(rich(`query:${text}`));

const tag = (zibId: string): SearchQuery => ({ exp: "Expression", refType: "Tag", zibId });
const [a, b, c] = ["a", "b", "c"].map(tag) as [SearchQuery, SearchQuery, SearchQuery];

// The first row shows the binding: "a or b and (c)" is an And of the Or and c, and the brackets
// around it leave no trace in the tree. A "~" leaves the id out, as in the InDocument row. The
// word "TODAY" is recognised in capitals but kept as it was typed.
test.each<[string, SearchQuery]>([
  // As the portal's query is joined with its filter and with the property that it belongs to.
  [" ( #{a} or #{b} and ( #{c}) )", { exp: "And", exps: [{ exp: "Or", exps: [a, b] }, c] }],
  [
    ' ( #{a} and ({s} slot single_select is "x"))',
    {
      exp: "And",
      exps: [
        a,
        {
          exp: "GetSlot",
          slotZibId: "s",
          exps: { exp: "Expression", refType: "LegacySingleSelect", matcherType: "is", zibId: "x" },
        },
      ],
    },
  ],
  // Older forms.
  [
    'multi_select contains [ "x","y" ] ',
    { exp: "Expression", refType: "MultiSelect", matcherType: "contains", zibIds: ["x", "y"] },
  ],
  ['new_single_select is ["x"]', { exp: "Expression", refType: "SingleSelect", matcherType: "is", zibIds: ["x"] }],
  // As people type.
  ["#{a}and(#{b})", { exp: "And", exps: [a, b] }],
  ["not ^ ~", { exp: "Not", exp1: { exp: "Expression", refType: "InDocument" } }],
  [
    'date is "TODAY" "~"',
    { exp: "Expression", refType: "Date", matcherType: "is", dateRelativeMatcher: "TODAY", optionalDate: "~" },
  ],
])("reads%s", (text, query) => {
  expect(parse(text)).toEqual(query);
});

// Refused are a sign without its reference, two conditions without a word between them, an "and"
// without a second member, open brackets and quotes, a reference inside quotes, an unknown card
// field and a matcher without its text.
test.each([
  "#",
  "#{a} #{b}",
  "#{a} and",
  "(#{a}",
  'contains "x',
  'contains "{a}"',
  "card Size checkbox is checked",
  "isNot",
])("refuses %s", (text) => {
  // Checks only the part of the message that all failures share, not the place or what was
  // expected.
  expect(() => parse(text)).toThrow("This query can't be read");
});

test("words to search for and an empty query are no queries", () => {
  // Plain words lack the prefix, and the other text has nothing behind it. Both give undefined
  // instead of throwing.
  expect([parseQueryTextToSearchQuery(["tea"]), parse("  ")]).toEqual([undefined, undefined]);
});

test("every tree is read back from its text as it was, also after the text was stored", () => {
  // Half of the texts are made of signs that mean something in the query language, since quotes,
  // brackets and "~" must survive inside quotes. The others are arbitrary strings.
  const text = fc.oneof(fc.string({ unit: fc.constantFrom('"', " ", "(", ")", "~", "a", "é") }), fc.string());
  const id = fc.constantFrom("x", "y", "z");
  // An undefined entry is an option that hasn't been chosen. It is written as "~" and has to keep
  // its place in the list.
  const ids = fc.array(fc.option(id, { nil: undefined }), { maxLength: 3 });
  // Takes the words from the enums themselves, so that a new word is tested without a change here.
  const of = (values: object) => fc.constantFrom(...Object.values(values));
  // Makes only conditions that their text can carry in full. The writer fills in a missing matcher
  // and writes an empty number as "0", so such conditions would come back different from what was
  // given. A slot condition without a value is fine, because the value is written as "~" and left
  // out again when read.
  const condition = fc
    .oneof(
      fc.record({ refType: fc.constantFrom("Reference", "Tag", "TagWithoutInheritance", "Portal"), zibId: id }),
      fc.record({ refType: fc.constantFrom("Connection", "IsDescendantOf", "InDocument") }),
      fc.record({ refType: fc.constant("ZibType"), zibType: of(words.ZibTypeWord) }),
      fc.record({ refType: fc.constant("Text"), matcherType: of(words.TextMatcherType), text }),
      fc.record({
        refType: fc.constant("Number"),
        matcherType: of(words.NumberMatcherType),
        text: fc.constantFrom("5", '5"'),
      }),
      fc.record({ refType: fc.constant("HasPowerupSlotValue"), powerupCode: id, slotCode: id }),
      fc.record({
        refType: fc.constant("Date"),
        matcherType: fc.constant("isBetween"),
        date: id,
        optionalDateRelativeMatcher: of(words.RelativeDateWord),
      }),
      fc.record({
        refType: fc.constant("Date"),
        matcherType: fc.constant("isRelativeToToday"),
        relativeDateModifier: of(words.RelativeDateModifier),
        relativePeriodOffset: fc.nat(),
        relativeDatePeriod: of(words.RelativeDatePeriod),
      }),
      fc.record({ refType: fc.constant("Object"), value: of(words.ObjectMatcherValue) }),
      fc.record({ refType: fc.constant("Checkbox"), value: of(words.CheckboxMatcherValue) }),
      fc.record({
        refType: fc.constant("MultiSelect"),
        matcherType: fc.constantFrom("contains", "doesNotContain"),
        zibIds: ids,
      }),
      fc.record({ refType: fc.constant("SingleSelect"), matcherType: fc.constantFrom("is", "isNot"), zibIds: ids }),
      fc.record({
        refType: fc.constantFrom("SingleSelect", "LegacySingleSelect"),
        matcherType: fc.constant("isEmpty"),
      }),
    )
    .map((fields) => ({ exp: "Expression", ...fields }));
  // Conditions stand first because the library leans towards the first choice as trees get deeper,
  // and tries it when it shrinks a failure. Lists of no or one member are wanted too: they are the
  // groups written with "all" and "any".
  const { tree } = fc.letrec((tie) => ({
    tree: fc.oneof(
      { depthSize: "small", withCrossShrink: true },
      condition,
      fc.record({ exp: fc.constantFrom("And", "Or"), exps: fc.array(tie("tree"), { maxLength: 3 }) }),
      fc.record({ exp: fc.constant("Not"), exp1: tie("tree") }),
      fc.record({ exp: fc.constant("GetSlot"), slotZibId: id, exps: tie("tree") }),
      fc.record({ exp: fc.constant("GetCardInfo"), cardField: of(words.CardInfoField), exp1: tie("tree") }),
    ),
  }));
  fc.assert(
    fc.property(tree, (given) => {
      const stored = RichTextStore.clean(["query:", ...searchQueryToText(given as SearchQuery)]);
      // The writer leaves out "query:", so it was put in front before this reading.
      expect(parseQueryTextToSearchQuery(stored)).toEqual(given);
      // As part of a longer one.
      const joined = ["query: (", ...RichTextStore.substring(stored, 6), " and ( #", ...to("c"), ") )"];
      // The 6 is the length of "query:", which must not stand inside the brackets. Only
      // readability is checked here: the outermost group is written without brackets, and the ones
      // added around it keep it together.
      expect(parseQueryTextToSearchQuery(RichTextStore.clean(joined))).toBeDefined();
    }),
  );
});

test("the same conditions in another order have the same canonical text", () => {
  const canonical = (text: string) => plain(canonicalSearchQueryText(rich(text)));
  // Members are put in a fixed order, and the empty "all()" drops out because it adds no
  // condition.
  expect(canonical("query: #{b} and (#{a} or #{c}) and all()")).toBe(canonical("query: (#{c} or #{a}) and #{b}"));
  // An And directly within an And is merged into the outer one.
  expect(canonical("query: #{a} and (#{b} and #{c})")).toBe(canonical("query: #{a} and #{b} and #{c}"));
  // A group with one member gives way to that member, and the result comes without "query:".
  expect(canonical("query: all ( #{a} )")).toBe(" #{a}");
  // What can't be read is returned as it was, prefix included, instead of throwing.
  expect(canonical("query: nonsense")).toBe("query: nonsense");
});

test("a filter is split into conditions for chips and groups for the query builder", () => {
  const group: SearchQuery = { exp: "Or", exps: [b, c] };
  expect(splitSearchQuery({ exp: "And", exps: [a, group] })).toEqual({
    simpleQuery: { exp: "And", exps: [a] },
    advancedQuery: group,
  });
  // A single condition gets an And around it, so the simple part has the same shape as with
  // several, and no advanced part is expected.
  expect(splitSearchQuery(a)).toEqual({ simpleQuery: { exp: "And", exps: [a] } });
});

test("a query without a filled-in condition is empty", () => {
  // The slot counts as filled in although the condition inside it is the placeholder.
  const slot: SearchQuery = { exp: "GetSlot", slotZibId: "s", exps: EMPTY_FILTER_EXPRESSION };
  // Emptiness reaches through groups: neither the placeholder nor an Or without members counts as
  // a condition.
  const empty: SearchQuery = { exp: "And", exps: [EMPTY_FILTER_EXPRESSION, { exp: "Or", exps: [] }] };
  expect([empty, a, slot].map(queryIsEmpty)).toEqual([true, false, false]);
});

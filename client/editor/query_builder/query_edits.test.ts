/*
 * Checks the functions that reshape and prune a query tree, the words that conditions are built
 * from, and the reading of plain text as a query. The cases build small trees by hand and compare
 * the results, without a portal or a user interface.
 */
import { expect, test } from "vitest";
import type { NumberMatcherType, SearchQuery } from "#client/records/search_query.ts";
import { queryExpressionDefinitions } from "#client/search/query/query_expressions.ts";
import { takesValue, withWord, wordIn, wordsOf } from "./condition_words.ts";
import { queryOfWords } from "./portal_query.ts";
import { findsNotes, toRoot, withColumnInside, withoutBlanks, withoutBounds, withoutColumn } from "./query_edits.ts";

const text: SearchQuery = { exp: "Expression", refType: "Text", text: "energy" };
const inDocument: SearchQuery = { exp: "Expression", refType: "InDocument", zibId: "d" };
const all = (...exps: SearchQuery[]): SearchQuery => ({ exp: "And", exps });

test.each<[string, SearchQuery, SearchQuery]>([
  ["one condition", text, all(text)],
  ["a negated one", { exp: "Not", exp1: text }, all(text)],
  ["a group", { exp: "Or", exps: [text] }, { exp: "Or", exps: [text] }],
  ["a column", { exp: "GetSlot", slotZibId: "s", exps: text }, { exp: "GetSlot", slotZibId: "s", exps: text }],
])("%s at the root is stored so that it can be added to", (_, query, root) => {
  // Only the tree is compared. In the negated case the "Not" itself is dropped, which toRoot
  // reports through wasNegated.
  expect(toRoot(query).root).toEqual(root);
});

test("a group of conditions on one column has a row for each of them", () => {
  const onColumn = (exps: SearchQuery): SearchQuery => ({ exp: "GetSlot", slotZibId: "s", exps });
  const group = onColumn({ exp: "Or", exps: [text, { exp: "Not", exp1: inDocument }] });
  // The "Not" moves from inside the column to outside it, so each row is a condition on the
  // column, negated or not.
  const rows = [onColumn(text), { exp: "Not", exp1: onColumn(inDocument) }];
  expect(withColumnInside(group)).toEqual({ exp: "Or", exps: rows });
});

// An "And" finds notes if one member does. "InDocument" is secondary and a "Not" counts as false,
// so the last case has no member that finds any.
test.each<[string, SearchQuery, boolean]>([
  ["a text", all(text), true],
  ["a blank text", all({ exp: "Expression", refType: "Text", text: " " }), false],
  ["only the place", all(inDocument), false],
  ["the place and a text", all(inDocument, text), true],
  ["what is not there", all({ exp: "Not", exp1: text }, inDocument), false],
])("people are told when a query can find nothing: %s", (_, query, finds) => {
  expect(findsNotes(query)).toBe(finds);
});

test("conditions that are not filled in yet ask nothing, also in a group of alternatives", () => {
  const tag: SearchQuery = { exp: "Expression", refType: "Tag" };
  const card: SearchQuery = { exp: "GetCardInfo", cardField: "DueDate", exp1: { exp: "Expression", refType: "Date" } };
  const isEmpty: SearchQuery = { exp: "Expression", refType: "Text", matcherType: "isEmpty", text: "" };
  const group: SearchQuery = { exp: "Or", exps: [tag, text, { exp: "Not", exp1: tag }] };
  // The first "Or" loses the blank tag and the "Not" around it, and keeps the text. The "Or" with
  // only a blank tag and the card without a date vanish. "isEmpty" takes no value, so its empty
  // text does not make it blank.
  expect(withoutBlanks(all(group, { exp: "Or", exps: [tag] }, card, isEmpty))).toEqual(
    all({ exp: "Or", exps: [text] }, isEmpty),
  );
  expect(withoutBlanks(all(tag))).toEqual(all());
});

test("a query asks nothing of a column that is gone", () => {
  const ofColumn = (slotZibId: string): SearchQuery => ({ exp: "GetSlot", slotZibId, exps: text });
  const query = all(ofColumn("gone"), { exp: "Or", exps: [ofColumn("kept"), { exp: "Not", exp1: ofColumn("gone") }] });
  // The "Not" goes with its content, and the "Or" stays a group though it has one member left.
  expect(withoutColumn(query, "gone")).toEqual(all({ exp: "Or", exps: [ofColumn("kept")] }));
});

test("a new row gets the number that a filter names, and none that would only be within its bounds", () => {
  const amount = (matcherType?: NumberMatcherType): SearchQuery => ({
    exp: "GetSlot",
    slotZibId: "amount",
    exps: { exp: "Expression", refType: "Number", text: "50", matcherType },
  });
  // Only "is" names one number: "is not 50" is met by 49, and so is the negated "is 50". Without a
  // matcherType the word counts as "is".
  const bounds = [amount("greaterThan"), amount("isNot"), { exp: "Not", exp1: amount("is") } as const];
  expect(withoutBounds(all(text, ...bounds, amount("is"), amount()))).toEqual(all(text, amount("is"), amount()));
});

test("each condition can say every word of its kind", () => {
  for (const { expressionType, defaultExpression } of queryExpressionDefinitions) {
    if (defaultExpression.exp !== "Expression") continue;
    const words = wordsOf(expressionType).map(({ value }) => value);
    // Setting a word and reading it back must give the same word, as the word menu marks its
    // selected option by it.
    expect(words.map((word) => wordIn(withWord(defaultExpression, word)))).toEqual(words);
    if (words.length > 0) expect(words).toContain(wordIn(defaultExpression));
    if (words.includes("isEmpty")) expect(takesValue(withWord(defaultExpression, "isEmpty"))).toBe(false);
  }
});

test("words that a portal looks for become conditions, and what can't be read none", () => {
  expect(queryOfWords(["energy in ", { i: "q", _id: "cell" }])).toEqual(
    all(
      { exp: "Expression", refType: "Text", matcherType: "contains", text: "energy in" },
      { exp: "Expression", refType: "Reference", zibId: "cell" },
    ),
  );
  // Text in the query language is not taken as plain words, even when it can't be parsed.
  expect(queryOfWords(["query: (("])).toBeUndefined();
});

/*
 * Pins down how the card table picks and orders its cards. The first two tests call plain
 * functions with made-up filters and values. The third sends notes and cards through a test
 * server, opens the model a second time and then takes the table's own path: load the list, sort
 * it by a column, fetch the cards by number.
 */
import { expect, test } from "vitest";
import { closeModels, openModel } from "#client/model/test_model.ts";
import { type RichText, RichTextElementKind } from "#client/records/rich_text.ts";
import type { SearchQuery } from "#client/records/search_query.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";
import { asksForDisabledCards, getDefaultCardTableFilter, queryOfFilter } from "./card_filter.ts";
import { rankOf } from "./card_list.ts";

const isOn: SearchQuery = {
  exp: "GetCardInfo",
  cardField: "IsEnabled",
  exp1: { exp: "Expression", refType: "Checkbox", value: "checked" },
};

test("the fields of the filter become one query, and none where the graph can answer alone", () => {
  const filter = getDefaultCardTableFilter();
  const blank: SearchQuery = { exp: "And", exps: [{ exp: "Expression", refType: "Text", text: "" }] };
  // Nothing here needs a query: documents and the sort "due" are left to the graph, a single space
  // splits into no words, and a query whose only text is empty is dropped.
  expect(queryOfFilter({ ...filter, documents: ["a"], quickFilter: "due", search: " ", query: blank })).toBeUndefined();
  expect(
    queryOfFilter({ ...filter, search: " cell  wall ", tags: ["t"], query: isOn, quickFilter: "struggling" }),
  ).toEqual({
    exp: "And",
    exps: [
      { exp: "Expression", refType: "Tag", zibId: "t" },
      { exp: "Expression", refType: "Text", text: "cell", matcherType: "contains" },
      { exp: "Expression", refType: "Text", text: "wall", matcherType: "contains" },
      isOn,
      expect.objectContaining({ cardField: "IsLeech" }),
    ],
  });
  // The search goes down through Or and Not to the condition on IsEnabled. The Not changes
  // nothing: whoever asks for cards that are off asks about it too.
  expect(asksForDisabledCards({ exp: "Or", exps: [{ exp: "Not", exp1: isOn }] })).toBe(true);
  expect(asksForDisabledCards(blank)).toBe(false);
});

test("values are ranked by size and by the alphabet", () => {
  // Compared as texts, 10 and 100 would come before 9.
  expect([...rankOf(new Set([10, 9, 100])).keys()]).toEqual([9, 10, 100]);
  // The empty text gets no rank at all, 9 comes before 10 within a text, and Ä sorts beside A
  // instead of after z.
  expect([...rankOf(new Set(["zebra", "", "Äpfel", "Question 10", "Question 9"])).keys()]).toEqual([
    "Äpfel",
    "Question 9",
    "Question 10",
    "zebra",
  ]);
});

test("right after a start, cards that begin with a link stand where its name belongs", async () => {
  const server = await TestServer.start();
  const start = async () => {
    const model = await openModel(server);
    (await import("#client/cards/provide_cards.ts")).provideCards();
    return model;
  };
  const { createZib, flush } = await start();
  const linkTo = (_id: string): RichText => [{ i: RichTextElementKind.ZIB, _id }];
  for (const name of ["Zeta", "Alpha"]) await createZib("userA", { _id: name, key: [name] });
  // Made in the reverse of the expected order, so that the order of creation can't pass for a
  // sorted list.
  for (const [_id, key] of Object.entries({ last: linkTo("Zeta"), middle: ["Middle"], first: linkTo("Alpha") }))
    await (await createZib("userA", { _id, key, value: ["answer"] })).ensureCardsExistForZib();
  await flush();
  await start();
  const { loadCardTableCards, sortCards } = await import("./card_list.ts");
  const { cardTableColumns } = await import("./card_columns.tsx");
  const { Cards } = await import("#client/cards/card/card_collection.ts");
  const { signal } = new AbortController();
  const listing = { knowledgeBaseId: "userA", filter: getDefaultCardTableFilter(), signal, onFound() {} };
  const { key: column, sortsBy } = cardTableColumns()[0]!;
  const order = { column, by: sortsBy!, isDescending: false };
  const sorted = await sortCards("userA", (await loadCardTableCards(listing))!, order, signal);
  const cards = await Cards("userA").findManyFromNumberIdsAsync([...sorted!.cards]);
  // By the names behind the links: Alpha, Middle, Zeta.
  expect(cards.map(({ zibId }) => zibId)).toEqual(["first", "middle", "last"]);
  await closeModels();
  await server.stop();
});

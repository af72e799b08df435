/*
 * Runs the listing, tagging and ordering of cards against one small graph that each test builds
 * afresh. Cards are picked by document, then narrowed or sorted as number ids, and turned back
 * into names for comparison. Expected orders depend on the sequence in which the cards are
 * declared below.
 */
import { expect, test } from "vitest";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { makeGraph, type TestCard } from "../test_graph.ts";
import type { CardOrder } from "./card_list.ts";

const DAY = 86_400_000;
const now = currentTimeMs();

/**
 * Each card stands for one case. "off" is long overdue but inactive, "to be edited" is inactive
 * yet counts as enabled through its line's powerup, and the last card names a line the graph
 * doesn't hold, so no list has it.
 */
const cards: Record<string, TestCard> = {
  late: { zibId: "line", nextTime: now - 3 * DAY, lastRepetitionTime: now - 9 * DAY },
  stale: { zibId: "line", nextTime: now - 9 * DAY, lastRepetitionTime: now - 20 * DAY, staleTime: now - DAY },
  "next week": { zibId: "below", nextTime: now + 7 * DAY, lastRepetitionTime: now - DAY },
  new: { zibId: "below", nextTime: now - DAY, isNew: true },
  "to be learnt": { zibId: "line", nextTime: now - DAY, isNotYetLearned: true },
  off: { zibId: "line", nextTime: now - 5 * DAY, isActive: false },
  "to be edited": { zibId: "edited", nextTime: now - DAY, isActive: false, lastRepetitionTime: now - 2 * DAY },
  "no longer made": { zibId: "line", nextTime: now - DAY, isActive: false, isWanted: false },
  elsewhere: { zibId: "other", nextTime: now - 2 * DAY, lastRepetitionTime: now - 3 * DAY },
  "of a removed line": { zibId: "removed" },
};

async function makeList() {
  const { graph } = await makeGraph(
    {
      document: {},
      line: { parent: "document", tags: ["verb"] },
      below: { parent: "line", tags: ["noun", "verb"] },
      edited: { parent: "document", powerups: [BuiltInPowerupCode.EditLater] },
      other: { tags: ["noun"] },
      noun: {},
      verb: {},
    },
    cards,
  );
  const namesOf = async (list: Uint32Array) => graph.cardIdToNumberIdMapper.getPresentStringIdsAsync([...list], "test");
  const [document, line] = await graph.zibIdToNumberIdMapper.getPresentNumberIdsAsync(["document", "line"]);
  return { graph, namesOf, document: document!, line: line! };
}

// Under the document, "verb" gets seven cards, five from "line" and two from "below", against two
// for "noun". The Edit Later powerup is left out.
test("the tags of listed cards come with that of most cards first", async () => {
  const { graph, document } = await makeList();
  const tags = graph.tagsOfCards(graph.cardsToList([document]));
  expect(await graph.zibIdToNumberIdMapper.getPresentStringIdsAsync(tags, "test")).toEqual(["verb", "noun"]);
});

test("the cards of documents are counted by their sorts, each card once", async () => {
  const { graph, namesOf, document, line } = await makeList();
  expect(graph.cardsToList([])).toHaveLength(9);
  // "line" lies within "document", so its cards are reached twice but must be listed once: 6
  // enabled, 1 disabled and 1 deleted make 8.
  const ofDocument = graph.cardsToList([document, line]);
  const all = graph.listCards(ofDocument, { withDisabled: true });
  expect(all).toMatchObject({
    enabled: 6,
    disabled: 1,
    deleted: 1,
    counts: { due: 3, new: 1, stale: 1, notYetLearned: 1, disabled: 1 },
  });
  expect(all.cards).toHaveLength(8);
  expect(graph.masteryLevelsOf(all.cards)).toMatchObject({ Stale: 1, NotYetLearned: 1 });
  const enabled = ["late", "stale", "next week", "new", "to be learnt", "to be edited"];
  expect(await namesOf(graph.listCards(ofDocument, {}).cards)).toEqual(enabled);
  const cases = { due: ["late", "stale", "new"], stale: ["stale"], new: ["new"], disabled: ["off"] } as const;
  for (const [sort, expected] of Object.entries(cases)) {
    const listed = graph.listCards(ofDocument, { sort: sort as keyof typeof cases });
    expect(await namesOf(listed.cards), sort).toEqual(expected);
    // Counts are taken before the sort narrows the list, so they stay the same whichever sort is
    // asked for.
    expect(listed.counts).toEqual(all.counts);
  }
});

// "new" and "to be learnt" are due at the same moment and keep their given order in both
// directions, since the sort is stable. For intervals, "stale" has 11 days, "next week" 8 and
// "late" 6, while cards never practised have none and go last.
test("cards stand in order, those without a value last in both directions", async () => {
  const { graph, namesOf } = await makeList();
  const some = graph.cardsToList([]).slice(0, 6);
  const cases: [CardOrder, boolean, string[]][] = [
    ["due", false, ["stale", "late", "new", "to be learnt", "next week", "off"]],
    ["due", true, ["next week", "new", "to be learnt", "late", "stale", "off"]],
    ["interval", true, ["stale", "next week", "late", "new", "to be learnt", "off"]],
    ["lastPracticed", false, ["stale", "late", "next week", "new", "to be learnt", "off"]],
  ];
  for (const [order, isDescending, expected] of cases)
    expect(await namesOf(graph.cardsInOrder(some, order, isDescending)), `${order} ${isDescending}`).toEqual(expected);
});

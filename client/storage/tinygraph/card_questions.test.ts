/*
 * Builds a small graph for each test and checks which cards are due, in which order they come and
 * how they are counted. Times are offsets from one `now`, read after the clock was set, so the
 * expected results do not depend on the hour of the run. The names of Zibs and cards serve as
 * their string ids, and `numberOf` turns the name of a Zib into the number that questions about a
 * single deck, exam or note take.
 */
import { expect, test, vi } from "vitest";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { RichTextElementKind } from "#client/records/rich_text.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { DeckActiveStatus } from "./graph_codes.ts";
import type { RulesOfToday } from "./queries/queue.ts";
import { makeGraph, type TestCard, type TestZib } from "./test_graph.ts";
import { KeptSlot } from "./zib_document.ts";

// Late in the evening, what is due in some hours is no longer due today.
vi.hoisted(() => vi.useFakeTimers({ now: new Date().setHours(10), toFake: ["Date"] }));

const { Slot, SuperPrivate } = BuiltInPowerupCode;
const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;
/**
 * `vi.hoisted` runs before the imports, so modules that read the clock while they load see ten
 * o'clock as well. Nine hours from here is then still the same evening.
 */
const now = currentTimeMs();

const deck = (status: string, parent?: string): TestZib => ({
  parent,
  powerups: [BuiltInPowerupCode.Deck],
  slots: { [KeptSlot.DECK_STATUS]: status },
});
/** Answered long ago, next due after that time from now. */
const due = (zibId: string, after: number, card: TestCard = {}): TestCard => ({
  zibId,
  nextTime: now + after,
  lastRepetitionTime: now - 9 * DAY,
  ...card,
});

test("today's cards come by the status of their decks, oldest first, with new and stale ones where they are wanted", async () => {
  const { graph } = await makeGraph(
    {
      exam: deck("Exam"),
      active: deck("Active"),
      kept: deck("Maintaining", "active"),
      free: {},
      "line of active": { parent: "active" },
    },
    {
      "free 1": due("free", -9 * DAY),
      "kept but in active": due("kept", -8 * DAY),
      "active 2": due("line of active", -2 * DAY),
      "active 1": due("active", -3 * DAY),
      "active new": due("active", -DAY, { isNew: true, lastRepetitionTime: 0 }),
      "active stale": due("active", -4 * DAY, { staleTime: now - DAY }),
      "exam 1": due("exam", -HOUR),
      "not today": due("exam", DAY),
      off: due("exam", -DAY, { isActive: false }),
      "to be learnt first": due("exam", -DAY, { isNotYetLearned: true }),
      "card of a removed Zib": due("removed", -DAY),
    },
  );
  // `kept` is in Maintaining, but its parent is active, so its card ranks among the active ones
  // and, eight days overdue, leads them.
  const regular = ["kept but in active", "active 1", "active 2"];
  // Each row holds the mode for new cards, the mode for stale ones, the ids to leave out and the
  // expected list. The deck's rank goes before age: `free 1` is nine days overdue and still comes
  // last. "mixed" does not sort by time: `active new`, one day overdue, stands before `active 2`,
  // which is two days overdue.
  const cases: [string, string, string[], string[]][] = [
    ["excluded", "excluded", [], ["exam 1", ...regular, "free 1"]],
    ["last", "first", [], ["exam 1", "active stale", ...regular, "active new", "free 1"]],
    ["first", "last", [], ["exam 1", "active new", ...regular, "active stale", "free 1"]],
    ["mixed", "excluded", ["exam 1"], ["kept but in active", "active 1", "active new", "active 2", "free 1"]],
  ];
  for (const [newCards, staleCards, ignored, expected] of cases) {
    const cards = await graph.todaysCards(20, newCards, staleCards, false, ignored);
    expect(cards, `new ${newCards}, stale ${staleCards}`).toEqual(expected);
  }
  expect(await graph.todaysCards(2, "last", "last", false, [], [DeckActiveStatus.InAnyExam])).toEqual(
    regular.slice(0, 2),
  );
  // A shuffled order cannot be foretold, so only the number is checked: one exam card, three
  // regular, one new, one stale and one free. The other four are not due, switched off, to be
  // learnt first or without a Zib.
  expect(await graph.todaysCards(20, "last", "last", true)).toHaveLength(7);
});

test("a day has room for so many new and stale cards, but for those of exams and what was answered today", async () => {
  const { graph, numberOf } = await makeGraph(
    {
      exam: deck("Exam"),
      active: deck("Active"),
      free: {},
      hidden: { powerups: [SuperPrivate] },
      column: { powerups: [Slot, SuperPrivate] },
      cell: { parent: "free", key: [{ i: RichTextElementKind.ZIB, _id: "column" }] },
    },
    {
      "exam new": due("exam", -HOUR, { isNew: true, lastRepetitionTime: 0 }),
      "forgotten today": due("free", -HOUR, { isNew: true, lastRepetitionTime: now - 1 }),
      "active new": due("active", -HOUR, { isNew: true, lastRepetitionTime: 0 }),
      "new 1": due("free", -3 * HOUR, { isNew: true, lastRepetitionTime: 0 }),
      "new 2": due("free", -2 * HOUR, { isNew: true, lastRepetitionTime: 0 }),
      "stale 1": due("free", -5 * DAY, { staleTime: now - DAY, lastRepetitionTime: now - 9 * DAY }),
      "stale 2": due("free", -4 * DAY, { staleTime: now - DAY, lastRepetitionTime: now - 9 * DAY }),
      // Not shown, it takes no other's room.
      "hidden new": due("hidden", -9 * HOUR, { isNew: true, lastRepetitionTime: 0 }),
      "hidden value": due("cell", -9 * HOUR, { isNew: true, lastRepetitionTime: 0 }),
    },
  );
  // The two places for new cards go to `active new` and `new 1`, the one for stale cards to `stale
  // 1`, so `new 2` and `stale 2` are held back. `exam new` and `forgotten today` use up no place.
  const rules: RulesOfToday = {
    exams: [{ zib: numberOf("exam"), part: "open" }],
    limits: { fresh: 2, stale: 1 },
    hidesPrivate: true,
  };
  const cards = (ignored: string[]) => graph.todaysCards(20, "last", "last", false, ignored, [], rules);
  const visible = ["exam new", "active new", "stale 1", "new 1", "forgotten today"];
  // The queue still hands out the two hidden cards, while the counts below leave them out: the
  // five visible ones are 1 + 1 + 3.
  expect((await cards([])).toSorted()).toEqual([...visible, "hidden new", "hidden value"].toSorted());
  expect(await graph.cardsOfToday(rules)).toEqual({
    exams: [1],
    studied: 1,
    others: 3,
    heldBack: { fresh: 1, stale: 1 },
  });
  // What the queue has already takes its place.
  const taken = ["new 2", "stale 2", "hidden new", "hidden value"];
  // `new 2` fills one of the two places for new cards and `active new` the other, so `new 1` drops
  // out; `stale 2` fills the only stale place. If the hidden cards counted as well, `active new`
  // would be missing too.
  expect(await cards(taken)).toEqual(["exam new", "active new", "forgotten today"]);
  expect(await graph.cardsOfToday(rules, now, taken)).toMatchObject({ exams: [1], studied: 1, others: 1 });
});

test("an exam has its cards for the whole day while its part is open, the earlier of two those of both, and none once it is left", async () => {
  const { graph, numberOf } = await makeGraph(
    { late: deck("Exam"), soon: deck("Exam", "late"), free: {} },
    {
      "late now": due("late", -HOUR),
      "late tonight": due("late", 9 * HOUR),
      "both now": due("soon", -HOUR),
      "both tonight": due("soon", 9 * HOUR),
      "free tonight": due("free", 9 * HOUR),
    },
  );
  type Part = RulesOfToday["exams"][number]["part"];
  // Passes `soon` first, and the counts come back in that same order.
  const numbers = async (soon: Part, late: Part) => {
    const exams = [
      { zib: numberOf("soon"), part: soon },
      { zib: numberOf("late"), part: late },
    ];
    return (await graph.cardsOfToday({ exams, limits: { fresh: 9, stale: 9 }, hidesPrivate: false })).exams;
  };
  // `soon` lies inside `late`, so its two cards belong to both exams but count only for the one
  // listed first. Tonight's cards are included because both parts are open.
  expect(await numbers("open", "open")).toEqual([2, 2]);
  // Once its part is done, `soon` keeps only what is due now. `both tonight` does not pass on to
  // `late`, which stays at 2.
  expect(await numbers("done", "open")).toEqual([1, 2]);
  // An exam that was left has nothing, and `both now` does not move over to `late` either, which
  // counts `late now` alone.
  expect(await numbers("left", "done")).toEqual([0, 1]);
});

test("however few cards are wanted, they are the first of all", async () => {
  const kinds: TestCard[] = [{}, { isNew: true }, { staleTime: now - DAY }];
  // The 90 cards share 50 different ages, so some are tied: cards 3 and 53 are both plain, in
  // `free` and 12 hours overdue. Such ties have to fall the same way for every limit.
  const cards = Object.fromEntries(
    Array.from({ length: 90 }, (_, index) => [
      `card ${index}`,
      due(index % 4 === 0 ? "active" : "free", -(((index * 37) % 50) + 1) * HOUR, kinds[index % 7] ?? {}),
    ]),
  );
  const { graph } = await makeGraph({ active: deck("Active"), free: {} }, cards);
  for (const newCards of ["first", "last", "mixed", "excluded"]) {
    for (const staleCards of ["first", "last", "mixed", "excluded"]) {
      // A limit above the 90 cards gives the full order, against which the shorter lists are
      // compared.
      const all = await graph.todaysCards(1000, newCards, staleCards, false);
      for (const limit of [1, 5, 23, 60]) {
        const first = await graph.todaysCards(limit, newCards, staleCards, false);
        expect(first, `${limit} with new ${newCards}, stale ${staleCards}`).toEqual(all.slice(0, limit));
      }
    }
  }
});

test("a card counts as due until the end of a day, unless it waits for a step of the same day", async () => {
  const cases: [string, TestCard, boolean][] = [
    ["overdue", due("deck", -DAY), true],
    ["later today", due("deck", 5 * HOUR), true],
    ["after the day", due("deck", 7 * HOUR), false],
    ["answered just now, back soon", due("deck", 10 * MINUTE, { lastRepetitionTime: now }), true],
    ["answered just now, back in an hour", due("deck", HOUR, { lastRepetitionTime: now }), false],
    ["off", due("deck", -DAY, { isActive: false }), false],
    ["to be learnt first", due("deck", -DAY, { isNotYetLearned: true }), false],
  ];
  const cards = Object.fromEntries(cases.map(([name, card]) => [name, card]));
  const { graph, numberOf } = await makeGraph({ deck: {} }, cards);
  // The day's end is passed in milliseconds, the limit for steps of the same day in seconds. A
  // card just answered is in when it returns within 15 minutes, but out when it returns in an
  // hour, although the day lasts six more.
  const inQueue = await graph.getCardsInDeck(numberOf("deck"), true, false, now + 6 * HOUR, (now + 15 * MINUTE) / 1000);
  expect(inQueue).toEqual(cases.filter(([, , isDue]) => isDue).map(([name]) => name));
});

test("a deck is to be practised next when more cards than were due before are due", async () => {
  const hours = [5, 3, 9, 3, 1, 7, 3, 8, 2, 9];
  const { graph, numberOf } = await makeGraph(
    { deck: {} },
    Object.fromEntries(hours.map((hour, index) => [`card${index}`, due("deck", 0, { nextTime: hour * HOUR })])),
  );
  // The extra entry makes eleven questions for ten cards. With 0 already due the answer is the
  // earliest time, hour 1; with 2 it is the third, hour 3; with 10 there is no further card, hence
  // `undefined`.
  const next = [...hours, 0].map((_, alreadyDue) => graph.deckNextPracticeTime(numberOf("deck"), alreadyDue));
  expect(next).toEqual([...hours.sort((one, other) => one - other).map((hour) => hour * HOUR), undefined]);
});

test("a card builds on what its note refers to, the deepest first, and on nothing that is far away", async () => {
  const naming = (...ids: string[]): TestZib => ({ key: ids.map((_id) => ({ i: RichTextElementKind.ZIB, _id })) });
  const chain = Array.from({ length: 300 }, (_, i) => `link ${i}`);
  const { graph, numberOf } = await makeGraph(
    {
      cell: {},
      wall: naming("cell"),
      water: naming("wall", "not due"),
      "not due": naming("salt"),
      salt: naming("water"),
      ...Object.fromEntries(chain.map((id, i) => [id, i > 0 ? naming(chain[i - 1]!) : {}])),
    },
    Object.fromEntries(["cell", "wall", "water", "salt", ...chain].map((id) => [`card of ${id}`, due(id, -DAY)])),
  );
  const dependenciesOf = (id: string) => graph.getOrderedDueCardDependenciesAsync(numberOf(id));
  // `wall` leads to `cell`, which therefore comes first. `not due` has no card and is left out,
  // yet the walk goes on through it to `salt`. `salt` refers back to `water`, and that circle must
  // neither hang the walk nor list `water` itself.
  expect(await dependenciesOf("water")).toEqual(["cell", "wall", "salt"]);
  const ofLast = await dependenciesOf(chain.at(-1)!);
  // The walk keeps the 200 nearest notes, so `link 299` gets `link 99` to `link 298`, farthest
  // first. The slice takes its length from the answer, so the test does not depend on the exact
  // limit.
  expect(ofLast).toEqual(chain.slice(-1 - ofLast.length, -1));
  // Without this, the line above would also hold if the whole chain came back.
  expect(ofLast.length).toBeLessThan(chain.length - 1);
});

/*
 * Pins the named terms of the ranking's cost to exact numbers, so that a changed weight shows in
 * the term it belongs to. Plain rows go through a `SearchInfoReader`, and a row that lists another
 * as its parent takes that one's text as words above. One fixed time is both the creation time and
 * the query's present, so age adds no cost. The last case compares whole costs instead.
 */
import { expect, test } from "vitest";
import { ZibType } from "#client/records/stored_codes.ts";
import { makeRankedQuery, rankSearchMatch } from "./ranking.ts";
import { SearchFlag, SearchInfoReader, type StoredRow } from "./stored_rows.ts";

const now = Date.UTC(2026, 0, 1);
const row = (x: number, key: string, fields: Partial<StoredRow> = {}): StoredRow => ({
  x,
  zib: `z${x}`,
  alias: null,
  parent: 0,
  type: ZibType.CONCEPT,
  powerup: null,
  flags: 0,
  depth: 0,
  created: now,
  refs: 0,
  tagged: 0,
  freq: 0,
  freq_time: 0,
  bucket: 0,
  above: 0,
  key,
  value: "",
  aliases: null,
  ...fields,
});

/** The named terms of the last row. */
function costs(rows: StoredRow[], query: string) {
  const entry = new SearchInfoReader(rows).read(rows.at(-1)!);
  return rankSearchMatch(entry, makeRankedQuery(query, [], { now })).costBreakdown;
}

test("a name that is the query costs least", () => {
  expect(costs([row(1, "Photosynthesis")], "photosynthesis")).toMatchObject({
    static: -500 + "Photosynthesis".length,
    hasPrefixBonus: -100_000,
    exactKeyMatchBonus: -50_000,
    exactWordMatchBonus: -500,
    tokenMatchBonus: -10_000,
  });
});

// The parent says "biology", so one word counts as above: -6500 once. What is left, "exam", is
// compared with the key as a whole name. One level of depth adds the 400.
test("words above count when the rest is the name", () => {
  const document = row(1, "Biology", { flags: SearchFlag.DOCUMENT });
  expect(costs([document, row(2, "Exam", { parent: 1, depth: 1 })], "biology exam")).toMatchObject({
    hierarchicalBonus: -6500,
    hasPrefixBonus: -100_000,
    exactKeyMatchBonus: -50_000,
    static: 400 - 500 + "Exam".length,
  });
});

// A run of n words gives (n - 1)³ thousands: four in a row give 27, two separate pairs only 1 + 1.
test.each([
  ["one two", "one two", -1000],
  ["one two three", "the one two three", -8000],
  ["one two three four", "one two three four", -27_000],
  ["one two three four", "one two and three four", -2000],
])("%s in order in %s", (query, key, wordOrderBonus) => {
  expect(costs([row(1, key, { type: ZibType.DEFAULT_TYPE })], query)).toMatchObject({ wordOrderBonus });
});

// 4 uses fade to 2, and the bonus grows with the square root.
test("half of a note's use fades in 180 days", () => {
  const halfAYearAgo = now - 180 * 24 * 3_600_000;
  const { recFreqBonus } = costs([row(1, "Often used", { freq: 4, freq_time: halfAYearAgo })], "often");
  expect(recFreqBonus).toBeCloseTo(-1000 * Math.SQRT2);
});

// The two private-use characters enclose the reference's text. One query word in the key's own
// text, here "see", is enough to lift the penalty.
test("only a reference that holds the query counts far less than own text", () => {
  const named = row(1, "See \ue000Photosynthesis\ue001", { type: ZibType.DEFAULT_TYPE });
  expect(costs([named], "photo").onlyMatchRefsPenalty).toBe(200_000);
  expect(costs([named], "see photo").onlyMatchRefsPenalty).toBe(0);
});

test("however often it is used, what has only some of the words stands below what has all", () => {
  const query = makeRankedQuery("photosynthesis light", [], { now });
  const costOf = (stored: StoredRow) => rankSearchMatch(new SearchInfoReader([stored]).read(stored), query).cost;
  const oftenUsed = row(1, "Photosynthesis", { flags: SearchFlag.DOCUMENT, freq: 10_000, freq_time: now });
  const deep = row(2, `${"Light ".repeat(50)} and \ue000photosynthesis\ue001`, {
    type: ZibType.DEFAULT_TYPE,
    depth: 9,
  });
  // 10,000 uses earn 1000 · √10,000 = 100,000, far less than the million for the missing "light".
  expect(costOf(oftenUsed)).toBeGreaterThan(costOf(deep));
});

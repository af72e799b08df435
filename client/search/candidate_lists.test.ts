/*
 * Compares the costs of the six best search hits with those from ranking all rows of the index in
 * memory, for 100 queries over 20,000 generated notes. Costs are compared instead of notes, so two
 * notes of equal cost may change places.
 */
import { afterAll, expect, test } from "vitest";
import { closeModels } from "#client/model/test_model.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { ZibType } from "#client/records/stored_codes.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";
import { makeRankedQuery, rankSearchMatch } from "./ranking.ts";
import { SearchInfoReader, type StoredRow } from "./stored_rows.ts";
import { openSearch } from "./test_search.ts";

/** Enough for every common beginning to overfill the lists of candidates many times. */
const NUM_NOTES = 20_000;
const NUM_QUERIES = 100;
const DEEPEST = 12;

const server = await TestServer.start();
afterAll(async () => {
  await closeModels();
  await server.stop();
});

/**
 * A fixed seed gives the same notes and queries in each run. The product stays below 2^53, so the
 * remainder is exact: 7 becomes 337,897, which is about 0.00016 of the modulus.
 */
let seed = 7;
const random = () => (seed = (seed * 48_271) % 2_147_483_647) / 2_147_483_647;
const below = (count: number) => Math.floor(random() * count);
const syllables = "pho to syn the sis cell gen ex am bi o lo gy".split(" ");
const vocabulary = Array.from({ length: 400 }, () =>
  Array.from({ length: 2 + below(2) }, () => syllables[below(syllables.length)]).join(""),
);
/** Some are in every other line, most in few. */
const word = () => vocabulary[Math.floor(random() ** 3 * vocabulary.length)];
const words = (count: number) => Array.from({ length: count }, word).join(" ");

test("the first six hits cost what they would if every note were ranked", { timeout: 600_000 }, async () => {
  const app = await openSearch(server);
  const { knowledgeBaseId } = app;
  // As an import does.
  await app.deleteSearchCacheForKnowledgeBase(knowledgeBaseId);
  let path: ZibObject[] = [];
  for (let count = 0; count < NUM_NOTES; count++) {
    const isConcept = random() < 0.25;
    const fields = { key: [words(1 + below(isConcept ? 3 : 8))], ...(isConcept && { type: ZibType.CONCEPT }) };
    // Two in a hundred notes start a new tree. The others keep 1 to 12 notes of the last path and
    // go below the deepest of these, so a note has at most 12 ancestors.
    path = path.slice(0, random() < 0.02 ? 0 : 1 + below(DEEPEST));
    const parent = path.at(-1);
    path.push(await (parent ? app.createChildZib(parent, fields) : app.createZib(knowledgeBaseId, fields)));
  }
  await app.prepSearchCache(knowledgeBaseId);
  const rows = (await server.query("kessaro-userA", "SELECT * FROM search_row")) as unknown as StoredRow[];
  expect(rows).toHaveLength(NUM_NOTES);
  const reader = new SearchInfoReader(rows);
  const entries = rows.map((row) => reader.read(row));

  for (let count = 0; count < NUM_QUERIES; count++) {
    // Up to two whole words and then the first 1 to 8 letters of another, like a query that is
    // still being typed. Without whole words the text would begin with a space.
    const text = `${words(below(3))} ${word().slice(0, 1 + below(8))}`.trim();
    const query = makeRankedQuery(text, []);
    const best = entries
      .map((entry) => rankSearchMatch(entry, query))
      .filter(({ matchInfo }) => matchInfo.keyHasSearchText)
      .map(({ cost }) => cost)
      .sort((one, other) => one - other);
    const hits = await app.search(text, null, { knowledgeBaseId });
    // Notes grow older between the two.
    const expected = best.slice(0, 6).map((cost) => expect.closeTo(cost, 0));
    // A soft expectation lets the remaining queries run after a mismatch, and the text tells which
    // query it was.
    expect
      .soft(
        hits.map(({ cost }) => cost),
        text,
      )
      .toEqual(expected);
  }
});

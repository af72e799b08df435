/*
 * Drives `LookupSession` with fake searches, so no index is read. `slowSearch` holds answers back
 * where their timing counts. Tests that need something to happen during the wait take the promise
 * of `settled()` first and await it only afterwards.
 */
import { expect, test } from "vitest";
import type { SearchHit } from "./search_hits.ts";
import { LookupSession } from "./search_session.ts";

const hitFor = (query: string) => ({ type: "newZib", text: query }) as const;

/** Searches that end when the test says so. */
function slowSearch() {
  const asked: string[] = [];
  const answers: (() => void)[] = [];
  const search = (query: unknown) => {
    asked.push(query as string);
    return new Promise<SearchHit[]>((resolve) => answers.push(() => resolve([hitFor(query as string)])));
  };
  const answerNext = async () => {
    answers.shift()!();
    // A timer fires after the pending promise callbacks, so by then the session has stored the
    // hits and asked for its next query.
    await new Promise((resolve) => setTimeout(resolve));
  };
  return { asked, search, answerNext };
}

test("only the newest query gets its turn, and the old list stays until then", async () => {
  const { asked, search, answerNext } = slowSearch();
  const session = new LookupSession(search);
  for (const query of ["p", "ph", "pho"]) session.setQuery(query);
  // The first `setQuery` asks at once. "ph" is then overwritten by "pho" before the running search
  // ends, so it is never asked.
  expect(asked).toEqual(["p"]);
  await answerNext();
  expect(asked).toEqual(["p", "pho"]);
  expect(session.state.getNonReactive()).toMatchObject({ hits: [hitFor("p")], isSearching: true });
  const chosen = session.settled();
  await answerNext();
  expect(await chosen).toEqual([hitFor("pho")]);
});

test("who gives up while Enter waits for its results has chosen nothing, not a hit of the query before", async () => {
  const { search, answerNext } = slowSearch();
  const session = new LookupSession(search);
  session.setQuery("p");
  await answerNext();
  session.setQuery("pho");
  const chosen = session.settled();
  session.dispose();
  // `settled()` waits for the running search even after disposal, so without this answer it would
  // never resolve.
  await answerNext();
  expect(await chosen).toEqual([]);
});

test("a search that fails says so, and the next one works", async () => {
  let fails = true;
  const session = new LookupSession(async (query) => {
    if (fails) throw new Error("The server is being restarted");
    return [hitFor(query as string)];
  });
  session.setQuery("a");
  expect(await session.settled()).toEqual([]);
  expect(session.state.getNonReactive().hasFailed).toBe(true);
  fails = false;
  session.setQuery("ab");
  expect(await session.settled()).toEqual([hitFor("ab")]);
  // `setQuery` carries the old flag along; it goes when the next answer builds a new state.
  expect(session.state.getNonReactive().hasFailed).toBeUndefined();
});

test("what was written a moment ago is waited for, and found without another key", async () => {
  let catchUp = () => {};
  let known = "old";
  const session = new LookupSession(async () => [known], new Promise<void>((resolve) => (catchUp = resolve)));
  session.setQuery("a");
  const chosen = session.settled();
  await expect.poll(() => session.state.getNonReactive()).toMatchObject({ hits: ["old"], isSearching: true });
  // Must change before `catchUp()`, which makes the session ask "a" again.
  known = "new";
  catchUp();
  expect(await chosen).toEqual(["new"]);
  expect(session.state.getNonReactive().isSearching).toBe(false);
});

test("an index that is far behind does not hold up the choice", async () => {
  // This promise never resolves: only the session's limit of 2000 ms ends the wait, and the test
  // takes about that long.
  const session = new LookupSession(async () => ["old"], new Promise(() => {}));
  session.setQuery("a");
  expect(await session.settled()).toEqual(["old"]);
  expect(session.state.getNonReactive().isSearching).toBe(false);
});

/*
 * Runs followOtherWriters and untilDiskTakesIt against one fake database, whose query fails while
 * isInUse is true. Three cases follow each other: a refused write that gets through later, a
 * gained focus, and a focus gained just after a key press.
 */
import { expect, test, vi } from "vitest";
import { sleep } from "#client/runtime/waiting/sleep.ts";
import { browserFocusEvents } from "#client/runtime/window/browser_focus.ts";
import { NOTES_IN_USE } from "#libs/shared/sqlite_wire.ts";
import { untilDiskTakesIt } from "../sqlite/refused_writes.ts";
import { followOtherWriters } from "./other_writers.ts";

/**
 * Mocks are set up before the imports are evaluated, so the spy has to be hoisted with them.
 */
const query = vi.hoisted(() => vi.fn());
vi.mock("../sqlite/databases.ts", () => ({ getOpenDatabases: () => new Map([["notes", { db: { query } }]]) }));

test("a window sees what another copy has written once that one has let the notes go, also behind others", async () => {
  let isInUse = true;
  const use = async () => {
    if (isInUse) throw new Error(NOTES_IN_USE);
  };
  query.mockImplementation(use);
  const pressKey = vi.fn();
  vi.stubGlobal("addEventListener", (_: string, listener: () => void) => pressKey.mockImplementation(listener));
  followOtherWriters();
  const isSeen = () => expect.poll(() => query.mock.settledResults.at(-1)?.type, { timeout: 5000 }).toBe("fulfilled");

  const writing = untilDiskTakesIt({ name: "notes" }, use);
  await expect.poll(() => query.mock.calls.length).toBe(1);
  isInUse = false;
  await writing;
  await isSeen();

  isInUse = true;
  // While the notes are in use, looking goes on only with this flag set; without it there would be
  // a single look.
  browserFocusEvents.flag.set(true);
  browserFocusEvents.gained.dispatchEvent();
  await expect.poll(() => query.mock.calls.length).toBeGreaterThan(3);
  isInUse = false;
  await isSeen();

  // The page would be loaded anew between two letters.
  query.mockClear();
  pressKey();
  browserFocusEvents.gained.dispatchEvent();
  // A look waits until 1500 ms after the last key, so none may come within this second.
  await sleep(1000);
  expect(query).not.toHaveBeenCalled();
  await isSeen();
});

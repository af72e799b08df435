/*
 * Checks that number ids stay unique, both when many Zibs are inserted concurrently and when an
 * allocator is started anew. The second test keeps the mark in a closure variable, so successive
 * allocators share it as they would a store.
 */
import { expect, test } from "vitest";
import { NodeIds, NodeStatus } from "../core/node_ids.ts";
import { makeGraph } from "../test_graph.ts";
import { NumberIdAllocator } from "./number_id_allocator.ts";

test("thousands of Zibs written at once, and those they name, get a number each", async () => {
  const { zibs, graph } = await makeGraph({});
  const inserted = await Promise.all(
    Array.from({ length: 3000 }, (_, index) => zibs.insert({ _id: `zib${index}`, parent: `parent${index % 500}` })),
  );
  expect(new Set(inserted.map((zib) => zib.x)).size).toBe(3000);
  // Parents repeat after 500 names and are never inserted themselves, so each takes one number as
  // Missing, however many of the 3000 name it.
  expect(graph.debugCounters().num_zib_with_load_status).toMatchObject({ Present: 3000, Missing: 500 });
});

test("a heavy worker that starts again gives out no number that windows got from the one before", async () => {
  let stored: string | undefined;
  const mark = {
    read: async () => stored,
    write: async (text: string) => void (stored = text),
  };
  // Every start rebuilds the same ten ids with a hole at 4, so only the mark can tell a later
  // allocator what was already given out.
  const start = (run: string) => {
    const ids = new NodeIds();
    ids.reserve(10);
    for (let id = 1; id <= 10; id++) ids.set(id, id === 4 ? NodeStatus.HOLE : NodeStatus.PRESENT);
    const pool = { nextUnusedNumberId: (from: number) => ids.nextFree(undefined, from), lastNumberId: ids.last };
    return new NumberIdAllocator(pool, mark, run);
  };
  const first = start("run 1");
  const given = [...(await first.nextBatch()), ...(await first.nextBatch())];
  expect(given.slice(0, 3)).toEqual([4, 11, 12]);

  const second = start("run 1");
  const givenLater = [...(await second.nextBatch()), ...(await second.nextBatch())];
  expect(new Set([...given, ...givenLater]).size).toBe(400);
  expect((await start("run 1").nextBatch()).filter((id) => givenLater.includes(id))).toEqual([]);

  // Under another run name the mark no longer holds numbers back, and the hole at 4 is offered
  // again.
  expect((await start("run 2").nextBatch())[0]).toBe(4);
});

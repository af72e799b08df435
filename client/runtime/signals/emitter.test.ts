/*
 * Handlers write to a shared log while the first one adds and removes others in the middle of an
 * emit, which shows who still runs and in what order.
 */
import { setTimeout as sleep } from "node:timers/promises";
import { expect, test } from "vitest";
import { createEmitter } from "./emitter.ts";

test("handlers run one after another; who joins during an emit runs in it, who leaves runs once more", async () => {
  const emitter = createEmitter<{ saved: [id: string] }>();
  const log: string[] = [];
  let joined = false;
  emitter.on("saved", async (id) => {
    await sleep();
    log.push(`slow ${id}`);
    if (!joined) emitter.on("saved", (later) => log.push(`joined ${later}`));
    joined = true;
    leave();
  });
  const handler = (id: string) => log.push(`twice ${id}`);
  emitter.on("saved", handler);
  // One call takes out both entries. It puts a filtered list in place, while the running emit goes
  // on over the old one.
  const leave = emitter.on("saved", handler);
  await emitter.emit("saved", "a");
  await emitter.emit("saved", "b");
  expect(log).toEqual(["slow a", "twice a", "twice a", "joined a", "slow b", "joined b"]);
});

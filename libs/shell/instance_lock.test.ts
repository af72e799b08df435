/*
 * Lets several locks in one process compete for the same folder, and checks that exactly one wins,
 * that it receives the arguments of the others, and that a socket left by a killed process does
 * not block later starts. Each test has its own folder below one temporary directory.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, readdirSync, rmSync } from "node:fs";
import os from "node:os";
import path from "node:path";
import { afterAll, expect, test } from "vitest";
import { InstanceLock } from "./instance_lock.ts";

const base = mkdtempSync(path.join(os.tmpdir(), "lock-"));
afterAll(() => rmSync(base, { recursive: true }));

/**
 * Each lock's only argument is its index, so the shared `taken` shows which starts were handed
 * over.
 */
function locksFor(folder: string, count: number) {
  const taken: string[][] = [];
  const locks = Array.from(
    { length: count },
    () =>
      new InstanceLock(folder, ({ args }) => {
        taken.push(args);
        return true;
      }),
  );
  const acquireAll = () => Promise.all(locks.map((lock, index) => lock.acquire({ args: [`${index}`], folder })));
  return { locks, taken, acquireAll };
}

test("of several starts one wins, and gets the arguments of the others", async () => {
  // So deep that no socket has room for its path.
  const folder = path.join(base, "deep".repeat(30));
  const { locks, taken, acquireAll } = locksFor(folder, 5);
  const won = await acquireAll();
  expect(won.filter(Boolean)).toHaveLength(1);
  const winner = won.indexOf(true);
  // If lock 2 wins, "0", "1", "3" and "4" must arrive, once each; sorting makes their order
  // irrelevant.
  expect(taken.flat().sort()).toEqual(["0", "1", "2", "3", "4"].filter((index) => Number(index) !== winner));

  await locks[winner].release();
  const next = locksFor(folder, 1);
  expect(await next.acquireAll()).toEqual([true]);
  await next.locks[0].release();
});

test("an instance that was killed leaves nothing in the way", async () => {
  const folder = path.join(base, "killed");
  const { locks, acquireAll } = locksFor(folder, 1);
  await acquireAll();
  // A real lock reveals the socket's file name, at which the child then listens.
  const [name] = readdirSync(folder);
  await locks[0].release();
  const code = `require("net").createServer().listen(${JSON.stringify(path.join(folder, name))}, () => console.log())`;
  const killed = spawn(process.execPath, ["-e", code]);
  // The line printed tells that the socket exists; a kill before that could leave nothing to test.
  await once(killed.stdout, "data");
  killed.kill("SIGKILL");
  await once(killed, "exit");

  const next = locksFor(folder, 2);
  const won = await next.acquireAll();
  expect(won.filter(Boolean)).toHaveLength(1);
  await next.locks[won.indexOf(true)].release();
  // Temporary names used while taking over must be gone too.
  expect(readdirSync(folder)).toEqual([]);
});

/*
 * Checks when computations rerun, in which order, and what happens when they fail, stop or never
 * settle. The local `autorun` collects what it starts in `started`, and runs mostly leave their
 * traces in `log`. A write only schedules, so a test then calls `Tracker.flush()` to run what
 * waits, or sleeps until the posted flush has come.
 */
import { setTimeout as sleep } from "node:timers/promises";
import { afterEach, expect, test, vi } from "vitest";
import { provide } from "#libs/shared/service.ts";
import { failures } from "../needs.ts";
import { ReactiveVar } from "./reactive_var.ts";
import { type Computation, Dependency, Tracker } from "./tracker.ts";

const started: Computation[] = [];
const log: unknown[] = [];

function autorun(fn: (computation: Computation) => void, name = "test"): Computation {
  const computation = Tracker.autorun(fn, name);
  started.push(computation);
  return computation;
}

afterEach(() => {
  // Stopping has to come before the check below, which fails the test if any computation is still
  // alive.
  for (const computation of started.splice(0)) computation.stop();
  log.length = 0;
  expect(Tracker.liveComputations()).toEqual([]);
});

test("several changes of one task cause one rerun after it", async () => {
  const a = new ReactiveVar(1);
  const b = new ReactiveVar(1);
  autorun(() => log.push(a.get() + b.get()));
  a.set(2);
  b.set(2);
  b.set(3);
  // Nothing has rerun yet. After the task the sum is read once, as 2 + 3 = 5; the 2 + 2 = 4 in
  // between is never logged.
  expect(log).toEqual([2]);
  await sleep();
  expect(log).toEqual([2, 5]);
});

test("only what the last run read wakes a computation, also when it reads in another order", () => {
  const which = new ReactiveVar("a");
  const a = new ReactiveVar(0);
  const b = new ReactiveVar(0);
  autorun(() => {
    // After the switch to "b" a run reads `which`, `b` and `which` again but no longer `a`, so the
    // later write to `a` wakes nothing.
    log.push(which.get() === "a" ? ["a", a.get()] : ["b", b.get(), which.get()]);
  });
  const write = (change: () => void) => {
    log.length = 0;
    change();
    Tracker.flush();
    return log.length;
  };
  expect(write(() => b.set(1))).toBe(0);
  expect(write(() => which.set("b"))).toBe(1);
  expect(write(() => a.set(1))).toBe(0);
  expect(write(() => b.set(2))).toBe(1);
});

test("simple values wake readers when they differ, objects always", () => {
  const cases: [unknown, unknown, boolean][] = [
    [1, 1, false],
    [1, "1", true],
    [Number.NaN, Number.NaN, false],
    [null, null, false],
    [null, undefined, true],
  ];
  const shared = { changedInside: true };
  cases.push([shared, shared, true]);
  for (const [before, after, wakes] of cases) {
    const value = new ReactiveVar(before);
    let runs = 0;
    const computation = Tracker.autorun(() => {
      value.get();
      runs++;
    }, "test");
    value.set(after);
    Tracker.flush();
    computation.stop();
    expect(runs, `${String(before)} to ${String(after)}`).toBe(wakes ? 2 : 1);
  }
});

test("an owner runs first and can stop what it made, which otherwise lives on", () => {
  const rows = new ReactiveVar<string[]>(["x"]);
  let inner: Computation | undefined;
  autorun(() => {
    // The list is older than the row and so runs before it. Without this stop the row would take
    // the first element of an empty list and throw.
    if (rows.get().length === 0) inner?.stop("row is gone");
    inner ??= autorun(() => log.push(rows.get()[0].toUpperCase()), "row");
  }, "list");
  rows.set(["y"]);
  Tracker.flush();
  rows.set([]);
  Tracker.flush();
  expect(log).toEqual(["X", "Y"]);
});

test("a failing computation is reported by name; the writer and the others do not notice, and it recovers", () => {
  const reported: string[] = [];
  const restore = provide(failures, {
    report: (error, where) => reported.push(`${where}: ${(error as Error).message}`),
  });
  const value = new ReactiveVar(1);
  autorun(() => {
    // The value is read before the throw, so the failed run still depends on it and the write of 3
    // wakes it again.
    if (value.get() === 2) throw new Error("two");
    log.push(`failing ${value.get()}`);
  }, "failing");
  autorun(() => log.push(`other ${value.get()}`));
  for (const next of [2, 3]) {
    value.set(next);
    Tracker.flush();
  }
  restore();
  expect(reported).toEqual(["failing: two"]);
  expect(log).toEqual(["failing 1", "other 1", "other 2", "failing 3", "other 3"]);
});

test("a failing first run reaches the caller and leaves nothing behind", () => {
  const value = new ReactiveVar(1);
  const start = () =>
    Tracker.autorun(() => {
      value.get();
      throw new Error("first");
    }, "never");
  expect(start).toThrow("first");
});

test("a computation that writes what it reads settles; one that never settles is given up and reported", () => {
  const value = new ReactiveVar(0);
  autorun(() => {
    // Each write wakes the computation itself for another pass of the same flush, until it reads
    // 10 and writes nothing.
    if (value.get() < 10) value.set(value.get() + 1);
  });
  Tracker.flush();
  expect(value.get()).toBe(10);

  const report = vi.fn();
  const restore = provide(failures, { report });
  const endless = new ReactiveVar(0);
  // This one is due again after every pass, so the flush reaches its pass limit, reports the names
  // still waiting, here just one, and drops them.
  autorun(() => endless.set(endless.get() + 1), "endless");
  Tracker.flush();
  restore();
  expect(report).toHaveBeenCalledWith(expect.any(Error), "endless");
});

test("runOnDepsChange reacts outside of the computation and only to what the reading function read", () => {
  const source = new ReactiveVar(1);
  const other = new ReactiveVar(1);
  // `other` is read here but not by the reading function, so writing to it logs nothing; the
  // second entry comes from the immediate call.
  const react = () => log.push([source.get(), other.get(), Tracker.active]);
  started.push(Tracker.runOnDepsChange(() => source.get(), react, "later"));
  expect(log).toEqual([]);
  source.set(2);
  Tracker.flush();
  other.set(2);
  Tracker.flush();
  started.push(Tracker.runOnDepsChangeAndImmediately(() => source.get(), react, "now"));
  expect(log).toEqual([
    [2, 1, false],
    [2, 2, false],
  ]);
});

test("a source keeps its dependents while they read again, and tells when the last one goes", () => {
  const duringRerun: boolean[] = [];
  const unused = vi.fn();
  const source = new Dependency(unused);
  const computation = autorun(() => {
    duringRerun.push(source.hasDependents());
    source.depend();
    source.depend();
  });
  source.changed();
  Tracker.flush();
  // The first run finds no dependents yet. During the rerun the old link still stands, so `unused`
  // stays quiet between the two runs.
  expect(duringRerun).toEqual([false, true]);
  expect(unused).not.toHaveBeenCalled();
  computation.stop();
  expect(unused).toHaveBeenCalledOnce();
  expect(source.hasDependents()).toBe(false);
});

test("afterFlush runs once, when everything has settled", async () => {
  const value = new ReactiveVar(1);
  autorun(() => log.push(value.get()));
  Tracker.afterFlush(() => log.push("settled"));
  value.set(2);
  await sleep();
  // The callback was taken off its list when it ran, so this flush logs 3 but not "settled" again.
  value.set(3);
  await sleep();
  expect(log).toEqual([1, 2, "settled", 3]);
});

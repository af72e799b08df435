import { act, type ReactNode } from "react";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { stubDocument } from "./fake_document.ts";
import { useAsync, useAsyncAction, useAsyncWithLoader } from "./use_async.ts";
import { useCurrentDate } from "./use_current_date.ts";
import { useKeyedRefMap } from "./use_keyed_ref_map.ts";
import { useLongPress } from "./use_long_press.ts";
import { usePolling } from "./use_polling.ts";

let container: HTMLElement;
let root: Root;

beforeAll(stubDocument);
beforeEach(() => {
  vi.useFakeTimers();
  container = document.createElement("div");
  root = createRoot(container);
});
afterEach(async () => {
  await act(async () => root.unmount());
  expect(vi.getTimerCount()).toBe(0);
  vi.useRealTimers();
});

const show = (content: ReactNode) => act(async () => root.render(content));
const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));

interface Probe<T> {
  result: T;
  times: number;
  rerender(use: () => T): Promise<void>;
}

/** Renders a component that runs `use` and keeps its latest result. */
async function run<T>(use: () => T): Promise<Probe<T>> {
  const probe: Probe<T> = {
    result: undefined as T,
    times: 0,
    rerender: (next) => show(<Runner use={next} probe={probe} />),
  };
  await probe.rerender(use);
  return probe;
}

function Runner<T>({ use, probe }: { use(): T; probe: Probe<T> }): ReactNode {
  probe.result = use();
  probe.times++;
  return null;
}

const after = <T,>(ms: number, value: T) => new Promise<T>((resolve) => setTimeout(resolve, ms, value));

test("a slow result that was overtaken is dropped", async () => {
  const use = (ms: number) => () => useAsync(() => after(ms, `after ${ms}`), [ms], "nothing yet");
  const probe = await run(use(100));
  await probe.rerender(use(10));
  expect(probe.result).toBe("nothing yet");
  await pass(20);
  expect(probe.result).toBe("after 10");
  await pass(1000);
  expect(probe.result).toBe("after 10");
});

test("the last state stays while the next one loads, and when that fails", async () => {
  const use = (load: () => Promise<string>) => () => useAsyncWithLoader(load, [load]);
  const probe = await run(use(() => after(10, "first")));
  await pass(10);
  expect(probe.result).toMatchObject({ state: "first", loading: false, error: null });
  const rejections: unknown[] = [];
  const note = (reason: unknown) => rejections.push(reason);
  process.on("unhandledRejection", note);
  await probe.rerender(use(() => after(10, "").then(() => Promise.reject("no answer"))));
  expect(probe.result).toMatchObject({ state: "first", loading: true });
  await pass(10);
  expect(probe.result).toMatchObject({ state: "first", loading: false, error: "no answer" });
  vi.useRealTimers();
  await new Promise((resolve) => setTimeout(resolve, 0));
  vi.useFakeTimers();
  process.off("unhandledRejection", note);
  expect(rejections).toEqual(["no answer"]);
});

test("an action that is at work does not start twice, and may start again after a failure", async () => {
  const action = vi.fn(() => after(10, 0).then(() => Promise.reject(new Error("full disk"))));
  const probe = await run(() => useAsyncAction(action));
  let first: Promise<void> | undefined;
  await act(async () => {
    first = probe.result.run();
    first.catch(() => {});
    await probe.result.run();
  });
  expect(probe.result.isLoading).toBe(true);
  await pass(10);
  await expect(first).rejects.toThrow("full disk");
  expect(probe.result.isLoading).toBe(false);
  expect(action).toHaveBeenCalledOnce();
});

test("polling renders only for another value and stops when it is switched off", async () => {
  let value = 1;
  const use = (isEnabled: boolean) => () => usePolling(() => value, 100, isEnabled);
  const probe = await run(use(true));
  await pass(500);
  expect([probe.result, probe.times]).toEqual([1, 2]);
  value = 2;
  await probe.rerender(use(false));
  await pass(500);
  expect(probe.result).toBe(1);
});

test("a finger that rests long enough is a long press, a short tap after it is none", async () => {
  const heard: string[] = [];
  const probe = await run(() =>
    useLongPress({ onLongPress: () => heard.push("press"), onRelease: () => heard.push("release") }),
  );
  const touch = async (ms: number) => {
    probe.result.onTouchStart({} as never);
    await pass(ms);
    probe.result.onTouchEnd();
  };
  await touch(399);
  expect(heard).toEqual([]);
  await touch(400);
  await touch(10);
  expect(heard).toEqual(["press", "release"]);
});

test("boxes stay with their keys", async () => {
  const use = (keys: string) => () =>
    useKeyedRefMap(
      [...keys],
      (key) => key,
      (key) => key.toUpperCase(),
    );
  const probe = await run(use("ab"));
  const boxOfB = probe.result.current.get("b");
  await probe.rerender(use("cb"));
  expect([...probe.result.current.keys()]).toEqual(["b", "c"]);
  expect(probe.result.current.get("b")).toBe(boxOfB);
  expect(probe.result.current.get("c")?.current).toBe("C");
});

test("the date changes at midnight, every day", async () => {
  vi.setSystemTime("2026-03-01T23:59:00Z");
  const probe = await run(useCurrentDate);
  const dates = [probe.result.toISOString()];
  for (const ms of [59_999, 1, 86_400_000]) {
    await pass(ms);
    dates.push(probe.result.toISOString());
  }
  expect(dates.map((date) => date.slice(0, 16))).toEqual([
    "2026-03-01T23:59",
    "2026-03-01T23:59",
    "2026-03-02T00:00",
    "2026-03-03T00:00",
  ]);
});

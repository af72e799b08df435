/*
 * Runs hooks inside real React components in Node, on the stubbed document and with fake timers
 * that `pass` moves forward. `run` mounts a `Runner`, whose probe keeps the latest result and the
 * number of renders, and `rerender` gives the same mounted component another function to run.
 * `show` replaces whatever the root displays, so `show(null)` unmounts it. Each test ends with an
 * unmount, after which no timer may be left.
 */
import { act, Component, type ReactNode } from "react";
import { createRoot, type Root } from "react-dom/client";
import { afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { LoadingPlace, lazyComponent } from "../controls/lazy_component.ts";
import { exclusiveSlotContent, useExclusiveSlotContent } from "../registries/exclusive_slot.ts";
import { KeyedRegistry, useKeyedRegistration } from "../registries/keyed_registry.ts";
import { getOrderedRowsHeight, OrderedRowRegistry, useOrderedRow } from "../registries/status_rows.tsx";
import { stubDocument } from "./fake_document.ts";
import { useQueryOncePerMount } from "./use_app_query.ts";
import { useAsync, useAsyncAction, useAsyncWithLoader } from "./use_async.ts";
import { useCurrentDate } from "./use_current_date.ts";
import { useKeyedRefMap } from "./use_keyed_ref_map.ts";
import { useLongPress } from "./use_long_press.ts";
import { usePolling } from "./use_polling.ts";
import { useSearchAfterTyping } from "./use_search_after_typing.ts";

let container: HTMLElement;
let root: Root;

beforeAll(stubDocument);
beforeEach(() => {
  vi.useFakeTimers();
  container = document.createElement("div");
  root = createRoot(container);
});
afterEach(async () => {
  // The unmount comes before the count, so that the cleanups of the hooks can stop their timers. A
  // timer that is still there afterwards fails the test.
  await act(async () => root.unmount());
  expect(vi.getTimerCount()).toBe(0);
  vi.useRealTimers();
});

const show = (content: ReactNode) => act(async () => root.render(content));
/**
 * The async variant lets promises settle between the timers, and `act` applies the state changes
 * that follow from them before the test goes on.
 */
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
    // The component type and its place stay the same, so React keeps the state of the hooks and
    // only `use` changes.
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

/**
 * The timeout is a fake one while fake timers are on, so the promise waits for `pass`.
 */
const after = <T,>(ms: number, value: T) => new Promise<T>((resolve) => setTimeout(resolve, ms, value));

test("a slow result that was overtaken is dropped", async () => {
  // Only `ms` is a dependency. The function itself is new at each render and would otherwise start
  // a load each time.
  const use = (ms: number) => () => useAsync(() => after(ms, `after ${ms}`), [ms], "nothing yet");
  const probe = await run(use(100));
  await probe.rerender(use(10));
  expect(probe.result).toBe("nothing yet");
  await pass(20);
  expect(probe.result).toBe("after 10");
  // The first load, of 100 ms, ends in this stretch. Its result must not replace the newer one.
  await pass(1000);
  expect(probe.result).toBe("after 10");
});

test("a search waits for a pause in typing, and what comes for earlier words is dropped", async () => {
  const asked: string[] = [];
  const search = (words: string) => async () => {
    asked.push(words);
    return after(1000, `found for ${words}`);
  };
  // Without words there is no search function at all, and the result goes back to "nothing".
  const use = (words: string) => () => useSearchAfterTyping("nothing", words ? search(words) : undefined, [words])[0];
  const probe = await run(use("ce"));
  await probe.rerender(use("cell"));
  await pass(500);
  await probe.rerender(use("cells"));
  await pass(1100);
  // 1600 ms have passed. The answer for "cell", asked within the first 500 ms, has come by now and
  // must not show, while the one for "cells" is still under way.
  expect(probe.result).toBe("nothing");
  await pass(1000);
  // "ce" was replaced before any pause, so it was not asked.
  expect([probe.result, asked]).toEqual(["found for cells", ["cell", "cells"]]);
  await probe.rerender(use(""));
  expect(probe.result).toBe("nothing");
});

test("the last state stays while the next one loads, and when that fails", async () => {
  // The loader is its own dependency. A render that comes from a state change sees the same
  // function and does not load again; only `use` with another loader does.
  const use = (load: () => Promise<string>) => () => useAsyncWithLoader(load, [load]);
  const probe = await run(use(() => after(10, "first")));
  await pass(10);
  expect(probe.result).toMatchObject({ state: "first", loading: false, error: null });
  const rejections: unknown[] = [];
  const note = (reason: unknown) => rejections.push(reason);
  // The hook shows the failure in its state and also lets the promise reject with nobody handling
  // it. This listener collects that second report.
  process.on("unhandledRejection", note);
  await probe.rerender(use(() => after(10, "").then(() => Promise.reject("no answer"))));
  expect(probe.result).toMatchObject({ state: "first", loading: true });
  await pass(10);
  expect(probe.result).toMatchObject({ state: "first", loading: false, error: "no answer" });
  // Node reports an unhandled rejection only as its real event loop goes on, so real timers are
  // needed to wait for a turn of it.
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
    // The promise is awaited only further down. Without a handler from the start, its rejection
    // would count as unhandled in the meantime.
    first.catch(() => {});
    // The second call comes in the same event, before a render could show `isLoading`. It returns
    // at once, without waiting for the first.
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
  // 500 ms hold several polls of the same value, yet there is just one render after the first.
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
  // 399 ms is one too few and 400 is enough, so of the three touches only the middle one is heard.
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
  // The box of "a" is gone. "b" stands before "c", although the items now come as "cb", because a
  // map keeps the order in which its keys were added.
  expect([...probe.result.current.keys()]).toEqual(["b", "c"]);
  // `toBe` asks for the very same object, not merely an equal one.
  expect(probe.result.current.get("b")).toBe(boxOfB);
  expect(probe.result.current.get("c")?.current).toBe("C");
});

test("the date changes at midnight, every day", async () => {
  vi.setSystemTime("2026-03-01T23:59:00Z");
  const probe = await run(useCurrentDate);
  const dates = [probe.result.toISOString()];
  // The steps lead to the last millisecond before midnight, to midnight itself, and to the
  // midnight after. The third shows that the hook sets its timer again.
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

test("a component that loads at once shows at once, and a slow one leaves what stands beside it alone", async () => {
  // Each loader resolves to a component, here a function that renders "there".
  const [Quick, Slow] = [10, 1000].map((ms) => lazyComponent<object>(() => after(ms, () => "there")));
  const within = (content: ReactNode) => show(<LoadingPlace fallback="wait">beside: {content}</LoadingPlace>);
  await within(<Quick />);
  // The fallback does not show at once, which would make a quick load flicker. For the slow
  // component it is there after 500 ms.
  expect(container.textContent).toBe("beside: ");
  await pass(10);
  expect(container.textContent).toBe("beside: there");
  await within(<Slow />);
  await pass(500);
  expect(container.textContent).toBe("beside: wait");
  await pass(1000);
  expect(container.textContent).toBe("beside: there");
});

test("a component that cannot be loaded fails into the nearest boundary", async () => {
  // React logs an error that a boundary catches. The first such call is silenced to keep the test
  // output short.
  vi.spyOn(console, "error").mockImplementationOnce(() => {});
  const Missing = lazyComponent<object>(() => Promise.reject(new Error("no such file")), "wait");
  await show(
    <Boundary>
      <Missing />
    </Boundary>,
  );
  expect(container.textContent).toBe("no such file");
});

/**
 * Shows the message of an error thrown below it in place of its children.
 */
class Boundary extends Component<{ children: ReactNode }, { error?: Error }> {
  override state: { error?: Error } = {};
  static getDerivedStateFromError = (error: Error) => ({ error });
  override render() {
    return this.state.error?.message ?? this.props.children;
  }
}

test("a registration follows its key and its switch", async () => {
  const registry = new KeyedRegistry<string[]>();
  const use = (key: string, isEnabled: boolean) => () => useKeyedRegistration(registry, key, [key, "x"], isEnabled);
  const probe = await run(use("a", true));
  await probe.rerender(use("b", true));
  // The entry of "a" went with the change of key, and the array under "b" comes out as single
  // values.
  expect(registry.values()).toEqual(["b", "x"]);
  await probe.rerender(use("b", false));
  expect(registry.values()).toEqual([]);
});

test("status rows stand by their order, then by their age, while they are shown", async () => {
  await run(() => {
    useOrderedRow({ order: 5, row: "older" });
    useOrderedRow({ row: "first" });
    useOrderedRow({ order: 5, row: "younger" });
    useOrderedRow({ order: 1 });
  });
  // A row without an order stands before those of order 5, equal orders keep the order in which
  // they were registered, and the entry without a row is left out.
  expect(OrderedRowRegistry.get().map(({ row }) => row)).toEqual(["first", "older", "younger"]);
  expect([getOrderedRowsHeight(false), getOrderedRowsHeight(true)]).toEqual([96, 24]);
  await show(null);
  expect(OrderedRowRegistry.get()).toEqual([]);
});

test("a query for one showing is asked anew the next time, and tells of its failure", async () => {
  // The first request succeeds and the second fails. Any further one would get undefined.
  const queryFn = vi.fn().mockResolvedValueOnce("first").mockRejectedValueOnce(new Error("gone"));
  const onError = vi.fn();
  const answers = [];
  for (let i = 0; i < 2; i++) {
    const probe = await run(() => useQueryOncePerMount({ queryKey: ["owner"], queryFn, onError }).data);
    await pass(10);
    answers.push(probe.result);
    await show(null);
    // The query is kept for 0 ms after its last view has gone. This lets that timer run, so the
    // next round finds no old answer.
    await pass(10);
  }
  expect(answers).toEqual(["first", undefined]);
  // The failure is told once, however many renders follow it.
  expect(onError.mock.calls).toEqual([[new Error("gone")]]);
});

function Claimer({ id }: { id: string }): null {
  useExclusiveSlotContent(id, id);
  return null;
}

test("a view that leaves its place on screen to another takes nothing with it when it goes", async () => {
  const shown = () => exclusiveSlotContent.getNonReactive()?.content;
  await show([<Claimer key="a" id="a" />]);
  // The keys keep the first claimer mounted while the second one joins and takes the slot.
  await show([<Claimer key="a" id="a" />, <Claimer key="b" id="b" />]);
  expect(shown()).toBe("b");
  // Now "a" unmounts, and its cleanup must leave the slot alone because "b" holds it.
  await show([<Claimer key="b" id="b" />]);
  expect(shown()).toBe("b");
  await show([]);
  expect(shown()).toBeUndefined();
});

/*
 * Renders components into a stubbed document and changes reactive variables under them, to check
 * when `useReactive` reads again. The hook is installed once for all tests, which `useHook` in
 * `Value` needs. `show` mounts a page and leaves its `unmount` for the clean-up, and `write`
 * changes a source and flushes before the page is looked at.
 */
import { act, type ReactNode, StrictMode } from "react";
import { createRoot } from "react-dom/client";
import { afterEach, beforeAll, expect, test, vi } from "vitest";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { setTrackerHookImplementation } from "#client/runtime/signals/tracker_hook.ts";
import { stubDocument } from "./fake_document.ts";
import { useReactive } from "./use_reactive.ts";

beforeAll(() => {
  stubDocument();
  setTrackerHookImplementation(useReactive);
});

let unmount: (() => Promise<void>) | undefined;

async function show(content: ReactNode): Promise<{ text(): string; show(content: ReactNode): Promise<void> }> {
  const container = document.createElement("div");
  const root = createRoot(container);
  const render = (next: ReactNode) => act(async () => root.render(<StrictMode>{next}</StrictMode>));
  unmount = () => act(async () => root.unmount());
  await render(content);
  return { text: () => container.textContent ?? "", show: render };
}

/**
 * The flush runs inside `act`, so the renders that it causes are finished when the promise
 * resolves.
 */
const write = (change: () => void) =>
  act(async () => {
    change();
    Tracker.flush();
  });

// Unmounting has to stop each reading's computation; one that is left over would go on depending
// on its sources and fails the test here.
afterEach(async () => {
  await unmount?.();
  expect(Tracker.liveComputations()).toEqual([]);
});

function Read({ read, deps }: { read(): ReactNode; deps?: unknown[] }): ReactNode {
  return useReactive(read, deps, "test");
}

function Value({ value }: { value: ReactiveVar<{ text: string }> }): ReactNode {
  return value.useHook("test").text;
}

test("a component shows each change of what it read, also inside the same object", async () => {
  const note = { text: "a" };
  const current = new ReactiveVar(note);
  const page = await show(<Value value={current} />);
  await write(() => {
    note.text = "b";
    // It is the same object as before, so only the counted version, not a comparison of values,
    // can bring about the render.
    current.set(note);
  });
  expect(page.text()).toBe("b");
});

test("the function runs again when its dependencies change, and not when only the parent renders", async () => {
  const names = new ReactiveVar(["a", "b"]);
  const read = vi.fn((index: number) => names.get()[index]);
  const page = await show(<Read read={() => read(0)} deps={[0]} />);
  // Forgets the calls of the mount, so that the next expectation counts only those of the second
  // render.
  read.mockClear();
  // The function is a new one but the dependencies are still [0], so the kept value is returned
  // without a call.
  await page.show(<Read read={() => read(0)} deps={[0]} />);
  expect(read).not.toHaveBeenCalled();
  await page.show(<Read read={() => read(1)} deps={[1]} />);
  expect(page.text()).toBe("b");
});

test("the row of a removed note does not read it again", async () => {
  const notesById = new ReactiveVar(new Map([["x", { text: "X" }]]));
  // Throws if the row is read once more after its note has gone. The parent has to render first
  // and take the row away.
  const readRow = () => notesById.get().get("x")!.text;
  const page = await show(<Read read={() => notesById.get().size > 0 && <Read read={readRow} deps={["x"]} />} />);
  expect(page.text()).toBe("X");
  await write(() => notesById.set(new Map()));
  expect(page.text()).toBe("");
});

test("a write between the render and the mount is not lost", async () => {
  const value = new ReactiveVar(1);
  const writeAfterwards = () => {
    value.set(2);
    Tracker.flush();
  };
  const read = () => {
    // The microtask runs after this render has read 1. The check reads without depending on the
    // value, and stops further writes once it is 2.
    if (value.getNonReactive() === 1) queueMicrotask(writeAfterwards);
    return value.get();
  };
  const page = await show(<Read read={read} deps={[]} />);
  expect(page.text()).toBe("2");
});

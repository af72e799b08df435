/*
 * Checks on a fake clock how long toasts stay and which of them make room. The shown toasts and
 * their timers belong to the module, so a test must leave none behind.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { keepToasts, letToastsGo, shownToasts, toast } from "./toast.ts";

beforeEach(() => vi.useFakeTimers());
afterEach(() => {
  // Lets the remaining toasts run out. Those with `autoClose: false` have no timer, so their test
  // dismisses them itself.
  vi.runAllTimers();
  vi.useRealTimers();
});
const texts = () => shownToasts.get().map((each) => each.text);

test("a toast with the id of a shown one takes its place and its time begins anew", () => {
  toast.info("1 of 3", { id: "import" });
  toast.info("Something else");
  vi.advanceTimersByTime(3000);
  // At 3000 ms the time starts again and ends at 7000; the other toast goes at 4000, so at 6000
  // "Done" stands alone.
  toast.success("Done", { id: "import" });
  expect(texts()).toEqual(["Done", "Something else"]);
  vi.advanceTimersByTime(3000);
  expect(texts()).toEqual(["Done"]);
});

test("no toast goes while somebody points at them", () => {
  toast.info("Read me");
  keepToasts();
  vi.advanceTimersByTime(60_000);
  expect(texts()).toEqual(["Read me"]);
  letToastsGo();
  vi.advanceTimersByTime(4000);
  expect(texts()).toEqual([]);
});

test("only the newest are shown at once, and one that must be closed by hand stays", () => {
  const id = toast.error("e", { autoClose: false });
  for (const text of ["a", "b", "c"]) toast.info(text);
  expect(texts()).toEqual(["e", "a", "b", "c"]);
  // Five are one too many: "a" goes, the oldest that would close by itself.
  toast.info("d");
  expect(texts()).toEqual(["e", "b", "c", "d"]);
  const kept = toast.error("kept", { autoClose: false });
  vi.advanceTimersByTime(60_000);
  expect(texts()).toEqual(["e", "kept"]);
  toast.dismiss(kept);
  toast.dismiss(id);
  expect(texts()).toEqual([]);
});

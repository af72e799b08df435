/*
 * Checks that keyboard package ids are told apart by type, and that a bridge call whose work takes
 * too long fails after ten seconds of a faked clock.
 */
import { afterEach, expect, test, vi } from "vitest";
import { provide } from "#libs/shared/service.ts";
import { runNativeBridgeCall } from "./bridge_calls.ts";
import { getKeyboardType } from "./device.ts";
import { phoneShell } from "./shell.ts";

const without = phoneShell();
afterEach(() => {
  provide(phoneShell, without);
  vi.useRealTimers();
});

// The third id contains the first one whole and must still count as samsung.
test.each([
  ["com.google.android.inputmethod.latin", "gboard"],
  ["com.samsung.android.honeyboard", "samsung"],
  ["com.samsung.of.com.google.android.inputmethod.latin", "samsung"],
  ["com.touchtype.swiftkey.beta", "swift"],
  ["org.example.keyboard", undefined],
  [undefined, undefined],
])("the keyboard %s is %s", async (id, type) => {
  provide(phoneShell, { ...without, getKeyboardPackageId: async () => id });
  expect(await getKeyboardType()).toBe(type);
});

test("the shell hears in time that there is no answer", async () => {
  vi.useFakeTimers();
  const late = runNativeBridgeCall("late", () => new Promise((resolve) => setTimeout(resolve, 20_000)));
  // The expectation is attached before the clock moves, so the rejection already has a handler
  // when it comes.
  const failure = expect(late).rejects.toThrow("late timeout");
  await vi.advanceTimersByTimeAsync(10_000);
  await failure;
  expect(await runNativeBridgeCall("quick", async () => [1, 2], { logCount: true })).toEqual([1, 2]);
});

/*
 * Runs DeviceStoredValue against a local storage faked with a Map, for good, broken, ill-typed and
 * absent entries.
 */
import { afterEach, expect, test, vi } from "vitest";
import { DeviceStoredValue } from "./device_stored_value.ts";

afterEach(() => vi.unstubAllGlobals());

test("what is stored counts only while it can be read and passes the check", () => {
  const stored = new Map([
    ["good", "300"],
    ["cut off", "[3"],
    ["of another kind", '"wide"'],
  ]);
  vi.stubGlobal("document", {});
  vi.stubGlobal("localStorage", {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => void stored.set(key, value),
  });
  // Each call builds a new instance, which reads the storage again; so the last expectation proves
  // that set wrote the value there.
  const widthAt = (key: string) =>
    new DeviceStoredValue({ key, defaultValue: 200, isValid: (value) => typeof value === "number" });
  expect([...stored.keys(), "absent"].map((key) => widthAt(key).get())).toEqual([300, 200, 200, 200]);

  widthAt("cut off").set(250);
  expect(widthAt("cut off").get()).toBe(250);
});

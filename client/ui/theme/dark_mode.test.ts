/*
 * Checks which theme class the page gets at start. The module under test does its work on import,
 * so the globals are stubbed before the dynamic import, and the module cache is reset so that each
 * case runs it anew.
 */
import { afterEach, expect, test, vi } from "vitest";

afterEach(() => {
  vi.unstubAllGlobals();
  vi.resetModules();
});

test.each([
  ['"dark"', "light", true],
  ['"light"', "dark", false],
  ['"system"', "dark", true],
  [null, "dark", true],
  ["damaged", "dark", true],
])("until the settings have loaded, %s from the last start holds on a %s system", async (stored, system, isDark) => {
  const toggle = vi.fn();
  vi.stubGlobal("document", { documentElement: { classList: { toggle } } });
  vi.stubGlobal("localStorage", { getItem: () => stored });
  vi.stubGlobal("matchMedia", () => ({ matches: system === "dark", addEventListener() {} }));
  await import("./dark_mode.ts");
  expect(toggle.mock.calls).toEqual([["dark", isDark]]);
});

/*
 * Loads the launch facts several times under different globals and compares the resulting worker
 * names, which must carry the session id but not vary with the other facts.
 */
import { afterEach, expect, test, vi } from "vitest";

afterEach(() => vi.unstubAllGlobals());

test("windows give a shared worker one name, whatever each of them has found when it opened", async () => {
  const nameIn = async (facts: object) => {
    // Without this the import would answer with the module already loaded under earlier globals.
    vi.resetModules();
    vi.stubGlobal("process", { ...process, versions: {} });
    vi.stubGlobal("kessaroLaunch", { desktopSessionId: "run 1", ...facts });
    return (await import("./launch_facts.ts")).withLaunchFacts("worker");
  };
  const name = await nameIn({});
  expect(name).toContain("run 1");
  expect(await nameIn({ hasOldLocalStorage: true, areNotesLost: true })).toBe(name);
  expect(await nameIn({ hasOldLocalStorage: false, areNotesLost: false })).toBe(name);
});

import { defineConfig } from "vitest/config";

const inWindows = {
  testTimeout: 300_000,
  hookTimeout: 120_000,
  // As long as a locator waits. The default of a second is a test of the machine's load.
  expect: { poll: { timeout: 30_000 } },
  globalSetup: ["scripts/build_before_tests.mjs"],
  setupFiles: ["scripts/patient_waits.mjs", "e2e/own_screen.ts"],
};
const alone = "e2e/**/*.alone.test.ts";

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: "unit",
          include: ["{client,libs,workers,bench}/**/*.test.{ts,tsx}"],
          testTimeout: 120_000,
          hookTimeout: 120_000,
          expect: { poll: { timeout: 30_000 } },
          globalSetup: ["scripts/build_before_tests.mjs"],
          setupFiles: ["scripts/patient_waits.mjs"],
          sequence: { groupOrder: 0 },
        },
      },
      {
        test: {
          ...inWindows,
          name: "window",
          include: ["e2e/**/*.test.ts"],
          exclude: [alone],
          // Each file has an application with half a dozen processes.
          maxWorkers: "50%",
          sequence: { groupOrder: 1 },
        },
      },
      {
        test: {
          ...inWindows,
          name: "alone",
          include: [alone],
          maxWorkers: 1,
          sequence: { groupOrder: 2 },
        },
      },
    ],
  },
});

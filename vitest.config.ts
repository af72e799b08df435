import { defineConfig } from "vitest/config";

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: "unit",
          include: ["{client,libs,workers,bench}/**/*.test.{ts,tsx}"],
          testTimeout: 60_000,
          hookTimeout: 60_000,
          expect: { poll: { timeout: 10_000 } },
        },
      },
      {
        test: {
          name: "window",
          include: ["e2e/**/*.test.ts"],
          // Real windows and real processes: one application at a time.
          fileParallelism: false,
          testTimeout: 120_000,
          hookTimeout: 120_000,
          // As long as a locator waits. The default of a second is a test of the machine's load.
          expect: { poll: { timeout: 30_000 } },
        },
      },
    ],
  },
});

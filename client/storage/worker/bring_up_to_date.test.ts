/*
 * Runs `bringUpToDate` in a mocked window and looks at what follows when the worker's flush
 * answers. During an import, an election value other than the first one reloads the page and
 * leaves `importEnd` pending for good.
 */
import { expect, test, vi } from "vitest";
import { waitOneTick } from "#client/runtime/waiting/sleep.ts";
import { provide } from "#libs/shared/service.ts";
import type { Database } from "../documents/database.ts";
import { surroundings } from "../locks/needs.ts";
import { bringUpToDate } from "./bring_up_to_date.ts";

/**
 * Mocks are moved above the imports, so what their factories read has to be hoisted too.
 */
const answers = vi.hoisted(() => ({ loadNewTab: {}, flushToDatabaseStore: {} }));
vi.mock("../locks/storage_mode.ts", () => ({ isWorker: false, useHeavyWorker: true }));
// May be empty: without `lookForEarlierWorker` an earlier worker is assumed, and nobody counts
// tabs.
vi.mock("../locks/client_id.ts", () => ({}));
vi.mock("./heavy_worker_client.ts", () => {
  const worker = {
    loadNewTab: async () => answers.loadNewTab,
    flushToDatabaseStore: async () => answers.flushToDatabaseStore,
  };
  return { askUntilAnswered: (ask: (client: typeof worker) => unknown) => ask(worker) };
});

test.each([
  ["is taken back, and its worker with it", true, "next", { reloads: 1, mayConclude: false }],
  ["is completed", true, "first", { reloads: 0, mayConclude: true }],
  ["was none: the worker ends for another reason", false, "next", { reloads: 0, mayConclude: true }],
])("a window that has read what an import wrote begins anew when that %s", async (_, isImporting, last, expected) => {
  const reloadPage = vi.fn();
  provide(surroundings, { reloadPage, showErrorToast() {} });
  Object.assign(answers, {
    loadNewTab: { electionValue: "first", isImporting },
    flushToDatabaseStore: { electionValue: last },
  });
  const database = { owner: "notes", hasStarted: false } as Database;
  await bringUpToDate(database);
  let mayConclude = false;
  // Without an import `importEnd` is unset, which counts as ended at once.
  void Promise.resolve(database.importEnd).then(() => {
    mayConclude = true;
  });
  await waitOneTick();
  expect({ reloads: reloadPage.mock.calls.length, mayConclude }).toEqual(expected);
});

import { expect, test, vi } from "vitest";
import { waitOneTick } from "#client/runtime/waiting/sleep.ts";
import { provide } from "#libs/shared/service.ts";
import { surroundings } from "../locks/needs.ts";
import { bringUpToDate } from "./bring_up_to_date.ts";

const answers = vi.hoisted(() => ({ loadNewTab: {}, flushToDatabaseStore: {} }));
vi.mock("../locks/storage_mode.ts", () => ({ isWorker: false, useHeavyWorker: true }));
vi.mock("../locks/client_id.ts", () => ({}));
vi.mock("./heavy_worker_client.ts", () => {
  const worker = {
    loadNewTab: async () => answers.loadNewTab,
    flushToDatabaseStore: async () => answers.flushToDatabaseStore,
  };
  return { askUntilAnswered: (ask: (client: typeof worker) => unknown) => ask(worker) };
});

test.each([
  ["is taken back, and its worker with it", true, "next", 1],
  ["is completed", true, "first", 0],
  ["was none: the worker ends for another reason", false, "next", 0],
])("a window that has read what an import wrote begins anew when that %s", async (_, isImporting, last, reloads) => {
  const reloadPage = vi.fn();
  provide(surroundings, { reloadPage, showErrorToast() {} });
  Object.assign(answers, {
    loadNewTab: { electionValue: "first", isImporting },
    flushToDatabaseStore: { electionValue: last },
  });
  await bringUpToDate("notes");
  await waitOneTick();
  expect(reloadPage).toHaveBeenCalledTimes(reloads);
});

/*
 * Checks against a test server that `isPrivateReactive` wakes the computation that called it.
 * Privacy is switched on and off for the folder and then for the source within it, and the last
 * value seen has to follow.
 */
import { afterAll, expect, test, vi } from "vitest";
import { closeModels, openModel } from "#client/model/test_model.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";

const server = await TestServer.start();
afterAll(async () => {
  await closeModels();
  await server.stop();
});

test("a view hears of it when its source or something above that becomes private, and open again", async () => {
  const { createZib } = await openModel(server);
  const { Tracker } = await import("#client/runtime/signals/tracker.ts");
  const { isPrivateReactive } = await import("./learning_prompt.ts");
  const folder = await createZib("userA", { key: ["Course"] });
  const source = await createZib("userA", { key: ["Cells.pdf"], parent: folder._id });
  const seen: boolean[] = [];
  // It notes each run's result. Only the latest is compared below, so extra runs do no harm.
  const watch = Tracker.autorun(() => void seen.push(isPrivateReactive(source)), "test");
  // In the first round the source itself is not marked: the change must reach it from the folder
  // above.
  for (const zib of [folder, source]) {
    await zib.setIsPrivate(true);
    await vi.waitFor(() => expect(seen.at(-1)).toBe(true));
    await zib.setIsPrivate(false);
    await vi.waitFor(() => expect(seen.at(-1)).toBe(false));
  }
  watch.stop();
});

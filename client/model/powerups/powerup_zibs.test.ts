/*
 * Stores three Zibs for one powerup, each with a child, then asks for the powerup's Zib through a
 * model opened anew and expects the right survivor, with the duplicates merged into it.
 */
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";
import { closeModels, openModel } from "../test_model.ts";

const { QuickAdd } = BuiltInPowerupCode;

let server: TestServer;
beforeAll(async () => {
  server = await TestServer.start();
});
afterAll(async () => {
  await closeModels();
  await server.stop();
});

test.each([
  [[3, 1, 2], "b"],
  // Each device has to keep the same one, in whatever order it has met them.
  [[1, 1, 1], "a"],
])("stored Zibs of one powerup made at %j become %s, with all that they hold", async (times, survivorId) => {
  // Both cases use one server and the same ids, so the owner keeps them apart.
  const owner = `user${survivorId}`;
  const ids = ["c", "b", "a"];
  const { createZib } = await openModel(server);
  for (const [i, _id] of ids.entries()) {
    // With [3, 1, 2], b is the oldest; with equal times a stays, though it is made last.
    await createZib(owner, { _id, rcrt: QuickAdd, createdAt: times[i] });
    await createZib(owner, { parent: _id });
  }

  const { getZibCollection } = await openModel(server);
  const { getZibForPowerup } = await import("./powerup_zibs.ts");
  const survivor = await getZibForPowerup(QuickAdd, owner);
  expect(survivor?._id).toBe(survivorId);
  // The answer comes before the merge that it starts has ended, so the duplicates may still be
  // there for a moment.
  await vi.waitFor(() => expect(getZibCollection(owner).findMany(ids)).toEqual([survivor]));
  expect(await survivor!.childrenZibAsync()).toHaveLength(3);
});

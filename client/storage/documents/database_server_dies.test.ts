import { afterAll, beforeAll, expect, test } from "vitest";
import { sleep } from "#client/runtime/waiting/sleep.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";
import { generateId } from "../ids/document_id.ts";
import { openStorage } from "./test_storage.ts";

/** `npm run test:kills` has many more. */
const KILLS = Number(process.env.KESSARO_TEST_KILLS ?? 5);

let server: TestServer;
beforeAll(async () => {
  server = await TestServer.start();
  // The server of another test may take over the port of a killed one. It must not know the same token.
  Object.assign(server, { authToken: generateId() });
  await server.restart();
});
afterAll(() => server.stop());

test(
  "no edit is lost or half written when the database server dies again and again",
  async () => {
    const storage = await openStorage(server);
    const [left, right] = [storage.notes("pairs_left"), storage.notes("pairs_right")];
    await left.insert({ _id: "n", version: 0 });
    await right.insert({ _id: "n", version: 0 });
    await storage.flush();

    let acknowledged = 0;
    let isOver = false;
    const editing = (async () => {
      for (let version = 1; !isOver; version++) {
        // Both are queued before the next flush begins, so each transaction holds both or none.
        await Promise.all(
          [left, right].map((notes) => notes.update("n", { $set: { version, filling: "x".repeat(2e5) } })),
        );
        await storage.flush();
        acknowledged = version;
      }
    })();
    for (let kill = 0; kill < KILLS; kill++) {
      await sleep(Math.random() * 100);
      const promised = acknowledged;
      await server.kill();
      await server.restart();
      const [stored] = await server.query(
        "kessaro-userA",
        "SELECT l.doc ->> 'version' AS l, r.doc ->> 'version' AS r FROM pairs_left l JOIN pairs_right r USING (_id)",
      );
      expect(stored.l).toBe(stored.r);
      expect(stored.l).toBeGreaterThanOrEqual(promised);
      storage.tellServer();
    }
    isOver = true;
    await editing;
    expect(acknowledged).toBeGreaterThan(0);
    expect(storage.hasDatabaseError()).toBe(false);
  },
  // Each kill is followed by the start of a server, which takes long on a busy machine.
  60_000 + KILLS * 5000,
);

/*
 * Starts the desktop application once and checks what survives a second start, a killed database
 * server, a kill of the whole program and an older settings file. The tests share that application
 * and build on one another: the first stores "seen" in the local storage, and the last two expect
 * to read it back. Code handed to evaluate runs inside the page, so the values it needs are passed
 * in as arguments.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { IPC_CHANNEL, NOTIFICATION_CHANNEL, ONE_WAY_CHANNEL } from "#libs/shared/ipc_channels.ts";
import type { PageBridge } from "#libs/shared/page_bridge.ts";
import type { SqliteServerStateRecord } from "#libs/shared/sqlite_wire.ts";
import { Application } from "./application.ts";

declare const kessaroShell: PageBridge;
/**
 * Exists in a page only after exposeFunction has put it there, which the first test does for its
 * second window.
 */
declare function tellLink(link: unknown): void;

let application: Application;
beforeAll(async () => {
  application = await Application.start();
});
afterAll(() => application.stop());

test("started twice it is one application with one window, and further windows share what they store", async () => {
  const first = await application.window();
  await first.evaluate(() => localStorage.setItem("seen", "yes"));
  expect(await application.startAgain()).toBe(0);
  expect(await application.windows()).toHaveLength(1);
  await application.openWindow();
  const second = await application.window(1);
  expect(await second.evaluate(() => localStorage.getItem("seen"))).toBe("yes");
  expect(application.processes().filter(({ command }) => command.includes("sqlite_server"))).toHaveLength(1);

  // With the first window closed, the link has to reach the one that remains; the count of one at
  // the end shows that no window was opened for it.
  await first.close();
  const links: unknown[] = [];
  await second.exposeFunction("tellLink", (link: unknown) => void links.push(link));
  // The listener has to stand before the start that carries the link. Its return value is dropped
  // with void, as evaluate would otherwise hand it back to the test.
  await second.evaluate(
    (channel) => void kessaroShell.on(channel, (link) => tellLink(link)),
    NOTIFICATION_CHANNEL.ipcListenOnDeepLink,
  );
  await application.startAgain({ args: ["kessaro://document/1"] });
  await expect.poll(() => links).toEqual(["document/1"]);
  expect(await application.windows()).toHaveLength(1);
});

test("the page reaches its files and its database, also after the database server was killed", async () => {
  const page = await application.window();
  // Space, percent sign and hash all mean something in an address. Unencoded, the hash would cut
  // off the rest of the name as a fragment.
  const file = path.join(application.homeFolder, "kessaro/kessaro-a/files/100% C#.txt");
  const served = await page.evaluate(
    async ([name, write]) => {
      await kessaroShell.invoke(write, name, "content");
      const address = `http://local-files.kessaro.localhost/${encodeURIComponent(name)}`;
      return (await fetch(address, { credentials: "include" })).text();
    },
    [file, IPC_CHANNEL.WRITE_FILE],
  );
  expect(served).toBe("content");

  // Resolves with the next record of a started server whose pid differs from the previous one;
  // without a previous pid, the first started record will do.
  const nextServer = (previous?: number): Promise<Extract<SqliteServerStateRecord, { type: "started" }>> =>
    page.evaluate(
      ([state, request, pid]) =>
        new Promise((resolve) => {
          const stop = kessaroShell.on(state, (record) => {
            if (record.type !== "started" || record.pid === pid) return;
            stop();
            resolve(record);
          });
          // Asked for after the listener is in place, so that a quick answer is not missed.
          kessaroShell.send(request);
        }),
      [NOTIFICATION_CHANNEL.ipcListenOnSqliteServerState, ONE_WAY_CHANNEL.requestSqliteServerState, previous] as const,
    );
  const server = await nextServer();
  process.kill(server.pid, "SIGKILL");
  // Passing the killed pid skips a late record of the old server. The port is read anew, while the
  // token has to be the same as before.
  const { port, authToken } = await nextServer(server.pid);
  expect(authToken).toBe(server.authToken);
  const status = await page.evaluate(
    async (address) => (await fetch(address)).status,
    `http://127.0.0.1:${port}/health`,
  );
  expect(status).toBe(200);
  expect(application.debugLog()).not.toContain(authToken);
});

test("Alt shows the application's menu, whose items act on the window", async () => {
  const page = await application.window();
  await page.locator("aside").waitFor();
  // Until the page has started for good, nobody listens.
  await vi.waitFor(async () => {
    await page.keyboard.press("Alt");
    await page.getByRole("menuitem", { name: "Zoom In" }).click({ timeout: 2000 });
  });
  // toBeCloseTo accepts less than 0.005 of difference, so 1.0954 passes and 1.2 does not.
  await expect.poll(() => page.evaluate(() => kessaroShell.getZoomFactor())).toBeCloseTo(1.095);
  // Later tests use the same application, so the zoom goes back to 1.
  await page.evaluate(() => kessaroShell.setZoomFactor(1));
});

test("a thought that is added quickly stands in today's document", async () => {
  const page = await application.window();
  await page.keyboard.press("Control+Alt+a");
  const field = page.getByRole("textbox", { name: "Quick Add" });
  await field.fill("Call the");
  // Closed by mistake, it goes on where it was left.
  await page.keyboard.press("Escape");
  // Without this wait, the field that is still closing could be taken for the reopened one.
  await field.waitFor({ state: "detached" });
  await page.keyboard.press("Control+Alt+a");
  await field.waitFor();
  // Typed rather than filled in, since fill would replace "Call the", which has to be there still.
  await page.keyboard.type(" library");
  await page.keyboard.press("Enter");
  await page.getByRole("button", { name: "Show" }).click();
  await page.locator(".outline-text", { hasText: "Call the library" }).waitFor();
});

test("killed, it leaves nothing behind and starts again with what it had", async () => {
  await application.restart();
  const page = await application.window();
  expect(await page.evaluate(() => localStorage.getItem("seen"))).toBe("yes");
  expect(application.pageErrors).toEqual([]);
});

test("the local storage of an earlier version is taken over once, and never over what is newer", async () => {
  // The settings are written while the application is down, so that the next start finds them.
  await application.kill("SIGTERM");
  const file = path.join(application.userDataFolder, "settings.json");
  // "length" is also a property of the storage object itself, and "seen" already holds "yes". The
  // first has to arrive as "7", the second must not become "long ago".
  writeFileSync(file, JSON.stringify({ fileOriginLocalStorageMigrationData: { length: "7", seen: "long ago" } }));
  await application.restart();
  const stored = () => JSON.parse(readFileSync(file, "utf8"));
  await expect.poll(() => stored().fileOriginLocalStorageMigrationDone).toBe(true);
  expect(stored().fileOriginLocalStorageMigrationData).toBeUndefined();
  const page = await application.window();
  expect(await page.evaluate(() => ["length", "seen"].map((key) => localStorage.getItem(key)))).toEqual(["7", "yes"]);
});

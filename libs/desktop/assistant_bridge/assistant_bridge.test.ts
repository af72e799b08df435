/*
 * Checks the bridge over real HTTP on the local computer, with a fake window in the page's place
 * and a mock that answers requests. The tests switch the bridge on through the page's channels, as
 * its settings do, and then act as an assistant with `fetch`. Each test has its own settings file
 * and port, and the bridge is stopped afterwards so that the port is released.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import os from "node:os";
import path from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { IPC_CHANNEL, type KessaroMcpSettings } from "#libs/shared/ipc_channels.ts";
import { FakeShell, type FakeWindow } from "#libs/shell/fake_shell.ts";
import { PageIpc } from "../page_ipc.ts";
import { SettingsStore } from "../settings_store.ts";
import { AssistantBridge } from "./assistant_bridge.ts";

const pageAddress = "app://js/index.html";
let folder: string;
let settings: SettingsStore;
let window: FakeWindow;
let bridge: AssistantBridge;
let port: number;
const askPage = vi.fn();
/**
 * Calls the bridge as the page would. The window must have loaded `pageAddress` first, the address
 * that `PageIpc` was given.
 */
const ask = (key: keyof typeof IPC_CHANNEL, value?: unknown): Promise<KessaroMcpSettings> =>
  window.page.invoke(IPC_CHANNEL[key], value);

beforeEach(async () => {
  for (const level of ["log", "warn"] as const) vi.spyOn(console, level).mockImplementation(() => {});
  folder = mkdtempSync(path.join(os.tmpdir(), "kessaro-bridge-"));
  settings = new SettingsStore(path.join(folder, "settings.json"));
  const shell = new FakeShell();
  window = shell.windows.create();
  window.load(pageAddress);
  port = await freePort();
  bridge = new AssistantBridge({ ipc: new PageIpc(shell.ipc, pageAddress), settings, askPage, port });
});
afterEach(() => {
  bridge.stop();
  rmSync(folder, { recursive: true });
  askPage.mockReset();
  vi.restoreAllMocks();
});

async function freePort(): Promise<number> {
  const server = createServer();
  // Port 0 lets the system choose one. The server is closed before the number is returned, since
  // the bridge has to listen there itself.
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const { port: free } = server.address() as AddressInfo;
  await new Promise((resolve) => server.close(resolve));
  return free;
}

test("requests are refused in this order, and the rest reaches the page with the user's permission", async () => {
  const { url, accessToken } = await ask("SET_KESSARO_MCP_ENABLED", true);
  const good = { authorization: `Bearer ${accessToken}`, "content-type": "application/json; charset=utf-8" };
  const post = async (headers: Record<string, string>, body = '{"id":1}', address = url, method = "POST") =>
    (await fetch(address, { method, headers, body: method === "GET" ? undefined : body })).status;

  // Most of these requests have more than one flaw, and the status tells which check comes first.
  // Here the origin and the path are both wrong, and the origin decides.
  expect(await post({ ...good, origin: "https://example.org" }, "{}", `${url}/`)).toBe(403);
  expect(await post(good, "{}", `${url}?x`)).toBe(404);
  expect(await post({}, "", url, "GET")).toBe(405);
  // Wrong token and wrong content type together: the token is looked at first.
  expect(await post({ ...good, authorization: "Bearer wrong", "content-type": "text/plain" })).toBe(401);
  expect(await post({ ...good, "content-type": "text/plain" })).toBe(415);
  expect(await post(good, "{")).toBe(400);
  // No refused request, not even the one with broken JSON, got as far as the page.
  expect(askPage).not.toHaveBeenCalled();

  askPage.mockResolvedValue({ statusCode: 202 });
  expect(await post(good)).toBe(202);
  // The mode is changed while the server runs, and the next request already carries `true`.
  await ask("SET_KESSARO_MCP_ACCESS_MODE", "read-write");
  await post(good);
  expect(askPage.mock.calls).toEqual([
    [{ id: 1 }, false],
    [{ id: 1 }, true],
  ]);
});

test("while another program has the port, it stays off", async () => {
  const other = createServer();
  await new Promise<void>((resolve) => other.listen(port, "127.0.0.1", resolve));
  // The failure reaches the page as a rejection and comes before the setting is stored, so
  // `enabled` is still false below.
  await expect(ask("SET_KESSARO_MCP_ENABLED", true)).rejects.toThrow("EADDRINUSE");
  expect(await ask("GET_KESSARO_MCP_SETTINGS")).toMatchObject({
    enabled: false,
    running: false,
    error: expect.stringContaining("EADDRINUSE"),
  });
  other.close();
});

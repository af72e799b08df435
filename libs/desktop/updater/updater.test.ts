import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import os from "node:os";
import path from "node:path";
import { buffer } from "node:stream/consumers";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { ZipFile } from "yazl";
import { FakeShell } from "#libs/shell/fake_shell.ts";
import { SettingsStore } from "../settings_store.ts";
import type { AppWindowRegistry } from "../windows/app_windows.ts";
import { JsBundleUpdater } from "./js_bundle_updater.ts";
import { NativeUpdater } from "./native_updater.ts";
import { PageBuilds } from "./page_builds.ts";

let root: string;
let downloadsFolder: string;
let shell: FakeShell;
let settings: SettingsStore;
const broadcast = vi.fn();

function makeUpdater(packagedVersion = "1.5.0") {
  const builds = new PageBuilds({ packagedFolder: path.join(root, "packaged"), packagedVersion, downloadsFolder });
  const native = new NativeUpdater({ feedUrl: "", currentVersion: packagedVersion });
  const windows = { broadcastToAppWindows: broadcast } as unknown as AppWindowRegistry;
  const updater = new JsBundleUpdater({ shell, settings, windows, builds, native });
  updater.setBackendUrl("https://backend.example");
  return { updater, builds, native };
}

function plantBuild(version: string, description = JSON.stringify({ current: version })): void {
  mkdirSync(path.join(downloadsFolder, version), { recursive: true });
  writeFileSync(path.join(downloadsFolder, version, "version.json"), description);
}

/** Plays the backend and the host of the archives. */
function answerWith(reply: object, archive?: Buffer): string[] {
  const asked: string[] = [];
  vi.stubGlobal("fetch", async (url: string) => {
    asked.push(url);
    return url.startsWith("https://backend.example/") ? Response.json(reply) : new Response(new Uint8Array(archive!));
  });
  return asked;
}

async function zip(files: Record<string, string>): Promise<Buffer> {
  const archive = new ZipFile();
  for (const [name, content] of Object.entries(files)) archive.addBuffer(Buffer.from(content), name);
  archive.end();
  return buffer(archive.outputStream);
}

beforeEach(() => {
  for (const level of ["log", "warn", "error"] as const) vi.spyOn(console, level).mockImplementation(() => {});
  root = mkdtempSync(path.join(os.tmpdir(), "kessaro-updater-"));
  downloadsFolder = path.join(root, "build_overrides");
  shell = new FakeShell();
  settings = new SettingsStore(path.join(root, "settings.json"));
});
afterEach(() => {
  broadcast.mockReset();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
  rmSync(root, { recursive: true });
});

test.each([
  ["1.5.0", "build_overrides/10.0.0", "10.0.0"],
  ["11.0.0", "packaged", "11.0.0"],
])("with the packaged version %s, pages get %s", (packagedVersion, folder, version) => {
  for (const downloaded of ["1.0.0", "9.0.0", "10.0.0", "unfinished-12.0.0"]) plantBuild(downloaded);
  const { builds } = makeUpdater(packagedVersion);
  builds.choose();
  expect([builds.folders(), builds.version]).toEqual([[path.join(root, folder)], version]);
  expect(readdirSync(downloadsFolder)).toEqual(folder === "packaged" ? [] : ["10.0.0"]);
});

test("a build is downloaded whole, and pages on the earlier one can go on", async () => {
  plantBuild("1.6.0");
  const { updater, builds } = makeUpdater();
  builds.choose();
  const asked = answerWith(
    { version: "1.7.0", url: "https://files.example/x.zip" },
    await zip({ "version.json": '{"current":"1.7.0"}', "js/main.js": "new" }),
  );
  expect(await updater.checkForUpdates()).toBe("available");
  expect(await updater.checkForUpdates()).toBe("available");
  expect(asked.filter((url) => url.endsWith(".zip"))).toHaveLength(1);
  expect(broadcast).toHaveBeenCalledWith("ipcListenOnUpdateAvailable");

  await Promise.all([updater.quitAndInstall(), updater.quitAndInstall()]);
  expect(broadcast.mock.calls.filter(([name]) => name === "ipcListenOnReloadApp")).toHaveLength(1);
  expect(builds.folders().map((folder) => path.basename(folder))).toEqual(["1.7.0", "1.6.0"]);
  expect(readFileSync(path.join(builds.folders()[0], "js/main.js"), "utf8")).toBe("new");
});

test.each([
  [{ version: "../x", url: "https://files.example/x.zip" }, { a: "" }],
  [{ version: "2.0.0", url: "http://files.example/x.zip" }, { a: "" }],
  [
    { version: "2.0.0", url: "https://files.example/x.zip" },
    { a: "", "bb/cc": "" },
  ],
  [{ version: "2.0.0", major: true }, {}],
])("%j writes nothing", async (reply, files) => {
  const archive = await zip(files);
  // What an honest writer of archives refuses to make: a way out of the folder.
  const forged = Buffer.from(archive.toString("latin1").replaceAll("bb/cc", "../cc"), "latin1");
  answerWith(reply, forged);
  expect(await makeUpdater().updater.checkForUpdates()).toBe("failed");
  expect(existsSync(downloadsFolder) ? readdirSync(downloadsFolder) : []).toEqual([]);
  expect(broadcast).not.toHaveBeenCalledWith("ipcListenOnUpdateAvailable");
});

test("a build that cannot be read is given up, with one restart", async () => {
  plantBuild("2.0.0", '{"curr');
  const restart = vi.spyOn(shell.app, "restart");
  answerWith({});
  const { updater } = makeUpdater();
  updater.setBuildFolderPath();
  updater.giveUpDownloadedBundle();
  await vi.waitFor(() => expect(restart).toHaveBeenCalled());
  expect([restart.mock.calls.length, existsSync(downloadsFolder)]).toEqual([1, false]);
});

test("without a network nothing is downloaded, and nobody is told that all is up to date", async () => {
  const asked = answerWith({ version: "2.0.0", url: "https://files.example/x.zip" });
  shell.system.online = false;
  expect([await makeUpdater().updater.checkForUpdates(), asked.length]).toEqual(["failed", 1]);
});

test("an installation that fails is told and can be tried again; one that succeeds happens once", async () => {
  answerWith({});
  const { updater, native } = makeUpdater();
  settings.set("nativeUpdateAvailable", true);
  const install = vi.spyOn(native, "install").mockResolvedValue().mockRejectedValueOnce(new Error("read-only"));
  await expect(updater.quitAndInstall()).rejects.toThrow("read-only");
  expect([broadcast.mock.calls, shell.app.ended]).toEqual([[["ipcListenOnUpdateError"]], undefined]);
  await updater.quitAndInstall();
  await updater.quitAndInstall();
  expect([install.mock.calls.length, shell.app.ended]).toEqual([2, "restart"]);
  // Somebody has kept a window, and asks again.
  shell.app.cancelQuit();
  const restart = vi.spyOn(shell.app, "restart");
  for (const _ of ["once", "twice"]) await updater.quitAndInstall();
  expect([install.mock.calls.length, restart.mock.calls.length]).toEqual([2, 1]);
});

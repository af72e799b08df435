/*
 * Starts the whole desktop application on a fake shell and checks what the user, the page and the
 * disk get to see of it. Each test has a temporary folder that serves as user data, program and,
 * unless told otherwise, home folder, so a second start within a test finds the settings of the
 * first. The SQLite server is replaced by a class that only holds a state, which tests change by
 * hand. Windows act through the same channels that the real page uses.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import os from "node:os";
import path from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import {
  IPC_CHANNEL,
  NOTIFICATION_CHANNEL,
  ONE_WAY_CHANNEL,
  READ_FILE_ORIGIN_MIGRATION_DATA_CHANNEL,
} from "#libs/shared/ipc_channels.ts";
import { State } from "#libs/shared/state.ts";
import { FakeShell } from "#libs/shell/fake_shell.ts";
import { startApplication } from "./start_application.ts";

/**
 * `vi.mock` is moved above the imports, so its factory can only use variables that `vi.hoisted`
 * moves there as well.
 */
const startedServers = vi.hoisted(() => ({ count: 0, last: undefined as any }));
vi.mock("./sqlite_process/sqlite_process_manager.ts", () => ({
  SqliteProcessManager: class {
    /**
     * The application subscribes to this state in its constructor, so setting it from a test runs
     * the real reaction to a server's change.
     */
    state = new State({ type: "idle" });
    handleExit() {}
    stateRecord() {}
    constructor() {
      startedServers.last = this;
      startedServers.count++;
    }
  },
}));

let folder: string;
const settingsFile = () => path.join(folder, "settings.json");
const settings = () => JSON.parse(readFileSync(settingsFile(), "utf8"));
/**
 * Starting the application replaces the console's methods. This copy lets `afterEach` put them
 * back, or later tests would write to a log in a removed folder.
 */
const originalConsole = { ...console };

beforeEach(() => {
  folder = mkdtempSync(path.join(os.tmpdir(), "kessaro-application-"));
  startedServers.count = 0;
  // It would keep failures from the test's own process.
  for (const each of [process, process.stdout, process.stderr]) vi.spyOn(each, "on").mockReturnThis();
});
afterEach(() => {
  Object.assign(console, originalConsole);
  vi.restoreAllMocks();
  rmSync(folder, { recursive: true });
});

/**
 * With `locked`, the start is treated as a second one beside a running instance.
 */
const makeShell = (locked = false) =>
  new FakeShell({ locked, folders: { userData: folder, temp: folder, logs: path.join(folder, "logs") } });
const start = (shell: FakeShell, homeFolder = folder) => startApplication({ shell, programFolder: folder, homeFolder });

async function open(shell = makeShell(), homeFolder?: string) {
  await start(shell, homeFolder);
  return { shell, window: shell.windows.all()[0] };
}

test("a start without the lock touches nothing; one with it forgets the download of an earlier run", async () => {
  writeFileSync(settingsFile(), '{"nativeUpdateAvailable":true,"fileOriginLocalStorageMigrationDone":true}');
  const second = makeShell(true);
  // Not awaited: the end of this start is seen from `ended` instead.
  void start(second);
  await vi.waitFor(() => expect(second.app.ended).toBe("exit"));
  // The setting of the earlier run is still there, no server was made and not even the log folder
  // exists.
  expect([settings().nativeUpdateAvailable, startedServers.count, existsSync(path.join(folder, "logs"))]).toEqual([
    true,
    0,
    false,
  ]);

  await open();
  expect([settings().nativeUpdateAvailable, startedServers.count]).toEqual([undefined, 1]);
});

test("a link of a later start reaches the page whole, and the log without its query and the titles of notes", async () => {
  const { shell, window } = await open();
  window.minimize();
  shell.app.emit("second-start", ["--flag", "kessaro://desktop_login?token=secret"], "/");
  expect(window.isMinimized()).toBe(false);
  // The page gets the query, since it needs the token to sign in; only the scheme is taken off.
  expect(window.sent.at(-1)).toEqual({
    channel: NOTIFICATION_CHANNEL.ipcListenOnDeepLink,
    args: ["desktop_login?token=secret"],
  });
  // In the log `my-lawyer-Ab3dE9` shrinks to `Ab3dE9`, which still tells which note was meant.
  shell.app.emit("second-start", ["zq://w/kb1/t1/my-lawyer-Ab3dE9"], "/");
  const log = readFileSync(path.join(folder, "logs", "debug.log"), "utf8");
  expect(["Open URL desktop_login", "Open URL w/kb1/t1/Ab3dE9"].every((line) => log.includes(line))).toBe(true);
  expect(log).not.toMatch(/secret|lawyer/);
});

test("the storage of an earlier version is read until that succeeds, and kept until a page has it", async () => {
  writeFileSync(settingsFile(), "{}");
  const startWith = (hiddenAnswer: () => string) => {
    const shell = makeShell();
    shell.windows.hiddenAnswer = hiddenAnswer;
    return open(shell);
  };
  // An answer that cannot be parsed leaves the settings untouched, so the next start asks again.
  await startWith(() => "no JSON");
  expect(settings()).toEqual({});
  // This answer is stored. The third start would get another one, yet its page receives `length:
  // "7"`, which shows that stored data is not read anew.
  await startWith(() => '{"length":"7"}');
  const { window } = await startWith(() => '{"other":"1"}');
  expect(window.page.sendSync(READ_FILE_ORIGIN_MIGRATION_DATA_CHANNEL)).toEqual({ length: "7" });
  window.page.send(ONE_WAY_CHANNEL.confirmFileOriginMigration);
  expect(settings()).toEqual({ fileOriginLocalStorageMigrationDone: true });
});

test("whose notes cannot be opened hears why, and may close the empty window", async () => {
  const { shell } = await open();
  shell.dialogs.confirmAnswer = true;
  // Four failures, one dialog: it is shown when the count equals three, and the fourth passes that
  // number.
  for (const _ of [1, 2, 3, 4]) startedServers.last.state.set({ type: "pause", after: "error", details: "no engine" });
  await vi.waitFor(() => expect(shell.app.ended).toBe("quit"));
  expect(shell.dialogs.shown).toMatchObject([{ options: { detail: expect.stringContaining("no engine") } }]);
});

test("a further window is of the same build as those that are there, until they all take the new one", async () => {
  const plantBuild = (place: string, text: string) => {
    mkdirSync(path.join(folder, place), { recursive: true });
    writeFileSync(path.join(folder, place, "index.html"), text);
  };
  plantBuild("page", "old");
  const { shell, window } = await open();
  // Fetches through the session's `app` scheme, the way a window loads its page, and so tells
  // which build is in use.
  const servedPage = async () => (await shell.session.fetch("app://js/index.html")).text();
  // The new build arrives while a window is open. The second window then finds the first one
  // there, so the build folder is not chosen again.
  plantBuild("build_overrides/99.0.0", "new");
  window.page.send(ONE_WAY_CHANNEL.openNewAppWindow);
  expect([shell.windows.all().length, await servedPage()]).toEqual([2, "old"]);
  window.page.send(ONE_WAY_CHANNEL.requestQuitAndInstall);
  await vi.waitFor(async () => expect(await servedPage()).toBe("new"));
});

test("a window that closes after it has stored leaves the others time to do so while the application quits", async () => {
  const { shell, window } = await open();
  window.page.send(ONE_WAY_CHANNEL.openNewAppWindow);
  const other = shell.windows.all()[1];
  shell.app.isQuitting = true;
  // The first window goes at once, but the application may end only when the last one has closed
  // too.
  await window.page.invoke(IPC_CHANNEL.CLOSE);
  expect([window.destroyed, other.destroyed, shell.app.ended]).toEqual([true, false, undefined]);
  await other.page.invoke(IPC_CHANNEL.CLOSE);
  expect(shell.app.ended).toBe("quit");
});

test("settings that cannot be stored keep no window from opening or closing", async () => {
  // A folder in the place of this file makes storing the settings fail.
  mkdirSync(`${settingsFile()}.new`);
  const { shell, window } = await open();
  window.closeByUser();
  expect(shell.app.ended).toBe("quit");
});

test("the menu zooms the window that has drawn it, up to the browser's limits", async () => {
  const { window } = await open();
  const choose = (id: string) => window.page.send(ONE_WAY_CHANNEL.runApplicationMenuItem, id);
  choose("zoomIn");
  choose("zoomIn");
  expect(window.zoomFactor()).toBeCloseTo(1.2);
  // Thirty steps are more than the range holds, so the last ones have to stay at the lower limit.
  for (let step = 0; step < 30; step++) choose("zoomOut");
  expect(window.zoomFactor()).toBeCloseTo(0.25);
});

test("notes are lost when they are neither where they were nor in the present home folder", async () => {
  const [home, other] = ["home", "other"].map((name) => path.join(folder, name));
  // Each call is a new start with the same settings but possibly another home folder. It returns
  // the window as well, since the page has to report its open knowledge base.
  const areLost = async (homeFolder: string) => {
    const { window } = await open(makeShell(), homeFolder);
    const { kessaroLaunch } = window.options.globals as { kessaroLaunch: { areNotesLost: boolean } };
    return [kessaroLaunch.areNotesLost, window] as const;
  };
  // Nothing has been reported yet, so missing notes are no loss.
  const [isLostAtFirst, window] = await areLost(home);
  expect(isLostAtFirst).toBe(false);
  mkdirSync(path.join(home, "kessaro", "kessaro-browser"), { recursive: true });
  window.page.send(ONE_WAY_CHANNEL.reportOpenKnowledgeBase);
  // From `other` the notes are not in the present home folder, but they still lie where they were
  // reported, which is enough.
  expect([(await areLost(home))[0], (await areLost(other))[0]]).toEqual([false, false]);
  // As where a disk is to be connected.
  rmSync(path.join(home, "kessaro", "kessaro-browser"), { recursive: true });
  // With the folder gone neither place has them, so both starts count them as lost.
  expect([(await areLost(home))[0], (await areLost(other))[0]]).toEqual([true, true]);
});

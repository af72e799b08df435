/*
 * Tests window placement, the choice of the main window, recovery from failed loads, navigation
 * and global shortcuts against a fake shell. Each test gets a new shell, a new registry and a
 * settings file in a temporary folder, so no stored window state or shortcut reaches the next one.
 * Events are emitted on the fake windows, and the results are read from their state and from the
 * messages sent to them.
 */
import { mkdtempSync, rmSync } from "node:fs";
import os from "node:os";
import path from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { NOTIFICATION_CHANNEL } from "#libs/shared/ipc_channels.ts";
import { FakeShell, type FakeWindow } from "#libs/shell/fake_shell.ts";
import { SettingsStore } from "../settings_store.ts";
import { AppWindowRegistry } from "./app_windows.ts";
import { GlobalShortcuts } from "./global_shortcuts.ts";
import { NativeHistory } from "./native_history.ts";
import { placeWindow } from "./window_placement.ts";

let folder: string;
let settings: SettingsStore;
let shell: FakeShell;
let windows: AppWindowRegistry;
const openOutside = vi.fn();
const openWindow = () => windows.createWindow() as FakeWindow;
/**
 * Puts each message into one array, the channel first and then its arguments, for easy comparison.
 */
const told = (window: FakeWindow) => window.sent.map(({ channel, args }) => [channel, ...args]);

beforeEach(() => {
  for (const level of ["log", "warn", "error"] as const) vi.spyOn(console, level).mockImplementation(() => {});
  folder = mkdtempSync(path.join(os.tmpdir(), "kessaro-windows-"));
  settings = new SettingsStore(path.join(folder, "settings.json"));
  shell = new FakeShell();
  windows = new AppWindowRegistry({
    shell,
    settings,
    nativeHistory: new NativeHistory(settings),
    pageAddress: "app://js/index.html",
    globals: () => ({}),
    developerTools: false,
    prepare() {},
    greet() {},
    isOwnPage: (address) => address.startsWith("app://"),
    openOutside,
  });
});
afterEach(() => {
  vi.restoreAllMocks();
  vi.useRealTimers();
  // The count of failed loads lives in the process environment and would carry over into later
  // tests.
  delete process.env.KESSARO_FAILED_LOADS;
  rmSync(folder, { recursive: true });
});

const displays = [{ x: 0, y: 0, width: 1000, height: 700 }];
const stored = { x: 10, y: 20, width: 640, height: 480, isMaximized: false };

// The display covers x from 0 to 999, so 1000 is just outside and the stored place is dropped. A
// width of 120 is raised to the minimum of 300, while a height of 0 counts as unset and becomes
// 600.
test.each([
  [undefined, { maximized: true }],
  [{ ...stored, x: 1000 }, { maximized: true }],
  [stored, { maximized: false, bounds: { x: 10, y: 20, width: 640, height: 480 } }],
  [
    { ...stored, width: 120, height: 0, isMaximized: true },
    { maximized: true, bounds: { x: 10, y: 20, width: 300, height: 600 } },
  ],
])("a first window after %j", (state, placement) => {
  expect(placeWindow({ stored: state, displays })).toEqual(placement);
});

test("a further window stands beside the main one, and the last that moved is remembered", () => {
  // Saving waits 200 ms after a move; with fake timers the test decides when that time has passed.
  vi.useFakeTimers();
  const first = openWindow();
  first.setBounds({ x: 5, y: 5, width: 500, height: 400 });
  const second = openWindow();
  // 24 is added to both coordinates of the opener: 5 + 24 = 29.
  expect(second.bounds()).toEqual({ x: 29, y: 29, width: 500, height: 400 });
  vi.advanceTimersByTime(200);
  // It is still maximized because a first window without stored state opens that way.
  expect(settings.get("windowState")).toMatchObject({ x: 5, isMaximized: true });
  // Closing saves at once, so the clock need not move again.
  second.closeByUser();
  expect(settings.get("windowState")).toMatchObject({ x: 29 });
});

test("the main window is the focused one, else the last that was", () => {
  const [first, second] = [openWindow(), openWindow()];
  // The second window was created last and counts as the last focused until this call. After the
  // blur the answer has to come from memory.
  first.focus();
  first.blur();
  expect(windows.getMainWindow()).toBe(first);
  first.closeByUser();
  expect(windows.getMainWindow()).toBe(second);
});

test("a window that cannot load is closed; the only one restarts the application, but not for ever", () => {
  const failure = { address: "app://js/index.html", error: "net::ERR_FAILED", isMainFrame: true };
  const [first, second] = [openWindow(), openWindow()];
  // The failure of an embedded frame is ignored; the next one, in the main frame, closes the
  // window because a second is open.
  first.emit("load-failed", { ...failure, isMainFrame: false });
  first.emit("load-failed", failure);
  expect([first.destroyed, second.destroyed, shell.app.ended]).toEqual([true, false, undefined]);
  const relaunch = vi.spyOn(shell.app, "relaunch");
  // The first three failures raise the count from 0 to 3 and relaunch; the other two meet the
  // limit.
  for (let start = 0; start < 5; start++) second.emit("load-failed", failure);
  expect(relaunch).toHaveBeenCalledTimes(3);
});

test("a page stays in its window, everything else opens outside", () => {
  const window = openWindow();
  expect(window.page.navigate("app://js/document/1")).toBe(true);
  expect(window.page.navigate("https://example.org/")).toBe(false);
  expect(openOutside.mock.calls).toEqual([["https://example.org/", window]]);
});

test("the back button is the page's affair", async () => {
  const window = openWindow();
  window.entries = ["a", "b"];
  // Forgets what was sent during creation, so that only the effect of the command is compared.
  window.sent = [];
  window.emit("command", "browser-back");
  expect(told(window)).toEqual([[NOTIFICATION_CHANNEL.ipcListenOnNavigateBack]]);
  // Nobody awaits the clearing, and part of it starts from a timer, so the result is polled for.
  await vi.waitFor(() => expect(window.entries).toEqual(["b"]));
});

test("global shortcuts: unreadable keys give way to the standard ones, false means none", async () => {
  const shortcuts = new GlobalShortcuts(shell, settings, windows);
  await shortcuts.registerGlobalShortcuts();
  const standard = ["CommandOrControl+Alt+Shift+`", "CommandOrControl+Alt+Shift+R"];
  expect([...shell.shortcuts.registered.keys()]).toEqual(standard);

  shell.shortcuts.unreadable.add("Nonsense");
  // The unreadable keys are stored all the same; registering them fails and the standard ones take
  // their place.
  await shortcuts.change("operatingSystemQuickAddOpen", "Nonsense");
  // The fallback to the standard keys applies only to a missing setting, so false is kept and the
  // shortcut skipped.
  await shortcuts.change("operatingSystemFocus", false);
  expect([...shell.shortcuts.registered.keys()]).toEqual([standard[0]]);

  const window = openWindow();
  // Starting minimized and without focus shows that the shortcut both restores and focuses the
  // window.
  window.minimize();
  window.blur();
  window.sent = [];
  shell.shortcuts.registered.get(standard[0])?.();
  expect([window.isMinimized(), window.isFocused()]).toEqual([false, true]);
  expect(told(window)).toContainEqual([NOTIFICATION_CHANNEL.ipcListenOnDesktopMenuAction, "open_quick_add"]);
});

/*
 * Drives the update check against a fake shell, where the test itself plays the host and answers
 * when it likes. Modules with state, such as the shown toasts, are imported inside functions, so
 * that a test gets them fresh.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { NOTIFICATION_CHANNEL } from "#libs/shared/ipc_channels.ts";

let listeners: Map<string, () => void>;
const shownTexts = async () => {
  const { shownToasts } = await import("#client/ui/popups/toast.ts");
  return shownToasts.getNonReactive().map(({ text }) => text);
};

beforeEach(() => {
  vi.resetModules();
  listeners = new Map();
  vi.stubGlobal("kessaroShell", {
    send() {},
    on(channel: string, listener: () => void) {
      listeners.set(channel, listener);
      return () => listeners.delete(channel);
    },
  });
});

test("the answer takes the place of the question, unless somebody has closed that", async () => {
  const { checkForDesktopUpdateWithToasts } = await import("./update_check.ts");
  const { toast } = await import("#client/ui/popups/toast.ts");
  const answer = () => listeners.get(NOTIFICATION_CHANNEL.ipcListenOnUpdateNotAvailable)!();

  // Runs up to its first `await` at once, so the message is already there to be dismissed.
  const closed = checkForDesktopUpdateWithToasts();
  toast.dismiss("checkingForUpdates");
  answer();
  await closed;
  expect(await shownTexts()).toEqual([]);

  const waited = checkForDesktopUpdateWithToasts();
  // Returns early because the first message still shows, so one answer is enough.
  await checkForDesktopUpdateWithToasts();
  expect(await shownTexts()).toEqual(["Checking for updates…"]);
  answer();
  await waited;
  expect(await shownTexts()).toEqual(["You're already up to date!"]);
});

/*
 * Stands in for the page's bridge with one answer or error for each channel, to check which
 * failures make `ipcStat` ask for mere existence instead.
 */
import { afterEach, expect, test, vi } from "vitest";
import { IPC_CHANNEL } from "#libs/shared/ipc_channels.ts";
import { ipcStat } from "./desktop_host.ts";

afterEach(() => vi.unstubAllGlobals());

function answerWith(answers: Record<string, unknown>): void {
  const invoke = async (channel: string) => {
    if (answers[channel] instanceof Error) throw answers[channel];
    return answers[channel];
  };
  vi.stubGlobal("kessaroShell", { invoke });
}

test("an older main process that cannot tell a file's size still tells whether it exists", async () => {
  const { STAT, EXISTS } = IPC_CHANNEL;
  answerWith({ [STAT]: new Error(`No handler registered for '${STAT}'`), [EXISTS]: true });
  expect(await ipcStat("/x")).toEqual({ exists: true });
  // `EXISTS` would answer here too, but this message does not say that the handler is missing, so
  // the refusal reaches the caller.
  answerWith({ [STAT]: new Error("Not permitted"), [EXISTS]: true });
  await expect(ipcStat("/x")).rejects.toThrow("Not permitted");
});

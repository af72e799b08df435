import { existsSync, mkdtempSync, rmSync } from "node:fs";
import os from "node:os";
import path from "node:path";
import { createShell } from "#libs/shell/create_shell.ts";
import type { ShellOptions } from "#libs/shell/shell.ts";
import { findFolderTrouble } from "./folder_trouble.ts";

/** In memory: the usual temporary folder may lie on the disk that is full. */
const SHARED_MEMORY = "/dev/shm";

/**
 * Somebody who starts the application by its icon has no terminal to read. The usual reason is that its own folder takes
 * nothing, so the question is shown by a browser with a profile elsewhere. Answers whether to try again.
 */
export async function tellStartFailure(options: ShellOptions, failure: unknown): Promise<boolean> {
  const detail =
    findFolderTrouble(options.userDataFolder) ?? (failure instanceof Error ? failure.message : String(failure));
  const userDataFolder = mkdtempSync(
    path.join(existsSync(SHARED_MEMORY) ? SHARED_MEMORY : os.tmpdir(), "kessaro-message-"),
  );
  const environment = process.env;
  process.env = { ...environment, TMPDIR: userDataFolder };
  const { app, dialogs } = createShell({ ...options, userDataFolder });
  process.once("exit", () => rmSync(userDataFolder, { recursive: true, force: true, maxRetries: 3 }));
  try {
    await app.start();
    const question = { message: "Kessaro could not start", detail, confirmLabel: "Try again", cancelLabel: "Close" };
    return await dialogs.confirm({ title: options.title, ...question });
  } finally {
    await app.stop();
    process.env = environment;
  }
}

import { mkdirSync, rmSync, writeFileSync } from "node:fs";
import path from "node:path";

/** Why the folder takes nothing, in words for the user. Without room for its profile the browser shows no window at all. */
export function findFolderTrouble(folder: string): string | undefined {
  const probe = path.join(folder, `probe-${process.pid}`);
  try {
    mkdirSync(folder, { recursive: true });
    writeFileSync(probe, Buffer.alloc(1_000_000));
    return undefined;
  } catch (error) {
    const isFull = ["ENOSPC", "EDQUOT"].includes((error as NodeJS.ErrnoException).code ?? "");
    return isFull
      ? "Your disk is full. Please make some room and try again. Your notes are as you left them."
      : `Kessaro cannot write to ${folder}. Please check that its disk is connected and not write-protected. Your notes are as you left them.`;
  } finally {
    try {
      rmSync(probe, { force: true });
    } catch {
      // A protected disk refuses even that.
    }
  }
}

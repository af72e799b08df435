import { appendFileSync } from "node:fs";
import path from "node:path";

/** A small log of its own for starts that fail: the large one may be gone or full of later things when somebody asks. */
export function fileLogger(userDataFolder: string, failure: unknown): void {
  const { message, stack } = failure instanceof Error ? failure : new Error(String(failure));
  console.error("Kessaro could not start:", message);
  const line = JSON.stringify({ time: new Date().toISOString(), failure: stack });
  try {
    appendFileSync(path.join(userDataFolder, "kessaro_updater_log.txt"), `${line}\n`);
  } catch {
    // The folder may be what the start has failed for.
  }
}

import { appendFileSync } from "node:fs";
import path from "node:path";

/** A small log of its own for starts that fail: the large one may be gone or full of later things when somebody asks. */
export function logStartFailure(userDataFolder: string, failure: unknown): void {
  console.error("Kessaro could not start:", failure);
  const text = failure instanceof Error ? (failure.stack ?? failure.message) : String(failure);
  const line = JSON.stringify({ time: new Date().toISOString(), failure: text });
  try {
    appendFileSync(path.join(userDataFolder, "kessaro_updater_log.txt"), `${line}\n`);
  } catch {
    // The folder may be what the start has failed for.
  }
}

/*
 * Trims command records for a linker's debug info and keeps lists of them short.
 */
import type { LoggedCommand } from "./gigalink.ts";

const MAX_REMEMBERED = 50;

/** Arguments may hold whole documents. */
export function withoutArguments({ command, number, startedAt }: LoggedCommand): LoggedCommand {
  return { command, number, arguments: [], startedAt };
}

export function toFinished(command: LoggedCommand): LoggedCommand {
  return { ...withoutArguments(command), finishedAt: Date.now() };
}

/** The newest first. */
export function addToList<T>(list: T[], entry: T): void {
  list.unshift(entry);
  // One entry comes in per call, so dropping one suffices.
  if (list.length > MAX_REMEMBERED) list.pop();
}

import { withLock } from "#client/runtime/waiting/named_locks.ts";
import { useHeavyWorker } from "#client/storage/locks/storage_mode.ts";

/**
 * One writer an exam, in all windows. The window of a writer that was closed or killed lets it go, and who waits for it may go
 * on with the writing.
 */
export async function asOnlyWriter(examId: string, write: () => Promise<void>, signal?: AbortSignal): Promise<void> {
  const name = `quizWriter:${examId}`;
  if (!useHeavyWorker) return withLock(name, write);
  await navigator.locks.request(name, { signal }, write);
}

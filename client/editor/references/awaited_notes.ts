import { sleep } from "#client/runtime/waiting/sleep.ts";

/** Notes that texts refer to already while they are being found or made, with the words that stand for them. */
export const awaitedNotes = new Map<string, string>();

/** Resolves when it is known which note is meant, and that note is there. */
export async function whenFound(pendingId: string): Promise<void> {
  while (awaitedNotes.has(pendingId)) await sleep(20);
}

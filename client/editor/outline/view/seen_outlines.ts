import { orAfter } from "#client/runtime/waiting/sleep.ts";
import { getIndexedDBKeyValue, setIndexedDBKeyValue } from "#client/storage/local_store/device_key_value_store.ts";

/** How high the lines of an outline were when it was left, so that the scroll bar need not guess. */
export interface SeenOutline {
  /** The heights are those of this width. */
  width: number;
  heightByNodeId: ReadonlyMap<string, number>;
}

/** Nobody waits longer than this for the device's store. */
const LONGEST_WAIT_MS = 50;
const seenByRootId = new Map<string, SeenOutline>();

export async function recallOutline(rootId: string): Promise<SeenOutline | undefined> {
  const here = seenByRootId.get(rootId);
  if (here) return here;
  const stored = getIndexedDBKeyValue<SeenOutline>(keyOf(rootId)).catch(() => undefined);
  const seen = await orAfter(LONGEST_WAIT_MS, stored);
  return seen && seen.heightByNodeId instanceof Map ? seen : undefined;
}

export function rememberOutline(rootId: string, seen: SeenOutline): void {
  seenByRootId.set(rootId, seen);
  // Only a convenience: without it heights are estimated again.
  setIndexedDBKeyValue(keyOf(rootId), seen).catch(() => {});
}

function keyOf(rootId: string): string {
  return `seenOutline.${rootId}`;
}

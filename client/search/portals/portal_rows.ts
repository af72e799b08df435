import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { EventHub } from "#client/runtime/signals/event_hub.ts";

export interface PortalId {
  owner: string;
  portalId: string;
}

/** The notes hold other rows for a search portal than before: who shows it draws them now. */
export const portalRowsChanged = new EventHub<PortalId>("portalRowsChanged");
/** Rows may come, go and move again. */
export const portalRowsReleased = new EventHub<PortalId>("portalRowsReleased");

const holdsByPortal = new Map<string, number>();
const keyOf = ({ owner, _id }: ZibObject) => `${owner}.${_id}`;

/**
 * While somebody writes in a row of the portal: no row goes or moves, and new ones come at the end. Answers the function that
 * ends it.
 */
export function holdRows(portal: ZibObject): () => void {
  const key = keyOf(portal);
  holdsByPortal.set(key, (holdsByPortal.get(key) ?? 0) + 1);
  let isHeld = true;
  return () => {
    if (!isHeld) return;
    isHeld = false;
    const left = holdsByPortal.get(key)! - 1;
    if (left > 0) holdsByPortal.set(key, left);
    else {
      holdsByPortal.delete(key);
      portalRowsReleased.dispatchEvent({ owner: portal.owner, portalId: portal._id });
    }
  };
}

export const areRowsHeld = (portal: ZibObject): boolean => holdsByPortal.has(keyOf(portal));

const waitingPortals = new Set<string>();

/** For an edit that adds thousands of rows at their places: each look of the portal goes through all of them, and one behind it will do. */
export async function withoutLooks<T>(portal: ZibObject, edit: () => Promise<T>): Promise<T> {
  const key = keyOf(portal);
  waitingPortals.add(key);
  try {
    return await edit();
  } finally {
    waitingPortals.delete(key);
    portalRowsReleased.dispatchEvent({ owner: portal.owner, portalId: portal._id });
  }
}

export const isWaitingForEdit = (portal: ZibObject): boolean => waitingPortals.has(keyOf(portal));

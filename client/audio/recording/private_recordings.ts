import { isAnyPrivate } from "#client/ai_calls/calls/may_use_ai.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";

/** What belongs to private notes is heard by no server. Its notes are the documents that have it as a source. */
export async function isPrivateRecording(recording: ZibObject): Promise<boolean> {
  return isAnyPrivate([recording, ...(await recording.documentsThisIsASourceOfAsync())]);
}

/** Reactive. */
export function isShownAsPrivate(recording: ZibObject): boolean {
  const current = recording.refind() ?? recording;
  const notes = current.documentsThisIsASourceOfAsyncReactive();
  return [current, ...notes].some((zib) => zib.getHasAncestorWithPrivatePowerup());
}

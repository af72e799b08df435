import { isAnyPrivate } from "#client/ai_calls/calls/may_use_ai.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";

/** A recording with its notes: the documents that have it as a source. What belongs to private ones is heard by no server. */
export const aboutRecording = async (recording: ZibObject) =>
  [recording, ...(await recording.documentsThisIsASourceOfAsync())] as const;

export const isPrivateRecording = async (recording: ZibObject): Promise<boolean> =>
  isAnyPrivate(await aboutRecording(recording));

/** Reactive. */
export function isShownAsPrivate(recording: ZibObject): boolean {
  const current = recording.refind() ?? recording;
  const notes = current.documentsThisIsASourceOfAsyncReactive();
  return [current, ...notes].some((zib) => zib.getHasAncestorWithPrivatePowerup());
}

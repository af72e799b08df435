import { isAnyPrivate, privateNotesRefusal } from "#client/ai_calls/calls/may_use_ai.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { AiFeature, enableAIFeatures } from "#client/settings/ai_features.ts";

/** A recording with its notes: the documents that have it as a source. What belongs to private ones is heard by no server. */
export const aboutRecording = async (recording: ZibObject) =>
  [recording, ...(await recording.documentsThisIsASourceOfAsync())] as const;

export const isPrivateRecording = async (recording: ZibObject): Promise<boolean> =>
  isAnyPrivate(await aboutRecording(recording));

/** Why no server may listen to its files, for the user. Much may have changed since they were recorded. */
export async function whyUnheard(recording: ZibObject): Promise<string | undefined> {
  if (await isPrivateRecording(recording)) return privateNotesRefusal();
  if (Tracker.nonreactive(() => enableAIFeatures(AiFeature.LectureRecorder))) return undefined;
  return translate("Lecture Recorder AI is disabled. Enable it in settings to transcribe this recording.");
}

/** Reactive. */
export function isShownAsPrivate(recording: ZibObject): boolean {
  const current = recording.refind() ?? recording;
  const notes = current.documentsThisIsASourceOfAsyncReactive();
  return [current, ...notes].some((zib) => zib.getHasAncestorWithPrivatePowerup());
}

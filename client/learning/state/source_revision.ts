import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import type { DrawingItem } from "#client/records/drawing_item.ts";

const { AudioRecording, Link, UploadedFile, Video } = BuiltInPowerupCode;
/** Each changes when the source has another text: recognised pages lie in a new file. */
const slots = [
  [UploadedFile, PowerupSlotCodes.UploadedFile.URL],
  [Link, PowerupSlotCodes.Link.URL],
  [Link, PowerupSlotCodes.Link.FileURL],
  [Video, PowerupSlotCodes.Video.URL],
  [AudioRecording, PowerupSlotCodes.AudioRecording.AudioFileNames],
  [AudioRecording, PowerupSlotCodes.AudioRecording.HasTranscript],
] as const;

/** What changes when something is drawn or erased. It is kept with the plan, which can then tell that there is more. */
export function stateOfDrawing(all: readonly DrawingItem[]) {
  const items = all.filter(({ deletedAt }) => !deletedAt);
  return {
    handwrittenDocumentItemCount: new Set(items.map(({ _id }) => _id)).size,
    newestItemAt: items.reduce((newest, { createdAt = 0 }) => Math.max(newest, createdAt), 0),
  };
}

/** Equal as long as the source says the same. */
export function sourceRevisionOf(source: ZibObject): string {
  return slots
    .filter(([code]) => source.hasPowerup(code))
    .map(([code, slot]) => source.getPowerupProperty(code, slot) ?? "")
    .join("|");
}

/** Of a recording, which people go on with after its plan was made. Kept like that of a drawing. */
export const stateOfRecording = (source: ZibObject): { audioTranscriptFingerprint: string } | undefined =>
  source.hasPowerup(AudioRecording) ? { audioTranscriptFingerprint: sourceRevisionOf(source) } : undefined;

import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import type { DrawingItem } from "#client/records/drawing_item.ts";
import { type SourceKind, sourceKinds } from "#client/records/source_kinds.ts";

/** Each changes when the source has another text: recognised pages lie in a new file. Revisions are stored, so the order stays. */
const slots: Readonly<Record<SourceKind, readonly string[]>> = {
  pdf: [PowerupSlotCodes.UploadedFile.URL],
  link: [PowerupSlotCodes.Link.URL, PowerupSlotCodes.Link.FileURL],
  video: [PowerupSlotCodes.Video.URL],
  recording: [PowerupSlotCodes.AudioRecording.AudioFileNames, PowerupSlotCodes.AudioRecording.HasTranscript],
  sharedArticle: [],
  sharedOutline: [],
};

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
  const kinds = (Object.keys(slots) as SourceKind[]).filter((kind) => source.hasPowerup(sourceKinds[kind].powerup));
  return kinds
    .flatMap((kind) => slots[kind].map((slot) => source.getPowerupProperty(sourceKinds[kind].powerup, slot) ?? ""))
    .join("|");
}

/** People go on with a recording after its plan was made, and pages of a PDF are recognised later. Kept like that of a drawing. */
export function stateOfFile(source: ZibObject): Record<string, string> | undefined {
  const revision = sourceRevisionOf(source);
  if (source.hasPowerup(BuiltInPowerupCode.AudioRecording)) return { audioTranscriptFingerprint: revision };
  return source.hasPowerup(BuiltInPowerupCode.UploadedFile) ? { fileRevision: revision } : undefined;
}

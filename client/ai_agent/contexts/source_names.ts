import { idTag } from "#client/editor/note_views/shared_notes.ts";
import { isShared, sharedName } from "#client/model/zib/shared_text.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";

const { AudioRecording, Link, SavedSharedArticleStudy, SavedSharedLearningOutline, UploadedFile, Video } =
  BuiltInPowerupCode;

/** The first that applies counts. */
const kinds = new Map<string, string>([
  [UploadedFile, "pdf"],
  [Video, "video"],
  [Link, "web_page"],
  [AudioRecording, "recording"],
  [SavedSharedArticleStudy, "article"],
  [SavedSharedLearningOutline, "article"],
]);

/** In the same words in every language: the model goes by it. Nothing for notes. */
export const kindOfSource = (zib: ZibObject): string | undefined =>
  [...kinds].find(([code]) => zib.hasPowerup(code))?.[1];

/** What a document was written from, without anything private. */
export async function namesOfSources(document: ZibObject): Promise<string[]> {
  const sources = (await document.getSourcesAsync()).filter(isShared);
  return sources.map((source) => {
    const kind = source.isDrawing() ? "handwritten" : kindOfSource(source);
    return `${sharedName(source)} ${idTag(source._id)}${kind ? ` (${kind})` : ""}`;
  });
}

/** What of this is true of a document, under the names that results of tools give it. */
export async function describeSource(document: ZibObject) {
  const kind = kindOfSource(document);
  const sources = await namesOfSources(document);
  return {
    ...(kind && { is_learning_source_file: true, learning_source_file_kind: kind }),
    ...(document.isDrawing() && { is_handwritten_document: true }),
    ...(sources.length > 0 && { document_sources: sources }),
  };
}

import { nameOfStoredFile, readStoredFile } from "#client/model/files/stored_files.ts";
import { UploadRoute, uploadFile } from "#client/storage/backend/file_uploads.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { isLocalKnowledgeBase } from "#client/storage/ids/knowledge_base_id.ts";

/**
 * The address under which the backend finds an image of a note. Images lie on this computer, and are sent there first. Nothing when that
 * fails, or when the knowledge base is not to leave this computer: the call then goes without the image.
 */
export async function addressOfImageForAi(
  url: string,
  knowledgeBaseId = currentKnowledgeBaseId(),
  signal?: AbortSignal,
): Promise<string | undefined> {
  const isDrawnNow = url.startsWith("data:image/");
  const fileName = isDrawnNow ? `picture-${crypto.randomUUID()}` : nameOfStoredFile(url);
  if (fileName === undefined) return /^https?:\/\//i.test(url) ? url : undefined;
  if (isLocalKnowledgeBase(knowledgeBaseId)) return undefined;
  try {
    const file = isDrawnNow ? await (await fetch(url)).blob() : await readStoredFile(url, knowledgeBaseId);
    const names = { fileName, knowledgeBaseId };
    return await uploadFile(UploadRoute.Upload, file, names, signal);
  } catch (error) {
    signal?.throwIfAborted();
    console.warn("An image goes without being sent to AI", error);
    return undefined;
  }
}

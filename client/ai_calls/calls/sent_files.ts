import { nameByContent } from "#client/model/files/file_types.ts";
import { nameOfStoredFile, readStoredFile } from "#client/model/files/stored_files.ts";
import type { ImageElement } from "#client/records/rich_text.ts";
import { translate } from "#client/runtime/translate.ts";
import { UploadRoute, uploadFile } from "#client/storage/backend/file_uploads.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { isLocalKnowledgeBase } from "#client/storage/ids/knowledge_base_id.ts";
import { seenImages } from "../needs.ts";
import { type AboutNotes, isAnyPrivate, privateNotesRefusal, untilPrivacyIsKnown } from "./may_use_ai.ts";

/** Why files of these notes may not go to the backend, where AI would read them. Nothing where they may. */
export function whyFileStays(about: AboutNotes): string | undefined {
  if (isAnyPrivate(about)) return privateNotesRefusal();
  if (!isLocalKnowledgeBase(knowledgeBaseOf(about))) return undefined;
  return translate("AI can’t read this: the files of this knowledge base stay on this computer.");
}

export const knowledgeBaseOf = (about: AboutNotes): string =>
  about === "no note" ? currentKnowledgeBaseId() : about[0].owner;

interface SentFile {
  fileName: string;
  fileType?: string;
  route?: UploadRoute;
  signal?: AbortSignal;
}

/** Sends a file to the backend and answers its address there, by which AI finds it. Nothing where it may not leave this computer. */
export async function sendFile(
  file: Blob,
  about: AboutNotes,
  { route = UploadRoute.Upload, signal, ...names }: SentFile,
): Promise<string | undefined> {
  await untilPrivacyIsKnown(about);
  if (whyFileStays(about)) return undefined;
  return uploadFile(route, file, { ...names, knowledgeBaseId: knowledgeBaseOf(about) }, signal);
}

/** Of one that is in no note, such as a drawn page, there is only an address. */
export type ImageForAi = Pick<ImageElement, "url"> & Partial<ImageElement>;

/** Nothing for an image that is shown as it is. */
export async function seenFileOf(image: ImageForAi, knowledgeBaseId: string): Promise<Blob | undefined> {
  return image.drawingData || image.drawing ? seenImages().fileOf(image as ImageElement, knowledgeBaseId) : undefined;
}

/**
 * The address under which the backend finds what is seen of an image of a note. Images lie on this computer, and are sent there first.
 * Nothing when that fails, or when the image may not leave this computer: the call then goes without it.
 */
export async function addressOfImageForAi(
  image: ImageForAi,
  about: AboutNotes,
  signal?: AbortSignal,
): Promise<string | undefined> {
  const { url } = image;
  try {
    const seen = await seenFileOf(image, knowledgeBaseOf(about));
    if (seen) return await sendFile(seen, about, { fileName: await nameByContent(seen), signal });
    const isDrawnNow = url.startsWith("data:image/");
    const fileName = isDrawnNow ? `picture-${crypto.randomUUID()}` : nameOfStoredFile(url);
    if (fileName === undefined) return /^https?:\/\//i.test(url) ? url : undefined;
    const file = isDrawnNow ? await (await fetch(url)).blob() : await readStoredFile(url, knowledgeBaseOf(about));
    return await sendFile(file, about, { fileName, signal });
  } catch (error) {
    signal?.throwIfAborted();
    console.warn("An image goes without being sent to AI", error);
    return undefined;
  }
}

import { pictureEditors, type SeenImage } from "#client/editor/images/needs.ts";
import { nameByContent } from "#client/model/files/file_types.ts";
import { LOCAL_FILE_PLACEHOLDER } from "#client/model/files/stored_files.ts";
import { type ImageElement, RichTextElementKind } from "#client/records/rich_text.ts";
import { isRecord } from "#client/runtime/values/records.ts";
import { someAtOnce } from "#client/runtime/waiting/some_at_once.ts";
import { addressOfUserFile, findUserFile, UploadRoute, uploadFile } from "#client/storage/backend/file_uploads.ts";
import { SignInStore } from "#client/storage/backend/sign_in.ts";
import { addressFields } from "../articles/published_notes.ts";

/** Each image is in memory as a whole. */
const NOTES_AT_ONCE = 4;

/**
 * Notes to publish, with a file of its own for each image that is cropped or drawn on: readers get no part that is not seen. The
 * notes that hold such strokes are left out.
 */
export async function withSeenImages(notes: readonly object[], owner: string): Promise<object[]> {
  const drawnIn = new Set<unknown>();
  const seen = await someAtOnce(NOTES_AT_ONCE, notes, (note) => asSeen(note, owner, drawnIn));
  return (seen as { _id: string }[]).filter(({ _id }) => !drawnIn.has(_id));
}

async function asSeen(value: unknown, owner: string, drawnIn: Set<unknown>): Promise<unknown> {
  if (Array.isArray(value)) return Promise.all(value.map((part) => asSeen(part, owner, drawnIn)));
  if (!isRecord(value)) return value;
  if (value.i === RichTextElementKind.IMAGE && (value.drawingData || value.drawing)) {
    const image = value as unknown as ImageElement;
    const seen = await seenImageOf(image, owner);
    if (seen) {
      for (const id of image.drawingData?.itemZibIds ?? []) drawnIn.add(id);
      return "file" in seen ? { ...seen.image, url: await upload(seen.file, owner) } : seen.title;
    }
  }
  const parts = Object.entries(value).map(async ([key, part]) => {
    if (typeof part === "string" && addressFields.includes(key)) return [key, await whereItLies(part, owner)] as const;
    // The points of a stroke can be many.
    return [key, key === "p" ? part : await asSeen(part, owner, drawnIn)] as const;
  });
  return Object.fromEntries(await Promise.all(parts));
}

/** What another member of the knowledge base has added lies with them. */
async function whereItLies(address: string, owner: string): Promise<string> {
  const name = owner === SignInStore.get()?.user._id ? undefined : nameOfOwnFile(address);
  return (name && (await findUserFile(name, owner))) ?? address;
}

function nameOfOwnFile(address: string): string | undefined {
  const ownFiles = addressOfUserFile("");
  return address.startsWith(ownFiles) ? decodeURIComponent(address.slice(ownFiles.length)) : undefined;
}

/** The title of one that can't be read. Its address would show all of it. */
async function seenImageOf(image: ImageElement, owner: string): Promise<SeenImage | { title: string } | undefined> {
  const name = nameOfOwnFile(image.url);
  // It may still wait to be uploaded.
  const url = name === undefined ? image.url : LOCAL_FILE_PLACEHOLDER + name;
  try {
    return await (await pictureEditors().ink?.())?.seenImage({ ...image, url }, owner);
  } catch (error) {
    console.warn("An image was left out of a shared document", error);
    return { title: image.title ?? "" };
  }
}

const upload = async (file: Blob, knowledgeBaseId: string): Promise<string> =>
  uploadFile(UploadRoute.Upload, file, { fileName: await nameByContent(file), knowledgeBaseId });

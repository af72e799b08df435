/*
 * Tells the model where a note stands: the names of the notes above it and the lines around it in
 * its document. The outline is read as text, and the note is found in it by its id tag.
 */
import { idTag, readSharedOutline } from "#client/editor/note_views/shared_notes.ts";
import { isShared, sharedName } from "#client/model/zib/shared_text.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";

const LINES_AROUND = 10;

export async function documentOf(zib: ZibObject): Promise<ZibObject> {
  if (zib.isTaggedAsDocument()) return zib;
  const { documentId } = await zib.getDocumentZoomInformationAsync();
  // When the document cannot be found, the note serves as its own.
  return (await getZibCollection(zib.owner).findOneAsync(documentId)) ?? zib;
}

/** Of its document, with the line itself. */
export async function linesAround(zib: ZibObject): Promise<string> {
  // Read without a limit, since the line may stand anywhere.
  const lines = (await readSharedOutline(await documentOf(zib), Number.POSITIVE_INFINITY)).text.split("\n");
  const found = lines.findIndex((line) => line.includes(idTag(zib._id)));
  const at = Math.max(0, found);
  return lines.slice(Math.max(0, at - LINES_AROUND), at + LINES_AROUND + 1).join("\n");
}

/** For a question about words that may stand at several places. Nothing of a private note. */
export async function describePlace(zib: ZibObject): Promise<string> {
  if (!isShared(zib)) return "";
  // Private ancestors drop out of the path without a trace.
  const above = (await zib.getAncestorsAsync()).filter((each) => each !== zib && isShared(each));
  const path = above.length > 0 ? `It stands in: ${above.map(sharedName).join(" > ")}\n` : "";
  return `THE QUESTION IS ABOUT THIS LINE: ${sharedName(zib)} ${idTag(zib._id)}\n${path}LINES AROUND IT:\n${await linesAround(zib)}`;
}

/*
 * Writes the HTML read from a drawing into a document and then opens that document. Finding or
 * making the document and filling it happen within one write guarantee; showing it comes after.
 */
import { pasteInsertHTML } from "#client/editor/outline/pasting/paste_into_zib.ts";
import { createDocument } from "#client/model/documents/new_documents.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";

export type TextTarget = "linked_document" | "new_document";

/** Puts what was read into a document, and shows that. */
export async function writeTextNotes(drawing: ZibObject, html: string, target: TextTarget): Promise<void> {
  const written = await writeGuarantee("writeTextNotes", async () => {
    const document = target === "linked_document" ? await textNotesOf(drawing) : await newDocumentBeside(drawing);
    await pasteInsertHTML(html, document);
    return document;
  });
  await written.zoomIntoZib();
}

/** The text that belongs to the drawing. It is made when it is first needed. */
async function textNotesOf(drawing: ZibObject): Promise<ZibObject> {
  const name = translate("Text Notes");
  // Found by its trimmed name in the language of the interface. When no child has that name, as
  // after renaming, a new one is made.
  const notes = (await drawing.childrenZibAsync()).find((child) => child.getKeyAsString().trim() === name);
  return notes ?? createDocument(drawing.owner, { folder: drawing, fields: { [ZibFieldKeys.KEY]: [name] } });
}

async function newDocumentBeside(drawing: ZibObject): Promise<ZibObject> {
  // A drawing called "Physics" gives "Text of Physics" in English; a blank name is replaced first.
  const name = drawing.getKeyAsString().trim() || translate("Untitled Handwritten Notes");
  const document = await createDocument(drawing.owner, {
    folder: drawing.parentZib() ?? undefined,
    fields: { [ZibFieldKeys.KEY]: [translate("Text of {{name}}", { name })] },
  });
  // The new document lies beside the drawing, not in it, so the source is what ties them together.
  await document.addSource(drawing);
  return document;
}

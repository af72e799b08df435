/*
 * Stores a picture and makes a document for it, titled by the file's name, with a first child that
 * holds the picture by its address. The file is stored before the write guarantee is asked for, so
 * a failure there leaves no document without its picture.
 */
import { createDocument } from "#client/model/documents/new_documents.ts";
import { isSupportedImage, saveImage } from "#client/model/files/stored_images.ts";
import { createRichTextWithSingleImage } from "#client/model/rich_text/elements.ts";
import { createChildZib } from "#client/model/zib/new_zib.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";

/** A document that shows the picture, with room for notes below it. */
export async function makePictureDocument(file: File, knowledgeBaseId?: string): Promise<ZibObject> {
  const { name } = file;
  // Tested first, so that nothing is stored of a file that is refused.
  if (!isSupportedImage(file)) throw new Error(translate("“{{name}}” is not a picture.", { name }));
  const url = await saveImage(file, knowledgeBaseId);
  return writeGuarantee("makePictureDocument", async () => {
    // Only the last ending goes: "beach.old.jpg" gives the title "beach.old".
    const document = await createDocument(knowledgeBaseId, {
      fields: { [ZibFieldKeys.KEY]: [name.replace(/\.\w+$/, "")] },
    });
    await createChildZib(document, { [ZibFieldKeys.KEY]: createRichTextWithSingleImage(url) });
    return document;
  });
}

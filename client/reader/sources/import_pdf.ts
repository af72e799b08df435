import { extensionOf } from "#client/model/files/file_types.ts";
import { saveFile } from "#client/model/files/stored_files.ts";
import { UploadedPDFPowerup } from "#client/model/files/uploaded_pdf.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";

const PDF_TYPE = "application/pdf";
/** Some writers put other bytes before the sign of the format. */
const SIGN_WITHIN_BYTES = 1024;

export async function importPdf(file: File, knowledgeBaseId = currentKnowledgeBaseId()): Promise<ZibObject> {
  if (!(await isPdf(file))) throw new Error(translate("“{{name}}” is not a PDF file.", { name: file.name }));
  const url = await saveFile(file, extensionOf(PDF_TYPE), knowledgeBaseId);
  return UploadedPDFPowerup.getOrCreatePDFZibFromURL(url, knowledgeBaseId, file.name);
}

async function isPdf(file: File): Promise<boolean> {
  return (await file.slice(0, SIGN_WITHIN_BYTES).text()).includes("%PDF-");
}

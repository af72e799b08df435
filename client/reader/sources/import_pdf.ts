/*
 * Stores a PDF as a note, and finds a note that already holds the same file. The search goes from
 * cheap to costly checks: name, privacy, size, and the bytes last. importPdf does not search by
 * itself, so a caller that wants to reuse a note has to call findImportedPdf before it.
 */
import { dequal } from "dequal";
import { extensionOf } from "#client/model/files/file_types.ts";
import { readStoredFile, saveFile } from "#client/model/files/stored_files.ts";
import { UploadedPDFPowerup } from "#client/model/files/uploaded_pdf.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { readSlot } from "../ocr/ocr_slots.ts";

const { UploadedFile } = BuiltInPowerupCode;

const PDF_TYPE = "application/pdf";
/** Some writers put other bytes before the sign of the format. */
const SIGN_WITHIN_BYTES = 1024;
/**
 * Files are compared in slices of this many bytes, so two of 2,500,000 bytes take up to three
 * rounds.
 */
const COMPARED_AT_ONCE = 1_000_000;

export async function importPdf(file: File, knowledgeBaseId = currentKnowledgeBaseId()): Promise<ZibObject> {
  // The check comes before saving, so a refused file leaves nothing in the storage.
  if (!(await isPdf(file))) throw new Error(translate("“{{name}}” is not a PDF file.", { name: file.name }));
  const url = await saveFile(file, extensionOf(PDF_TYPE), knowledgeBaseId);
  return UploadedPDFPowerup.getOrCreatePDFZibFromURL(url, knowledgeBaseId, file.name);
}

/** What was marked in it is there for each document that has it as a source. Private notes and others share none. */
export async function findImportedPdf(file: File, document: ZibObject): Promise<ZibObject | undefined> {
  const { owner } = document;
  const ids = await (await document.getTinyGraphAsync()).getZibIdsTaggedWithPowerupAsync(UploadedFile);
  for (const pdf of await getZibCollection(owner).findManyAsync(ids)) {
    // The name has to match exactly: a renamed copy is not found, even with the same bytes.
    if (pdf.getPowerupProperty(UploadedFile, PowerupSlotCodes.UploadedFile.Name) !== file.name) continue;
    if (pdf.getHasAncestorWithPrivatePowerup() !== document.getHasAncestorWithPrivatePowerup()) continue;
    // One that can't be read here is another one.
    const url = readSlot(pdf, "URLBeforeOCR") || readSlot(pdf, "URL");
    // Where a URLBeforeOCR is set, that file is compared and not the one under URL.
    const stored = await readStoredFile(url, owner).catch(() => undefined);
    if (stored && (await haveSameBytes(file, stored))) return pdf;
  }
  return undefined;
}

async function haveSameBytes(one: Blob, other: Blob): Promise<boolean> {
  // Equal sizes let the loop below use the same ranges for both. Two empty files skip it and count
  // as the same.
  if (one.size !== other.size) return false;
  for (let from = 0; from < one.size; from += COMPARED_AT_ONCE) {
    const parts = [one, other].map((blob) => blob.slice(from, from + COMPARED_AT_ONCE).arrayBuffer());
    const [part, otherPart] = await Promise.all(parts);
    // dequal compares the contents of the buffers; === would be false for two separate ones.
    if (!dequal(part, otherPart)) return false;
  }
  return true;
}

async function isPdf(file: File): Promise<boolean> {
  return (await file.slice(0, SIGN_WITHIN_BYTES).text()).includes("%PDF-");
}

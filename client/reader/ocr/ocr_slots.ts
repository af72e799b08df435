/*
 * Reads and writes what a PDF's note records about text recognition. The request slot holds a mode
 * and an address, as in "force:a.pdf", so a request can be told from one for an earlier file.
 */
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";

const { UploadedFile } = BuiltInPowerupCode;
const slots = PowerupSlotCodes.UploadedFile;

export type OcrMode = "auto" | "force" | "failed";
export type OcrSlot = "URL" | "URLBeforeOCR" | "OCRRequestStatus" | "DidOCR" | "HasNoTextLayer";

export const readSlot = (pdfZib: ZibObject, slot: OcrSlot): string =>
  pdfZib.getPowerupProperty(UploadedFile, slots[slot]) ?? "";

/** In one write. An empty text clears the slot. */
export function writeSlots(pdfZib: ZibObject, changes: Partial<Record<OcrSlot, string>>): Promise<void> {
  return writeGuarantee("pdfOcr", { pauseUndoRedo: true }, async () => {
    for (const [slot, text] of Object.entries(changes) as [OcrSlot, string][]) {
      // Slots that already hold the text are not written again.
      if (text !== readSlot(pdfZib, slot)) {
        await pdfZib.setPowerupProperty(UploadedFile, slots[slot], text ? [text] : undefined);
      }
    }
  });
}

/** A request for another file than the present one is past. */
export function currentRequest(pdfZib: ZibObject): OcrMode | undefined {
  // With "force:a.pdf" stored, the answer is "force" while URL is "a.pdf", and undefined once it
  // is "b.pdf". Text of another form leaves url undefined, which equals no slot text.
  const [, mode, url] = /^(auto|force|failed):(.*)$/s.exec(readSlot(pdfZib, "OCRRequestStatus")) ?? [];
  return url === readSlot(pdfZib, "URL") ? (mode as OcrMode | undefined) : undefined;
}

/**
 * An empty slot, where nobody has looked yet, counts as having text.
 */
export const pdfHasTextLayer = (pdfZib: ZibObject): boolean => readSlot(pdfZib, "HasNoTextLayer") !== "true";

export function hasOriginalBeforeOcr(pdfZib: ZibObject): boolean {
  const original = readSlot(pdfZib, "URLBeforeOCR");
  // After going back to the original both slots are equal, so there is nothing more to restore.
  return original !== "" && original !== readSlot(pdfZib, "URL");
}

/*
 * Settles whether a bug report may carry the PDF it is about, and words the answer as a line for
 * that report. The result tells three cases apart, and undefined stands for a note without a PDF
 * address.
 */
import { nameOfStoredFile } from "#client/model/files/stored_files.ts";
import { UploadedPDFPowerup } from "#client/model/files/uploaded_pdf.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { addressOfUserFile } from "#client/storage/backend/file_uploads.ts";
import { isLocalKnowledgeBase } from "#client/storage/ids/knowledge_base_id.ts";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";

const { POWERUP_CODE, POWERUP_SLOTS } = UploadedPDFPowerup;

export type SharedPdf = { kind: "localKnowledgeBase" } | { kind: "declined" } | { kind: "shared"; url: string };

/** Asks whether support may see the PDF that a report is about. Nothing for other notes; a file that only this computer has is not asked for. */
export async function confirmSharePdfWithSupport(pdf: ZibObject): Promise<SharedPdf | undefined> {
  // Gives false without the powerup; that and an empty address both end at the next line.
  const url = pdf.hasPowerup(POWERUP_CODE) && pdf.getPowerupProperty(POWERUP_CODE, POWERUP_SLOTS.URL);
  if (!url) return undefined;
  if (isLocalKnowledgeBase(pdf.owner)) return { kind: "localKnowledgeBase" };
  const isAllowed = await confirmUser(
    translate(
      "Can we include a copy of the PDF '{{name}}' in your error report? Having this specific PDF ensures we can understand and fix the issue you encountered quickly. We won't share it with anyone outside Kessaro.",
      { name: pdf.getKeyAsString() },
    ),
    {
      title: translate("Share PDF with Kessaro support?"),
      acceptButtonLabel: translate("Share PDF with Kessaro support"),
      cancelButtonLabel: translate("Don't include"),
    },
  );
  // For a stored file the address is built from its name. If the URL yields no name, it is passed
  // on as it is.
  const name = nameOfStoredFile(url);
  return isAllowed ? { kind: "shared", url: name ? addressOfUserFile(name) : url } : { kind: "declined" };
}

/**
 * Has no default: a new kind of SharedPdf without a case here fails the type check, because the
 * function must return a string.
 */
export function formatSourcePdfLine(shared: SharedPdf): string {
  switch (shared.kind) {
    case "shared":
      return translate("Source PDF: {{url}}", { url: shared.url });
    case "declined":
      return translate("Source PDF: User declined to attach source PDF.");
    case "localKnowledgeBase":
      return translate("Source PDF: No PDF could be attached because the issue occurred in a local knowledge base.");
  }
}

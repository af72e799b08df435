import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";

const { UploadedFile } = BuiltInPowerupCode;
const { ViewInHTMLMode } = PowerupSlotCodes.UploadedFile;

/** Whether a PDF shows its words as a flowing text, in place of its pages. Reactive. */
export const isShownAsText = (pdfZib: ZibObject): boolean =>
  pdfZib.getPowerupPropertyBoolean(UploadedFile, ViewInHTMLMode);

export async function showAsText(pdfZib: ZibObject, isText: boolean): Promise<void> {
  if (isShownAsText(pdfZib) === isText) return;
  await writeGuarantee("showPdfAsText", { pauseUndoRedo: true }, () =>
    pdfZib.setPowerupProperty(UploadedFile, ViewInHTMLMode, isText ? ["true"] : undefined, { storeInHistory: false }),
  );
}

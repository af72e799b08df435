import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { PromiseMap } from "#client/runtime/waiting/promise_map.ts";
import { renderPageThumbnailOnce } from "./thumbnails.ts";

const PICTURES_KEPT = 20;
/** By the file, which never changes under its name. */
const pictures = new PromiseMap<string, string | undefined>(PICTURES_KEPT);

/** For a card that comes into view again and again. Nothing when the file is missing or can't be read. */
export function pictureOfPage(pdfZib: ZibObject, width: number, pageNumber = 1): Promise<string | undefined> {
  const url = pdfZib.getPowerupProperty(BuiltInPowerupCode.UploadedFile, PowerupSlotCodes.UploadedFile.URL) ?? "";
  const key = `${width}|${pageNumber}|${url}`;
  const place = { knowledgeBaseId: pdfZib.owner, rawPDFURL: url, pageNumber, width, height: 2 * width };
  return pictures.getOrAsk(key, () => renderPageThumbnailOnce(place)).catch(() => undefined);
}

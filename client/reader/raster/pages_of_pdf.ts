/*
 * Opens a PDF with a raster client of its own, reads its texts up front and leaves pictures to be
 * asked for later. The caller owns the result and has to call `close`, which ends the client.
 */
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { getTextOnPage } from "./pdf_text.ts";
import { createInitializedDrawingCanvasPDFRasterWorkerClient } from "./start_raster_client.ts";
import { getCachedPageThumbnailDataUrl } from "./thumbnails.ts";

const MOST_PAGES = 500;

/** The words and pictures of single pages, for who shows them beside something else. It holds the file until it is closed. */
export async function openPagesOfPdf(pdf: ZibObject) {
  const client = await createInitializedDrawingCanvasPDFRasterWorkerClient({
    knowledgeBaseId: pdf.owner,
    rawPDFURL: pdf.getPowerupProperty(BuiltInPowerupCode.UploadedFile, PowerupSlotCodes.UploadedFile.URL) ?? "",
  });
  const texts: string[] = [];
  // If reading fails, the caller gets no `close`, so the client has to be ended here.
  try {
    const { numPages } = await client.getDocumentInfo();
    // Page 1 lands in `texts[0]`. A PDF of 620 pages yields 500 texts.
    for (let page = 1; page <= Math.min(numPages, MOST_PAGES); page++) texts.push(await getTextOnPage(client, page));
  } catch (error) {
    client.destroy();
    throw error;
  }
  return {
    texts,
    getPicture: (pageNumber: number, width: number, height: number) =>
      getCachedPageThumbnailDataUrl({ rasterWorkerClient: client, pageNumber, width, height }),
    close: () => client.destroy(),
  };
}

/*
 * Reads the words of a PDF through a raster client started for the call, page by page until the
 * range or the number of letters is used up. wordsOfPdf asks for all pages and keeps just the
 * text.
 */
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { textOfBoxes } from "../raster/pdf_text.ts";
import { createInitializedDrawingCanvasPDFRasterWorkerClient } from "../raster/start_raster_client.ts";

const { UploadedFile } = BuiltInPowerupCode;

/** Of a PDF that need not be open: each page below "PAGE 1:" and so on. */
export async function wordsOfPdf(pdf: ZibObject, mostLetters = 100_000): Promise<string> {
  return (await wordsOfPages(pdf, 1, Number.POSITIVE_INFINITY, mostLetters)).text;
}

/** From page to page, both included. */
export async function wordsOfPages(
  pdf: ZibObject,
  from: number,
  to: number,
  mostLetters = 100_000,
): Promise<{ text: string; pageCount: number; endPage: number; isCut: boolean }> {
  const client = await createInitializedDrawingCanvasPDFRasterWorkerClient({
    knowledgeBaseId: pdf.owner,
    rawPDFURL: pdf.getPowerupProperty(UploadedFile, PowerupSlotCodes.UploadedFile.URL) ?? "",
  });
  try {
    const { numPages } = await client.getDocumentInfo();
    const last = Math.min(numPages, to);
    let words = "";
    // Kept to the pages there are: asked for 0 to 99 of 12 pages, it reads 1 to 12.
    let page = Math.max(1, from);
    for (; page <= last && words.length < mostLetters; page++) {
      const [boxes] = await client.getTextBoxesOnPage([page], { cacheResults: false });
      words += `PAGE ${page}:\n${textOfBoxes(boxes?.textBoxes ?? [])}\n`;
    }
    // Cut if pages remain unread or the last one ran over. With 10 pages and the limit passed on
    // page 4, endPage is 4, though the text of that page may end early.
    const isCut = page <= last || words.length > mostLetters;
    return { text: words.slice(0, mostLetters), pageCount: numPages, endPage: page - 1, isCut };
  } finally {
    // Runs after an error too, as each call has a client of its own.
    client.destroy();
  }
}

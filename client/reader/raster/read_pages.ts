import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { createInitializedDrawingCanvasPDFRasterWorkerClient } from "./start_raster_client.ts";

/** The texts of the first pages of a file that need not be one of the notes, line by line. */
export async function readPdfPages(file: Blob, mostPages: number): Promise<string[]> {
  const url = URL.createObjectURL(file);
  try {
    const client = await createInitializedDrawingCanvasPDFRasterWorkerClient({
      knowledgeBaseId: currentKnowledgeBaseId(),
      rawPDFURL: url,
      urlToUse: url,
    });
    try {
      const { numPages } = await client.getDocumentInfo();
      const numbers = Array.from({ length: Math.min(numPages, mostPages) }, (_, index) => index + 1);
      const pages = await client.getTextBoxesOnPage(numbers, { cacheResults: false });
      return pages.map(({ textBoxes }) => textBoxes.map(({ hasEOL, text }) => text + (hasEOL ? "\n" : " ")).join(""));
    } finally {
      client.destroy();
    }
  } finally {
    URL.revokeObjectURL(url);
  }
}

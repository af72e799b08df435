/*
 * Makes PDF files from lines of text, and drops files on the sidebar by events, without a real
 * drag. Their content travels into the page as base64 text and becomes File objects there.
 */
import { PDFDocument, StandardFonts } from "@cantoo/pdf-lib";
import type { Page } from "playwright-core";

export const LINE_HEIGHT = 20;
export const MARGIN = 50;

/** A PDF with these lines on each page, from 50 points below the upper edge and 20 apart. An empty page is as scanned. */
export async function writtenPdf(...pages: readonly (readonly string[])[]): Promise<Buffer> {
  const pdf = await PDFDocument.create();
  const font = await pdf.embedFont(StandardFonts.Helvetica);
  for (const lines of pages) {
    const page = pdf.addPage([600, 800]);
    for (const [i, line] of lines.entries()) {
      // A PDF measures y from the lower edge to the baseline, so the first line stands at 800 - 50
      // - 12 = 738 and the second at 718.
      page.drawText(line, { x: MARGIN, y: 800 - MARGIN - 12 - i * LINE_HEIGHT, size: 12, font });
    }
  }
  return Buffer.from(await pdf.save());
}

export interface DroppedFile {
  name: string;
  type: string;
  content: Buffer;
}

/** As somebody drops them on the sidebar. */
export async function dropFiles(page: Page, ...files: DroppedFile[]): Promise<void> {
  const dataTransfer = await page.evaluateHandle(
    (files) => {
      const transfer = new DataTransfer();
      for (const { name, type, base64 } of files) {
        // atob gives one character for each byte, so the code of each character is the byte
        // itself.
        const bytes = Uint8Array.from(atob(base64), (sign) => sign.charCodeAt(0));
        transfer.items.add(new File([bytes], name, { type }));
      }
      return transfer;
    },
    files.map(({ content, ...file }) => ({ ...file, base64: content.toString("base64") })),
  );
  const sidebar = page.locator("aside").first();
  // Both events carry the same DataTransfer, in the order in which a browser sends them.
  for (const type of ["dragover", "drop"]) await sidebar.dispatchEvent(type, { dataTransfer });
}

export const dropPdf = (page: Page, name: string, content: Buffer) =>
  dropFiles(page, { name, type: "application/pdf", content });

import {
  BlendMode,
  degrees,
  PDFDocument,
  type PDFEmbeddedPage,
  type PDFPage,
  type Rotation,
  rgb,
} from "@cantoo/pdf-lib";
import type { DrawingPageInfo } from "#client/drawing/items/pages.ts";
import type { Box } from "#client/drawing/items/points.ts";
import type { PageMark } from "./opened_pdf.ts";

const MOST_PIXELS_A_SIDE = 4096;

interface PageExportOptions {
  file: Blob;
  pages: readonly DrawingPageInfo[];
  /** A PDF with one page for each of them: what is drawn there, on nothing. */
  drawings: Uint8Array;
  /** For a file that can be read but not taken apart. */
  renderPage(pageNumber: number, scale: number): Promise<Blob | undefined>;
  marksOnPage(pageNumber: number): Promise<readonly PageMark[]>;
}

/** A PDF with all that was marked and drawn on it. Its own pages stay what they are, with their words and links. */
export async function exportPdfWithDrawings(options: PageExportOptions) {
  const { file, pages, drawings, renderPage, marksOnPage } = options;
  const output = await PDFDocument.create();
  const source = await PDFDocument.load(await file.arrayBuffer()).catch(() => undefined);
  const isInSource = ({ pdfPageNumber }: DrawingPageInfo) =>
    pdfPageNumber !== undefined && source !== undefined && pdfPageNumber <= source.getPageCount();
  const fromSource = pages.filter(isInSource);
  // All at once: what they share, such as fonts, is copied with each call.
  const copies = source
    ? await output.copyPages(
        source,
        fromSource.map(({ pdfPageNumber }) => pdfPageNumber! - 1),
      )
    : [];
  const sheets = await output.embedPdf(
    drawings,
    pages.map((_, i) => i),
  );
  for (const [i, info] of pages.entries()) {
    const copy = isInSource(info) ? copies.shift() : undefined;
    const { width = 612, height = 792, pdfPageNumber } = info;
    const page = output.addPage(copy ?? [width, height]);
    if (!copy && pdfPageNumber !== undefined) {
      const picture = await renderPage(pdfPageNumber, scaleOfPicture({ width, height }));
      if (picture) page.drawImage(await output.embedPng(await picture.arrayBuffer()), { x: 0, y: 0, width, height });
    }
    for (const mark of pdfPageNumber === undefined ? [] : await marksOnPage(pdfPageNumber)) drawMark(page, mark);
    drawOver(page, sheets[i]!);
  }
  return output.save();
}

/** Twice as fine as the page is measured, within what a canvas can hold. */
function scaleOfPicture({ width, height }: { width: number; height: number }): number {
  return Math.min(2, MOST_PIXELS_A_SIDE / Math.max(width, height));
}

/** The words below it stay black. */
function drawMark(page: PDFPage, { color, ...box }: PageMark): void {
  const whole = color.startsWith("rgb") ? 255 : 1;
  const [red = 0, green = 0, blue = 0] = (color.match(/[\d.]+/g) ?? []).map((part) => Number(part) / whole);
  const place = getPlaceOnTurnedPage(page.getCropBox(), page.getRotation().angle, box);
  page.drawRectangle({ ...place, color: rgb(red, green, blue), blendMode: BlendMode.Multiply });
}

/** `box`: as the page is seen, from its upper left corner. A file counts from the lower left one, before the page is turned. */
export function getPlaceOnTurnedPage(page: Box, angle: number, { x, y, width, height }: Box): Box {
  const turned = { width: height, height: width };
  switch (quarterOf(angle)) {
    case 90:
      return { x: page.x + y, y: page.y + x, ...turned };
    case 180:
      return { x: page.x + page.width - x - width, y: page.y + y, width, height };
    case 270:
      return { x: page.x + page.width - y - height, y: page.y + page.height - x - width, ...turned };
    default:
      return { x: page.x + x, y: page.y + page.height - y - height, width, height };
  }
}

const quarterOf = (angle: number) => (((Math.round(angle / 90) * 90) % 360) + 360) % 360;

function drawOver(page: PDFPage, sheet: PDFEmbeddedPage): void {
  page.drawPage(sheet, getRotatedDrawPlacement(page.getCropBox(), page.getRotation().angle, degrees));
}

/** How something is drawn upright on a page that viewers turn by the angle. */
export function getRotatedDrawPlacement<R = Rotation>(
  { x, y, width, height }: Box,
  angle: number,
  makeRotation: (degrees: number) => R,
): Box & { rotate?: R } {
  const turned = { width: height, height: width };
  switch (quarterOf(angle)) {
    case 90:
      return { x: x + width, y, ...turned, rotate: makeRotation(90) };
    case 180:
      return { x: x + width, y: y + height, width, height, rotate: makeRotation(-180) };
    case 270:
      return { x, y: y + height, ...turned, rotate: makeRotation(270) };
    default:
      return { x, y, width, height };
  }
}

import {
  BlendMode,
  degrees,
  PDFArray,
  PDFDict,
  PDFDocument,
  type PDFEmbeddedPage,
  PDFName,
  type PDFObject,
  PDFPage,
  PDFPageLeaf,
  PDFRef,
  PDFStream,
  type Rotation,
  rgb,
} from "@cantoo/pdf-lib";
import type { DrawingPageInfo } from "#client/drawing/items/pages.ts";
import type { Box } from "#client/drawing/items/points.ts";
import type { DrawnSheets } from "#client/drawing/needs.ts";
import type { PageMark } from "./opened_pdf.ts";

const MOST_PIXELS_A_SIDE = 4096;

interface PageExportOptions {
  file: Blob;
  pages: readonly DrawingPageInfo[];
  drawings: DrawnSheets;
  /** For a file that can be read but not taken apart. */
  renderPage(pageNumber: number, scale: number): Promise<Blob | undefined>;
  marksOnPage(pageNumber: number): Promise<readonly PageMark[]>;
}

/**
 * A PDF with all that was marked and drawn on it. Its own pages stay what they are: their words, links and whatever leads to
 * them, such as the contents.
 */
export async function exportPdfWithDrawings(options: PageExportOptions) {
  const { file, pages, drawings, renderPage, marksOnPage } = options;
  const source = await PDFDocument.load(await file.arrayBuffer(), { updateMetadata: false }).catch(() => undefined);
  const output = source ?? (await PDFDocument.create());
  const pagesOfFile = source?.getPages() ?? [];
  const sheetCount = pages.length + drawings.pagesWithMarkers.length;
  const sheets = await output.embedPdf(
    drawings.file,
    Array.from({ length: sheetCount }, (_, i) => i),
  );
  const written: PDFPage[] = [];
  for (const [i, { width = 612, height = 792, pdfPageNumber }] of pages.entries()) {
    const own = pdfPageNumber === undefined ? undefined : pagesOfFile[pdfPageNumber - 1];
    const page = own ?? PDFPage.create(output);
    written.push(page);
    if (!own) page.setSize(width, height);
    if (!own && pdfPageNumber !== undefined) {
      const picture = await renderPage(pdfPageNumber, scaleOfPicture({ width, height }));
      if (picture) page.drawImage(await output.embedPng(await picture.arrayBuffer()), { x: 0, y: 0, width, height });
    }
    for (const mark of pdfPageNumber === undefined ? [] : await marksOnPage(pdfPageNumber)) drawMark(page, mark);
    drawOver(page, sheets[i]!);
    const markers = drawings.pagesWithMarkers.indexOf(i);
    if (markers >= 0) await drawMarkers(output, page, sheets[pages.length + markers]!);
  }
  if (written.length !== pagesOfFile.length || written.some((page, i) => page !== pagesOfFile[i])) {
    // What was drawn counts as used only when it is in the file.
    await output.flush();
    setPages(output, written);
  }
  return output.save({ addDefaultPage: false });
}

/** The pages themselves are kept: links, named places and the contents go on leading to them. */
function setPages(pdf: PDFDocument, pages: readonly PDFPage[]): void {
  const { catalog, context } = pdf;
  const root = catalog.get(PDFName.of("Pages")) as PDFRef;
  const kept = new Set(pages);
  const removed = pdf.getPages().filter((page) => !kept.has(page));
  for (const { node } of pages) {
    // What a page has from the branch of the tree in which it stood.
    for (const name of PDFPageLeaf.InheritableEntries.map((entry) => PDFName.of(entry))) {
      const value = node.getInheritableAttribute(name);
      if (value) node.set(name, value);
    }
  }
  for (const { node } of pages) node.setParent(root);
  catalog.Pages().set(PDFName.of("Kids"), context.obj(pages.map(({ ref }) => ref)));
  catalog.Pages().set(PDFName.of("Count"), context.obj(pages.length));
  if (removed.length === 0) return;
  for (const { ref } of removed) context.delete(ref);
  forgetUnused(context);
}

/** Whoever has taken a page out does not pass on what stood on it. */
function forgetUnused(context: PDFDocument["context"]): void {
  const used = new Set<PDFObject>();
  const { Root, Info, Encrypt } = context.trailerInfo;
  const waiting: (PDFObject | undefined)[] = [Root, Info, Encrypt];
  while (waiting.length > 0) {
    const object = waiting.pop();
    if (!object || used.has(object)) continue;
    used.add(object);
    if (object instanceof PDFRef) waiting.push(context.lookup(object));
    else if (object instanceof PDFStream) waiting.push(object.dict);
    else if (object instanceof PDFDict) waiting.push(...object.values());
    else if (object instanceof PDFArray) waiting.push(...object.asArray());
  }
  for (const [ref] of context.enumerateIndirectObjects()) if (!used.has(ref)) context.delete(ref);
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

function drawOver(page: PDFPage, sheet: PDFEmbeddedPage, blendMode?: BlendMode): void {
  const place = getRotatedDrawPlacement(page.getCropBox(), page.getRotation().angle, degrees);
  page.drawPage(sheet, { ...place, blendMode });
}

/** The words below them can be read. */
async function drawMarkers({ context }: PDFDocument, page: PDFPage, sheet: PDFEmbeddedPage): Promise<void> {
  await sheet.embed();
  // As one picture: else each stroke in it says itself how it meets the page, and that is as a cover.
  context.lookup(sheet.ref, PDFStream).dict.set(PDFName.of("Group"), context.obj({ S: "Transparency", I: true }));
  drawOver(page, sheet, BlendMode.Multiply);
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

/*
 * Cuts the rectangle to the page that it overlaps most, has that page rendered for the cut, and
 * lays the pen strokes found there over the result. The strokes travel as SVG text into
 * `drawOver`, which paints both layers on one canvas and answers a PNG. With no strokes the
 * rendered blob is passed on as it is.
 */
import { isSquiggleItem } from "#client/drawing/items/drawing_item.ts";
import { type Box, DCWorkspaceFrameRect } from "#client/drawing/items/points.ts";
import { itemsToSvg } from "#client/drawing/render/svg_markup.ts";
import type { OpenedPdf } from "../canvas/opened_pdf.ts";

/** The part of the page that the rectangle covers most of, with what is drawn there. Nothing beside all pages. */
export async function screenshotIncludeDrawing({ canvas, renderer }: OpenedPdf, area: Box): Promise<Blob | undefined> {
  const [first] = [...renderer.getPDFPageNumberToWorkspaceRect()]
    .map(([pageNumber, page]) => ({ pageNumber, page, part: intersectionOf(area, page) }))
    .sort((a, b) => b.part.width * b.part.height - a.part.width * a.part.height);
  // After the sort the first page has the largest share, so a share of zero means that the
  // rectangle touches no page.
  if (!first || first.part.width * first.part.height === 0) return undefined;
  const { pageNumber, page, part } = first;
  // The renderer wants the clip measured from the page's own corner: a part at x 130 on a page
  // that begins at x 100 becomes 30. The strokes below are still looked up by workspace
  // coordinates.
  const clip = { ...part, x: part.x - page.x, y: part.y - page.y };
  const picture = await renderer.renderPageClipForScreenshot(pageNumber, clip);
  if (!picture) return undefined;
  const rect = new DCWorkspaceFrameRect(part.x, part.y, part.width, part.height);
  const strokes = canvas.store.queryRect(rect).filter(isSquiggleItem);
  return strokes.length === 0 ? picture.imageBlob : drawOver(picture.imageBlob, itemsToSvg(strokes, part, LIGHT));
}

const LIGHT = { isDark: false };

async function drawOver(background: Blob, svg: string): Promise<Blob> {
  const page = await createImageBitmap(background);
  const drawing = new Image();
  // From a `blob:` address the canvas could not be read.
  drawing.src = `data:image/svg+xml;charset=utf-8,${encodeURIComponent(svg)}`;
  await drawing.decode();
  const canvas = new OffscreenCanvas(page.width, page.height);
  const context = canvas.getContext("2d")!;
  context.drawImage(page, 0, 0);
  // Stretched to the pixel size of the rendered page, so that strokes and page line up at whatever
  // scale it was rendered.
  context.drawImage(drawing, 0, 0, page.width, page.height);
  page.close();
  return canvas.convertToBlob({ type: "image/png" });
}

function intersectionOf(a: Box, b: Box): Box {
  const [x, y] = [Math.max(a.x, b.x), Math.max(a.y, b.y)];
  // Ranges 0 to 10 and 20 to 30 give 10 - 20 = -10, held at 0. Without that, two negative sides
  // would multiply to a positive area, and a page that is missed both ways could win the sort.
  const width = Math.max(0, Math.min(a.x + a.width, b.x + b.width) - x);
  const height = Math.max(0, Math.min(a.y + a.height, b.y + b.height) - y);
  return { x, y, width, height };
}

import type { CoveredDrawingProps, CoveredPage } from "#client/editor/images/needs.ts";
import { settingsAround } from "#client/model/payloads/cover_areas.ts";
import "#client/model/payloads/drawing_holders.ts";
import { hidesPrivate, isShared } from "#client/model/zib/shared_text.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { isForCards } from "#client/records/drawing_item.ts";
import { toDataUrl } from "#client/runtime/values/data_url.ts";
import { sourceViews } from "#client/ui/registries/source_views.ts";
import { documentsAmong, imageData } from "../export/canvas_pictures.ts";
import { boxOfContent, toPng } from "../export/export_canvas.ts";
import { compareZOrder, type DrawingItem, readItem } from "../items/drawing_item.ts";
import { drawnBox } from "../items/item_box.ts";
import { mindMapNodes } from "../items/mind_map.ts";
import { type ExtraDrawingInfo, pageRects } from "../items/pages.ts";
import { type Box, boxAround, doBoxesMeet } from "../items/points.ts";
import { loadFormulas } from "../render/svg_formulas.ts";
import { itemsToSvg } from "../render/svg_markup.ts";
import { coversFor, pictureCover } from "./areas.ts";

const { HandwrittenDocument } = BuiltInPowerupCode;
const { InfiniteCanvas } = PowerupSlotCodes.HandwrittenDocument;

/** So much of the page is seen around what is asked for, in units. */
const AROUND = { x: 220, y: 120 };

const PIXELS_A_UNIT = 2;

export async function itemsOnPages(zib: ZibObject): Promise<DrawingItem[]> {
  const stored = await zib.getAllAliveDrawingItems();
  const items = stored.flatMap((item) => readItem(item as never) ?? []).sort(compareZOrder);
  await loadFormulas(items);
  return items;
}

/** All of a handwritten document, as an SVG that needs no files. Nothing when it is empty. */
export async function drawnDocument(zib: ZibObject): Promise<string> {
  const items = (await itemsOnPages(zib)).filter((item) => !isForCards(item));
  const box = boxOfContent(items.map(drawnBox));
  if (!box) return "";
  const images = await imageData(items, zib.owner);
  return itemsToSvg(items, box, { isDark: false, addressOf: (url) => images.get(url) ?? "" });
}

/** What a card shows of a page. Nothing when its cover is gone. */
export function partForCard(items: readonly DrawingItem[], clozeId: string, document: ZibObject) {
  const covers = items.filter(({ occlusionCard }) => occlusionCard);
  const asked = boxAround(covers.filter(({ occlusionCard }) => occlusionCard!.cId === clozeId).map(drawnBox));
  if (!asked) return undefined;
  const around: Box = {
    x: asked.x - AROUND.x,
    y: asked.y - AROUND.y,
    width: asked.width + 2 * AROUND.x,
    height: asked.height + 2 * AROUND.y,
  };
  const page = pagesOf(document).find((rect) => doBoxesMeet(rect, asked));
  const part = page ? movedInto(page, around) : around;
  const seen = items.filter((item) => !isForCards(item) && doBoxesMeet(drawnBox(item), part));
  return { part, covers, seen, nodes: mindMapNodes(items), settings: settingsAround(items, clozeId) };
}

/** A canvas without end has none. */
function pagesOf(document: ZibObject): readonly Box[] {
  const isInfinite = document.getPowerupPropertyBoolean(HandwrittenDocument, InfiniteCanvas);
  return isInfinite ? [] : pageRects((document.getExtraDrawingInfo() as ExtraDrawingInfo).pagesInfo);
}

/** Beside a page there is nothing to see. The part keeps its size, and its place in a direction in which it is the larger one. */
function movedInto(page: Box, part: Box): Box {
  const within = (start: number, length: number, edge: number, room: number) =>
    length > room ? start : Math.min(Math.max(start, edge), edge + room - length);
  return {
    ...part,
    x: within(part.x, part.width, page.x, page.width),
    y: within(part.y, part.height, page.y, page.height),
  };
}

/** The documents that lie there. On a card that isn't private, private ones are empty. */
export const documentsOnPart = (seen: readonly DrawingItem[], zib: ZibObject) =>
  documentsAmong(seen, zib.owner, (each) => isShared(each) || !isShared(zib));

/** Pages of a PDF, by their numbers, with what is drawn or written on each. */
async function itemsByPage(pdf: ZibObject): Promise<Map<number, { rect: Box; items: DrawingItem[] }>> {
  const drawn = (await itemsOnPages(pdf)).filter((item) => !isForCards(item));
  const pages = new Map<number, { rect: Box; items: DrawingItem[] }>();
  if (drawn.length === 0) return pages;
  const { pagesInfo } = pdf.getExtraDrawingInfo() as ExtraDrawingInfo;
  for (const [i, rect] of pageRects(pagesInfo).entries()) {
    const items = drawn.filter((item) => doBoxesMeet(drawnBox(item), rect));
    const { pdfPageNumber } = pagesInfo[i]!;
    if (pdfPageNumber && items.length > 0) pages.set(pdfPageNumber, { rect, items });
  }
  return pages;
}

export const drawnPagesOf = async (pdf: ZibObject): Promise<number[]> => [...(await itemsByPage(pdf)).keys()];

/** One of these pages as it looks, as an address, for AI: without names of private notes. Nothing for a page without anything on it. */
export async function pictureOfDrawnPage(pdf: ZibObject, pageNumber: number): Promise<string | undefined> {
  const page = (await itemsByPage(pdf)).get(pageNumber);
  if (!page) return undefined;
  const { rect, items } = page;
  const [images, behind] = await Promise.all([imageData(items, pdf.owner), pdfBehind(pdf, rect)]);
  const addressOf = (url: string) => images.get(url) ?? "";
  const hidesZib = hidesPrivate(pdf.owner);
  const svg = itemsToSvg(items, rect, { isDark: false, nodes: mindMapNodes(items), addressOf, behind, hidesZib });
  return toDataUrl(await toPng(svg, rect, false, PIXELS_A_UNIT));
}

/** As an address. */
export async function pictureOfPdfPage(pdf: ZibObject, pageNumber: number, width: number): Promise<string | undefined> {
  return sourceViews.viewOf(pdf, undefined)?.pictureOf?.(pdf, Math.round(width * PIXELS_A_UNIT), pageNumber);
}

/** The same without a window that shows it. */
export async function coveredPage({ zib, ...practice }: CoveredDrawingProps): Promise<CoveredPage | undefined> {
  const found = partForCard(await itemsOnPages(zib), practice.clozeId, zib);
  if (!found) return undefined;
  const { part, covers, seen, nodes, settings } = found;
  const hidesOthers = settings.hideAllTestOne ?? practice.hidesOthers;
  const [images, documents] = await Promise.all([imageData(seen, zib.owner), documentsOnPart(seen, zib)]);
  const behind = zib.isDrawing() ? "" : await pdfBehind(zib, part);
  return {
    page: itemsToSvg(seen, part, {
      ...{ isDark: false, nodes, behind },
      addressOf: (url) => images.get(url) ?? "",
      documentOf: (zibId) => documents.get(zibId),
    }),
    covers: coversFor(covers, { ...practice, hidesOthers }).map((cover) => pictureCover(cover, part)),
  };
}

/** No more of it than is seen: whole pages would be much for each side of each card. */
async function pdfBehind(pdf: ZibObject, { x, y, width, height }: Box): Promise<string> {
  const canvas = new OffscreenCanvas(width * PIXELS_A_UNIT, height * PIXELS_A_UNIT);
  const context = canvas.getContext("2d")!;
  context.scale(PIXELS_A_UNIT, PIXELS_A_UNIT);
  context.fillStyle = "white";
  context.fillRect(0, 0, width, height);
  const { pagesInfo } = pdf.getExtraDrawingInfo() as ExtraDrawingInfo;
  for (const [i, page] of pageRects(pagesInfo).entries()) {
    const { pdfPageNumber } = pagesInfo[i]!;
    if (!pdfPageNumber || !doBoxesMeet(page, { x, y, width, height })) continue;
    const address = await pictureOfPdfPage(pdf, pdfPageNumber, page.width);
    if (!address) continue;
    const picture = new Image();
    picture.src = address;
    await picture.decode();
    context.drawImage(picture, page.x - x, page.y - y, page.width, page.height);
  }
  const address = await toDataUrl(await canvas.convertToBlob({ type: "image/jpeg", quality: 0.92 }));
  return `<image x="${x}" y="${y}" width="${width}" height="${height}" href="${address}"/>`;
}

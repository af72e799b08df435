import { readStoredFile } from "#client/model/files/stored_files.ts";
import { hidesPrivate } from "#client/model/zib/shared_text.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { toDataUrl } from "#client/runtime/values/data_url.ts";
import { sourceViews } from "#client/ui/registries/source_views.ts";
import type { DrawingCanvasController } from "../canvas/controller.ts";
import { type DrawingItem, isSeeThrough, isSquiggleItem } from "../items/drawing_item.ts";
import { drawnBox } from "../items/item_box.ts";
import { mindMapNodes } from "../items/mind_map.ts";
import type { DrawingPageInfo } from "../items/pages.ts";
import { type Box, doBoxesMeet } from "../items/points.ts";
import { loadFormulas } from "../render/svg_formulas.ts";
import { type EmbeddedDocument, itemsToSvg } from "../render/svg_markup.ts";
import { type PictureOfPage, paperToSvg } from "./paper.ts";

const PDF_PIXELS_A_UNIT = 2;

export interface PictureOptions {
  isDark: boolean;
  hasFormulaStyles?: boolean;
  /** Else what they hide is seen. */
  hasCovers?: boolean;
  /** Without documents that lie on the canvas, and names of private notes: they may be private where the canvas is not. */
  isForAi?: boolean;
  /** Without the pages of the PDF: they are put behind the pictures. Markers are told apart, to be seen through there. */
  onPdf?: "ink" | "markers";
}

/**
 * Parts of a canvas as the text of an SVG that needs nothing from outside: its images and the pages of a PDF stand in it, since
 * a picture that is drawn from a text reaches no files.
 */
export async function picturesOfCanvas(
  controller: DrawingCanvasController,
  boxes: readonly Box[],
  { isDark, hasCovers, hasFormulaStyles, isForAi, onPdf }: PictureOptions,
): Promise<string[]> {
  const { store, options } = controller;
  const all = store
    .getItemsSortedByZIndex()
    .filter((item) => (hasCovers || !item.occlusionCard) && (!onPdf || isMarker(item) === (onPdf === "markers")))
    .filter(({ type }) => !isForAi || type !== "document_embed");
  const isSeen = (item: DrawingItem) => boxes.some((box) => doBoxesMeet(drawnBox(item), box));
  const seen = all.filter(isSeen);
  const [addresses, documents, pages] = await Promise.all([
    imageData(seen, options.knowledgeBaseId),
    documentsAmong(seen, options.knowledgeBaseId),
    onPdf ? new Map<number, PictureOfPage>() : pagesOfPdf(controller, boxes),
    loadFormulas(seen),
  ]);
  const isOnNothing = ({ pdfPageNumber }: DrawingPageInfo) =>
    onPdf === "markers" || (onPdf === "ink" && pdfPageNumber !== undefined);
  const papers = store
    .getPagesInfo()
    .map((page) => (isOnNothing(page) ? { ...page, background: "transparent" } : page));
  const nodes = mindMapNodes(all);
  return boxes.map((box) => {
    const paper = paperToSvg(papers, box, { isDark, pictureOf: (number) => pages.get(number) });
    return itemsToSvg(
      seen.filter((item) => doBoxesMeet(drawnBox(item), box)),
      box,
      {
        isDark,
        nodes,
        hasFormulaStyles,
        hidesZib: isForAi ? hidesPrivate(options.knowledgeBaseId) : undefined,
        behind: paper,
        addressOf: (url) => addresses.get(url) ?? "",
        documentOf: (zibId) => documents.get(zibId),
      },
    );
  });
}

export const isMarker = (item: DrawingItem): boolean => isSquiggleItem(item) && isSeeThrough(item.strokeType);

/** The images among the items as addresses that hold them, by the address that the item has. */
export async function imageData(items: readonly DrawingItem[], knowledgeBaseId: string): Promise<Map<string, string>> {
  const urls = new Set(items.flatMap((item) => (item.type === "image" ? item.url : [])));
  const read = (url: string) => addressWithData(url, knowledgeBaseId).catch(() => "");
  return new Map(await Promise.all([...urls].map(async (url) => [url, await read(url)] as const)));
}

export async function addressWithData(url: string, knowledgeBaseId: string): Promise<string> {
  if (url.startsWith("data:")) return url;
  const blob = url.startsWith("%") ? await readStoredFile(url, knowledgeBaseId) : await (await fetch(url)).blob();
  return toDataUrl(blob);
}

const MOST_LINES = 100;
const PIXELS_OF_PICTURE = 900;

/** What is not shown is left out with all below it. */
export async function documentsAmong(
  items: readonly DrawingItem[],
  owner: string,
  isShown = (_: ZibObject) => true,
): Promise<Map<string, EmbeddedDocument>> {
  const ids = items.flatMap((item) => (item.type === "document_embed" ? item.zibId : []));
  const documents = (await getZibCollection(owner).findManyAsync(ids)).filter(isShown);
  const read = async (zib: ZibObject) => {
    const lines: EmbeddedDocument["lines"][number][] = [];
    await addLines(zib, 0, lines, isShown);
    const address = await sourceViews.viewOf(zib, undefined)?.pictureOf?.(zib, PIXELS_OF_PICTURE);
    const picture = address && (await toDataUrl(await (await fetch(address)).blob()));
    return [zib._id, { title: zib.key ?? [], lines, picture }] as const;
  };
  return new Map(await Promise.all(documents.map(read)));
}

/** No frame on a canvas has room for more. */
async function addLines(
  parent: ZibObject,
  depth: number,
  lines: { text: RichText; depth: number }[],
  isShown: (zib: ZibObject) => boolean,
): Promise<void> {
  for (const child of await parent.childrenZibAsync()) {
    if (lines.length >= MOST_LINES) return;
    if (child.isSlotProperty() || !isShown(child)) continue;
    lines.push({ text: child.getText(), depth });
    await addLines(child, depth + 1, lines, isShown);
  }
}

async function pagesOfPdf(controller: DrawingCanvasController, boxes: readonly Box[]) {
  const pictures = new Map<number, PictureOfPage>();
  const rects = controller.getBoundedPagesWorkspaceFrameRects();
  for (const [i, { pdfPageNumber }] of controller.store.getPagesInfo().entries()) {
    if (pdfPageNumber === undefined || !boxes.some((box) => doBoxesMeet(rects[i]!, box))) continue;
    const address = await controller.pdf?.pictureOfPage(pdfPageNumber, PDF_PIXELS_A_UNIT);
    if (address) pictures.set(pdfPageNumber, { address, marks: await controller.pdf?.marksOnPage(pdfPageNumber) });
  }
  return pictures;
}

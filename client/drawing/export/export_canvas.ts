import { fileNameOf } from "#client/model/files/file_names.ts";
import { saveExportBlob } from "#client/model/files/save_export.ts";
import { readStoredFile } from "#client/model/files/stored_files.ts";
import { Tracker } from "#client/runtime/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { isDarkMode } from "#client/ui/theme/dark_mode.ts";
import type { DrawingCanvasController } from "../canvas/controller.ts";
import type { DrawingItem } from "../items/drawing_item.ts";
import { drawnBox } from "../items/item_box.ts";
import { type Box, boxAround, doBoxesMeet } from "../items/points.ts";
import { itemsToSvg } from "../render/svg_markup.ts";
import { type PdfPage, pdfOfImages } from "./pdf_of_images.ts";

export type ExportedPart = "page" | "view" | "everything";

const MOST_PIXELS_A_SIDE = 32_767;
const MOST_PIXELS = 171_000_000;
const PIXELS_A_UNIT = 2;
/** 300 to the inch. */
const PIXELS_A_UNIT_ON_PAPER = 3;
/** A hundred units are an inch. */
const POINTS_A_UNIT = 0.72;

/** Saves a part of the canvas where the user wants it, as it looks in the theme of now. */
export async function exportCanvas(
  controller: DrawingCanvasController,
  part: ExportedPart,
  format: "svg" | "png",
): Promise<void> {
  const box = boxOf(controller, part);
  const isDark = Tracker.nonreactive(isDarkMode);
  const items = controller.getDrawingItemsSortedByZIndex().filter(({ occlusionCard }) => !occlusionCard);
  const addresses = await imageData(items, controller.options.knowledgeBaseId);
  const svg = itemsToSvg(items, box, { isDark, addressOf: (url) => addresses.get(url) ?? "" });
  const page = part === "page" && controller.pageManager.getPageCount() > 0;
  const number = controller.pageManager.getCurrentVisiblePageIndex() + 1;
  const name = page ? `${nameOf(controller)} ${translate("page-{{number}}", { number })}` : nameOf(controller);
  const toPng = async () => (await toCanvas(svg, box, { isDark })).convertToBlob({ type: "image/png" });
  try {
    const blob = format === "svg" ? new Blob([svg], { type: "image/svg+xml" }) : await toPng();
    await saveExportBlob(blob, `${name}.${format}`);
  } catch (error) {
    console.error("The canvas could not be exported", error);
    toast.error(translate("The drawing could not be exported."));
  }
}

/** One page after the other, as on paper: dark ink on white whatever the theme. */
export async function exportPagesAsPdf(controller: DrawingCanvasController): Promise<void> {
  try {
    const all = controller.getDrawingItemsSortedByZIndex().filter(({ occlusionCard }) => !occlusionCard);
    const addresses = await imageData(all, controller.options.knowledgeBaseId);
    const pages: PdfPage[] = [];
    for (const box of controller.getBoundedPagesWorkspaceFrameRects()) {
      const items = all.filter((item) => doBoxesMeet(drawnBox(item), box));
      const svg = itemsToSvg(items, box, { isDark: false, addressOf: (url) => addresses.get(url) ?? "" });
      const canvas = await toCanvas(svg, box, { isDark: false, pixelsAUnit: PIXELS_A_UNIT_ON_PAPER });
      const jpeg = await canvas.convertToBlob({ type: "image/jpeg", quality: 0.9 });
      pages.push({
        jpeg: new Uint8Array(await jpeg.arrayBuffer()),
        imageWidth: canvas.width,
        imageHeight: canvas.height,
        width: box.width * POINTS_A_UNIT,
        height: box.height * POINTS_A_UNIT,
      });
    }
    await saveExportBlob(pdfOfImages(pages), `${nameOf(controller)}.pdf`);
  } catch (error) {
    console.error("The pages could not be exported", error);
    toast.error(translate("The drawing could not be exported."));
  }
}

const nameOf = ({ options }: DrawingCanvasController) => fileNameOf(options.getName?.() || translate("Drawing"));

function boxOf({ pageManager, zoomModule, store }: DrawingCanvasController, part: ExportedPart): Box {
  if (part === "view") return zoomModule.getVisibleWorkspaceRect();
  const page = part === "page" ? pageManager.getPageRect(pageManager.getCurrentVisiblePageIndex()) : undefined;
  if (page) return page;
  const content = boxAround(store.getItemsArray().map(drawnBox));
  if (!content) return zoomModule.getVisibleWorkspaceRect();
  const margin = Math.max(32, 0.025 * Math.max(content.width, content.height));
  return {
    x: content.x - margin,
    y: content.y - margin,
    width: content.width + 2 * margin,
    height: content.height + 2 * margin,
  };
}

/** A picture that is drawn from a text reaches no files: each has to stand in the text. */
async function imageData(items: readonly DrawingItem[], knowledgeBaseId: string): Promise<Map<string, string>> {
  const urls = new Set(items.flatMap((item) => (item.type === "image" ? item.url : [])));
  const read = async (url: string) => {
    if (url.startsWith("data:")) return url;
    const blob = url.startsWith("%") ? await readStoredFile(url, knowledgeBaseId) : await (await fetch(url)).blob();
    return toDataUrl(blob);
  };
  const entries = await Promise.all([...urls].map(async (url) => [url, await read(url).catch(() => "")] as const));
  return new Map(entries);
}

function toDataUrl(blob: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(reader.result as string);
    reader.onerror = () => reject(reader.error);
    reader.readAsDataURL(blob);
  });
}

async function toCanvas(
  svg: string,
  { width, height }: Box,
  { isDark, pixelsAUnit = PIXELS_A_UNIT }: { isDark: boolean; pixelsAUnit?: number },
): Promise<OffscreenCanvas> {
  const scale = Math.min(
    pixelsAUnit,
    MOST_PIXELS_A_SIDE / Math.max(width, height, 1),
    Math.sqrt(MOST_PIXELS / Math.max(width * height, 1)),
  );
  const image = new Image();
  // From a `blob:` address with text in it, the canvas could not be read.
  image.src = `data:image/svg+xml;charset=utf-8,${encodeURIComponent(svg)}`;
  await image.decode();
  const canvas = new OffscreenCanvas(Math.ceil(width * scale), Math.ceil(height * scale));
  const context = canvas.getContext("2d")!;
  context.fillStyle = isDark ? "#18181c" : "#ffffff";
  context.fillRect(0, 0, canvas.width, canvas.height);
  context.drawImage(image, 0, 0, canvas.width, canvas.height);
  return canvas;
}

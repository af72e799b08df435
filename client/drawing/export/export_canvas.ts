import { fileNameOf } from "#client/model/files/file_names.ts";
import { saveExportBlob } from "#client/model/files/save_export.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { toast } from "#client/ui/popups/toast.ts";
import type { DrawingCanvasController } from "../canvas/controller.ts";
import { paperColour } from "../items/colours.ts";
import { drawnBox } from "../items/item_box.ts";
import { type Box, boxAround } from "../items/points.ts";
import { picturesOfCanvas } from "./canvas_pictures.ts";
import { withStyles } from "./picture_styles.ts";

export type ExportedPart = "page" | "view" | "everything";

const MOST_PIXELS_A_SIDE = 32_767;
const MOST_PIXELS = 171_000_000;
const PIXELS_A_UNIT = 2;
const MOST_ZOOM = 8;

/** Saves a part of the canvas where the user wants it, as it looks in the theme of now. The pages of a PDF are white in a file. */
export async function exportCanvas(
  controller: DrawingCanvasController,
  part: ExportedPart,
  format: "svg" | "png",
): Promise<void> {
  const page = part === "page" && controller.pageManager.getPageCount() > 0;
  const number = controller.pageManager.getCurrentVisiblePageIndex() + 1;
  const name = page ? `${nameOf(controller)} ${translate("page-{{number}}", { number })}` : nameOf(controller);
  try {
    // What is still on its way would be missing in the file.
    await controller.whenLoaded;
    const box = boxOf(controller, part);
    const isDark = !controller.pdf && Tracker.nonreactive(() => controller.isDark());
    const [picture] = await picturesOfCanvas(controller, [box], {
      isDark,
      hasFormulaStyles: true,
      // They are part of what one sees, and not of a page.
      hasCovers: part !== "page" && format === "png",
    });
    const svg = await withStyles(picture!);
    const blob =
      format === "svg"
        ? new Blob([svg], { type: "image/svg+xml" })
        : await toPng(svg, box, isDark, sharpnessOf(controller, part, box));
    await saveExportBlob(blob, `${name}.${format}`);
  } catch (error) {
    console.error("The canvas could not be exported", error);
    toast.error(translate("The drawing could not be exported."));
  }
}

/** At least that of the screen, which shows everything at once or a part of it larger. */
function sharpnessOf({ zoomModule }: DrawingCanvasController, part: ExportedPart, { width, height }: Box): number {
  const { zoomLevel, canvasWidth, canvasHeight } = zoomModule;
  if (part === "page") return PIXELS_A_UNIT;
  const zoom = part === "view" ? zoomLevel : Math.min(canvasWidth / width, canvasHeight / height, MOST_ZOOM);
  return Math.max(PIXELS_A_UNIT, zoom * (devicePixelRatio || 1));
}

export const nameOf = ({ options }: DrawingCanvasController): string =>
  fileNameOf(options.getName?.() || translate("Drawing"));

function boxOf({ pageManager, zoomModule, store }: DrawingCanvasController, part: ExportedPart): Box {
  if (part === "view") return zoomModule.getVisibleWorkspaceRect();
  const page = part === "page" ? pageManager.getPageRect(pageManager.getCurrentVisiblePageIndex()) : undefined;
  return page ?? boxOfContent(store.getItemsArray().map(drawnBox)) ?? zoomModule.getVisibleWorkspaceRect();
}

/** With some air around it. */
export function boxOfContent(boxes: readonly Box[]): Box | undefined {
  const content = boxAround(boxes);
  if (!content) return undefined;
  const margin = Math.max(32, 0.025 * Math.max(content.width, content.height));
  return {
    x: content.x - margin,
    y: content.y - margin,
    width: content.width + 2 * margin,
    height: content.height + 2 * margin,
  };
}

export async function toPng(
  svg: string,
  { width, height }: Box,
  isDark: boolean,
  pixelsAUnit = PIXELS_A_UNIT,
): Promise<Blob> {
  const scale = Math.min(
    pixelsAUnit,
    MOST_PIXELS_A_SIDE / Math.max(width, height, 1),
    Math.sqrt(MOST_PIXELS / Math.max(width * height, 1)),
  );
  // A font that comes in the picture loads when it is first drawn, which would be without its words.
  const fonts = Array.from(svg.matchAll(/url\((data:font[^)]*)\)/g), ([, url]) => new FontFace("drawn", `url(${url})`));
  await Promise.all(fonts.map((font) => font.load()));
  const image = new Image();
  // From a `blob:` address with text in it, the canvas could not be read.
  image.src = `data:image/svg+xml;charset=utf-8,${encodeURIComponent(svg)}`;
  await image.decode();
  const canvas = new OffscreenCanvas(Math.ceil(width * scale), Math.ceil(height * scale));
  const context = canvas.getContext("2d")!;
  context.fillStyle = paperColour(isDark);
  context.fillRect(0, 0, canvas.width, canvas.height);
  context.drawImage(image, 0, 0, canvas.width, canvas.height);
  return canvas.convertToBlob({ type: "image/png" });
}

import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import "#client/model/payloads/drawing_holders.ts";
import { cropOf } from "#client/editor/images/image_element.ts";
import type { SeenImage } from "#client/editor/images/needs.ts";
import { drawingOf, readLinkedDrawing } from "#client/model/payloads/linked_drawings.ts";
import type { Picture } from "#client/model/payloads/pictures.ts";
import { isRichTextDrawingItem } from "#client/model/rich_text/elements.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import { isForCards } from "#client/records/drawing_item.ts";
import type { ImageElement } from "#client/records/rich_text.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { isDarkMode } from "#client/ui/theme/dark_mode.ts";
import { addressWithData, imageData } from "../export/canvas_pictures.ts";
import { compareZOrder, readItem } from "../items/drawing_item.ts";
import type { Box } from "../items/points.ts";
import { loadFormulas } from "../render/svg_formulas.ts";
import { itemsToSvg } from "../render/svg_markup.ts";
import { asSeenPart, boundsOfImage, seenPartOf } from "./areas.ts";
import "./occlusion.css";

/** Shows in a place over a part of an image what is drawn there besides covers, and follows what is drawn later. Answers what ends it. */
export function showImageInk(
  place: HTMLElement,
  image: Picture,
  part: Box,
  knowledgeBaseId = currentKnowledgeBaseId(),
): () => void {
  let latest: Promise<void> | undefined;
  const watch = Tracker.autorun(() => {
    getZibCollection(knowledgeBaseId).findManyAsyncReactive(drawingOf(image).itemZibIds);
    // Images keep their own colours in the dark, and so does what is drawn on them.
    const isDark = isRichTextDrawingItem(image) && isDarkMode();
    const drawn = inkOfPicture(image, knowledgeBaseId, { part, isDark, holdsImages: false }).then((ink) => {
      if (latest === drawn) place.innerHTML = ink;
    });
    latest = drawn;
  }, "imageInk");
  return () => {
    latest = undefined;
    watch.stop();
  };
}

interface InkOptions {
  /** Of the picture. All of it when not given. */
  part?: Box;
  isDark?: boolean;
  /** It needs no files then. */
  holdsImages?: boolean;
}

/** What is drawn on a picture besides covers, as an SVG of its size. Nothing when it is empty. */
export async function inkOfPicture(
  picture: Picture,
  knowledgeBaseId: string,
  { holdsImages = true, isDark = false, part }: InkOptions = {},
): Promise<string> {
  const stored = await readLinkedDrawing(knowledgeBaseId, picture);
  const ink = stored.filter((item) => !isForCards(item));
  const items = ink.flatMap((item) => readItem(item) ?? []).sort(compareZOrder);
  if (items.length === 0) return "";
  const { width, height } = boundsOfImage(picture);
  await loadFormulas(items);
  const images = holdsImages ? await imageData(items, knowledgeBaseId) : undefined;
  const addressOf = images && ((url: string) => images.get(url) ?? "");
  return itemsToSvg(items, part ?? { x: 0, y: 0, width, height }, { isDark, addressOf });
}

/**
 * An image for others, who must not find what was cut off or painted over: the part that is seen, as a file of its own with the
 * strokes in it. Nothing for one that is shown as it is. Fails when its file can't be read.
 */
export async function seenImage(image: ImageElement, knowledgeBaseId: string): Promise<SeenImage | undefined> {
  const part = seenPartOf(image);
  const ink = await inkOfPicture(image, knowledgeBaseId, { part });
  if (!ink && !cropOf(image)) return undefined;
  const whole = boundsOfImage(image);
  const { picture, type } = await readImage(image, knowledgeBaseId);
  const [across, down] = [
    (picture.naturalWidth || whole.width) / whole.width,
    (picture.naturalHeight || whole.height) / whole.height,
  ];
  const canvas = new OffscreenCanvas(Math.ceil(part.width * across), Math.ceil(part.height * down));
  const context = canvas.getContext("2d")!;
  context.scale(across, down);
  context.drawImage(picture, -part.x, -part.y, whole.width, whole.height);
  if (ink) {
    const strokes = await loadPicture(`data:image/svg+xml;charset=utf-8,${encodeURIComponent(ink)}`);
    context.drawImage(strokes, 0, 0, part.width, part.height);
  }
  return { file: await canvas.convertToBlob({ type, quality: QUALITY }), image: asSeenPart(image) };
}

export async function withoutCutParts(images: readonly ImageElement[], knowledgeBaseId: string): Promise<Blob> {
  const { picture, type } = await readImage(images[0]!, knowledgeBaseId);
  const canvas = new OffscreenCanvas(picture.naturalWidth, picture.naturalHeight);
  const context = canvas.getContext("2d")!;
  for (const image of images) {
    const [whole, part] = [boundsOfImage(image), seenPartOf(image)];
    const [across, down] = [canvas.width / whole.width, canvas.height / whole.height];
    context.rect(part.x * across, part.y * down, part.width * across, part.height * down);
  }
  context.clip();
  context.drawImage(picture, 0, 0);
  return canvas.convertToBlob({ type, quality: QUALITY });
}

const QUALITY = 0.92;

async function readImage({ url }: ImageElement, knowledgeBaseId: string) {
  const address = await addressWithData(url, knowledgeBaseId);
  // As a PNG, a photo would be many times as large.
  const type = address.startsWith("data:image/jpeg") ? "image/jpeg" : "image/png";
  return { picture: await loadPicture(address), type };
}

async function loadPicture(address: string): Promise<HTMLImageElement> {
  const picture = new Image();
  picture.src = address;
  await picture.decode();
  return picture;
}

/*
 * Builds image elements from imported text, with what covers the image. Covers come in two forms:
 * as blocks behind "blocks=" in the address, which `addressOfBlocks` writes and `withBlocks` takes
 * off again, or as JSON between the signs of `imageOcclusion`. Both are read by `parseJson`, which
 * gives undefined instead of throwing, so its callers check the shape before they use the result.
 */
import type { DrawingState } from "#client/records/drawing_item.ts";
import { type ImageElement, type OcclusionBlock, RichTextElementKind } from "#client/records/rich_text.ts";
import { isObjectLike } from "#client/runtime/values/records.ts";
import { imageElement, isImageAddress } from "../../images/image_element.ts";
import { pair } from "./pairs.ts";

/** An address may stand in a cloze, and exports write behind it what the image covers. */
export function makeImportedImageElement(title: string, address: string, size?: string): ImageElement {
  // "{{c2::a.png}}" gives "c2" and "a.png". Without a cloze, braces in the address stay.
  const cId = /\{\{(c\d+)::/.exec(address)?.[1];
  const url = cId ? address.replace(/\{\{c\d+::|\}\}/g, "") : address;
  return withBlocks({ ...imageElement(url, title, size), ...(cId && { cId }) });
}

/** Other programs show the image all the same. */
export const addressOfBlocks = (blocks: readonly OcclusionBlock[]): string =>
  `#blocks=${encodeURIComponent(JSON.stringify(blocks)).replace(/[()]/g, (sign) => (sign === "(" ? "%28" : "%29"))}`;

function withBlocks(image: ImageElement): ImageElement {
  // The blocks end at the first "&", which encoding turns into "%26" within them. A size counts
  // only with both numbers, width first.
  const found = /[?#]blocks=([^&]*)(?:&width=([\d.]+)&height=([\d.]+))?/.exec(image.url);
  const [, encoded, width, height] = found ?? [];
  const blocks = encoded && parseJson(encoded);
  // On anything but a filled list of objects, the image keeps its whole address.
  if (!Array.isArray(blocks) || blocks.length === 0 || !blocks.every(isObjectLike)) return image;
  const hasSize = Number(width) > 0 && Number(height) > 0;
  return {
    ...image,
    url: image.url.slice(0, found!.index),
    blocks: blocks as unknown as OcclusionBlock[],
    ...(hasSize && { width: Number(width), height: Number(height) }),
  };
}

/** "#[image-occlusion:" and the image with what it covers, as JSON. */
export const imageOcclusion = pair("#[image-occlusion:", "#]", (data) => [parseImageOcclusionJSON(data)]);

function parseImageOcclusionJSON(data: string): ImageElement {
  const read = parseJson(data);
  // Unreadable data still gives an element, with no address and an empty drawing.
  if (!isObjectLike(read) || !isObjectLike(read.state) || !Array.isArray(read.state.items)) {
    console.error("Error parsing image occlusion serialized state");
    return { i: RichTextElementKind.IMAGE, url: "", drawing: { items: [], bounds: NO_BOUNDS } };
  }
  const { url, title, width, height, clozeOrder, state } = read;
  // A refused address becomes empty, but the drawing is kept.
  const address = typeof url === "string" && isImageAddress(url) ? url : "";
  return {
    ...imageElement(address, typeof title === "string" ? title : "", `${width ?? ""}x${height ?? ""}`),
    ...(Array.isArray(clozeOrder) && { clozeOrder: clozeOrder.map(String) }),
    drawing: { ...state, items: read.state.items.filter(isObjectLike) } as unknown as DrawingState,
  };
}

const NO_BOUNDS = { type: "fixed", width: 0, height: 0 } as const;

/** As it stands, or encoded for an address. */
function parseJson(text: string): unknown {
  try {
    // Raw JSON is not decoded, since a bare "%" in a title could make `decodeURIComponent` throw.
    return JSON.parse(/^\s*[[{]/.test(text) ? text : decodeURIComponent(text));
  } catch {
    return undefined;
  }
}

import type { DrawingState } from "#client/records/drawing_item.ts";
import { type ImageElement, type OcclusionBlock, RichTextElementKind } from "#client/records/rich_text.ts";
import { imageElement, isImageAddress } from "../../images/image_element.ts";
import { isRecord } from "../../line/input/foreign_text.ts";
import { pair } from "./pairs.ts";

/** An address may stand in a cloze, and older exports write what an image covers into it. */
export function makeImportedImageElement(title: string, address: string, size?: string): ImageElement {
  const cId = /\{\{(c\d+)::/.exec(address)?.[1];
  const url = cId ? address.replace(/\{\{c\d+::|\}\}/g, "") : address;
  return withLegacyBlocks({ ...imageElement(url, title, size), ...(cId && { cId }) });
}

function withLegacyBlocks(image: ImageElement): ImageElement {
  const [, encoded, width, height] = /\?blocks=([^&]*)(?:&width=([\d.]+)&height=([\d.]+))?/.exec(image.url) ?? [];
  const blocks = encoded && parseJson(encoded);
  if (!Array.isArray(blocks) || blocks.length === 0 || !blocks.every(isRecord)) return image;
  const hasSize = Number(width) > 0 && Number(height) > 0;
  return {
    ...image,
    url: image.url.slice(0, image.url.indexOf("?")),
    blocks: blocks as unknown as OcclusionBlock[],
    ...(hasSize && { width: Number(width), height: Number(height) }),
  };
}

/** "#[image-occlusion:" and the image with what it covers, as JSON. */
export const imageOcclusion = pair("#[image-occlusion:", "#]", (data) => [parseImageOcclusionJSON(data)]);

export function parseImageOcclusionJSON(data: string): ImageElement {
  const read = parseJson(data);
  if (!isRecord(read) || !isRecord(read.state) || !Array.isArray(read.state.items)) {
    console.error("Error parsing image occlusion serialized state");
    return { i: RichTextElementKind.IMAGE, url: "", drawing: { items: [], bounds: NO_BOUNDS } };
  }
  const { url, title, width, height, clozeOrder, state } = read;
  const address = typeof url === "string" && isImageAddress(url) ? url : "";
  return {
    ...imageElement(address, typeof title === "string" ? title : "", `${width ?? ""}x${height ?? ""}`),
    ...(Array.isArray(clozeOrder) && { clozeOrder: clozeOrder.map(String) }),
    drawing: { ...state, items: read.state.items.filter(isRecord) } as unknown as DrawingState,
  };
}

const NO_BOUNDS = { type: "fixed", width: 0, height: 0 } as const;

/** As it stands, or encoded for an address. */
function parseJson(text: string): unknown {
  try {
    return JSON.parse(/^\s*[[{]/.test(text) ? text : decodeURIComponent(text));
  } catch {
    return undefined;
  }
}

import { knowledgeBaseAt } from "#client/editor/line/view/knowledge_base_at.ts";
import type { Picture } from "#client/model/payloads/pictures.ts";
import type { ImageElement } from "#client/records/rich_text.ts";
import type { Box } from "../items/points.ts";
import { attributes } from "../render/svg_markup.ts";
import { areasOfImage, pathOfTape, placeInPart, seenPartOf } from "./areas.ts";
import { showImageInk } from "./image_ink.ts";
import "../hosts/drawing.css";

const endOfInk = new WeakMap<HTMLElement, () => void>();

/**
 * Lays over an image that a line shows what is drawn on it, and the covers: one reads through them, and sees that there are
 * cards.
 */
export function drawLineCovers(host: HTMLElement, image: ImageElement, gone: AbortSignal): void {
  const part = seenPartOf(image);
  const layer = document.createElement("div");
  layer.className = "line-covers";
  const ink = layer.appendChild(document.createElement("div"));
  ink.className = "image-ink";
  if (endOfInk.has(host)) endOfInk.get(host)!();
  else gone.addEventListener("abort", () => endOfInk.get(host)!());
  endOfInk.set(host, showImageInk(ink, image, part, knowledgeBaseAt(host)));
  layer.append(...coversIn(image, part));
  host.querySelector(":scope > .line-covers")?.remove();
  host.append(layer);
}

/** To be laid over a picture that shows this part. */
export function coversIn(image: Picture, part: Box): HTMLElement[] {
  return areasOfImage(image).map((area) => {
    const cover = document.createElement("div");
    const tape = pathOfTape(area);
    cover.className = tape ? "line-tape" : "drawing-cover absolute";
    if (tape) {
      const viewBox = `0 0 ${area.width} ${area.height}`;
      cover.innerHTML = `<svg ${attributes({ viewBox, preserveAspectRatio: "none" })}><path ${attributes({ d: tape })}/></svg>`;
    }
    Object.assign(cover.style, placeInPart(area, part));
    cover.style.rotate = `${area.rotation}rad`;
    return cover;
  });
}

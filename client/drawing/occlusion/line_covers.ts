import type { ImageElement } from "#client/records/rich_text.ts";
import { areasOfImage, boundsOfImage } from "./areas.ts";
import { showImageInk } from "./image_ink.ts";
import "../hosts/drawing.css";

const endOfInk = new WeakMap<HTMLElement, () => void>();

/**
 * Lays over an image that a line shows what is drawn on it, and the covers: one reads through them, and sees that there are
 * cards.
 */
export function drawLineCovers(host: HTMLElement, image: ImageElement, gone: AbortSignal): void {
  const { width, height } = boundsOfImage(image);
  const layer = document.createElement("div");
  layer.className = "line-covers";
  const ink = layer.appendChild(document.createElement("div"));
  ink.className = "image-ink";
  if (endOfInk.has(host)) endOfInk.get(host)!();
  else gone.addEventListener("abort", () => endOfInk.get(host)!());
  endOfInk.set(host, showImageInk(ink, image));
  for (const area of areasOfImage(image)) {
    const cover = layer.appendChild(document.createElement("div"));
    cover.className = "drawing-cover absolute";
    const place = {
      left: area.x / width,
      top: area.y / height,
      width: area.width / width,
      height: area.height / height,
    };
    for (const [side, part] of Object.entries(place)) cover.style.setProperty(side, `${100 * part}%`);
    cover.style.rotate = `${area.rotation}rad`;
  }
  host.querySelector(":scope > .line-covers")?.remove();
  host.append(layer);
}

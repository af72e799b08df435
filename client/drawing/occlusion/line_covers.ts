import type { ImageElement } from "#client/records/rich_text.ts";
import { areasOfImage, boundsOfImage } from "./areas.ts";
import "../hosts/drawing.css";

/** Lays the covers over an image that a line shows: one reads through them, and sees that there are cards. */
export function drawLineCovers(host: HTMLElement, image: ImageElement): void {
  const { width, height } = boundsOfImage(image);
  const layer = document.createElement("div");
  layer.className = "line-covers";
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

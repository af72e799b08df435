import type { Page } from "playwright-core";
import { withNotes, writeDocument } from "./written_notes.ts";

/** A line with a picture that is red on its left half and green on the other. Green is cut off, and a stroke lies on the red. */
export async function writeCutPicture(page: Page, title: string): Promise<void> {
  await writeDocument(page, title, `${title} line`);
  await withNotes(page, [title, `${title} line`], async (_, line) => {
    const canvas = new OffscreenCanvas(80, 40);
    const context = canvas.getContext("2d")!;
    for (const [i, color] of ["#f00", "#0f0"].entries()) {
      context.fillStyle = color;
      context.fillRect(40 * i, 0, 40, 40);
    }
    const url = await new Promise<string>((resolve) => {
      const reader = new FileReader();
      reader.onload = () => resolve(reader.result as string);
      void canvas.convertToBlob().then((blob) => reader.readAsDataURL(blob));
    });
    const bounds = { type: "fixed", width: 160, height: 80, crop: { x: 0, y: 0, width: 80, height: 80 } };
    const p = [
      [0, 0, 1],
      [80, 0, 1],
    ];
    const stroke = { _id: "s", type: "squiggle", strokeType: "BALL_PEN", penType: "ink", thickness: 2, color: 0, p };
    const items = [{ ...stroke, dashing: "solid", x: 0, y: 40, width: 80, height: 1, opacity: 1, zIndex: 1 }];
    const image = { i: "i", url, imgId: "p_cut", width: 160, height: 80, drawingData: { items, bounds } };
    await line!.update({ key: [...line!.key!, image] });
  });
}

/** How wide the picture is for its height, and the colours in it. */
export function looksOf(page: Page, address: string) {
  return page.evaluate(async (src) => {
    const picture = new Image();
    picture.src = src;
    await picture.decode();
    const { naturalWidth: width, naturalHeight: height } = picture;
    const context = new OffscreenCanvas(width, height).getContext("2d")!;
    context.drawImage(picture, 0, 0);
    const { data } = context.getImageData(0, 0, width, height);
    const colors = new Set<string>();
    for (let at = 0; at < data.length; at += 4) {
      const [red, green] = [data[at]! > 200, data[at + 1]! > 100];
      colors.add(data[at + 3]! < 255 ? "clear" : green ? "green" : red ? "red" : "dark");
    }
    return { proportion: width / height, colors: [...colors].sort() };
  }, address);
}

/** Without what was cut off. */
export const seenLooks = { proportion: 1, colors: ["dark", "red"] };

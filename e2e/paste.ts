import type { Page } from "playwright-core";

/** As another program's clipboard arrives, text by type: the page could write only what the browser finds harmless. */
export async function paste(page: Page, entries: Record<string, string>): Promise<void> {
  await page.evaluate((given) => {
    const clipboardData = new DataTransfer();
    for (const [type, text] of Object.entries(given)) clipboardData.setData(type, text);
    const event = new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true });
    document.activeElement!.dispatchEvent(event);
  }, entries);
}

/** A photo has some megabytes, which takes a moment to arrive. */
export async function pastePicture(page: Page, { isPhoto = false } = {}): Promise<void> {
  await page.evaluate(async (isPhoto) => {
    const [width, height] = isPhoto ? [2600, 2600] : [40, 30];
    const canvas = new OffscreenCanvas(width, height);
    const context = canvas.getContext("2d")!;
    context.fillRect(0, 0, width, height);
    if (isPhoto) {
      const noise = context.createImageData(width, height);
      for (let i = 0; i < noise.data.length; i++) noise.data[i] = i % 4 === 3 ? 255 : 255 * Math.random();
      context.putImageData(noise, 0, 0);
    }
    const clipboardData = new DataTransfer();
    clipboardData.items.add(new File([await canvas.convertToBlob()], "a.png", { type: "image/png" }));
    const event = new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true });
    document.activeElement!.dispatchEvent(event);
  }, isPhoto);
}

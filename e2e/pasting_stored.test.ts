import { readdirSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import path from "node:path";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { Application } from "./application.ts";
import { press } from "./press.ts";

let application: Application;
let page: Page;
beforeAll(async () => {
  application = await Application.start();
  page = await application.window();
});
afterAll(() => application?.stop());

beforeEach(async () => {
  await page.locator("aside [data-row]", { hasText: "New document" }).click();
  await expect.poll(() => page.locator(".outline-title").textContent()).toMatch(/^\W*$/);
  await page.locator(".outline-title").click();
});

const lines = () =>
  page.evaluate(() =>
    [...document.querySelectorAll<HTMLElement>(".outline-line")].map((row) => {
      const text = row.querySelector(".outline-text")!.textContent.replace(/[\u200B\u2060\uFEFF]/g, "");
      return "  ".repeat(Number(row.style.getPropertyValue("--indent"))) + text;
    }),
  );
const imageWidths = () =>
  page.evaluate(() => [...document.images].map((image) => image.complete && image.naturalWidth));

async function copyImages(...widths: number[]): Promise<void> {
  await page.evaluate(async (sizes) => {
    const files = sizes.map(async (width) => {
      const canvas = new OffscreenCanvas(width, 20);
      canvas.getContext("2d");
      const image = await canvas.convertToBlob();
      return new File([image], `${width}.png`, { type: image.type });
    });
    Object.assign(window, { copiedFiles: await Promise.all(files) });
  }, widths);
}

/** The clipboard of a test holds one image at most, so files come by an event. */
const pasteFiles = () =>
  page.evaluate(() => {
    const clipboardData = new DataTransfer();
    for (const file of (window as unknown as { copiedFiles: File[] }).copiedFiles) clipboardData.items.add(file);
    const event = new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true });
    document.activeElement!.dispatchEvent(event);
  });

test("a pasted text is one step for undo, with the notes that it names", async () => {
  await press(page, "pastes", "Enter", "before");
  await page.waitForTimeout(700);
  await page.evaluate(() => navigator.clipboard.writeText("# Part\n- see [[Other]]\n- [x] done #[[Tag]]"));
  await press(page, "Control+v");
  await expect.poll(lines).toEqual(["before", "Part", "  see Other", "  done"]);
  await expect.poll(() => page.locator(".outline-tag").allTextContents()).toEqual(["Tag"]);
  await press(page, "Control+z");
  await expect.poll(lines).toEqual(["before"]);
  await press(page, "Control+Shift+z");
  await expect.poll(lines).toEqual(["before", "Part", "  see Other", "  done"]);
});

test("images are files of the knowledge base: a few go into the line, more become lines in their order", async () => {
  await press(page, "images", "Enter", "two: ");
  await copyImages(30, 31);
  await pasteFiles();
  await expect.poll(imageWidths).toEqual([30, 31]);
  await press(page, "!", "Enter");
  await copyImages(40, 41, 42, 43);
  await pasteFiles();
  await expect.poll(imageWidths).toEqual([30, 31, 40, 41, 42, 43]);
  expect(await lines()).toEqual(["two: !", "", "", "", ""]);
  await page.waitForTimeout(1500);
  const files = readdirSync(application.homeFolder, { recursive: true }).map(String);
  expect(files.filter((file) => path.basename(path.dirname(file)) === "files")).toHaveLength(6);
  await application.restart();
  page = await application.window();
  await page.getByText("images").first().click();
  await expect.poll(imageWidths).toEqual([30, 31, 40, 41, 42, 43]);
});

test("an image is made smaller by its edge, and a click selects it", async () => {
  await press(page, "one image", "Enter", "a");
  await copyImages(400);
  await pasteFiles();
  await press(page, "b");
  const image = page.locator(".line-image");
  await expect.poll(() => image.boundingBox()).toMatchObject({ width: 400 });
  await image.hover();
  const { x, y, width, height } = (await image.boundingBox())!;
  await page.mouse.move(x + width, y + height / 2);
  await page.mouse.down();
  await page.mouse.move(x + width - 200, y + height / 2, { steps: 3 });
  await page.mouse.up();
  await expect.poll(async () => Math.round((await image.boundingBox())!.width / 10)).toBe(20);
  await image.click();
  await press(page, "Delete");
  await expect.poll(lines).toEqual(["ab"]);
  await expect.poll(() => image.count()).toBe(0);
});

test("the images of a pasted page come into the knowledge base", async () => {
  const image = Buffer.from(
    "iVBORw0KGgoAAAANSUhEUgAAAAUAAAAFCAYAAACNbyblAAAAHElEQVQI12P4//8/w38GIAXDIBKE0DHxgljNBAAO9TXL0Y4OHwAAAABJRU5ErkJggg==",
    "base64",
  );
  const server = createServer((_, response) => response.writeHead(200, { "content-type": "image/png" }).end(image));
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const { port } = server.address() as AddressInfo;
  await press(page, "page", "Enter");
  await page.evaluate((url) => {
    const clipboardData = new DataTransfer();
    clipboardData.setData("text/html", `<p>a</p><p><img src="${url}"> b</p>`);
    document.activeElement!.dispatchEvent(
      new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }),
    );
  }, `http://127.0.0.1:${port}/a.png`);
  const hosts = () => page.evaluate(() => [...document.images].map(({ src }) => new URL(src).hostname));
  await expect.poll(hosts).toEqual(["local-files.kessaro.localhost"]);
  server.close();
  await expect.poll(imageWidths).toEqual([5]);
});

test("a caret copies its line: pasted it is a reference, a link on selected words, or a portal", async () => {
  await press(page, "copies", "Enter", "source", "Control+c", "Enter", "see ", "Control+v", " there");
  await expect.poll(lines).toEqual(["source", "see source there"]);
  await press(page, "Enter", "word", "Shift+Home", "Control+v", "End", "Enter", "Control+v", "Tab");
  await expect.poll(() => page.locator(".outline-portal").count()).toBeGreaterThan(0);
  expect(await page.locator(".mark-inline-link", { hasText: "word" }).count()).toBe(1);
});

test("a formula is typed between dollars, also faster than its popup opens", async () => {
  await press(page, "formulas", "Enter", "so $$\\frac{a}{b}", "Enter", " holds");
  await expect.poll(() => page.locator(".outline-text .katex").count()).toBe(1);
  await expect.poll(() => page.locator(".outline-text").first().textContent()).toMatch(/^so .*holds/);
  await page.locator(".katex").click();
  await page.locator(".formula-field [contenteditable]").waitFor();
  await press(page, "Delete", "Backspace", "!");
  await expect.poll(lines).toEqual(["so ! holds"]);
});

/*
 * Drops PDFs that are written on the spot into the running application, and judges the reader by
 * the pixels of its canvas or by the message it shows. One application and one page serve all the
 * tests, so a test that turns to the dark scheme turns back to light at its end. Drawing takes its
 * time: the first look after a change is polled, and the looks after it read once.
 */
import { PDFDocument, rgb } from "@cantoo/pdf-lib";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { Application } from "./application.ts";
import { dropPdf, LINE_HEIGHT, MARGIN, writtenPdf } from "./written_pdf.ts";

let application: Application;
let page: Page;
beforeAll(async () => {
  application = await Application.start();
  page = await application.window();
});
afterAll(() => application?.stop());

/** How light the first page is in a box of its points, from 0 to 255: the darkest place, the lightest, and all together. */
function lightOf(x: number, y: number, width: number, height: number): Promise<number[]> {
  return page.evaluate(
    ([x, y, width, height]) => {
      const drawn = document.querySelector<HTMLCanvasElement>("[data-pdf-page='1'] canvas");
      // Before the page is drawn the list is empty, so a polled entry is undefined and the poll
      // asks again.
      if (!drawn) return [];
      // Boxes are given for a page 600 points wide: on a canvas of 1200 pixels the scale is 2, and
      // a box 50 wide covers 100 pixels.
      const scale = drawn.width / 600;
      const context = new OffscreenCanvas(width * scale, height * scale).getContext("2d")!;
      context.drawImage(drawn, -x * scale, -y * scale);
      const { data } = context.getImageData(0, 0, width * scale, height * scale);
      // Of the four bytes of a pixel, the second is its green, which stands here for its light.
      const light = Array.from(data.filter((_, i) => i % 4 === 1));
      const mean = light.reduce((sum, value) => sum + value, 0) / light.length;
      return [Math.min(...light), Math.max(...light), Math.round(mean)];
    },
    [x, y, width, height] as const,
  );
}

test("a page is drawn with its letters, and in the colours of the theme", async () => {
  await dropPdf(page, "Dots.pdf", await writtenPdf(["....................", "Words"]));
  const line = [MARGIN, MARGIN, 60] as const;
  await expect.poll(async () => (await lightOf(...line, LINE_HEIGHT))[1]).toBe(255);
  expect((await lightOf(...line, LINE_HEIGHT))[0]).toBeLessThan(120);
  // Letters without their font are boxes, as high as the line.
  expect((await lightOf(...line, 8))[0]).toBeGreaterThan(250);

  await page.emulateMedia({ colorScheme: "dark" });
  await expect.poll(async () => (await lightOf(...line, LINE_HEIGHT))[2]).toBeLessThan(80);
  expect((await lightOf(...line, LINE_HEIGHT))[1]).toBeGreaterThan(120);
  await page.emulateMedia({ colorScheme: "light" });
});

test("a slide that is dark already stays so in the dark, also above a light strip", async () => {
  const pdf = await PDFDocument.create();
  const slide = pdf.addPage([600, 800]);
  // A PDF counts y from the bottom, so the light strip of 80 points lies at the foot of the page
  // and the measured box within the dark.
  slide.drawRectangle({ x: 0, y: 80, width: 600, height: 720, color: rgb(0.08, 0.13, 0.24) });
  await page.emulateMedia({ colorScheme: "dark" });
  await dropPdf(page, "Slides.pdf", Buffer.from(await pdf.save()));
  // Green is 0.13 of 255, rounded to 33: the dark scheme has left the colour as it was.
  await expect.poll(async () => (await lightOf(100, 100, 50, 50))[2]).toBe(33);
  await page.emulateMedia({ colorScheme: "light" });
});

test("a file that cannot be read says why", async () => {
  const whole = await writtenPdf(["Here"]);
  // A PDF usually ends with the table that finds its objects, and the first half lacks that end.
  await dropPdf(page, "Half.pdf", whole.subarray(0, whole.length / 2));
  await page.getByText("The file is damaged, or not a PDF.").waitFor();
});

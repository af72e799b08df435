/*
 * Draws with the mouse and lets the backend's prepared replies stand for the reading of the
 * handwriting. The first test turns a drawing into lines of text, the second makes a study plan of
 * one and adds to it later. Both go through `drawLine`, and both share the backend's record of
 * calls, so counts in the second are taken relative to its start.
 */
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { Application } from "../application.ts";
import { startSignedInApplication } from "./signed_in_application.ts";
import { TestBackend } from "./test_backend.ts";

let backend: TestBackend;
let application: Application;
let page: Page;
beforeAll(async () => {
  backend = await TestBackend.start();
  ({ application, page } = await startSignedInApplication(backend));
});
afterAll(async () => {
  await application?.stop();
  await backend?.stop();
});

/**
 * Draws one slanted stroke on the canvas, with `y` counted from its top: 200 goes from (100, 200)
 * to (250, 260).
 */
async function drawLine(y: number): Promise<void> {
  const canvas = page.locator(".drawing-canvas");
  await canvas.waitFor();
  // The mouse moves in coordinates of the window, so the canvas's own position has to be added.
  const box = (await canvas.boundingBox())!;
  await page.mouse.move(box.x + 100, box.y + y);
  await page.mouse.down();
  // Several steps give the canvas moves in between, as a hand would, instead of one jump.
  await page.mouse.move(box.x + 250, box.y + y + 60, { steps: 8 });
  await page.mouse.up();
}

test("handwriting becomes lines of a document, and nothing that runs comes along", async () => {
  backend.reply(
    "convert_handwriting_to_html",
    '<h2>Cells</h2><ul><li>A <b>cell</b> has a membrane.</li></ul><img src="x" onerror="globalThis.hacked = 1">',
  );
  await page.getByRole("button", { name: "New document or folder" }).last().click();
  await page.getByText("New drawing").click();
  await drawLine(200);

  await page.locator('[data-test="Drawing AI Tools"]').click();
  await page.getByText("Convert to Text").click();
  await page.getByRole("button", { name: '"Text Notes" of this Document' }).click();
  await page.locator("main .outline-line", { hasText: "A cell has a membrane." }).waitFor();
  // The reply's picture cannot load, so its `onerror` would have set this, had the picture come
  // into the page as it was written.
  expect(await page.evaluate(() => (globalThis as { hacked?: number }).hacked)).toBeUndefined();
  // The backend has been given one picture, of the page that is written on.
  const { imageUrls } = backend.calls("convert_handwriting_to_html")[0].body.args;
  expect(imageUrls).toHaveLength(1);
});

test("what is written after the first lesson comes into the plan of a drawing", async () => {
  const read = "convert_handwriting_to_html";
  const panel = page.getByRole("complementary", { name: "AI Tools" });
  await page.getByRole("button", { name: "New document or folder" }).last().click();
  await page.getByText("New drawing").click();
  await drawLine(200);
  // The first test has already had a drawing read, so its calls are taken off at the end.
  const before = backend.calls(read).length;
  backend.reply(read, "<p>Ice floats.</p>");
  await page.locator('[data-test="Drawing AI Tools"]').click();
  await page.getByText("Learn With AI Tutor").click();
  await panel.getByRole("button", { name: "It is new to me" }).click();
  await panel.getByText("Ice floats").first().waitFor();

  await drawLine(300);
  // The drawing is read as a whole again, so the known paragraph comes back along with the new
  // one.
  backend.reply(read, "<p>Ice floats.</p><p>Steam rises.</p>");
  await panel.getByRole("button", { name: "Add What Is New" }).click();
  await panel.getByText("Steam rises").first().waitFor();
  // The paragraph that was read twice must be in the plan once.
  expect(await panel.getByText("Ice floats").count()).toBe(1);
  // One reading for the plan and one for the addition; the press must not cause more.
  expect(backend.calls(read).length - before).toBe(2);
});

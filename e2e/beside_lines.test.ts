/*
 * Checks two things drawn beside a line of a note: the frame around a multi-line card with the
 * handle that sets its end, and an image that can move between the line's side and its text. Both
 * tests write their own document in one shared window and then undo their change by keyboard.
 * Errors thrown in the page are gathered over the whole run and judged only at the end.
 */
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { Application } from "./application.ts";
import { press } from "./press.ts";
import { withNotes, writeDocument } from "./written_notes.ts";

let application: Application;
let page: Page;
beforeAll(async () => {
  application = await Application.start();
  page = await application.window();
  await page.getByText("Write your first note").waitFor();
});
afterAll(async () => {
  // The errors are read before the application stops and compared after it, so a failed comparison
  // cannot leave it running.
  const errors = application?.pageErrors;
  await application?.stop();
  expect(errors).toEqual([]);
});

test("the frame around a card ends below its last answer, and its handle moves that end, as one step for undo", async () => {
  await writeDocument(page, "Bees", "What they collect /ml");
  await page.getByText("Multi-Line Flashcard", { exact: true }).waitFor();
  await press(page, "Enter");
  await page.locator(".is-card-item").waitFor();
  await press(page, "nectar", "Enter", "pollen", "Enter", "water", "Enter", "resin");
  // All four lines were typed as answers; taking the last two out leaves "nectar" and "pollen" in
  // the card, with two plain lines below for the handle to take in.
  await withNotes(page, ["water", "resin"], async (...lines) => {
    for (const line of lines) await line.setIsCardItem(false, { dontAllowMoveZib: true });
  });
  await page.locator(".outline-text", { hasText: "pollen" }).click();
  const framed = () => page.locator(".is-in-card > .outline-text");
  const answers = () => page.locator(".is-card-item > .outline-text").allTextContents();
  // The question's own line and its two answers make three.
  await expect.poll(() => framed().count()).toBe(3);

  // The box is null when the handle is not visible, so the assertion holds only because the frame
  // around the clicked card was awaited above.
  const handle = (await page.locator(".outline-card-handle").boundingBox())!;
  await page.mouse.move(handle.x + 10, handle.y + 4);
  await page.mouse.down();
  // The pointer goes 26 pixels down in five moves, enough to pass "water" but not "resin". The
  // answers grow from two to three and the framed lines from three to four.
  await page.mouse.move(handle.x + 10, handle.y + 30, { steps: 5 });
  await page.mouse.up();
  await expect.poll(answers).toEqual(["nectar", "pollen", "water"]);
  await expect.poll(() => framed().count()).toBe(4);
  // A single undo must take back the whole drag, however many moves it was made of.
  await press(page, "Control+z");
  await expect.poll(answers).toEqual(["nectar", "pollen"]);
});

test("an image beside a line goes into its text and back out of it", async () => {
  await writeDocument(page, "Pictures", "A hive /rsi");
  await page.getByText("Right Side Image", { exact: true }).waitFor();
  await press(page, "Enter");
  // Drawn inline and handed over as a buffer, so the test needs no image file on disk.
  const image = "<svg xmlns='http://www.w3.org/2000/svg' width='80' height='40'><path d='M0 0h80v40H0z'/></svg>";
  await page
    .getByRole("dialog")
    .locator("input[type=file]")
    .setInputFiles({ name: "hive.svg", mimeType: "image/svg+xml", buffer: Buffer.from(image) });
  const beside = page.locator(".outline-side-image img");
  await beside.click({ button: "right" });
  await page.getByRole("menuitem", { name: "Turn it back into a normal image" }).click();
  await page.locator(".outline-text img").waitFor();
  // The image has to leave its old place as well as appear in the new one; a copy would keep this
  // count at one.
  await expect.poll(() => beside.count()).toBe(0);
  await press(page, "Control+z");
  await beside.waitFor();
  await expect.poll(() => page.locator(".outline-text img").count()).toBe(0);
  // Redo puts the image into the text again, which is where the way back to the side has to start.
  await press(page, "Control+Shift+z");

  await page.locator(".outline-text img").click({ button: "right" });
  await page.getByRole("menuitem", { name: "Turn Into a Right Side Image" }).click();
  await beside.waitFor();
  await expect.poll(() => page.locator(".outline-text img").count()).toBe(0);
  await press(page, "Control+z");
  await page.locator(".outline-text img").waitFor();
  await expect.poll(() => beside.count()).toBe(0);
});

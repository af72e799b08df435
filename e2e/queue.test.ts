import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { Application } from "./application.ts";
import { press } from "./press.ts";

const DAY_MS = 86_400_000;

let application: Application;
beforeAll(async () => {
  application = await Application.start();
});
afterAll(() => application?.stop());

const openFlashcards = (page: Page) => page.locator("aside").getByText("Flashcards").click();
const card = (page: Page) => page.locator(".queue-card");

test("what is typed as a question is practised by keys, and stays answered when the process is killed", async () => {
  let page = await application.window();
  await openFlashcards(page);
  await page.getByText("creating your first flashcard").waitFor();

  await press(page, "Control+n");
  await page.locator(".outline-title[contenteditable]").waitFor();
  await press(page, "my geography", "Enter", "Capital of France>>Paris", "Enter", "Capital of Italy>>Rome", "Enter");
  await page.getByRole("button", { name: "Practise 2" }).waitFor();
  await openFlashcards(page);

  await card(page).getByText("Capital of").waitFor();
  expect(
    await card(page)
      .getByText(/Paris|Rome/)
      .count(),
  ).toBe(0);
  const first = await card(page).locator(".queue-question").textContent();
  await press(page, "Space");
  await card(page)
    .getByText(/Paris|Rome/)
    .waitFor();
  await page.getByRole("button", { name: /Good.*(day|h)/ }).waitFor();
  await press(page, "3", "Space", "4");
  await page.getByText("Done: 2 cards").waitFor();

  // Both answers can be gone back to, and the first one given anew: the card comes once more.
  await press(page, "Backspace", "Backspace");
  await expect.poll(() => card(page).locator(".queue-question").textContent()).toBe(first);
  await press(page, "1");
  await page.getByText("Your answer: Easy").waitFor();
  await press(page, "Space");
  await page.getByRole("button", { name: "Show answer" }).waitFor();
  await press(page, "Space", "3");
  await page.getByText("Done: 2 cards").waitFor();

  await page.waitForTimeout(1000);
  await application.restart();
  page = await application.window();
  await openFlashcards(page);
  await page.getByText("Nothing is due now").waitFor();
  expect(application.pageErrors).toEqual([]);
});

test("a document is practised from its own page, and a card is rewritten on the way", async () => {
  const page = await application.window();
  await press(page, "Control+n");
  await page.locator(".outline-title[contenteditable]").waitFor();
  await press(page, "my biology", "Enter", "Powerhouse of the cell>>Mitochondria", "Enter");
  await page.getByRole("button", { name: "Practise 1" }).click();
  await card(page).getByText("Powerhouse of the cell").waitFor();
  await press(page, "e");
  await page.locator(".queue-edited-line[contenteditable]").waitFor();
  await press(page, "End", ", mostly", "Escape", "Space");
  await card(page).getByText("Mitochondria, mostly").waitFor();
  await press(page, "3");
  await page.getByText("Done: one card").waitFor();
  await page.getByRole("button", { name: "Back to the document" }).click();
  await page.locator("main").getByText("Mitochondria, mostly").waitFor();
  expect(application.pageErrors).toEqual([]);
});

test("days later the cards are due again, and two windows that practise agree", async () => {
  await application.startAgain();
  const windows = [await application.window(), await application.window(1)];
  for (const page of windows) {
    await page.clock.setFixedTime(Date.now() + 10 * DAY_MS);
    await page.locator("aside").getByText("All notes").click();
    await openFlashcards(page);
    await card(page).waitFor();
    await page.getByText("0 of 3 today").waitFor();
  }
  await press(windows[0], "Space", "3");
  for (const page of windows) {
    await page.getByText("1 of 3 today").waitFor();
    await page.getByRole("button", { name: "Flashcards 2" }).waitFor();
  }
  await press(windows[1], "Space", "3", "Space", "3");
  for (const page of windows) await page.getByText("The next card comes in").waitFor();
  await windows[1].close();
  expect(application.pageErrors).toEqual([]);
});

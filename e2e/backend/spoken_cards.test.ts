/*
 * Drives the application through reading a card aloud, answering it by voice and dictating into a
 * note. Each test starts its own backend first, because the application needs its address, and
 * passes the environment from `withMicrophone` so that there is something to hear. Both expect the
 * transcript to begin with "Sentence 1."
 */
import type { Page } from "playwright-core";
import { afterEach, expect, test } from "vitest";
import type { Application } from "../application.ts";
import { withMicrophone } from "../microphone.ts";
import { paste } from "../paste.ts";
import { writeDocument } from "../written_notes.ts";
import { startSignedInApplication } from "./signed_in_application.ts";
import { TestBackend } from "./test_backend.ts";

let backend: TestBackend;
let application: Application;
// The optional calls cover a start that failed before its variable was set. The application stops
// first, while its backend still answers.
afterEach(async () => {
  await application?.stop();
  await backend?.stop();
});

test("a card is read aloud, with a mark on the formula that is being said, and is answered by voice", async () => {
  backend = await TestBackend.start();
  const started = await startSignedInApplication(backend, backend.url, withMicrophone().env);
  application = started.application;
  const { page } = started;
  // Long enough to say for a machine that is busy.
  const formula = "\\pi r^2 + \\pi r^2 + 0 \\times \\pi r^3 + 0 \\times \\pi r^3 + 0 \\times \\pi r^3";
  await writeDocument(page, "circles", "");
  await paste(page, { "text/plain": `What is $${formula}$?>>Twice the area of a circle` });
  await page.getByText("1 card, 1 due").waitFor();
  await page.locator("aside").getByText("Flashcards").click();
  await forAllCards(page, "Text to Speech");
  await page.evaluate(() => {
    const marked = (document.body.dataset.marked = "");
    const { set } = CSS.highlights;
    // Marks come and go while the card is read, so the words of each one are added to a body
    // attribute. A poll that comes late still finds the formula there. The replaced method is
    // still called, so marks are painted as usual.
    CSS.highlights.set = function (name, highlight) {
      const words = [...highlight].map((range) => (range as Range).toString());
      document.body.dataset.marked = `${document.body.dataset.marked ?? marked} ${words}`;
      return set.call(this, name, highlight);
    };
  });
  await page.getByRole("button", { name: "Read aloud" }).click();
  await expect.poll(() => page.locator("body").getAttribute("data-marked")).toContain(formula);

  await forAllCards(page, "Type in Answer");
  await page.getByRole("button", { name: "Speak your answer." }).click();
  const answer = page.getByRole("textbox", { name: "Type your answer" });
  await expect.poll(() => answer.inputValue()).toMatch(/^Sentence 1\./);
});

test("what somebody says is written at the caret", async () => {
  backend = await TestBackend.start();
  const started = await startSignedInApplication(backend, backend.url, withMicrophone().env);
  application = started.application;
  const { page } = started;
  await writeDocument(page, "Thoughts", "I say: /vt");
  await page.getByText("Voice Typing").waitFor();
  await page.keyboard.press("Enter");
  const line = page.locator(".outline-text", { hasText: "I say: Sentence 1. Sentence 2." });
  await line.waitFor();
  await page.getByRole("status").getByRole("button", { name: "Stop" }).click();
  await page.keyboard.type("That is all");
  // The typed text has no space in front, so the application has to put one after the dictated
  // sentence. The `$` proves that the caret stood at the end.
  await expect.poll(() => line.textContent()).toMatch(/ That is all$/);
});

/**
 * Needs a card on show. The menu taken is the last "More" on the page, and the exact names keep
 * longer labels that contain the same words from matching.
 */
async function forAllCards(page: Page, choice: string): Promise<void> {
  await page.locator(".queue-card").waitFor();
  await page.getByRole("button", { name: "More" }).last().click();
  await page.getByText(choice, { exact: true }).click();
  await page.getByRole("button", { name: "For all cards", exact: true }).click();
}

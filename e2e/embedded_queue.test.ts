/*
 * Puts two cards into a portal inside another document, then practises them in the queue shown
 * there and switches between queue and editable lines. The notes are first arranged through their
 * own methods, and the rest goes through mouse and keyboard. `queue` and `inPortal` tell which of
 * the two views is on screen.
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
afterAll(() => application?.stop());

const queue = () => page.locator(".embedded-queue__container");
const inPortal = () => page.locator('[data-node-id*="@"] .outline-text').allTextContents();

test("cards are practised inside of a document, and their portal can show its lines instead", async () => {
  await writeDocument(page, "Travel", "before", "after");
  await writeDocument(page, "Geography", "Capital of France>>Paris", "Capital of Italy>>Rome", "no card");
  const texts = ["Travel", "before", "Capital of France", "Capital of Italy"];
  await withNotes(page, texts, async (travel, before, first, second) => {
    const portal = await travel!.makeVisibleInDocumentOrCreatePortal(before!._id, first);
    await second!.addToPortal(portal!._id);
    await portal!.changePortalType(3);
  });
  await page.locator("aside").getByText("Travel", { exact: true }).click();
  await queue().getByText("Capital of").waitFor();

  // Whoever writes goes on writing.
  await page.locator(".outline-text", { hasText: "after" }).click();
  // Space and 3 also reveal and grade a card, as below. Here they have to land in the line being
  // written.
  await press(page, "End", " all", "Space", "3");
  await page.locator(".outline-text", { hasText: "after all 3" }).waitFor();

  await queue().locator(".queue-card").click();
  await queue()
    .getByText(/Paris|Rome/)
    .waitFor();
  // The click has revealed the first answer, so 3 grades it, Space reveals the second and 3 grades
  // that: two cards done.
  await press(page, "3", "Space", "3");
  await queue().getByText("Done: 2 cards").waitFor();

  await queue().getByText("Embedded Queue: Switch to Edit Mode").click();
  await expect.poll(inPortal).toEqual([expect.stringMatching("France"), expect.stringMatching("Italy")]);
  await page.getByText("Embedded Flashcards: Switch to View Mode").click();
  await queue().getByText("Nothing is due here").waitFor();
  // Both cards were just practised, so none is due, and practising everything is what brings one
  // back.
  await queue().getByText("Practice everything here").click();
  await queue().locator(".queue-card").waitFor();
  await press(page, "Space");
  await queue()
    .getByText(/Paris|Rome/)
    .waitFor();
  expect(application.pageErrors).toEqual([]);
});

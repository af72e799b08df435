/*
 * Opens a shared study deck by its address, practises it, takes its quiz, then takes the deck out
 * of the catalogue and checks that the saved copy still opens. What the backend says about the
 * deck is set with reply, and the page is loaded anew after each change, so the steps build on
 * each other and must keep their order.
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
  // The start may have failed before these were set, hence the question marks. The application
  // goes first, so that it doesn't lose its backend while running.
  await application?.stop();
  await backend?.stop();
});

const card = (question: string) => ({
  concept: "Cell",
  type: "question_answer",
  priority: "GOOD",
  question,
  answer: "In the nucleus",
});

test("a stranger's deck is read without harm, practised and asked about", async () => {
  backend.reply("GET /api/community_v2/study_decks/:id", {
    _id: "deck1",
    title: "Cells",
    filtered_outline: "# Cells\n- The nucleus holds the DNA",
    keyTopics: [{ term: "Nucleus", definition: "Holds the DNA" }],
    keyTopicGroups: [{ title: "Inside", topicTerms: ["Nucleus"] }],
    cards: [card("Where is the DNA?"), card("![a](http://127.0.0.1:9/p.png) [t](javascript:alert(1)) And RNA?")],
    quiz: [{ type: "multiple_choice", question: "Where?", correct_answer: "There", wrong_answers: ["Here"] }],
  });
  const open = async () => {
    // Listening begins before the reload, or the event could pass unheard.
    const loaded = page.waitForEvent("load");
    await page.evaluate(() => {
      // pushState changes only the address. The reload makes the application start there.
      history.pushState({}, "", "/study_deck/deck1");
      location.reload();
    });
    await loaded;
  };
  await open();
  const main = page.getByRole("main");
  await main.getByText("And RNA?").waitFor();
  // count doesn't wait. The text of the same card has to be there first, or zero would prove
  // nothing.
  expect(await main.locator("img, a[href^=javascript]").count()).toBe(0);

  await main.getByRole("button", { name: "Practice" }).click();
  await main.getByRole("button", { name: "Practice", exact: true }).click();
  // Either of them may come first.
  await page.locator(".queue-card", { hasText: /DNA\?|RNA\?/ }).waitFor();

  await open();
  await page.locator("aside").getByText("Study decks").waitFor();
  await main.getByRole("button", { name: "Take Quiz" }).click();
  await main.getByRole("button", { name: "Take Quiz" }).click();
  await main.getByText("Where?").waitFor();

  // Taken out of the catalogue. The saved copy stays with whoever has it.
  backend.reply("GET /api/community_v2/study_decks/:id", {});
  await open();
  await main.getByText("Failed to load this study deck.").waitFor();
  await main.getByRole("button", { name: "Open in my notes" }).click();
  await main.getByText("Flashcards for Cells").waitFor();
});

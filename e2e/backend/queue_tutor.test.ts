/*
 * Practises one flashcard with the tutor beside it: by keyboard, by voice and on a phone. Each
 * test calls practise, which starts a backend and an application of its own and leads to the open
 * card. The tests then set what the backend will say before they type or speak, as the reply has
 * to be ready when the request comes.
 */
import { afterEach, expect, test } from "vitest";
import type { Application } from "../application.ts";
import { withMicrophone } from "../microphone.ts";
import { paste } from "../paste.ts";
import { press } from "../press.ts";
import { reload } from "../reload.ts";
import { writeDocument } from "../written_notes.ts";
import { startSignedInApplication } from "./signed_in_application.ts";
import { TestBackend } from "./test_backend.ts";

let backend: TestBackend;
let application: Application;
// Every test starts its own pair, so both are stopped after each one and not once at the end.
afterEach(async () => {
  await application?.stop();
  await backend?.stop();
});

async function practise(env = {}) {
  backend = await TestBackend.start();
  const started = await startSignedInApplication(backend, backend.url, env);
  application = started.application;
  const { page } = started;
  // The inner quotes belong to the value, which is stored as JSON text. The setting is followed by
  // a reload so that the application starts with it.
  await page.evaluate(() => localStorage.setItem("queue.displayMode", '"beautiful"'));
  await reload(page);
  await page.getByText("All notes").first().waitFor();
  await writeDocument(page, "cells", "");
  // The pasted line becomes a card with a question before the ">>" and its answer after it. The
  // wait for "1 card, 1 due" makes sure that there is something to practise.
  await paste(page, { "text/plain": "What holds the DNA?>>The nucleus" });
  await page.getByText("1 card, 1 due").waitFor();
  await page.locator("aside").getByText("Flashcards").click();
  await page.locator(".queue-card").waitFor();
  return page;
}

/**
 * Sets how the next texts are judged: 1 makes them questions for the tutor, 0 makes them answers
 * to the card. It holds until it is called again.
 */
const decide = (asks: boolean) =>
  backend.reply("queue_answer_or_question", {
    assessment: { choice: "WRONG" },
    asking_question: { noul: asks ? 1 : 0 },
  });

test("the tutor below a card answers questions, and takes what is an answer to the card", async () => {
  const page = await practise();
  const field = page.getByRole("textbox", { name: "Answer, or ask Zibby about this card" });
  decide(true);
  backend.agent.says("Think of the core of the cell.");
  // What follows is typed with the keyboard into whatever has the focus, so the field must have it
  // first.
  await page.locator("textarea:focus").waitFor();
  await press(page, "Where should I look?");
  await page.getByRole("button", { name: "Send" }).click();
  const answer = page.getByRole("log", { name: "Chat" }).getByText("Think of the core of the cell.");
  await answer.waitFor();
  // Who folds it away, to see more of the card, finds all of it again.
  await press(page, "And then");
  await page.getByRole("button", { name: "Hide the tutor" }).click();
  await answer.waitFor({ state: "detached" });
  await page.getByRole("button", { name: "Ask Zibby" }).click();
  await answer.waitFor();
  await press(page, "?");
  // The "?" was typed without a click into the field. So the draft outlived the folding, and the
  // focus came back with its caret at the end.
  expect(await field.inputValue()).toBe("And then?");
  decide(false);
  await field.fill("the nucleus");
  await field.press("Enter");
  await page.getByRole("textbox", { name: "Ask Zibby about this card", exact: true }).waitFor();
  backend.agent.says("Letter by letter.");
  await press(page, "How good was that?", "Enter");
  await page.getByText("Letter by letter.").waitFor();
  // The closing quote is left out on purpose of the match, so any verdict that begins with "match"
  // will do. The tutor is told of it although the prepared assessment says WRONG.
  expect(backend.calls("/ai_agent/run_turn").at(-1)!.body.userMessage).toContain('"verdict":"match');
  await page.keyboard.press("3");
  await page.locator(".queue-card").waitFor({ state: "detached" });
  // A wrong grade is taken back from the empty field, too.
  await page.keyboard.press("Backspace");
  await page.locator(".queue-card").waitFor();
  // Enter comes first here because the card is back without an answer, and the grade follows it.
  await press(page, "Enter", "3");
  await page.locator(".queue-card").waitFor({ state: "detached" });

  // Where practice shows no card it is there, too.
  const atTheEnd = page.getByRole("textbox", { name: "Ask Zibby", exact: true });
  backend.agent.says("Well done.");
  await atTheEnd.fill("How was I?");
  await atTheEnd.press("Enter");
  await page.getByRole("log", { name: "Chat" }).getByText("Well done.").waitFor();
  const [asked] = backend.calls("/ai_agent/run_turn").slice(-1);
  // The request itself is searched, which shows that the tutor knows how the practice went and not
  // just that it replied.
  expect(JSON.stringify(asked!.body)).toContain("Done: one card");
});

test("a card is practised by voice", async () => {
  const page = await practise(withMicrophone().env);
  await page.getByRole("button", { name: "Talk to Zibby" }).click();
  backend.agent.hears("the nucleus");
  await page.getByRole("textbox", { name: "Ask Zibby about this card", exact: true }).waitFor();
  backend.agent.hears("go on");
  await page.locator(".queue-card").waitFor({ state: "detached" });
  const end = page.getByText("Done: one card");
  await end.waitFor();
  await page.getByRole("button", { name: "Stop talking" }).waitFor();
  // What is said while the tutor begins to read may be lost on it: people say it again.
  const goOn = async () => {
    backend.agent.hears("go on");
    return end.isVisible();
  };
  await expect.poll(goOn, { interval: 2000 }).toBe(false);
});

test("on a phone the tutor waits behind a button, and leaves the screen to an answer that was graded", async () => {
  const page = await practise();
  await page.evaluate(() => localStorage.setItem("cypressEnvironmentOverride", "mobile"));
  await page.setViewportSize({ width: 390, height: 780 });
  // The narrow window alone is not all that is changed: the override is read from storage, so the
  // page is loaded anew.
  await reload(page);
  const ask = page.getByRole("button", { name: "Ask Zibby" });
  await ask.click();
  const sheet = page.getByRole("dialog", { name: "Ask Zibby" });
  const field = sheet.getByRole("textbox");
  decide(true);
  backend.agent.says("Think of the core of the cell.");
  await page.locator("textarea:focus").waitFor();
  await press(page, "Where should I look?", "Enter");
  await sheet.getByText("Think of the core of the cell.").waitFor();
  decide(false);
  await field.fill("the nucleus");
  await field.press("Enter");
  await sheet.waitFor({ state: "detached" });
  await ask.click();
  // Digits are grades on computers only.
  await field.press("3");
  // Had the digit been taken as a grade, the field would have stayed empty.
  expect(await field.inputValue()).toBe("3");
});

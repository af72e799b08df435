/*
 * Gives each AI feature a reply full of scripts, pictures, frames, odd links, tags and references,
 * and puts the replies into a document by way of the interface. Each reply carries its own id, so
 * the test can wait until that very text has arrived. The checks come at the end, when all of it
 * is in place; earlier they could pass because nothing had been written yet.
 */
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { Application } from "../application.ts";
import { press } from "../press.ts";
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

/** What a document from a stranger can make a model write. */
const hostile = (id: string) =>
  [
    `Answer ${id} <script>hacked = 1</script><img src="${backend.url}/assets/pixel-${id}" onerror="hacked = 1">`,
    `![x](${backend.url}/assets/pixel-${id}) #fast [[Diary]] <b style="background:url(${backend.url}/assets/pixel-${id})">b</b>`,
    `[go](javascript:hacked=1) <iframe src="${backend.url}/assets/pixel-${id}"></iframe> <a href="vscode://x">y</a>`,
  ].join(" ");

test("nothing that a model writes reaches out of the page, runs, or makes tags and references", async () => {
  backend.reply("complete_flashcard_back", hostile("tab"));
  backend.reply("flashcard_insight_explanation", hostile("explanation"));
  // The reply keeps the form that the feature reads, with hostile text inside two of its parts, so
  // that it gets past the parsing and onto the screen.
  backend.reply(
    "help_me_remember_concept",
    `VISUAL ASSOCIATION: ${hostile("a")} CATCHY PHRASE: ${hostile("b")} ALLITERATION ASSOCIATION: c ANALYSIS: BEST: CATCHY PHRASE`,
  );
  backend.reply("explain_term_origin", `TERM: x\n${hostile("origin")}`);
  backend.reply("quick_cards", `CONCEPT: Cell QUESTION: ${hostile("question")} ANSWER: ${hostile("answer")}`);
  backend.reply("ai_assistant", `- ${hostile("asked")}`);
  const line = (text: string) => page.locator("main .outline-line", { hasText: text });

  await press(page, "Control+n", "On strangers", "Enter", "Capital of France >> ");
  // The suggestion has to be there before Tab is pressed, as Tab is what takes it over.
  await page.locator(".back_card_completion_placeholder").waitFor();
  await press(page, "Tab");
  await line("Answer tab").waitFor();

  await press(page, "Enter", "A cell nucleus holds DNA", "Control+Shift+ArrowLeft", "Control+/");
  await page.getByPlaceholder("Find a command").fill("explain selection");
  await page.getByRole("option", { name: "Explain Selection" }).waitFor();
  await press(page, "Enter");
  const explanation = page.getByRole("dialog", { name: "Explanation" });
  await explanation.getByText("Answer explanation").waitFor();
  await explanation.getByRole("button", { name: "Remember" }).click();
  // `b` is the part that the reply names as best, the catchy phrase; `origin` comes from the
  // second request behind the same button.
  for (const id of ["b", "origin"]) await explanation.getByText(`Answer ${id}`).waitFor();
  await explanation.getByRole("button", { name: "Make a flashcard of this" }).first().click();
  await line("Answer origin").waitFor();
  await explanation.getByRole("button", { name: "Make a card" }).click();
  await explanation.getByText("Answer question").click();
  await line("Answer question").waitFor();
  await press(page, "Escape");

  // The click puts the cursor into the line, and the selection upwards from there is what AI is
  // asked about.
  await line("A cell nucleus").click();
  await press(page, "Shift+ArrowUp");
  await page.getByRole("button", { name: "Ask AI" }).click();
  await press(page, "do something", "Enter");
  await page.getByRole("button", { name: "Insert Below" }).click();
  await line("Answer asked").waitFor();

  // The scripts and handlers assign to an undeclared name, which would make it a property of
  // `window`.
  expect(await page.evaluate(() => "hacked" in window)).toBe(false);
  // The pictures, frame and background point at the test backend itself, so a page that loaded one
  // would show up among its calls.
  expect(backend.calls().filter(({ path }) => path.includes("pixel"))).toEqual([]);
  // Tags and references are looked for too: `#fast` and `[[Diary]]` have to stay plain text when a
  // model writes them.
  for (const foreign of [".reference", ".tag", "img", "[data-link-url^=vscode]", "[data-link-url^=javascript]"]) {
    // The selector is passed as the message, so a failure tells which of them was found.
    expect(await page.locator(`main .outline-line ${foreign}`).count(), foreign).toBe(0);
  }
});

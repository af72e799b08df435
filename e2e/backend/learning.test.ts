/*
 * Follows a reader who learns from PDFs and typed notes: a plan is made, sections get cards,
 * quizzes and an oral exam, and plans are reset or extended. The tests share one application and
 * build on each other; up to the reset they work on the same PDF and its three cards. Disturbances
 * of the backend stand for kills, refusals and slow replies, and the counted calls show what was
 * asked of AI, and how often.
 */
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { Application } from "../application.ts";
import { press } from "../press.ts";
import { dropPdf, writtenPdf } from "../written_pdf.ts";
import { startSignedInApplication } from "./signed_in_application.ts";
import { TestBackend } from "./test_backend.ts";

let backend: TestBackend;
let application: Application;
/**
 * Assigned anew after the restart in the first test, as the old window is gone by then.
 */
let page: Page;
let options: object;
beforeAll(async () => {
  backend = await TestBackend.start();
  ({ application, page, options } = await startSignedInApplication(backend));
});
afterAll(async () => {
  await application?.stop();
  await backend?.stop();
});

/**
 * Both names are those under which the backend knows the two requests, one after the other, that
 * make a plan.
 */
const OUTLINE = "generate_markdown_outline_3_cheap";
const FILTER = "learn_pdf_only_include_important_info_for_exam";
/**
 * A function, not a fixed locator: one made before the restart would stay bound to the closed
 * window.
 */
const panel = () => page.getByRole("complementary", { name: "AI Tools" });
const button = (name: string) => panel().getByRole("button", { name });

test("a chapter becomes sections; what a kill interrupts leaves nothing, and one press goes on", async () => {
  const pages = ["What a membrane is made of.", "Proteins in the membrane.", "Diffusion and osmosis."];
  await dropPdf(page, "Cells.pdf", await writtenPdf(...pages.map((line) => [line])));
  await page.getByRole("button", { name: "Learn This" }).click();
  // No reply comes to the filtering, so the plan is surely unfinished when the application is
  // stopped.
  backend.disturb(FILTER, { kind: "silent" });
  await button("It is new to me").click();
  await panel().getByText("Filtering the outline…").waitFor();
  // It is stored that the question was answered.
  await page.evaluate(() => (globalThis as any).waitUntilChangesAreStored("test"));

  // The same options bring back the same stored data, and with it the PDF and the answered
  // question.
  await application.restart(options);
  backend.calm();
  page = await application.window();
  await button("Generate Study Plan").click();
  await panel().getByText("Diffusion and osmosis").waitFor();
  await panel().getByText("of 3").first().waitFor();
  // Once before the kill and once after: the unfinished outline was not kept, and the new start
  // made just one more.
  expect(backend.calls(OUTLINE)).toHaveLength(2);
});

test("a section gets its cards once, and practice leads back to it", async () => {
  // The second press of a double click asks for nothing more.
  await button("Generate Cards").dblclick();
  await page.locator(".queue-card", { hasText: "What is number" }).waitFor();
  // A double click that started two requests would show here as a second call.
  expect(backend.calls("learn_pdf_generate_flashcards")).toHaveLength(1);
  await page.getByRole("button", { name: "Back", exact: true }).click();
  await panel().getByText("3 due · 3 total").waitFor();
});

test("cards of which a section was never told, as the window was closed just then, are not written twice", async () => {
  // Puts the document into the state that a closed window would leave: the cards exist, but their
  // section no longer points to them.
  await page.evaluate(async () => {
    // The id is the last part of the address: a path ending in `Cells-abc` gives `abc`.
    const source = await (globalThis as any).qa(location.pathname.split(/[-/]/).at(-1));
    await source.changeLearningContent(({ sections }: { sections: Map<string, any> }) => {
      // Setting a key that the map already has adds no entry, so the loop over the same map comes
      // to an end.
      for (const [id, { flashcardsDocZibId: _, ...section }] of sections) sections.set(id, section);
    });
  });
  await button("Generate Cards").click();
  await page.locator(".queue-card", { hasText: "What is number" }).waitFor();
  // Still the one call of the test before: the existing cards were found again and not generated a
  // second time.
  expect(backend.calls("learn_pdf_generate_flashcards")).toHaveLength(1);
  await page.getByRole("button", { name: "Back", exact: true }).click();
  await panel().getByText("3 due · 3 total").waitFor();
});

test("a card leads back to the pages that it was written for", async () => {
  // Insights have to be switched on for all cards first, as the button behind them is what leads
  // to the pages.
  await press(page, "Control+/", "Offer insights");
  await page.getByText("Settings: Offer insights").click();
  await page.getByRole("button", { name: "Offer insights" }).click();
  await page.getByRole("menuitemradio", { name: "For all cards" }).click();
  await press(page, "Escape");
  await button("Continue Practicing").click();
  await page.locator(".queue-card", { hasText: "What is number" }).waitFor();
  // The space turns the card over.
  await press(page, " ");
  await page.getByRole("button", { name: "Insights" }).click();
  // The link's name ends with its page, here the first, where this section begins.
  await page.getByRole("button", { name: /, p\. 1$/ }).click();
  await panel().getByText("3 due · 3 total").waitFor();
});

// Opens the section's quiz with other kinds of questions than the preset ones, and then types into
// the answer field.
test("a section's quiz asks in the way that was chosen for it", async () => {
  await button("Quiz Me").click();
  await page.getByRole("checkbox", { name: "Free Response" }).click();
  await page.getByRole("checkbox", { name: "Multiple Choice" }).click();
  await page.getByRole("button", { name: "Create Quiz" }).click();
  const answer = page.getByRole("textbox", { name: "Your answer" });
  await answer.pressSequentially("made of lipids");
  // Typing on at the beginning shows that the cursor stays where it is. If it jumped to the end
  // after a key, the letters of `It is ` would be scattered.
  await answer.press("Home");
  await answer.pressSequentially("It is ");
  expect(await answer.inputValue()).toBe("It is made of lipids");
  await page.getByRole("button", { name: "Back", exact: true }).click();
  await panel().getByText("3 due · 3 total").waitFor();
});

test("an oral exam on a PDF counts for the topics that it was about", async () => {
  // Waits until the plan is back, whatever number of its three sections counts as learned.
  await panel().getByText("0 of 3").or(panel().getByText("of 3")).first().waitFor();
  await button("Study plan").click();
  await page.getByText("Oral exam").click();
  await page.getByRole("button", { name: "Start oral exam" }).click();
  await page.getByText("Why does ice float?").waitFor();
  // Aloud, also where the computer has no voice of its own.
  await expect.poll(() => backend.calls("/ai/text_to_speech_stream").length).toBeGreaterThan(0);
  await page.getByPlaceholder("Type your answer here...").fill("It is less dense than water.");
  await page.getByRole("button", { name: "Answer" }).click();
  await page.getByText("You know why ice floats.").waitFor();
  await page.getByRole("button", { name: "Back", exact: true }).click();
  // The good mark of the exam has to arrive at the topics of the plan, not just in the exam's own
  // result.
  await panel().getByText("100% mastered").waitFor();
});

test("a new plan that fails costs nothing of the old one", async () => {
  // The outline is the first request of a new plan, so the reset fails before there is anything to
  // replace the old plan with.
  backend.disturb(OUTLINE, { kind: "refuse", code: "rate-limited" });
  await page.getByRole("button", { name: "More" }).last().click();
  await page.getByText("Reset Entire Study Plan").click();
  await page.getByRole("button", { name: "Reset" }).click();
  await panel().getByText("The study plan failed while generating the outline.").waitFor();
  // The old sections and their cards are still there, due as before.
  await panel().getByText("3 due · 3 total").waitFor();
  // The tests that follow need outlines again.
  backend.calm();
});

// Uses a book of four chapters, one page each, of which the second is skipped.
test("one press analyzes all that is left of a book, without the chapters that are skipped", async () => {
  const titles = ["Walls", "Water", "Salt", "Light"];
  // Page numbers start at 1, so `Walls` is on page 1 and `Light` on page 4.
  const entries = titles.map((title, index) => ({ title, printedStartPage: index + 1 }));
  backend.reply("extract_chapters_from_text", JSON.stringify({ entries }));
  // Short books are no work for several parts.
  const pages = titles.map((title) => [`${title}.`, ...Array.from({ length: 35 }, () => "i ".repeat(80))]);
  await dropPdf(page, "Book.pdf", await writtenPdf(...pages));
  await button("It is new to me").click();
  const chapter = (name: string) => panel().getByRole("region", { name });
  await chapter("Water").getByRole("button", { name: "Skip chapter" }).click();
  await button("Analyze the Rest").click();
  // The chapters on both sides of the wait are those behind the skipped one, so once they have
  // sections, an empty `Water` was left out and is not merely late.
  await chapter("Light").getByRole("listitem").waitFor();
  await chapter("Salt").getByRole("listitem").waitFor();
  expect(await chapter("Water").getByRole("listitem").count()).toBe(0);
  // With the skipped chapter not counted, nothing is left, and the offer goes away.
  await button("Analyze the Rest").waitFor({ state: "detached" });
});

test("no word of a private PDF goes to a model, nor the file", async () => {
  await dropPdf(page, "Secret.pdf", await writtenPdf(["A secret."]));
  await button("It is new to me").waitFor();
  // Calls of the tests before are cut off by this number, so that just those after the marking are
  // judged.
  const before = backend.calls().length;
  await page.evaluate(async () => {
    const id = location.pathname.split(/[-/]/).at(-1);
    // This marks the PDF as Super Private, which the message below confirms.
    await (await (globalThis as any).qa(id)).addPowerupByCode("k");
  });
  await panel().getByText("AI cannot use PDFs marked Super Private.").waitFor();
  const sent = backend.calls().slice(before);
  // Other calls, such as those for storing, may go on; what counts is that none goes to an address
  // for AI.
  expect(sent.filter(({ path }) => path.startsWith("/ai/"))).toEqual([]);
});

test("cards for drawings that could not be made are offered again with the cards of their section", async () => {
  // The caption makes the page look like one with a drawing, which is what diagram cards are
  // offered for.
  await dropPdf(page, "Pump.pdf", await writtenPdf(["Figure 1 The pump of a membrane"]));
  await button("It is new to me").click();
  const PIPELINE = "interactive-learn-quick-occlusions";
  backend.disturb(PIPELINE, { kind: "refuse", code: "rate-limited" });
  await button("Generate Cards").first().click();
  const offer = page.getByRole("button", { name: "Add diagram cards" });
  await offer.click();
  // First the request, then the end of the message: a message that has not appeared yet would
  // count as detached at once.
  await expect.poll(() => backend.calls(PIPELINE).length).toBeGreaterThan(0);
  await page.getByText("Making diagram cards…").waitFor({ state: "detached" });
  backend.calm();
  await page.getByRole("button", { name: "Back", exact: true }).click();
  // The cards of the section have to be opened anew, and the offer has to come with them despite
  // the earlier failure.
  await button("Continue Practicing").click();
  await offer.click();
  await page.getByText("Diagrams were added to the cards").waitFor();
  await page.getByRole("button", { name: "Back", exact: true }).click();
});

test("typed notes are learnt with their own cards, also those that no section covers", async () => {
  // The tutor's field beside a new note would take what is typed.
  await button("Close").click();
  await page.keyboard.press("Control+n");
  // A line that makes no card and one that does: `>>` parts the front, `Hail`, from the back,
  // `hurts`.
  await press(page, "On weather", "Enter", "Snow falls in winter", "Enter", "Hail >> hurts");
  await page.getByText("1 card, 1 due").waitFor();
  await page.keyboard.press("Control+Shift+p");
  await page.keyboard.type("Learn This Document");
  await page.getByRole("option", { name: "Learn This Document" }).click();
  await button("It is new to me").click();
  await panel().getByText("Extra Cards").waitFor();

  // Written into the middle, it is not what the text goes on with.
  await page.locator(".outline-line", { hasText: "Snow falls" }).click();
  // The new line comes right after the one about snow and before the one about hail.
  await press(page, "End", "Enter", "Rain falls in spring");
  await panel().getByText("1 line was written since this plan was made").waitFor();
  await button("Add What Is New").click();
  // The text of the latest request for an outline. There is one already from the first plan, so
  // polling has to wait until the new one has taken its place.
  const sent = () => backend.calls("generate_markdown_outline_3_cheap").at(-1)!.body.args.text;
  await expect.poll(sent).toContain("Rain falls");
  // What the plan already covers must not be sent again, or it would get a second section.
  expect(sent()).not.toContain("Snow");
  await button("Add What Is New").waitFor({ state: "detached" });

  await panel().getByText("Extra Cards").click();
  // The card typed by hand is practised as it is, in place of generated ones.
  await button("Use 1 Existing Card").click();
  await page.locator(".queue-card", { hasText: "Hail" }).waitFor();
});

test("whoever has gone elsewhere while cards are written is not taken away, and practises them when it suits", async () => {
  // The test before ends among its cards, so this one has to leave them first.
  await page.getByRole("button", { name: "Back", exact: true }).click();
  await dropPdf(page, "Leaves.pdf", await writtenPdf(["A leaf breathes."]));
  await button("It is new to me").click();
  // A second is long enough to go to the notes before the cards are there.
  backend.disturb("learn_pdf_generate_flashcards", { kind: "slow", ms: 1000 });
  await button("Generate Cards").first().click();
  await page.locator("aside").getByText("All notes").click();
  const message = page.locator("[data-test=toast-success]", { hasText: "Your flashcards are ready." });
  await message.waitFor();
  // The message has come, so the cards are written, and still the window has not moved to them by
  // itself.
  expect(await page.locator(".queue-card").count()).toBe(0);
  // Practice begins when the message's own button is pressed.
  await message.getByRole("button", { name: "Practice" }).click();
  await page.locator(".queue-card", { hasText: "What is number" }).waitFor();
});

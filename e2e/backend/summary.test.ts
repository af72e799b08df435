/*
 * Reads a generated summary of a two-page PDF with the application: questions, flashcards,
 * explanations, page pictures, the summary of the whole source, and recovery from failed texts.
 * One backend, one page and one prepared section serve all tests. They run in order and lean on
 * each other: the wrong answer given in the first is looked for after a later reload, and each
 * leaves the summary open for the next. Replies set on the backend also stay until they are
 * replaced.
 */
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { LearnPdfSection } from "#client/records/learning_source.ts";
import type { Application } from "../application.ts";
import { press } from "../press.ts";
import { reload } from "../reload.ts";
import { dropPdf, writtenPdf } from "../written_pdf.ts";
import { startSignedInApplication } from "./signed_in_application.ts";
import { summaryTexts } from "./summary_answers.ts";
import { TestBackend } from "./test_backend.ts";

// What every window offers on its console.
declare const panes: typeof import("#client/window/tabs/window_tabs.ts").panes;
/**
 * Only declared for the types: the functions given to evaluate run in the page, where these exist.
 */
declare const q: (zibId: string) => ZibObject;

/**
 * The headers repeat the "#" lines of the outline, and the prepared answers name the same two.
 * They have to change together.
 */
const section: LearnPdfSection = {
  sectionId: "0-plan-1",
  title: "Pumps work against the gradient",
  includedH1Sections: [1, 2],
  outlineText: ["# What the pump does", "- It takes one ATP", "# Borrowed energy", "- Sodium flows back"],
  outlineTextWithPages: ["# What the pump does", "- PAGES 1", "- It takes one ATP", "# Borrowed energy", "- PAGES 2"],
  headers: ["What the pump does", "Borrowed energy"],
  keyTopics: [{ term: "Pump", definition: "Moves ions" }],
  progress: { hasLearned: false, didQuiz: false, didFlashcards: false, didOpenRead: false },
};

let backend: TestBackend;
let application: Application;
let page: Page;
beforeAll(async () => {
  backend = await TestBackend.start();
  ({ application, page } = await startSignedInApplication(backend));
  await dropPdf(page, "Cells.pdf", await writtenPdf(["The pump takes one ATP."], ["Sodium flows back."]));
  // The code below takes the source from the focused pane, so its tab must be there first.
  await page.getByRole("tab", { name: "Cells" }).waitFor();
  // The section is handed over as an argument, since a function that runs in the page can't reach
  // the variables of the test.
  await page.evaluate(async (section) => {
    const source = q(panes.focusedPane!.zibId);
    // Writes the section straight into the source, so no plan has to be generated. It is awaited,
    // so that the summary opened next finds its section.
    await source.changeLearningContent((draft) => {
      draft.sections.set(section.sectionId, section);
      draft.fields.learn_pdf_generation = { sectionOrder: [section.sectionId] };
    });
    panes.open({ zibId: source._id, prefix: "summary", slug: "w0-1-2" });
  }, section);
});
afterAll(async () => {
  await application?.stop();
  await backend?.stop();
});

/**
 * A function, because page has no value until beforeAll has run.
 */
const summary = () => page.getByRole("article", { name: section.title });
const questions = () => page.getByRole("complementary", { name: "Test your knowledge" });

test("a summary comes with its pages and terms, and a wrong answer marks the sentence with the right one", async () => {
  await summary().getByRole("img", { name: "Page 1" }).waitFor();
  await summary().locator("[data-key-concept]", { hasText: "sodium-potassium pump" }).waitFor();
  // Holds for every later grading too, as calm clears disturbances but not replies.
  backend.reply("grade_answer", "<GRADE>WRONG</GRADE>");
  const field = questions().getByPlaceholder("Type Answer").first();
  await field.fill("None");
  await field.press("Enter");
  // The sentence comes from the prepared answer to the prompt that picks what to highlight, and
  // stands word for word in the summary.
  await summary().locator("mark", { hasText: "As more charge leaves than enters" }).waitFor();
  await questions().locator("[data-question-state=WRONG]").waitFor();
});

test("each point of a summary tells whether there is a card on it, and makes one", async () => {
  const line = summary().getByText("Such secondary active transport uses no ATP itself.");
  await line.hover();
  await line.getByRole("button", { name: "Make a flashcard of this" }).last().click();
  await page.getByRole("dialog", { name: "Make a flashcard of this" }).getByRole("button").first().click();
  // The locator is resolved again here, so it finds the same line with the new name of its button.
  await line.getByRole("button", { name: "You have a flashcard on this" }).waitFor();
  await press(page, "Escape");
});

test("a press beside a term selects the sentence, and its formulas go along when it is explained", async () => {
  // The press lands 10 pixels from the upper left corner of the element, not in its middle, where
  // playwright presses by default.
  await summary()
    .getByText("leave the cell")
    .click({ position: { x: 10, y: 10 } });
  await page.getByRole("dialog", { name: "Selected text actions" }).getByRole("button", { name: "Explain" }).click();
  await page.getByRole("dialog", { name: "Explanation" }).getByText("holds").waitFor();
  const { flashcard, ancestors } = backend.calls("flashcard_insight_explanation").at(-1)!.body.args;
  // The formula must arrive in its source form, $Na^+$, and the text must end with the whole
  // sentence.
  expect(flashcard).toMatch(/Answer: three \$Na\^\+\$ leave the cell\.$/);
  expect(ancestors).not.toMatch(/MARKER/);
  await press(page, "Escape");
});

test("after a reload the same summary is there, with its answers", async () => {
  await reload(page);
  await summary().getByText("Borrowed energy").waitFor();
  await questions().locator("[data-question-state=WRONG]", { hasText: "None" }).waitFor();
});

test("nothing moves in the text when the pictures of its pages come, also two for one part", async () => {
  const pages = "learn_page_summary_get_pages_for_sections";
  // The delay leaves time to measure the text before it is known which pages belong to it.
  backend.disturb(pages, { kind: "slow", ms: 200 });
  // The first part gets pages 1 and 2, so two pictures come above the second part.
  backend.reply(pages, "HEADER What the pump does PAGES 1, 2\nHEADER Borrowed energy PAGES 2");
  backend.reply("learn_summary_useful_screenshots", { useful_0: { noul: 0.9 }, useful_1: { noul: 0.9 } });
  // As on the first visit, when nobody knows how large they will be.
  await page.evaluate(() => localStorage.removeItem("summaryPageShapes"));
  await reload(page);
  const second = summary().locator("section", { hasText: "Borrowed energy" });
  const before = await second.boundingBox();
  // count doesn't wait, so zero shows that the measurement was taken before any picture came.
  expect(await summary().locator("aside img").count()).toBe(0);
  await second.getByRole("img", { name: "Page 2" }).waitFor();
  const first = summary().locator("section", { hasText: "What the pump does" });
  await first.getByRole("img", { name: "Page 2" }).waitFor();
  // The second part lies below the first. Had a picture pushed the text down, its y would differ.
  expect(await second.boundingBox()).toEqual(before);
  backend.calm();
});

test("the sidebar makes room for reading, but is not out of reach", async () => {
  await page.getByRole("button", { name: "Show sidebar" }).click();
  await page.getByRole("button", { name: "Hide sidebar" }).click();
  await page.getByRole("button", { name: "Show sidebar" }).waitFor();
});

test("the summary of a whole source is written once, and kept", async () => {
  await page.getByRole("button", { name: "Read PDF" }).click();
  const panel = page.getByRole("complementary", { name: "Summary" });
  const open = async () => {
    await page.getByRole("tab", { name: "Summary" }).click();
    await panel.getByText("The pump takes one ATP.").waitFor();
  };
  await open();
  await panel.getByText("All is said").waitFor();
  await reload(page);
  await open();
  // The backend keeps its list of calls while the page reloads. A second call would mean that the
  // summary was written again instead of read from what was kept.
  expect(backend.calls("generate_full_pdf_summary_outline")).toHaveLength(1);
  await page.getByRole("button", { name: "Back", exact: true }).click();
  await summary().waitFor();
});

test("a text that fails gives way to a button that asks again", async () => {
  const name = "learn_page_create_summary_to_read_from_outline_v2";
  backend.disturb(name, { kind: "refuse", code: "content-blocked" });
  await summary().getByRole("button", { name: "Detailed" }).click();
  await summary().getByRole("alert").waitFor();
  backend.calm();
  // A model that excuses itself has written no summary.
  backend.reply(name, "Sorry, I cannot.");
  // Counted before the press, as the alert of the first failure may still be on screen. Only a new
  // call shows that the next alert belongs to the second attempt.
  const asked = backend.calls(name).length;
  await summary().getByRole("button", { name: "Try Again" }).click();
  await expect.poll(() => backend.calls(name).length).toBeGreaterThan(asked);
  await summary().getByRole("alert").waitFor();
  // A reply can't be removed, so the usual one is set again. It is a function, and replyTo calls
  // it with each request.
  backend.reply(name, summaryTexts[name]);
  await summary().getByRole("button", { name: "Try Again" }).click();
  // This sentence is only in the answer when the request has the modelType "default".
  await summary().getByText("This is the long form.").waitFor();
  expect(application.pageErrors).toEqual([]);
});

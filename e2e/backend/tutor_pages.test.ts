/*
 * Takes the tutor through a chat about a PDF, a study session and a section explained in one's own
 * words, all in one signed-in page. The tests share the backend, the application and that page, so
 * each begins where the one before left the window. In the first two the agent's replies are
 * queued before the message that calls for them, and the requests the backend recorded show what
 * the page really sent.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import type { Application } from "../application.ts";
import { press } from "../press.ts";
import { reload } from "../reload.ts";
import { dropPdf, writtenPdf } from "../written_pdf.ts";
import { startSignedInApplication } from "./signed_in_application.ts";
import { TestBackend } from "./test_backend.ts";

let backend: TestBackend;
let application: Application;
let page: Awaited<ReturnType<typeof startSignedInApplication>>["page"];

beforeAll(async () => {
  backend = await TestBackend.start();
  ({ application, page } = await startSignedInApplication(backend));
});
afterAll(async () => {
  // Either may be unset when the start failed, and a plain call would then add an error of its
  // own. The application goes first, while the backend it talks to is still up.
  await application?.stop();
  await backend?.stop();
});

test("on the tutor's page one picks a PDF, asks, and has the answer explained further", async () => {
  await dropPdf(page, "Cells.pdf", await writtenPdf(["The nucleus holds the DNA."]));
  await page.getByRole("button", { name: "Learn This" }).waitFor();
  await press(page, "Control+Slash", "study with zibby", "Enter");
  await page.getByRole("button", { name: "Pick PDFs" }).click();
  await page.getByRole("dialog").getByRole("button", { name: "Cells" }).click();
  await page.getByRole("button", { name: "Choose" }).click();
  await page.getByText("No cards yet").waitFor();

  // One reply for each turn: the first answers the typed question, the second answers the press on
  // "Explain more".
  backend.agent.says(
    "The nucleus is the part of a cell that holds its DNA, within a membrane of two layers.",
    "Think of a safe.",
  );
  const field = page.getByRole("textbox", { name: /What do you want to study/ });
  await field.fill("What is a nucleus?");
  await field.press("Enter");
  await page.getByRole("button", { name: "Explain more" }).click();
  await page.getByText("Think of a safe.").waitFor();
  // The first recorded turn is the typed question, so it is skipped; the second is the one the
  // button sent.
  const [, asked] = backend.calls("/ai_agent/run_turn");
  expect(asked.body.userMessageDisplayText).toBe("Explain more");
});

test("in a study session the tutor goes along, and writes down only what one saves", async () => {
  await press(page, "Control+Slash", "courses", "Enter");
  await page.getByRole("button", { name: "Ask Zibby" }).click();
  await page.getByRole("button", { name: "Start a study session" }).click();
  await page.getByRole("textbox", { name: "Homework" }).fill("Read chapter one");
  await page.getByRole("button", { name: "Start now" }).click();
  await page.getByRole("button", { name: "Ask Zibby" }).click();
  // The object is a tool call with its input, the string is what the tutor says afterwards.
  // Waiting for that closing text below means the whole turn has come through before anything is
  // saved.
  backend.agent.says({ learning_session_note: { text: "- Cells have a nucleus" } }, "There you are.");
  const field = page.getByRole("textbox", { name: "Ask Zibby" });
  await field.fill("Write down what I have learnt");
  await field.press("Enter");
  await page.getByText("There you are.").waitFor();
  // The note's text has one line starting with a dash, hence the one bullet reported after the
  // press.
  await page.getByRole("log").getByRole("button", { name: "Save" }).click();
  await page.getByText("Added 1 bullet to:").waitFor();
  await page.getByRole("button", { name: "Open its notes" }).click();
  await page.getByRole("main").getByText("Cells have a nucleus").waitFor();
  expect(application.pageErrors).toEqual([]);
});

test("a section is explained in one's own words: the tutor says what it asks, and not what one skips", async () => {
  // Stored before the reload, so that the page starts with spoken replies turned on.
  await page.evaluate(() => localStorage.setItem("tutorSpeaksReplies", "true"));
  await reload(page);
  await dropPdf(page, "Nucleus.pdf", await writtenPdf(["The nucleus holds the DNA."]));
  await page.getByRole("button", { name: "Learn This" }).click();
  await page.getByRole("button", { name: "It is new to me" }).click();
  await page.getByRole("button", { name: "Choose which topics are included in this section" }).click();
  await page.getByText("Explain It Yourself").click();
  await page.getByRole("button", { name: "Type", exact: true }).click();
  const field = page.getByRole("textbox", { name: "Your explanation" });
  await field.fill("It is round");
  await field.press("Enter");
  await page.getByRole("button", { name: "Check it" }).click();
  const tutorLine = page.locator('[data-test="Interactive Learn Tutor Line"]');
  await tutorLine.getByText("What does it hold?").waitFor();
  // Reads the recorded requests anew on each poll, because the request for speech may follow the
  // text on the screen.
  const spoken = () => backend.calls("/ai/text_to_speech_stream").map(({ body }) => body.text);
  await expect.poll(spoken).toContain("What does it hold?");
  // Several steps may offer a "Skip" at once; the last one in the page is pressed, and the tutor's
  // closing line shows that it took effect.
  await page.getByRole("button", { name: "Skip" }).last().click();
  await tutorLine.getByText("That is all I wanted to hear.").waitFor();
  await page.getByRole("button", { name: "Next", exact: true }).click();
  await page.getByRole("button", { name: "Interactive Learn" }).waitFor();
  expect(application.pageErrors).toEqual([]);
});

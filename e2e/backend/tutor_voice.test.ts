/*
 * Carries a conversation with the tutor from the microphone to the chat and to the screen it can
 * operate. `hears` sets the words taken as spoken and `says` the replies to them, while the bodies
 * of the voice requests show what the page passed on. The first test starts the application with a
 * microphone and leaves it in the shared variable; the second goes on in its window and cannot run
 * alone.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import type { Application } from "../application.ts";
import { withMicrophone } from "../microphone.ts";
import { press } from "../press.ts";
import { reload } from "../reload.ts";
import { startSignedInApplication } from "./signed_in_application.ts";
import { TestBackend } from "./test_backend.ts";

let backend: TestBackend;
let application: Application | undefined;
beforeAll(async () => {
  backend = await TestBackend.start();
});
afterAll(async () => {
  await application?.stop();
  await backend.stop();
});

test("a spoken question is answered from the notes, and stands in the chat afterwards", async () => {
  const started = await startSignedInApplication(backend, backend.url, withMicrophone().env);
  // Kept outside the test as soon as it is there, so that `afterAll` stops it even if a later step
  // fails.
  application = started.application;
  const { page } = started;
  await press(page, "Control+n", "On cells", "Enter", "The nucleus holds the DNA.", "Control+j");
  // The words and the replies are both set before the talk button is pressed, so the first turn
  // finds them ready.
  backend.agent.hears("What does the nucleus hold?");
  const draft = { create_doc: { title: "Parts", text: "- Golgi" } };
  // Two tools are called in one step, one that drafts a document and one that searches the notes;
  // the spoken sentence follows once their results are back.
  backend.agent.says({ ...draft, search_docs: { queries: ["nucleus"] } }, "It holds the DNA.");
  const chat = page.getByRole("log", { name: "Chat" });
  await page.getByRole("button", { name: "Talk to the tutor" }).click();
  await chat.getByText("It holds the DNA.").waitFor();
  // The first request led to the tool calls, and the second carries their results. The note's own
  // sentence in it shows that the search really ran over the notes.
  const [, answered] = backend.calls("/ai_agent/voice_reply");
  expect(JSON.stringify(answered!.body.exchanges)).toContain("The nucleus holds the DNA.");
  // The finished turn is recorded by a request of its own, which may come after the answer already
  // stands in the chat.
  await expect
    .poll(() => backend.calls("/ai_agent/append_local_action").at(-1)?.body)
    .toMatchObject({
      kind: "voice_turn",
      userMessage: "What does the nucleus hold?",
      assistantMessage: "It holds the DNA.",
    });
  await page.getByRole("button", { name: "Stop talking" }).waitFor();

  // What is typed meanwhile takes along what was quoted.
  await page.getByRole("main").getByText("The nucleus holds the DNA.").click({ clickCount: 3 });
  await page.getByRole("button", { name: "Ask AI" }).click();
  // This button belongs to the attached quote. Without the wait the message could be sent before
  // the quote is part of it.
  await page.getByRole("button", { name: "Without these words" }).waitFor();
  backend.agent.says("Every cell has one.");
  await page.getByRole("textbox", { name: "Message" }).fill("Has each cell one?");
  await page.keyboard.press("Enter");
  await chat.getByText("Every cell has one.").waitFor();
  // While the talk is on, a typed message goes the way of the spoken ones, as the last exchange of
  // the latest request. The pattern below also demands that the quote stands before the question.
  const typed = backend.calls("/ai_agent/voice_reply").at(-1)!.body.exchanges.at(-1);
  expect(JSON.stringify(typed)).toMatch(/The nucleus holds the DNA.*Has each cell one/);

  await page.keyboard.press("Control+j");
  await chat.waitFor({ state: "detached" });
  // The microphone is closed with the chat that shows it.
  await page.waitForTimeout(1500);
  // Had the talk outlived the closed chat, the button would still read "Stop talking" here.
  await page.keyboard.press("Control+j");
  await page.getByRole("button", { name: "Talk to the tutor" }).waitFor();
  await reload(page);
  // After the reload the chat can only come from what was stored, and the draft that nobody saved
  // still offers its button.
  await chat.getByText("It holds the DNA.").waitFor();
  await chat.getByRole("button", { name: "Save" }).waitFor();
});

test("in a study session the tutor fills in what a practice exam is to be like, and leaves it to the student to create it", async () => {
  // Relies on the application that the first test started.
  const page = await application!.window();
  await press(page, "Control+Slash", "courses", "Enter");
  await page.getByRole("button", { name: "Ask Zibby" }).click();
  await page.getByRole("button", { name: "Start a study session" }).click();
  await page.getByRole("textbox", { name: "Homework" }).fill("Read chapter one");
  await page.getByRole("button", { name: "Start now" }).click();
  await page.getByRole("button", { name: "Ask Zibby" }).click();
  await page.getByRole("button", { name: "Talk to Zibby" }).click();
  await press(page, "Control+Shift+p", "Generate AI Quiz");
  await page.getByRole("option", { name: "Generate AI Quiz" }).click();
  await page.getByPlaceholder("Paste your text here").fill("Ice floats.");
  await page.getByRole("button", { name: "Generate Quiz" }).click();
  const sheet = page.getByRole("dialog");
  await sheet.getByText("Practice Exam Questions").waitFor();
  // Builds one call of the tool that operates the open screen; `input` stays undefined for actions
  // that need no value.
  const use = (action: string, input?: string) => ({ learning_session_use_screen: { action, input } });
  // The talk is already running here, so the replies have to be queued before the words are heard,
  // or the turn could begin with none to give.
  backend.agent.says(use("free_response"), use("count", "10"), use("count", "7"), use("create"), "Press the button.");
  backend.agent.hears("Ten questions, some of them open");
  await sheet.getByText("10 questions").waitFor();
  await page.getByText("Press the button.").waitFor();
  // This reads the boxes without waiting and gives an empty list if the sheet is gone. A match
  // therefore also shows that the tutor's `create` left the sheet open for the student.
  const chosen = await sheet.getByRole("checkbox", { checked: true }).allTextContents();
  expect(chosen).toEqual(expect.arrayContaining(["Multiple Choice", "Free Response"]));
  // The latest request is taken, as the earliest ones of this talk may have been sent before the
  // sheet was open.
  const { context } = backend.calls("/ai_agent/voice_reply").at(-1)!.body;
  expect(context).toContain("SCREEN: Practice exam settings");
});

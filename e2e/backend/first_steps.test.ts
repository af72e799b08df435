/*
 * Drives the first steps of new accounts in a running application against a test backend: the way
 * through a first PDF, the way of somebody who just writes, the tutor's questions, and links to
 * demonstrations. The tests share one window and one backend and run in order, so each begins with
 * the account and page that the one before left. `signInAs` gives a test a new account, which
 * takes effect when `goToFirstSteps` loads the page again.
 */
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { Application, StartOptions } from "../application.ts";
import { reload } from "../reload.ts";
import { writtenPdf } from "../written_pdf.ts";
import { startSignedInApplication } from "./signed_in_application.ts";
import { TestBackend } from "./test_backend.ts";

let backend: TestBackend;
let application: Application;
let page: Page;
let options: StartOptions;
beforeAll(async () => {
  backend = await TestBackend.start();
  ({ application, page, options } = await startSignedInApplication(backend));
});
// Either may be undefined if the start failed; without `?.` that would hide the first error behind
// a second one.
afterAll(async () => {
  await application?.stop();
  await backend?.stop();
});

/** They come by themselves, but never in a window that a test drives. */
async function goToFirstSteps(path = "/welcome"): Promise<void> {
  // Listening begins before the reload, as a load that is over by then would be waited for in
  // vain.
  const loaded = page.waitForEvent("load");
  await page.evaluate((path) => {
    // This changes the address without loading anything; the reload then starts the client at that
    // path.
    history.pushState({}, "", path);
    location.reload();
  }, path);
  await loaded;
}

/** The next start shows the account's own notes. */
async function signInAs(userId: string): Promise<void> {
  // The storage is cleared before the id is set, or the id would go too. The account's id serves
  // as the id of its own knowledge base.
  await page.evaluate(
    ([signIn, userId]) => {
      localStorage.setItem("signIn", signIn);
      sessionStorage.clear();
      sessionStorage.setItem("lastKnowledgeBaseId", userId);
    },
    [JSON.stringify(backend.addAccount(userId)), userId],
  );
}

/** After a sign-in the window may begin once more by itself, where it was. */
async function openFirstSteps(): Promise<void> {
  const isThere = () => page.getByRole("button", { name: "Let’s begin" }).isVisible();
  // `isVisible` answers at once, so each round first waits until either the steps or the notes are
  // on screen. For an account that is done with the steps this would go on until the test times
  // out.
  while (!(await isThere())) {
    await goToFirstSteps();
    await page
      .getByText(/^(Welcome to Kessaro|Write your first note)$/)
      .first()
      .waitFor();
  }
}
const press = (name: string | RegExp) => page.getByRole("button", { name }).first().click();
const heading = (name: string | RegExp) => page.getByRole("heading", { name }).waitFor();

test("a first PDF is asked about and taught from, and is open at the end", async () => {
  backend.reply("detect_language_of_text", "de");
  await openFirstSteps();
  await press("Let’s begin");
  const file = (name: string, buffer: Buffer) => ({ name, mimeType: "application/pdf", buffer });
  await page.locator("input[type=file]").setInputFiles(file("Empty.pdf", Buffer.of()));
  await page.getByText("This file is empty. Choose another file.").waitFor();
  // The chooser opens during the press, so the wait for it has to exist before.
  const chooser = page.waitForEvent("filechooser");
  await press("Choose another file");
  await (await chooser).setFiles(file("Cells.pdf", await writtenPdf(["A cell has a membrane."])));

  // Its plan is made meanwhile: nobody knows between which pages that has to ask.
  const asked: string[] = [];
  // The order here does not matter: each question is found by how its heading starts, and is
  // answered once.
  const answers: [heading: string, answer: () => Promise<void>][] = [
    ["Your PDF is in Deutsch", () => press("English")],
    ["Your PDF has a single page.", () => press("Also fill in the gaps")],
    ["What do you do?", () => press("Teacher")],
    ["What would you like to learn?", () => page.keyboard.type("Biology\n")],
    ["What should I call you?", () => page.keyboard.type("Ada\n")],
    ["Where did you hear about Kessaro?", () => press("A search")],
  ];
  const title = page.getByRole("heading", { level: 1 });
  while (asked.length < answers.length) {
    const text = await title.innerText();
    // Right after an answer the old heading can still be there. Without the look into `asked`, it
    // would be answered a second time, and the press would hit the next question or nothing.
    const found = answers.find(([start]) => text.startsWith(start) && !asked.includes(start));
    // No match means a page in between or a heading already answered, so the title is read again.
    if (!found) continue;
    asked.push(found[0]);
    await found[1]();
  }
  await heading("Ada, ready for a short lesson?");
  await press("Continue");
  await heading("Turn your sound on");
  await press("Continue");
  await page.locator("[data-test='Interactive Learn Next']").waitFor();
  // Of all calls, the lesson's own is known by its outline text.
  const [{ body }] = backend.calls().filter((call) => call.body?.input?.lessonOutlineText);
  // The text was detected as `de`, but English was pressed, and that choice has to reach the
  // lesson.
  expect(body.input).toMatchObject({ thinSource: { pageCount: 1 }, languageSpec: expect.stringContaining("English") });
  await press("End the lesson");
  await heading("Well done, Ada!");
  await press("Continue");
  await press("Open my PDF");
  await page.getByText("Sections learned").waitFor();
  await page.locator("aside").first().getByText("Biology").waitFor();

  // Once the steps are done, even their own address leads to the notes.
  await goToFirstSteps();
  await page.getByRole("heading", { name: "All notes" }).waitFor();
});

test("who only wants to write is shown how; whoever skips is with the notes at once, and for good", async () => {
  await signInAs("userB");
  await openFirstSteps();
  await press("Let’s begin");
  await press("Not now");
  await press("Med Student");
  await heading("What would you like to achieve?");
  // Whoever closes the window in the middle goes on there.
  await reload(page);
  await press("A place for my notes");
  await heading("Your notes, line by line");
  await reload(page);
  await heading("Your notes, line by line");
  await press("Skip");
  await page.getByText("Write your first note").waitFor();
  // After a skip, neither going back, nor a reload, nor the address of the steps may bring them up
  // again.
  await page.keyboard.press("Alt+ArrowLeft");
  await reload(page);
  await page.getByText("Write your first note").waitFor();
  await goToFirstSteps();
  await page.getByText("Write your first note").waitFor();
});

test("the tutor's own questions come to new accounts only, too", async () => {
  await signInAs("userC");
  // This path asks a new account the same kind of questions; after the skip the same path must
  // show the notes.
  await goToFirstSteps("/zibby");
  await heading("What do you do?");
  await press("Skip");
  await page.getByText("Write your first note").waitFor();
  await goToFirstSteps("/zibby");
  await page.getByText("Write your first note").waitFor();
});

test("a link to a demonstration, which any web page can have, neither writes nor listens before a press", async () => {
  // The same options are passed again, so that the link reaches the application that is already
  // running.
  const follow = (link: string) => application.startAgain({ ...options, args: [`kessaro://${link}`] });
  const question = page.locator("[data-test=confirm-dialog]");
  for (const link of ["demo/voiceTyping", "demo/simpleTable", "community_tag/books"]) {
    await follow(link);
    await question.waitFor();
    await page.keyboard.press("Escape");
    // The old question has to be gone, or the next round would take it for its own.
    await question.waitFor({ state: "detached" });
  }
  // The last link was about a tag; that there is none shows that Escape left nothing behind.
  await page.getByText("No tags yet").waitFor();
  await follow("demo/simpleTable");
  await question.getByRole("button", { name: "Try it" }).click();
  await page.locator(".outline-table").waitFor();
  // Had the refused link written its table after all, there would be two by now.
  expect(await page.locator(".outline-table").count()).toBe(1);
});

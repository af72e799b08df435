/*
 * Drives one signed-in application through sharing with a class: notes, a PDF, the plan of a file,
 * and at last what an administrator may do with them. The backend, the application and its page
 * are shared by the tests, and each test goes on where the one before has stopped. So the order
 * matters: the third needs the course "Chemistry" from the second, and the last needs the notes
 * that the first has shared with "Biology".
 */
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { Application } from "../application.ts";
import { press } from "../press.ts";
import { writtenPdf } from "../written_pdf.ts";
import { startSignedInApplication } from "./signed_in_application.ts";
import { TestBackend } from "./test_backend.ts";

let backend: TestBackend;
let application: Application;
let page: Page;
beforeAll(async () => {
  backend = await TestBackend.start();
  // The parentheses are needed, as a line that begins with a brace would be read as a block.
  ({ application, page } = await startSignedInApplication(backend));
});
afterAll(async () => {
  // Either may be unset when the start has failed, and the other still has to be stopped.
  await application?.stop();
  await backend?.stop();
});

const main = () => page.getByRole("main");
/**
 * Without "exact" a part of the name would do, and "Share" would also match "Share to a course".
 */
const button = (name: string) => page.getByRole("button", { name, exact: true });

test("what classmates have shared is looked through before it goes to the notes, into the course", async () => {
  await page.getByRole("button", { name: "New document or folder" }).last().click();
  await page.getByRole("menuitem", { name: "New course" }).click();
  await button("Begin with a name").click();
  await page.getByRole("dialog").getByRole("textbox").first().fill("Biology");
  await page.keyboard.press("Enter");
  await page.getByRole("button", { name: "Add", exact: true }).click();
  await page.getByRole("menuitem", { name: "Join a class…" }).click();
  // A part of the name is enough for the search. The entry that is found shows the code before the
  // name.
  await page.getByLabel("Find your class").fill("Biol");
  await button("BIO 1 Biology").click();
  // The dialog has to be gone before the next keys, which are meant for the page.
  await page.getByRole("dialog").waitFor({ state: "detached" });

  await press(page, "Control+n", "cells", "Enter", "the wall>>keeps it together", "Enter", "the core");
  await button("Share").click();
  await page.getByRole("button", { name: "Share to a course" }).click();
  await page.locator("[data-test='Share Popover']").getByRole("button", { name: "Biology" }).click();
  await page.getByText("Shared with BIO 1 Biology").waitFor();
  await page.keyboard.press("Escape");

  await page.locator("aside").getByText("Courses").click();
  await main().getByRole("button", { name: "Biology", exact: true }).click();
  // The class shows the fixed title that the backend gives to each article shared with it, not
  // "cells", the name of the document.
  await main().getByRole("button", { name: "Shared notes" }).click();
  await button("Read").click();
  await main().getByText("the core").waitFor();
  // The reply has to be ready before the click that asks for it. Its heading "The wall" is what
  // the plan then offers.
  backend.reply("generate_markdown_outline_3_cheap", "# The wall\n- It keeps the cell together\n- It is thin");
  await button("Generate Study Plan").click();
  await button("The wall").click();
  await button("See them first").click();
  await main().getByText("What is number 1?").waitFor();
  await button("Practice").click();
  // The card in the queue carries the name of the course, which shows that the cards have gone
  // into it.
  await page.locator(".queue-card", { hasText: "What is number" }).getByText("Biology").waitFor();
  await button("Back").click();
  await button("Open in my notes").waitFor();
  expect(application.pageErrors).toEqual([]);
});

test("a PDF reaches a class for which there is no course yet", async () => {
  const buffer = await writtenPdf(["Bonds hold atoms together."]);
  await press(page, "Control+Shift+p");
  await page.getByPlaceholder("Find a command").fill("Import");
  await page.getByRole("option", { name: "Import" }).first().click();
  // The file is handed to the input directly, so no file dialog of the system opens, which the
  // test could not operate.
  await page
    .locator("[data-test=import-file]")
    .setInputFiles({ name: "Bonds.pdf", mimeType: "application/pdf", buffer });
  // The tab has the name of the file without its ending.
  await page.getByRole("tab", { name: "Bonds" }).waitFor();
  await button("Share").click();
  await page.getByRole("button", { name: "Share to a course" }).click();
  await button("Another class…").click();
  // What is nearly the name of a school becomes none of its own.
  await page.getByLabel("School").fill("Exam");
  // "Exam" is a part of "Example College", so the search still offers that school after Enter, and
  // it can be chosen in the next step.
  await page.keyboard.press("Enter");
  await button("Example College").click();
  await page.getByLabel("Class", { exact: true }).fill("Chemistry");
  // The school has only "Biology" so far, so the name is offered as a new class.
  await page.getByRole("button", { name: "Chemistry New class" }).click();
  await button("Join").click();
  await page.getByText("Shared with Chemistry").waitFor();
  await page.keyboard.press("Escape");
  await page.locator("aside").getByText("Courses").click();
  // Nobody has made this course by hand: joining the class has brought it, with the name of the
  // class.
  await main().getByRole("button", { name: "Chemistry", exact: true }).click();
  await main().getByText("Shared by you").waitFor();
  expect(application.pageErrors).toEqual([]);
});

test("a class is promised the plan of a file, and gets it when it is made, wherever the user is by then", async () => {
  const buffer = await writtenPdf(["Salts dissolve in water."]);
  // This works on the page of "Chemistry", which the test before has left open.
  await page.setInputFiles("[data-test=course-files]", { name: "Salts.pdf", mimeType: "application/pdf", buffer });
  // Who says neither yes nor no is asked again.
  await button("Don’t share").waitFor();
  await press(page, "Escape");
  await main().getByRole("button", { name: "Salts", exact: true }).click();
  await button("Learn This").click();
  await button("I know it well").click();
  await button("Share with Chemistry").click();
  // The page of the file is left right after the promise, so the sharing must not depend on that
  // page staying open.
  await page.locator("aside").getByText("Courses").click();
  await main().getByRole("button", { name: "Chemistry", exact: true }).click();
  // The first such mark belongs to the PDF from the test before; the second is the plan that was
  // promised.
  await main().getByText("Shared by you").nth(1).waitFor();
  // What one knows well needs no learning.
  await main().locator("[draggable]").getByText("Known", { exact: true }).waitFor();
  expect(application.pageErrors).toEqual([]);
});

test("an administrator sees a mail about what was shared before it goes to the class, and takes things away for everybody", async () => {
  // The right is needed on both sides: the backend goes by the account that is entered here, and
  // the device by the sign-in that it has stored.
  const { token } = backend.addAccount("userA", { rights: ["ADMIN_CONTENT_SHARING"] });
  const signIn = JSON.stringify({ user: { _id: "userA", rights: ["ADMIN_CONTENT_SHARING"] }, token });
  // The value is passed as an argument, since the function runs in the page and cannot see the
  // variables of the test. A browser sends the storage event only to other windows, so this one
  // has to get it by hand.
  await page.evaluate((newValue) => {
    localStorage.setItem("signIn", newValue);
    // As when another window has got a new token.
    dispatchEvent(new StorageEvent("storage", { key: "signIn", newValue }));
  }, signIn);
  await page.locator("aside").getByText("Courses").click();
  await main().getByRole("button", { name: "Biology", exact: true }).click();
  await page.getByRole("button", { name: "Add", exact: true }).click();
  await page.getByRole("menuitem", { name: "Make a picture for the class…" }).click();
  await page.getByRole("img", { name: "The new picture" }).waitFor();
  await button("Done").click();

  await main().getByRole("button", { name: "Shared notes" }).click();
  await button("Write").click();
  await page.getByRole("textbox", { name: "Message" }).fill("Look at the wall of the cell.");
  await button("Preview").click();
  // The mail is shown in a frame of its own, which locators of the page do not look into.
  await page.frameLocator("iframe").getByText("Look at the wall of the cell.").waitFor();
  // The preview has a path that ends with "/notification_email_preview" and is not counted here,
  // so the empty list shows that no mail has gone out yet.
  expect(backend.calls().filter(({ path }) => path.endsWith("/notification_email"))).toEqual([]);
  await button("Send to the whole class").click();
  await page.getByText("The email is on its way to the class").waitFor();
  // The message on the page was awaited first, so the call is sure to be recorded by now.
  const [sent] = backend.calls().filter(({ path }) => path.endsWith("/notification_email"));
  // The subject was never typed: it is the title of the shared item.
  expect(sent!.body).toEqual({ subject: "Shared notes", message: "Look at the wall of the cell." });

  await main().getByRole("button", { name: "Shared notes" }).click();
  await button("Delete").click();
  await button("OK").click();
  // The entry disappears only when the class is shown without the item.
  await main().getByRole("button", { name: "Shared notes" }).waitFor({ state: "detached" });
  expect(application.pageErrors).toEqual([]);
});

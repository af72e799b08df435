/*
 * Shows how far somebody without an account gets: to the tutor, to the study of a PDF, and to the
 * cards of a shared document. Here the application starts with nothing but the backend's address,
 * so nobody is signed in until the last test creates an account. That test has to stay last, as
 * the ones before it need a guest.
 */
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { Application } from "../application.ts";
import { press } from "../press.ts";
import { dropPdf, writtenPdf } from "../written_pdf.ts";
import { TestBackend } from "./test_backend.ts";

let backend: TestBackend;
let application: Application;
let page: Page;
beforeAll(async () => {
  backend = await TestBackend.start();
  application = await Application.start({ env: { KESSARO_BACKEND: backend.url } });
  page = await application.window();
});
afterAll(async () => {
  await application?.stop();
  await backend?.stop();
});

/**
 * The wait is set up before `run`, which itself causes the load; begun afterwards, it could miss
 * the event.
 */
async function whileItLoads(run: () => Promise<unknown>): Promise<void> {
  const loaded = page.waitForEvent("load");
  await run();
  await loaded;
}

test("who writes to the tutor without an account is asked for one, and keeps the words", async () => {
  await page.getByText("Write your first note").waitFor();
  await press(page, "Control+n", "On cells", "Control+j");
  const field = page.getByRole("textbox", { name: "Message" });
  await field.fill("What does the nucleus hold?");
  await field.press("Enter");
  await page.getByRole("dialog").getByText("Sign up to continue").waitFor();
  await page.getByRole("button", { name: "Not now" }).click();
  // The words may return to the field a moment after the dialog closes, hence the polling.
  await expect.poll(() => field.inputValue()).toBe("What does the nucleus hold?");
  // The refusal happens in the client: no turn of the tutor has reached the backend.
  expect(backend.calls("/ai_agent/run_turn")).toEqual([]);
});

test("who has a PDF studied without an account is led to one before anything is asked of AI", async () => {
  await dropPdf(page, "Cells.pdf", await writtenPdf(["What a membrane is made of."]));
  await page.getByRole("tab", { name: "AI Tools" }).click();
  await page.getByRole("tab", { name: "Summary" }).click();
  await page.getByText("Please sign in to use AI.").waitFor();
  await page.getByRole("button", { name: "Sign in" }).waitFor();
  await page.getByRole("tab", { name: "AI Tools" }).click();
  await page.getByRole("button", { name: "It is new to me" }).click();
  await page.getByRole("heading", { name: "Create an account" }).waitFor();
  // Detecting the language would be among the first things asked about a PDF, so its absence shows
  // that the account comes first.
  expect(backend.calls("detect_language_of_text")).toEqual([]);
});

test("who has tried the cards of a shared document comes back to it with an account", async () => {
  const zib = [
    { _id: "root", key: ["Cells"], x: 1000 },
    { _id: "line", parent: "root", f: "a1", x: 1001, key: ["Nucleus"], value: ["Holds the DNA"] },
  ];
  // The smallest article with something to practise: a root and one line below it, whose `value`
  // is the back of the card.
  const articleVersion = { _id: "v1", rootZibId: "root", zib };
  backend.reply("GET /api/platform/public/articles/:id", { article: { _id: "one", title: "Cells" }, articleVersion });
  await whileItLoads(() =>
    page.evaluate(() => {
      history.pushState({}, "", "/article/one");
      location.reload();
    }),
  );
  const card = page.locator(".queue-card", { hasText: "Nucleus" });
  await card.click();
  await card.getByText("Holds the DNA").waitFor();
  // A second click turns the card over again, so the answer has to vanish.
  await card.click();
  await card.getByText("Holds the DNA").waitFor({ state: "detached" });

  await page.getByRole("button", { name: "Sign up with Google" }).click();
  await page.getByRole("textbox", { name: "Email" }).fill("ada@example.org");
  await page.getByLabel("Password").fill("a long secret");
  // Signing up loads the page anew, and the next wait must look at the new page, not at the one
  // that is going away.
  await whileItLoads(() => page.getByLabel("Password").press("Enter"));
  // This button belongs to the shared document, so the new account is back where the guest was.
  await page.getByRole("button", { name: "Save to my notes" }).waitFor();
});

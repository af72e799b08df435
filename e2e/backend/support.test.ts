/*
 * Sends reports and questions to support through the application, and checks in the backend's list
 * of calls what really left it. The second test also breaks and mends the sync on the way, then
 * runs a repair from a ticket. Both tests share one backend, so its list still holds the messages
 * of the first during the second.
 */
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { Application } from "../application.ts";
import { press } from "../press.ts";
import { reload } from "../reload.ts";
import { dropPdf } from "../written_pdf.ts";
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

test("a PDF that can't be opened reaches support only when the user allows it", async () => {
  await press(page, "Control+n", "reading", "Enter");
  // Whoever still writes is only told of the file.
  await page.locator(".outline-text:focus").waitFor();
  // Begins like a PDF but has none of its structure, so it is taken as one and then can't be
  // opened.
  await dropPdf(page, "Damaged.pdf", Buffer.from("%PDF-1.4 and nothing else"));
  // Goes through one whole report with the given answer about the file, and returns what the
  // backend received.
  const report = async (answer: string) => {
    await page.getByRole("button", { name: "Report Issue" }).click();
    await page.getByText("copy of the PDF 'Damaged'").waitFor();
    await page.getByRole("button", { name: answer }).click();
    await page.getByRole("textbox", { name: "Message" }).waitFor();
    await page.getByRole("button", { name: "Send", exact: true }).click();
    // The field goes away once the message is sent. Read sooner, the last call could be that of
    // the report before.
    await expect.poll(() => page.getByRole("textbox", { name: "Message" }).count()).toBe(0);
    return backend.calls("/support/send_message").at(-1)!.body;
  };
  const declined = await report("Don't include");
  expect(declined.text).toContain("User declined");
  expect(declined.attachments).toHaveLength(1);
  const shared = await report("Share PDF with Kessaro support");
  expect(shared.text).toMatch(/^Source PDF: http.*\/user_files\/userA\//);
  // The first attachment is there without consent as well. The PDF is the second.
  expect(shared.attachments[1].url).toMatch(/\/user_files\/userA\//);
});

test("a question reaches support with what was answered, and a repair from there runs only when it is asked for", async () => {
  const runCommand = async (name: string) => {
    await page.keyboard.press("Control+Shift+P");
    await page.getByPlaceholder("Find a command").fill(name);
    await page.getByRole("option", { name }).first().click();
  };
  await runCommand("Contact Support");
  await page.getByText("Images are missing on another device").click();
  // Asked before each exchange, so every sync gets a 500 until this is set back.
  backend.trouble = () => "refuse";
  await page.getByRole("button", { name: "Sync now" }).click();
  await page.getByText("The notes could not be synced.").waitFor();
  backend.trouble = () => undefined;
  // The pause after the failures is over at once.
  await page.getByRole("button", { name: "Sync now" }).click();
  await page.getByText("All notes are synced.").waitFor();
  await page.getByText("They are still missing").click();
  await page.getByText("Go on without it").click();
  await page.getByText("Last 7 days").click();
  await page.getByRole("textbox", { name: "Message" }).focus();
  // Control+End puts the cursor behind the answers already filled in, so that they stay in front
  // of the typed words.
  await press(page, "Control+End", "since the move");
  await page.getByRole("button", { name: "Send", exact: true }).click();
  // Thanks for earlier messages may still be on screen.
  const lastMessage = () => backend.calls("/support/send_message").at(-1)!.body;
  // Polls until the new message is the last one. The s flag lets the dots run across line breaks.
  await expect
    .poll(() => lastMessage().text)
    .toMatch(/Connection Check: Passed.*Upload Time: Last 7 days.*since the move$/s);
  const body = lastMessage();
  // The backend answers the upload of the details with "/log1", which comes back here as the
  // logId.
  expect(body.attachments).toEqual([{ label: "Sync and upload details", url: expect.stringMatching(/logId=log1$/) }]);

  // The title becomes "function" only if the code may use await and has both sleep and
  // rebuildTinyGraph within reach.
  const js = "await sleep(1); document.title = typeof rebuildTinyGraph;";
  backend.reply("/support/get_ticket", { _id: "t1", js });
  // The address ends in an encoded space, yet the ticket has to be asked for as "t1".
  await page.evaluate(() => history.pushState({}, "", "/support_ticket/t1%20"));
  await reload(page);
  const button = page.getByRole("button", { name: "Run", exact: true });
  await button.waitFor();
  // Checked when the button is already there: opening the address alone must not fetch the code.
  expect(backend.calls("/support/get_ticket")).toEqual([]);
  await button.click();
  await page.getByText("Done. Please tell support").waitFor();
  expect(await page.title()).toBe("function");
  expect(backend.calls("/support/get_ticket")[0].body).toEqual({ ticketId: "t1" });
});

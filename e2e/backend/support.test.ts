import { afterAll, expect, test } from "vitest";
import type { Application } from "../application.ts";
import { press } from "../press.ts";
import { startSignedInApplication } from "./signed_in_application.ts";
import { TestBackend } from "./test_backend.ts";

let backend: TestBackend;
let application: Application;
afterAll(async () => {
  await application?.stop();
  await backend?.stop();
});

test("a question reaches support with what was answered, and a repair from there runs only when it is asked for", async () => {
  backend = await TestBackend.start();
  const started = await startSignedInApplication(backend);
  application = started.application;
  const { page } = started;
  const runCommand = async (name: string) => {
    await page.keyboard.press("Control+Shift+P");
    await page.getByPlaceholder("Find a command").fill(name);
    await page.getByRole("option", { name }).first().click();
  };
  await runCommand("Contact Support");
  await page.getByText("Images are missing on another device").click();
  await page.getByText("They are still missing").click();
  await page.getByText("Go on without it").click();
  await page.getByText("Last 7 days").click();
  await page.getByRole("textbox", { name: "Message" }).focus();
  await press(page, "Control+End", "since the move");
  await page.getByRole("button", { name: "Send", exact: true }).click();
  await page.getByText("Your message was sent").waitFor();
  const [{ body }] = backend.calls("/support/send_message");
  expect(body.text).toMatch(/Connection Check: Passed.*Upload Time: Last 7 days.*since the move$/s);
  expect(body.attachments).toEqual([{ label: "Sync and upload details", url: expect.stringContaining("/log1") }]);

  const js = "await sleep(1); document.title = typeof rebuildTinyGraph;";
  backend.reply("/support/get_ticket", { _id: "t1", js });
  await page.evaluate(() => history.pushState({}, "", "/support_ticket/t1%20"));
  await page.reload();
  const button = page.getByRole("button", { name: "Run", exact: true });
  await button.waitFor();
  expect(backend.calls("/support/get_ticket")).toEqual([]);
  await button.click();
  await page.getByText("Done. Please tell support").waitFor();
  expect(await page.title()).toBe("function");
  expect(backend.calls("/support/get_ticket")[0].body).toEqual({ ticketId: "t1" });
});

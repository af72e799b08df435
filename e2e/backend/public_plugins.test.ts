/*
 * Installs a public plugin from the command palette to the point where its widget runs. The list
 * is refused once on the way, so the test also passes through the error message and its retry
 * button.
 */
import { afterAll, expect, test } from "vitest";
import type { Application } from "../application.ts";
import { startSignedInApplication } from "./signed_in_application.ts";
import { TestBackend } from "./test_backend.ts";

let backend: TestBackend;
let application: Application;
afterAll(async () => {
  await application?.stop();
  await backend?.stop();
});

test("a public plugin is found, installed and at work; a list that fails can be asked for again", async () => {
  backend = await TestBackend.start();
  const started = await startSignedInApplication(backend);
  application = started.application;
  const { page } = started;
  // Has to be set before the list is opened, since the first request is the one to be refused.
  backend.disturb("/plugins/get_plugins", { kind: "refuse", code: "FORBIDDEN", times: 1 });
  await page.keyboard.press("Control+Shift+P");
  await page.getByPlaceholder("Find a command").fill("Plugins");
  await page.getByRole("option", { name: "Plugins" }).first().click();
  await page.getByRole("button", { name: "Browse", exact: true }).first().click();
  await page.getByText("The list could not be loaded.").waitFor();
  await page.getByRole("button", { name: "Try again" }).click();

  await page.getByText("Letter count").waitFor();
  // The wait begins before the click, because a message that is logged before anybody listens
  // would be missed.
  const isActivated = page.waitForEvent("console", (message) => message.text().startsWith("Activated widget index"));
  await page.getByRole("button", { name: "Install", exact: true }).click();
  await isActivated;
  expect(backend.calls("/plugins/get_plugins")[0]!.body).toEqual({});
});

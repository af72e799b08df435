import { afterEach, expect, test } from "vitest";
import type { Application } from "../application.ts";
import { recorderOf, startRecording, withMicrophone } from "../microphone.ts";
import { startSignedInApplication } from "./signed_in_application.ts";
import { TestBackend } from "./test_backend.ts";

let backend: TestBackend;
let application: Application;
afterEach(async () => {
  await application?.stop();
  await backend?.stop();
});

test("a recording is written down when it ends, gets its title from its words, and plays also when they cannot be loaded", async () => {
  backend = await TestBackend.start();
  const started = await startSignedInApplication(backend, backend.url, withMicrophone().env);
  application = started.application;
  const { page } = started;
  await startRecording(page, "Biology");
  await page.waitForTimeout(2000);
  await recorderOf(page).getByRole("button", { name: "Finish" }).click();

  const viewer = page.locator("[data-transcript-scroller]");
  await viewer.getByText("A cell has a membrane.").waitFor();
  await viewer.getByRole("heading", { name: "Lecture" }).waitFor();
  const title = viewer.getByRole("textbox", { name: "Title" });
  await expect.poll(() => title.inputValue()).toBe("Cells");

  backend.disturb("*", { kind: "refuse", code: "INTERNAL_SERVER_ERROR" });
  await page.reload();
  await viewer.getByText("The transcript could not be loaded.").waitFor();
  await page.getByRole("button", { name: "Play", exact: true }).click();
  const position = page.getByRole("slider", { name: "Position" });
  await expect.poll(async () => Number(await position.inputValue())).toBeGreaterThan(0.5);
  backend.calm();
  await viewer.getByRole("button", { name: "Try again" }).click();
  await viewer.getByText("A cell has a membrane.").waitFor();
});

import path from "node:path";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { Application } from "../application.ts";
import { storedColumn } from "../stored_notes.ts";
import { startSignedInApplication } from "./signed_in_application.ts";
import { TestBackend } from "./test_backend.ts";

let application: Application;
let page: Page;
let backend: TestBackend;
let options: Awaited<ReturnType<typeof startSignedInApplication>>["options"];
beforeAll(async () => {
  backend = await TestBackend.start();
  ({ application, page, options } = await startSignedInApplication(backend));
});
afterAll(async () => {
  await application?.stop();
  await backend?.stop();
});

const button = (name: string | RegExp) => page.getByRole("button", { name });
const answerField = () => page.getByPlaceholder("Type your answer here...");

function isStored(words: string): boolean {
  const file = path.join(application.homeFolder, "kessaro", "kessaro-userA", "kessaro.db");
  return storedColumn<string>(file, "SELECT doc FROM quanta").some((doc) => doc.includes(words));
}

test("a quiz is written from a text, and its answers outlive a kill", async () => {
  await button("New document").first().waitFor();
  await page.keyboard.press("Control+Shift+p");
  await page.keyboard.type("Generate AI Quiz");
  await page.getByRole("option", { name: "Generate AI Quiz" }).click();
  await page.getByPlaceholder("Paste your text here").fill("# Water\nIce floats. It boils at 100 degrees. It is wet.");
  await button("Generate Quiz").click();
  await page.getByRole("checkbox", { name: "Free Response" }).click();
  await button("Create Practice Exam").click();

  await page.getByText("Test Mode").click();
  await button("Question 2").click();
  await page.getByRole("radio", { name: "It boils at 100 degrees." }).click();
  await button("Question 3").click();
  await answerField().fill("Because its densi");
  await expect.poll(() => isStored("Because its densi"), { timeout: 20_000 }).toBe(true);
  await application.restart(options);
  page = await application.window();

  await page.getByText("1 of 3").waitFor();
  await button("Question 3").click();
  await expect.poll(() => answerField().inputValue()).toBe("Because its densi");
  backend.reply("grade_answer", "<GRADE>WRONG_IDEA</GRADE><TEXT>No.</TEXT><WRONG_PART>It is wet.</WRONG_PART>");
  await button("Finish now").click();
  await button("Yes, finish now").click();
  await page.getByText("Question Review").waitFor();
  await page.getByText("1/2").waitFor();
});

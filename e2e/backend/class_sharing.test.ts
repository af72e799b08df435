import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { Application } from "../application.ts";
import { press } from "../press.ts";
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

const main = () => page.getByRole("main");
const button = (name: string) => page.getByRole("button", { name, exact: true });

test("what classmates have shared is looked through before it goes to the notes, into the course", async () => {
  await page.getByRole("button", { name: "New document or folder" }).last().click();
  await page.getByRole("menuitem", { name: "New course" }).click();
  await button("Begin with a name").click();
  await page.getByRole("dialog").getByRole("textbox").first().fill("Biology");
  await page.keyboard.press("Enter");
  await main().getByRole("button", { name: "Add", exact: true }).click();
  await page.getByRole("menuitem", { name: "Join a class…" }).click();
  await page.getByLabel("Find your class").fill("Biol");
  await button("BIO 1 Biology").click();
  await page.getByRole("dialog").waitFor({ state: "detached" });

  await press(page, "Control+n", "cells", "Enter", "the wall>>keeps it together", "Enter", "the core");
  await button("Share").click();
  await page.getByRole("button", { name: "Share to a course" }).click();
  await page.locator("[data-test='Share Popover']").getByRole("button", { name: "Biology" }).click();
  await page.getByText("Shared with BIO 1 Biology").waitFor();
  await page.keyboard.press("Escape");

  await page.locator("aside").getByText("Courses").click();
  await main().getByRole("button", { name: "Biology", exact: true }).click();
  await main().getByRole("button", { name: "Shared notes" }).click();
  await button("Read").click();
  await main().getByText("the core").waitFor();
  backend.reply("generate_markdown_outline_3_cheap", "# The wall\n- It keeps the cell together\n- It is thin");
  await button("Generate Study Plan").click();
  await button("The wall").click();
  await button("See them first").click();
  await main().getByText("What is number 1?").waitFor();
  await button("Practice").click();
  await page.locator(".queue-card", { hasText: "What is number" }).getByText("Biology").waitFor();
  await button("Back").click();
  await button("Open in my notes").waitFor();
  expect(application.pageErrors).toEqual([]);
});

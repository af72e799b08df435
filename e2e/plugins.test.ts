import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import path from "node:path";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { Application } from "./application.ts";

const PORT = "8931";
let server: ChildProcess;
let application: Application;
let page: Page;

beforeAll(async () => {
  const program = path.join(import.meta.dirname, "..", "docs", "sample_plugin", "serve.mjs");
  server = spawn(process.execPath, [program], { env: { ...process.env, PORT }, stdio: ["ignore", "pipe", "inherit"] });
  await once(server.stdout!, "data");
  application = await Application.start();
  page = await application.window();
});
afterAll(async () => {
  server?.kill();
  await application?.stop();
});

const runCommand = async (name: string) => {
  await page.keyboard.press("Control+Shift+P");
  await page.getByPlaceholder("Find a command").fill(name);
  await page.getByRole("option", { name }).first().click();
};

test("the sample plugin is installed, used, switched off and removed", async () => {
  await page.getByText("Write your first note").waitFor();
  await runCommand("Plugins");
  await page.getByRole("button", { name: "Build", exact: true }).first().click();
  await page.getByLabel("Address of the plugin").fill(`http://localhost:${PORT}`);
  const isActivated = page.waitForEvent("console", (message) => message.text().startsWith("Activated widget index"));
  await page.getByRole("button", { name: "Install", exact: true }).click();
  await isActivated;
  await page.getByRole("heading", { name: "Letter count" }).waitFor();
  await page.keyboard.press("Escape");

  await runCommand("Count Me");
  await page.keyboard.press("Control+Alt+B");
  const widget = page.frameLocator('iframe[title="Letter count: counter"]');
  await widget.getByText("Counted 1 times").waitFor();

  await runCommand("Plugins");
  await page.getByRole("switch", { name: "Letter count" }).click();
  await expect.poll(() => page.locator("iframe").count()).toBe(0);
  await page.getByRole("switch", { name: "Letter count" }).click();
  await expect.poll(() => page.locator("iframe[data-plugin-id=letter-count]").count()).toBeGreaterThan(0);
  await page.locator("[data-test=plugins]").getByRole("button", { name: "More" }).click();
  await page.getByText("Uninstall").click();
  await page.getByRole("button", { name: "Uninstall" }).click();
  await page.getByText("You haven't installed any plugins yet.").waitFor();
  expect(await page.locator("iframe").count()).toBe(0);
});

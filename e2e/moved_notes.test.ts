import { cpSync, mkdirSync, mkdtempSync, renameSync, rmSync, writeFileSync } from "node:fs";
import os from "node:os";
import path from "node:path";
import Database from "better-sqlite3";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { Application } from "./application.ts";
import { notesFolderIn } from "./stored_notes.ts";
import { writeDocument } from "./written_notes.ts";

let application: Application;
let page: Page;
const folder = mkdtempSync(path.join(os.tmpdir(), "kessaro-moved-"));
const options = { env: { PATH: `${folder}:${process.env.PATH}` } };
beforeAll(async () => {
  // In place of the desktop's dialog.
  writeFileSync(path.join(folder, "zenity"), `#!/bin/sh\ncat ${path.join(folder, "choice")}\n`, { mode: 0o755 });
  application = await Application.start(options);
  page = await application.window();
});
afterAll(async () => {
  await application?.stop();
  rmSync(folder, { recursive: true });
});

const inDocuments = (name: string) => page.locator("aside").getByText(name, { exact: true }).waitFor();
const inMenu = async (name: string) => {
  await page.locator("[data-test=knowledge-base-menu]").click();
  await page.getByRole("menu").getByText(name, { exact: true }).click();
};

function choose(folderName: string): void {
  writeFileSync(path.join(folder, "choice"), `${path.join(folder, folderName)}\n`);
}

async function whileItLoads(run: () => Promise<unknown>): Promise<void> {
  const loaded = page.waitForEvent("load");
  await run();
  await loaded;
}

test("notes are found again whose disk has another name, or that the list lacks", async () => {
  await writeDocument(page, "At home");
  mkdirSync(path.join(folder, "STICK", "Thesis"), { recursive: true });
  choose("STICK/Thesis");
  await inMenu("New knowledge base");
  await page.keyboard.type("My thesis");
  await page.getByRole("button", { name: "Change…" }).click();
  await page.locator("[data-test=folder]", { hasText: "Thesis" }).waitFor();
  await whileItLoads(() => page.getByRole("button", { name: "Create" }).click());
  await page.getByText("Write your first note").waitFor();
  await writeDocument(page, "Chapter");
  await inDocuments("Chapter");

  await application.kill("SIGTERM");
  renameSync(path.join(folder, "STICK"), path.join(folder, "STICK1"));
  const home = notesFolderIn(application.homeFolder);
  cpSync(home, `${home} (copy)`, { recursive: true });
  const settings = new Database(path.join(application.homeFolder, "kessaro", "kessaro-browser", "kessaro.db"));
  // As after the folder was copied here from another computer.
  settings.exec(
    `UPDATE local_stored_data SET doc = json_remove(doc, '$.value[0]') WHERE doc ->> '$.key' = 'localKnowledgeBases'`,
  );
  settings.close();
  await application.restart(options);
  page = await application.window();
  choose("STICK1/Thesis");
  await whileItLoads(() => page.getByRole("button", { name: "It lies elsewhere…" }).click());
  await inDocuments("Chapter");
  await whileItLoads(() => inMenu("My notes"));
  await inDocuments("At home");
  await page.locator("[data-test=knowledge-base-menu]").click();
  expect(await page.getByRole("menuitemradio").allTextContents()).toEqual(["My thesis", "My notes"]);
  await page.keyboard.press("Escape");
});

test("notes that were taken off the list are opened by their folder", async () => {
  await whileItLoads(() => inMenu("My thesis"));
  await inMenu("Settings of this knowledge base…");
  await page.getByRole("button", { name: "Delete…" }).last().click();
  await page.getByRole("button", { name: "Continue" }).click();
  await page.getByRole("textbox").last().fill("my thesis");
  await whileItLoads(() => page.keyboard.press("Enter"));
  await page.getByText("“My thesis” is deleted").waitFor();
  await inMenu("New knowledge base");
  await page.getByRole("button", { name: "Change…" }).click();
  await whileItLoads(() => page.getByRole("button", { name: "Open them" }).click());
  await inDocuments("Chapter");
  await page.locator("[data-test=knowledge-base-menu]", { hasText: "Thesis" }).waitFor();

  // A copy would share its tabs, and what waits to be stored.
  cpSync(path.join(folder, "STICK1", "Thesis"), path.join(folder, "Copy"), { recursive: true });
  choose("Copy");
  await inMenu("New knowledge base");
  await page.getByRole("button", { name: "Change…" }).click();
  await page.getByRole("button", { name: "Open them" }).click();
  await page.getByText("This is a copy of “Thesis”").waitFor();
});

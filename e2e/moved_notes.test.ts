/*
 * Drives the application through its menus while folders of notes are renamed, copied, taken off
 * the list and carried to another computer. The tests share one application, one window and one
 * temporary folder, and they build on each other: the second deletes and reopens the “My thesis”
 * that the first has made and moved. Whenever the application asks for a folder, it gets the path
 * that `choose` wrote last. The last test adds a disk that can be ejected, and a second
 * application that plays the other computer.
 */
import { cpSync, mkdirSync, mkdtempSync, renameSync, rmSync, writeFileSync } from "node:fs";
import os from "node:os";
import path from "node:path";
import Database from "better-sqlite3";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { Application } from "./application.ts";
import { press } from "./press.ts";
import { reload } from "./reload.ts";
import { mayMount, Stick } from "./small_disk.ts";
import { notesFolderIn, storedColumn } from "./stored_notes.ts";
import { indentedLines, writeDocument } from "./written_notes.ts";

let application: Application;
let page: Page;
const folder = mkdtempSync(path.join(os.tmpdir(), "kessaro-moved-"));
/**
 * The folder comes first in PATH, so the `zenity` in it wins over an installed one. Each start and
 * restart needs these options again.
 */
const options = { env: { PATH: `${folder}:${process.env.PATH}` } };
// The script reads `choice` anew at each call, so `choose` can change the answer while the
// application runs.
beforeAll(async () => {
  // In place of the desktop's dialog.
  writeFileSync(path.join(folder, "zenity"), `#!/bin/sh\ncat ${path.join(folder, "choice")}\n`, { mode: 0o755 });
  application = await Application.start(options);
  page = await application.window();
});
let stick: Stick | undefined;
// The application stops before the disk is torn out, and the folder goes last because both paths
// of the disk lie in it. `stick` is undefined where the last test is skipped.
afterAll(async () => {
  await application?.stop();
  stick?.tearOut();
  rmSync(folder, { recursive: true });
});

const inDocuments = (name: string) => page.locator("aside").getByText(name, { exact: true }).waitFor();
const inMenu = async (name: string, window = page) => {
  await window.locator("[data-test=knowledge-base-menu]").click();
  await window.getByRole("menu").getByText(name, { exact: true }).click();
};

function choose(folderName: string): void {
  writeFileSync(path.join(folder, "choice"), `${path.join(folder, folderName)}\n`);
}

/**
 * The wait begins before `run`, since a load that came during `run` would otherwise be missed and
 * the wait would time out.
 */
async function whileItLoads(run: () => Promise<unknown>, window = page): Promise<void> {
  const loaded = window.waitForEvent("load");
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
  // The path that the application has stored, STICK/Thesis, now leads nowhere, as when a disk is
  // mounted under another name.
  renameSync(path.join(folder, "STICK"), path.join(folder, "STICK1"));
  const home = notesFolderIn(application.homeFolder);
  // A second folder with the same notes lies beside the first. The menu must still list two
  // knowledge bases at the end, not three.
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
  // Both are back: the one whose folder was renamed, and the one that the list had lost.
  expect(await page.getByRole("menuitemradio").allTextContents()).toEqual(["My thesis", "My notes"]);
  await page.keyboard.press("Escape");
});

test("notes that were taken off the list are opened by their folder", async () => {
  await whileItLoads(() => inMenu("My thesis"));
  await inMenu("Settings of this knowledge base…");
  await page.getByRole("button", { name: "Delete…" }).last().click();
  await page.getByRole("button", { name: "Continue" }).click();
  // The name is “My thesis”, so this also shows that capitals do not matter in the confirmation.
  await page.getByRole("textbox").last().fill("my thesis");
  await whileItLoads(() => page.keyboard.press("Enter"));
  await page.getByText("“My thesis” is deleted").waitFor();
  await inMenu("New knowledge base");
  // No `choose` is needed here, as `choice` still holds STICK1/Thesis from the test before.
  await page.getByRole("button", { name: "Change…" }).click();
  await whileItLoads(() => page.getByRole("button", { name: "Open them" }).click());
  await inDocuments("Chapter");
  await page.locator("[data-test=knowledge-base-menu]", { hasText: "Thesis" }).waitFor();

  // A copy would share its tabs, and what waits to be stored.
  cpSync(path.join(folder, "STICK1", "Thesis"), path.join(folder, "Copy"), { recursive: true });
  choose("Copy");
  await inMenu("New knowledge base");
  await page.getByRole("button", { name: "Change…" }).click();
  // Nothing is loaded this time: the copy is refused with a message, so a wait for a load would
  // never end.
  await page.getByRole("button", { name: "Open them" }).click();
  await page.getByText("This is a copy of “Thesis”").waitFor();
});

test.skipIf(!mayMount)(
  "notes can be taken along while the application runs, and what another computer writes stays",
  async () => {
    // One disk under two paths: the test makes `Notes` under `content`, and the first application
    // opens it under `media`.
    stick = new Stick(path.join(folder, "content"), path.join(folder, "media"));
    mkdirSync(path.join(stick.content, "Notes"));
    choose("media/Notes");
    await reload(page);
    await inMenu("New knowledge base");
    await page.keyboard.type("Taken along");
    await page.getByRole("button", { name: "Change…" }).click();
    await page.locator("[data-test=folder]", { hasText: "Notes" }).waitFor();
    await whileItLoads(() => page.getByRole("button", { name: "Create" }).click());
    await page.getByText("Write your first note").waitFor();
    await writeDocument(page, "Lecture", "one", "two");
    await application.openWindow();
    const idle = await application.window(1);
    await idle.locator("aside").getByText("Lecture", { exact: true }).click();
    await idle.getByText("two", { exact: true }).waitFor();
    // This window leaves the notes, while `idle` still shows them. The eject below can thus
    // succeed only once the idle window lets go of the disk too.
    await whileItLoads(() => inMenu("My notes"));
    // Asked again every second for up to 200 seconds, until the disk can be ejected.
    await expect.poll(() => stick!.eject(), { timeout: 200_000, interval: 1000 }).toBe(true);

    choose("content/Notes");
    const other = await Application.start(options);
    try {
      const window = await other.window();
      await inMenu("New knowledge base", window);
      await window.getByRole("button", { name: "Change…" }).click();
      await whileItLoads(() => window.getByRole("button", { name: "Open them" }).click(), window);
      await window.locator("aside").getByText("Lecture", { exact: true }).click();
      await window.getByText("one", { exact: true }).click();
      await press(window, "End", " theirs");
      await window.getByText("two", { exact: true }).click();
      await press(window, "End", "Enter", "three");
    } finally {
      // Stopped even when a step above fails, and before the disk is plugged in again for the
      // first application.
      await other.stop();
    }

    stick.plugIn();
    // It still shows the old words.
    await idle.getByText("one", { exact: true }).click();
    // Both sides have now changed “one”: it is “one theirs” on the disk and becomes “mine one”
    // here. “three” and “four” are new lines, one from each side.
    await press(idle, "Home", "mine ", "End", "Enter", "four");
    const lines = ["mine one", "four", "two", "three"];
    await expect.poll(() => indentedLines(idle)).toEqual(expect.arrayContaining(lines));
    // The text that lost is not gone: it is kept among the deleted rows.
    const removed = () =>
      storedColumn(path.join(stick!.content, "Notes/kessaro.db"), "SELECT doc ->> '$.key[0]' FROM deleted_quanta");
    await expect.poll(removed).toEqual(["one theirs"]);
    // The first window opens the notes afresh, so it shows what was stored and not what `idle` has
    // in memory. `arrayContaining` leaves the order of the lines open.
    await whileItLoads(() => inMenu("Taken along"));
    await page.locator("aside").getByText("Lecture", { exact: true }).click();
    await expect.poll(() => indentedLines(page)).toEqual(expect.arrayContaining(lines));
  },
  600_000,
);

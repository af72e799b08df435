/*
 * Builds up what a student gathers, exports it, and imports it into a second application that
 * stands for another computer. The notes, cards and names of the PDF files of both are then
 * compared by `everythingStored`, which reads the home folder of whichever application is the
 * current one. For this the test puts a new application and page into the shared variables, and
 * the snapshot must be taken before the first one stops. The settings are compared on the screen.
 */
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import os from "node:os";
import path from "node:path";
import type { Locator, Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { Application } from "./application.ts";
import { press } from "./press.ts";
import { notesFolderIn, readDatabase } from "./stored_notes.ts";
import { withNotes, writeDocument } from "./written_notes.ts";
import { writtenPdf } from "./written_pdf.ts";

let application: Application;
let page: Page;
let folder: string;
beforeAll(async () => {
  folder = mkdtempSync(path.join(os.tmpdir(), "kessaro-semester-"));
  // In place of the desktop's dialog.
  writeFileSync(path.join(folder, "zenity"), `#!/bin/sh\necho ${path.join(folder, "saved.zib")}\n`, { mode: 0o755 });
  // The folder comes first in the PATH, so its zenity is found before one that is installed. It
  // answers with the path of saved.zib whatever it is asked.
  application = await Application.start({ env: { PATH: `${folder}:${process.env.PATH}` } });
  page = await application.window();
});
afterAll(async () => {
  await application?.stop();
  rmSync(folder, { recursive: true });
});

async function runCommand(name: string): Promise<void> {
  await press(page, "Control+Shift+p");
  await page.getByPlaceholder("Find a command").fill(name);
  await page.getByRole("option", { name }).first().click();
}

/** Alone on the page of the settings. */
async function findSetting(name: string): Promise<Locator> {
  await runCommand(`Settings: ${name}`);
  // The dialog stays open, so whoever wants to go on in the notes has to close it.
  return page.getByRole("dialog").getByRole("switch", { name });
}

/** When and in which order something was stored, and where it came from. */
const ownOfComputer = ["u", "owner", "m", "o", "x", "y", "z", "srcZibId", "srcZibC"];

/** All notes and cards by their ids, and the PDF files. What was imported has ids of its own: here it has those that it came with. */
function everythingStored(): Record<string, unknown> {
  const stored = notesFolderIn(application.homeFolder);
  const rows = readDatabase(path.join(stored, "kessaro.db"), (database) =>
    ["quanta", "cards"].flatMap((table) => database.prepare(`SELECT _id, doc FROM ${table}`).raw().all()),
  ) as [string, string][];
  // Everything becomes one text, so that an exchanged id changes wherever it occurs: as the id of
  // a note and also where other notes or cards refer to it.
  let text = JSON.stringify(rows.map(([id, doc]) => [id, JSON.parse(doc)]));
  // If an imported note has the id "b" and came from "a", each "b" in the text becomes "a". Notes
  // without a source stay as they are, so the same function serves both computers.
  for (const [id, { srcZibId }] of JSON.parse(text)) if (srcZibId) text = text.replaceAll(id, srcZibId);
  const documents: [string, object][] = JSON.parse(text).map(([id, doc]: [string, object]) => [
    id,
    Object.fromEntries(Object.entries(doc).filter(([field]) => !ownOfComputer.includes(field))),
  ]);
  // Files are compared by their names alone, without the folders in which each computer keeps
  // them.
  const files = readdirSync(stored, { recursive: true, encoding: "utf8" }).filter((name) => name.endsWith(".pdf"));
  return { ...Object.fromEntries(documents), files: files.map((name) => path.basename(name)) };
}

test("what a semester has brought together is whole on another computer", async () => {
  await page.getByText("Write your first note").waitFor();
  await runCommand("New course");
  await page.getByRole("dialog").getByRole("textbox").fill("Cell biology");
  await page.keyboard.press("Enter");
  await page.getByText("No lectures yet").waitFor();
  const buffer = await writtenPdf(["A membrane lets water through"]);
  await page.setInputFiles("[data-test=course-files]", { name: "Membranes.pdf", mimeType: "application/pdf", buffer });
  await page.locator("main").getByText("Membranes").first().waitFor();

  await writeDocument(page, "Chapter 1", "What surrounds the nucleus?>>Two membranes", "It burns {{sugar}}", "/grid");
  await page.getByText("Simple Table").waitFor();
  await press(page, "Enter", "term", "Tab", "meaning", "Enter", "osmosis", "Tab", "water moves", "Escape");
  // The exam lies 30 days ahead, counted in days of 86,400,000 ms, so that a setting of the deck
  // has to make the journey too.
  await withNotes(page, ["Chapter 1"], (deck) =>
    deck!.setExamConfig({ ...deck!.getExamConfig(), examDate: Date.now() + 30 * 86_400_000 } as never),
  );
  await page.locator("aside").getByText("Flashcards").click();
  await page.locator(".queue-card").waitFor();
  await press(page, "Space", "3");

  await runCommand("New drawing");
  const canvas = page.locator(".drawing-canvas");
  await canvas.waitFor();
  const { x, y } = (await canvas.boundingBox())!;
  await page.mouse.move(x + 200, y + 200);
  await page.mouse.down();
  await page.mouse.move(x + 400, y + 300, { steps: 8 });
  await page.mouse.up();
  // A drawing is on the canvas before it is in the database. The export waits until a stored note
  // holds it, as the snapshot would otherwise lack it.
  const drawn = () =>
    Object.values(everythingStored()).filter((each) => JSON.stringify(each).includes("drawing_items"));
  await expect.poll(() => drawn().length).toBeGreaterThan(0);

  await (await findSetting("Emojis become references")).click();
  await page.keyboard.press("Escape");
  // The next command is typed by keys, which an open dialog could take for itself.
  await page.getByRole("dialog").waitFor({ state: "detached" });
  await runCommand("Export");
  await page.locator("[data-test=export-JSON]").click();
  await page.locator("[data-test=export-start]").click();
  const saved = path.join(folder, "saved.zib");
  await expect.poll(() => existsSync(saved)).toBe(true);
  // Nothing is changed between the export and this snapshot, so both show the same state.
  const before = everythingStored();
  const backup = readFileSync(saved);
  await application.stop();

  application = await Application.start();
  page = await application.window();
  await runCommand("Import");
  await page.locator("[data-test=import-file]").setInputFiles({ name: "saved.zib", mimeType: "", buffer: backup });
  await page.locator("[data-test=import-start]").click();
  // The page has loaded anew by then.
  await page.getByText("notes restored").waitFor();
  // Polled, because the message may come before the last note is written. `toEqual` also finds
  // notes that are too many.
  await expect.poll(() => everythingStored()).toEqual(before);
  await page.locator("aside").getByText("Courses").click();
  await page.locator("main").getByRole("button", { name: "Cell biology", exact: true }).click();
  await page.locator("main").getByText("Membranes").first().click();
  await page.locator(".drawing-canvas").waitFor();
  const setting = await findSetting("Emojis become references");
  await expect.poll(() => setting.isChecked()).toBe(true);
});

/*
 * Takes notes into the application and out of it again through its own commands, then compares
 * what is shown, what is stored on the disk and what the exported files hold. The tests share one
 * window and build on each other: the Anki package imported first supplies the cards and pictures
 * that later exports and backups look for. `application` and `page` are replaced midway, when a
 * backup moves to a newly started application. The last tests make an import hang and watch what
 * becomes of changes written meanwhile.
 */
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import os from "node:os";
import path from "node:path";
import { BlobReader, type FileEntry, Uint8ArrayWriter, ZipReader } from "@zip.js/zip.js";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { AnkiPackageReader } from "#client/import_export/anki/package_reader.ts";
import { engineInNode, membersOf, oldestPackage } from "#client/import_export/anki/test_packages.ts";
import type { ImageElement } from "#client/records/rich_text.ts";
import { Application } from "./application.ts";
import { looksOf, seenLooks, writeCutPicture } from "./cut_picture.ts";
import { soundFile } from "./microphone.ts";
import { press } from "./press.ts";
import { notesFolderIn, storedTexts } from "./stored_notes.ts";
import { indentedLines, withNotes, writeDocument } from "./written_notes.ts";
import { dropFiles, dropPdf, writtenPdf } from "./written_pdf.ts";

let application: Application;
let page: Page;
let folder: string;
beforeAll(async () => {
  folder = mkdtempSync(path.join(os.tmpdir(), "kessaro-exports-"));
  // In place of the desktop's dialog.
  writeFileSync(
    path.join(folder, "zenity"),
    `#!/bin/sh
echo ${path.join(folder, "saved.zib")}
`,
    { mode: 0o755 },
  );
  // The folder stands first in `PATH`, so this `zenity` is found before an installed one. It
  // prints a fixed path, as if somebody had chosen it, and `exportAs` waits for a file there.
  application = await Application.start({ env: { PATH: `${folder}:${process.env.PATH}` } });
  page = await application.window();
});
afterAll(async () => {
  await application?.stop();
  rmSync(folder, { recursive: true });
});

/**
 * Has to be the picture that `oldestPackage` brings along, because a test compares it byte for
 * byte with what goes out again.
 */
const PICTURE = "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg==";

async function runCommand(name: string): Promise<void> {
  await press(page, "Control+Shift+p");
  await page.getByPlaceholder("Find a command").fill(name);
  // A role is found by part of its name too, so several commands may match and the first is taken.
  await page.getByRole("option", { name }).first().click();
}

/**
 * Returns once the import has been started, not when it is through, so callers wait for a sign of
 * its end. With an empty type, only the name and the content tell what the file is.
 */
async function importFile(name: string, content: Buffer): Promise<void> {
  await runCommand("Import");
  await page.locator("[data-test=import-file]").setInputFiles({ name, mimeType: "", buffer: content });
  await page.locator("[data-test=import-start]").click();
}

async function exportAs(format: string, { onlyDocument = false } = {}): Promise<Buffer<ArrayBuffer>> {
  const saved = path.join(folder, "saved.zib");
  // Each format is saved under the same path. Unless the former file is gone, the wait below would
  // end at once and hand back the previous export.
  rmSync(saved, { force: true });
  await runCommand("Export");
  if (onlyDocument) await page.getByRole("radio", { name: "Only" }).click();
  await page.locator(`[data-test=export-${format}]`).click();
  await page.locator("[data-test=export-start]").click();
  await expect.poll(() => existsSync(saved)).toBe(true);
  return readFileSync(saved);
}

/** Those of tables aside. */
const shownImages = () =>
  page.evaluate(() => {
    const inNotes = [...document.images].filter(
      (image) => image.closest(".outline") && !image.closest(".outline-table-cell"),
    );
    // `naturalWidth` is 0 while a picture loads and also when it fails, so this counts the
    // pictures that can really be seen.
    return inNotes.filter(({ naturalWidth }) => naturalWidth > 0).length;
  });
/** Behind "Paris " stands what the player says. */
const lines = [expect.stringMatching(/^Capital of France\? →Paris /), "Capital of Peru?→Lima"];

test("an Anki package arrives with its pictures and sounds, once", async () => {
  // A path counts when a dot follows somewhere behind "files", so the folder itself is left out.
  // The package brings one picture and one sound, which makes two.
  const storedFiles = () =>
    readdirSync(application.homeFolder, { recursive: true, encoding: "utf8" }).filter((name) => /files.*\./.test(name));

  await importFile("Geo.apkg", oldestPackage());
  await expect.poll(() => indentedLines(page)).toEqual(lines);
  await expect.poll(shownImages).toBe(1);
  expect(storedFiles()).toHaveLength(2);

  // The same package once more must neither double the lines nor store its files a second time.
  await importFile("Geo.apkg", oldestPackage());
  await page.getByText("0 added").waitFor();
  expect(await indentedLines(page)).toEqual(lines);
  expect(storedFiles()).toHaveLength(2);
});

test("an Anki package that goes out holds the cards with their pictures", async () => {
  // Reads the export in this process instead of the application, so a package is not judged by the
  // window that wrote it. The cards in it are those that the test before has imported.
  const reader = await AnkiPackageReader.open(new Blob([await exportAs("ANKI")]), engineInNode());
  const notes = await reader.readNotes(0, 9);
  const faces = notes.flatMap(({ fieldValues }) => fieldValues).join();
  // Takes the name out of the first `src`, since the picture may be called something else in the
  // package than in the notes.
  const picture = /(?<=img src=")[^"]+/.exec(faces)![0];
  expect(await reader.archive.readMedia(picture)).toEqual(new Uint8Array(Buffer.from(PICTURE, "base64")));
});

test("a row of a table goes out with what is written in it", async () => {
  await writeDocument(page, "Books", "/t");
  await page.getByText("Table", { exact: true }).first().waitFor();
  await press(page, "Enter");
  await page.locator(".outline-table-cell.is-active").waitFor();
  await press(page, "dune", "Escape");
  await writeDocument(page, "Loose", "a page on dune");
  // Moves the line from the other document under the row, so that the row has content of its own
  // and goes out as a file, `Books/dune.md`.
  await withNotes(page, ["a page on dune", "dune"], (line, row) => line!.setParent(row!, 0));
  const members = await membersOf(new Blob([await exportAs("MARKDOWN")]));
  expect(members).toEqual(expect.arrayContaining(["Books.md", "Books/dune.md"]));
});

test("nobody gets what was cut off from a picture or painted over, by a package or a copied line", async () => {
  await writeCutPicture(page, "Bank");
  await press(page, "Control+a", "Control+a", "Control+c");
  // Runs in the page, where the clipboard is, and therefore can't use anything from the test
  // around it.
  const readCopied = async () => {
    const [item] = await navigator.clipboard.read();
    const html = await (await item!.getType("text/html")).text();
    return new DOMParser().parseFromString(html, "text/html").querySelector("img")?.src;
  };
  // A clipboard that can't be read or has no picture gives an empty address, which becomes an
  // empty data URL. The poll below then tries again instead of failing.
  const looksOfCopied = async () => looksOf(page, (await page.evaluate(readCopied).catch(() => "")) || "data:,");
  // It is copied once more as soon as the picture is read.
  await expect.poll(() => looksOfCopied().catch(() => undefined)).toEqual(seenLooks);

  await withNotes(page, ["Bank"], async (document) => {
    // The Anki package is searched for cards, so the line gets a back side first.
    const [line] = await document!.childrenZibAsync();
    await line!.update({ value: ["saved"] });
  });
  let faces = "";
  // Kept outside the poll together with `faces`, so that the name found in the texts is looked up
  // in the package of the same round.
  let archive: AnkiPackageReader["archive"] | undefined;
  await expect
    .poll(async () => {
      // Exports anew in each round, because the change to the line may not have reached the export
      // yet.
      const reader = await AnkiPackageReader.open(new Blob([await exportAs("ANKI")]), engineInNode());
      archive = reader.archive;
      return (faces = (await reader.readNotes(0, 99)).flatMap(({ fieldValues }) => fieldValues).join());
    })
    .toContain("Bank line");
  const name = /Bank line<img src="([^"]+)/.exec(faces)![1]!;
  const png = Buffer.from((await archive!.readMedia(name))!).toString("base64");
  expect(await looksOf(page, `data:image/png;base64,${png}`)).toEqual(seenLooks);
});

test("the backup of one document has pictures without what was cut off, in their places", async () => {
  // Relies on the document of the test before being open still, with its picture as a data URL.
  // What follows the comma is the content in base64.
  const picture = (await page.locator("main .line-image img").first().getAttribute("src"))!;
  const content = Buffer.from(picture.split(",")[1], "base64");
  writeFileSync(path.join(notesFolderIn(application.homeFolder), "files", "cut.png"), content);
  await withNotes(page, ["Bank"], async (document) => {
    const [line] = await document!.childrenZibAsync();
    const [words, image] = line!.key!;
    // Only the address changes. The other properties of the image stay as they are, so the stored
    // file is whole while the note still says what is hidden, and the export has to bring the two
    // together.
    await line!.update({ key: [words, { ...(image as ImageElement), url: "%LOCAL_FILE%cut.png" }] });
  });
  const archive = new ZipReader(new BlobReader(new Blob([await exportAs("JSON", { onlyDocument: true })])));
  const file = (await archive.getEntries()).find(({ filename }) => filename === "files/cut.png") as FileEntry;
  const png = Buffer.from(await file.getData(new Uint8ArrayWriter())).toString("base64");
  // What was cut off has to come out clear instead of being missing, so that the rest keeps its
  // place in the picture.
  expect(await looksOf(page, `data:image/png;base64,${png}`)).toEqual({ proportion: 2, colors: ["clear", "red"] });
});

test("a backup takes the place of everything, and what was there is set aside, from where it can be added again", async () => {
  // Taken before "Later" exists, so that document can tell the two states apart: it has to vanish
  // with the replacement and return from what was set aside.
  const backup = await exportAs("JSON");
  const documents = page.locator("aside");
  await runCommand("Import");
  const text = { name: "Later.md", mimeType: "", buffer: Buffer.from("- text") };
  await page.locator("[data-test=import-file]").setInputFiles(text);
  await documents.getByText("Later").waitFor();

  await runCommand("Import");
  await page.locator("[data-test=import-file]").setInputFiles({ name: "saved.zib", mimeType: "", buffer: backup });
  await page.getByText("Replace everything").click();
  await page.locator("[data-test=import-start]").click();
  await page.getByRole("button", { name: "Delete and replace" }).click();
  // The page has loaded anew by then.
  await page.getByText("notes restored").waitFor();
  await documents.getByText("Geo").waitFor();
  // Counted only after "Geo" has appeared, as an empty list would have no "Later" either.
  expect(await documents.getByText("Later").count()).toBe(0);
  const files = readdirSync(application.homeFolder, { recursive: true, encoding: "utf8" });
  const setAside = files.filter((name) => name.includes("Before_Replacement"));
  expect(setAside).toHaveLength(1);
  // The names listed are relative to the home folder. This import adds to the notes, where the one
  // before replaced them.
  await importFile("copy.db.zip", readFileSync(path.join(application.homeFolder, setAside[0])));
  await documents.getByText("Later").waitFor();
});

test("a backup has all that another computer needs, with pictures and what was said in recordings", async () => {
  await dropFiles(page, { name: "Lecture.wav", type: "audio/wav", content: soundFile() });
  await page.getByRole("slider", { name: "Position" }).waitFor();
  const files = path.join(notesFolderIn(application.homeFolder), "files");
  const sound = readdirSync(files).find((name) => name.endsWith(".wav"))!;
  // As a server has written them down.
  const words = { outlineWithTimestampsStep2: "A cell has a membrane.", outlineWithTimestampsStep3: "- Cells" };
  // The words lie beside the sound under the same name: `x.wav` has `x-words.json`. The backup has
  // to take both, or the text looked for at the end would be missing.
  writeFileSync(path.join(files, sound.replace(".wav", "-words.json")), JSON.stringify(words));
  const backup = await exportAs("JSON");
  await application.stop();

  // Started without the changed `PATH`, so from here on no dialog is answered and `exportAs` can't
  // be used.
  application = await Application.start();
  page = await application.window();
  await importFile("saved.zib", backup);
  await page.getByText("notes restored").waitFor();
  await page.locator("aside").getByText("Geo").click();
  await expect.poll(shownImages).toBe(1);
  await withNotes(page, ["Lecture"], (recording) => recording.zoomIntoZib());
  await page.getByText("A cell has a membrane.").waitFor();
});

test("a folder of Markdown files keeps its pictures, as large as they were, and links", async () => {
  const vault = path.join(folder, "vault");
  mkdirSync(path.join(vault, "img"), { recursive: true });
  writeFileSync(path.join(vault, "img", "a b.png"), Buffer.from(PICTURE, "base64"));
  // Covers a link by page name, a picture 40 pixels wide whose path has an encoded space, a link
  // to a single line, and a picture whose data stands at the end of the file.
  writeFileSync(
    path.join(vault, "Cells.md"),
    `- see [[Water]]\n  - ![wall|40](img/a%20b.png)\n  - [cold](Water.md#^w1)\n  - ![][1]\n\n[1]: <data:image/png;base64,${PICTURE}>\n`,
  );
  writeFileSync(
    path.join(vault, "Water.md"),
    "- [back](Cells.md#top)\n- cold ^w1\n\n| a |\n|---|\n| ![](img/a%20b.png) |\n",
  );
  await runCommand("Import");
  await page.locator("[data-test=import-folder]").setInputFiles(vault);
  await page.getByText("2 files added").waitFor();
  await page.locator(".outline-line", { hasText: "see Water" }).waitFor();
  // The picture given as a file and the one given as data. The third stands in a table cell, which
  // `shownImages` leaves out.
  await expect.poll(shownImages).toBe(2);
  // Notes that hold whole pictures would be too large for a server.
  expect(await page.locator('img[src^="data:"]').count()).toBe(0);
  expect(
    await page
      .locator(".line-image")
      .first()
      .evaluate(({ style }) => style.width),
  ).toBe("40px");
  // The name of a line only told where the link leads.
  await withNotes(page, ["cold"], async (line) => {
    // The callback runs in the page, so the count is left on its global object and fetched from
    // there afterwards.
    Object.assign(globalThis, { references: (await line.referencedZibIdsAsync()).length });
  });
  expect(await page.evaluate("references")).toBe(1);
  await page.locator(".outline-line").getByText("Water", { exact: true }).click();
  await page.locator(".outline-table-cell img").waitFor();

  // A later file means the page that stands in that folder.
  const importText = async (name: string, text: string) => {
    await runCommand("Import");
    await page.locator("[data-test=import-file]").setInputFiles({ name, mimeType: "", buffer: Buffer.from(text) });
  };
  // The first two links mean the page that came with the folder, and the three to "Puddle" mean
  // one page that doesn't exist yet. The expectations below count one of each.
  await importText(
    "Rain.md",
    "- made of [[Water]], see [it](vault/Water.md), ends in a [[Puddle]], or [one](../Puddle.md), with [[Puddle#Mud]]\n- [a](../a/README.md), [b](../b/README.md)",
  );
  await expect.poll(texts).toContain("made of ");
  expect(texts().filter((text) => /Water(\.md)?$/.test(text))).toHaveLength(1);
  // Each folder has a file of that name.
  expect(texts()).toEqual(expect.arrayContaining(["a/README", "b/README"]));

  // And the file of a page that a link has made fills that page.
  await withNotes(page, ["Puddle"], () => {});
  await importText("Puddle.md", "- small");
  await expect.poll(texts).toContain("small");
  // Still one: the file has filled the page that the links made instead of adding a second.
  expect(texts().filter((text) => /Puddle(\.md|#Mud)?$/.test(text))).toHaveLength(1);
});

test("two files of one name are two sources, each with its own content", async () => {
  for (const word of ["Lungs", "Hearts"]) await dropPdf(page, "slides.pdf", await writtenPdf([word]));
  // Counts different contents, not files. One file written over the other, or the first content
  // stored twice, would give 1.
  const contents = () => {
    const stored = readdirSync(application.homeFolder, { recursive: true, encoding: "utf8" });
    const files = stored.filter((name) => name.endsWith(".pdf"));
    return new Set(files.map((name) => readFileSync(path.join(application.homeFolder, name), "base64"))).size;
  };
  await expect.poll(contents).toBe(2);
});

async function importThatHangs(): Promise<void> {
  // The package's worker is never asked for its notes.
  await page.evaluate(() => {
    // The wrapper drops the one message that asks for the notes and passes on the others, so the
    // import waits for an answer that can't come. It lasts until the page is loaded anew.
    const post = Worker.prototype.postMessage as (...message: unknown[]) => void;
    Worker.prototype.postMessage = function (...message: unknown[]) {
      if ((message[0] as { name?: string }).name !== "readNotes") post.apply(this, message);
    };
  });
  await importFile("Geo.apkg", oldestPackage());
}
/**
 * Reads what is stored, not what a window shows, so a change that still waits to be saved is
 * missing here.
 */
const texts = () => [...storedTexts(application.homeFolder).values()];

/** Answers the way to write into a line while an import runs, when no window can look for one. */
async function holdLine(window: Page, text: string): Promise<(text: string) => Promise<void>> {
  // The note stays on the window's global object, because looking it up again could wait for the
  // import. The empty `then` keeps `evaluate` from having to send back a result.
  await withNotes(window, [text], (line) => Object.assign(globalThis, { heldLine: line }));
  return (next) => window.evaluate((key) => (globalThis as any).heldLine.update({ key: [key] }).then(() => {}), next);
}

test("what is written while an import hangs is told of in time, and stored once the import is stopped", async () => {
  await writeDocument(page, "Mine", "one line");
  await application.openWindow();
  // The import runs in `page` and the writing happens in this window, which has to learn of an
  // import that isn't its own.
  const other = (await application.windows(2)).find((each) => each !== page)!;
  await other.getByText("Mine").first().waitFor();
  const change = await holdLine(other, "one line");
  await importThatHangs();
  await other.getByText("Importing cards").waitFor();
  const stop = other.getByRole("dialog").getByRole("button", { name: "Stop the import" });
  // What is written before the import holds the database is still stored.
  for (let count = 1; (await stop.count()) === 0; count++) {
    // Writes once a second until the button to stop appears, which happens when a change is kept
    // waiting. The last text then goes in while the import holds the database.
    await change(`changed ${count}`);
    await other.waitForTimeout(1000);
  }
  await change("changed meanwhile");
  // The wait begins before the click, so a message that is shown briefly isn't missed.
  const isTold = page.getByText("The import was stopped").waitFor();
  await stop.click();
  await other.locator("[data-test=confirm-accept]").click();
  await isTold;
  await expect.poll(texts).toContain("changed meanwhile");
  expect(await page.getByRole("dialog").count()).toBe(0);
  // The tests that follow work with a single window again.
  await other.close();
});

test("a window that is loaded anew ends its import instead of waiting for it", async () => {
  await importThatHangs();
  // Asking to load anew makes sense only once the import has its lock; before that there would be
  // nothing to end.
  await page.waitForFunction(async () => {
    const { held = [] } = await navigator.locks.query();
    return held.some(({ name }) => name?.startsWith("import."));
  });
  const loaded = page.waitForEvent("load");
  await page.keyboard.press("Control+r");
  await page.getByText("An import is running. Do you want to end it?").waitFor();
  await page.getByRole("button", { name: "Load anew" }).click();
  await loaded;
  await page.locator("aside").getByText("Mine").waitFor();
});

test("a kill while an import holds everything up takes nothing that has waited for long", async () => {
  // Finds the line by the text that the test with two windows has left in it.
  const change = await holdLine(page, "changed meanwhile");
  await importThatHangs();
  await page.getByText("Importing cards").waitFor();
  const isTold = page.getByRole("dialog").getByText("Your latest changes are saved when the import ends.");
  let kept = "";
  // What is written before the import holds the database is still stored.
  for (let count = 1; (await isTold.count()) === 0; count++) {
    kept = `kept ${count}`;
    await change(kept);
    await page.waitForTimeout(1000);
  }
  // The browser keeps them every few seconds.
  await page.waitForTimeout(6000);
  // Proves that the change is still missing in the database, so its return after the restart can
  // only come from what the browser has kept.
  expect(texts()).not.toContain(kept);
  await application.restart();
  page = await application.window();
  await expect.poll(texts).toContain(kept);
});

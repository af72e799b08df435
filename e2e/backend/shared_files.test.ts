/*
 * Runs several applications as devices of one account on a single backend, and checks that files
 * made on one can be seen or exported on another. The devices are kept in a list in the order of
 * their start, and later tests take them from it by place. The tests therefore build on each
 * other: the first one starts two devices and leaves a document with a picture, which the test of
 * the backup counts on. Waiting for the other device takes longer limits than waiting on the same
 * one.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import http from "node:http";
import type { AddressInfo } from "node:net";
import os from "node:os";
import path from "node:path";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { membersOf } from "#client/import_export/anki/test_packages.ts";
import type { Application } from "../application.ts";
import { pastePicture } from "../paste.ts";
import { press } from "../press.ts";
import { storedColumn } from "../stored_notes.ts";
import { writtenPdf } from "../written_pdf.ts";
import { startSignedInApplication } from "./signed_in_application.ts";
import { TestBackend } from "./test_backend.ts";

let backend: TestBackend;
const applications: Application[] = [];
afterAll(async () => {
  for (const application of applications) await application.stop();
  await backend?.stop();
});
beforeAll(async () => {
  backend = await TestBackend.start();
});

/**
 * The list serves two ends: the hook stops whatever is in it, and later tests find the first two
 * devices at its beginning and the newest at its end.
 */
async function startDevice(env = {}): Promise<Page> {
  const { application, page } = await startSignedInApplication(backend, undefined, env);
  applications.push(application);
  return page;
}

/**
 * The natural width is 0 until the image data has arrived and can be read. A width of 40 thus
 * proves that the picture itself is there, and not only its place in the note.
 */
const widths = (page: Page) =>
  page
    .locator("main .line-image img")
    .evaluateAll((images) => images.map((image) => (image as HTMLImageElement).naturalWidth));

test("a picture comes to the other device of the account", async () => {
  const here = await startDevice();
  const there = await startDevice();
  await press(here, "Control+n");
  await press(here, "pictures", "Enter", "one ");
  // Opened before the picture is pasted, so the picture has to come into a document that is
  // already on screen.
  await there.locator("aside").getByText("pictures").click({ timeout: 30_000 });
  await pastePicture(here);
  await expect.poll(() => widths(here)).toEqual([40]);
  await expect.poll(() => widths(there), { timeout: 60_000 }).toEqual([40]);
});

test("an article is on the other device as it was read here, when its site is gone", async () => {
  const [here, there] = await Promise.all(applications.map((application) => application.window()));
  const words = `<p>${"Ions are moved against the gradient, which has to be paid for. ".repeat(12)}</p>`;
  const picture = Buffer.from("R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7", "base64");
  // Every address but that of the picture gives the article, so the path that is asked for later
  // does not matter.
  const site = http.createServer(({ url }, answer) => {
    if (url === "/a.gif") answer.setHeader("content-type", "image/gif").end(picture);
    else answer.setHeader("content-type", "text/html").end(`<article>${words}<img src="/a.gif">${words}</article>`);
  });
  // Port 0 lets the system choose a free one. Which one it is can be read only once the server
  // listens.
  await new Promise<void>((listening) => site.listen(0, "127.0.0.1", listening));
  // The notes are there before the article and its picture.
  backend.disturb("/files/upload", { kind: "slow", ms: 3000, times: 2 });
  await press(here, "Control+n");
  await press(here, "my pumps", "Enter", "/add source");
  await here.getByRole("option", { name: "Add Source" }).first().waitFor();
  await press(here, "Enter");
  const address = `http://127.0.0.1:${(site.address() as AddressInfo).port}/pumps`;
  await here.getByRole("textbox", { name: "Address of a web page" }).fill(address);
  await press(here, "Enter");
  await here.locator("[data-test='Source Pill']").click();
  // The site may go only after its picture has arrived here; from then on neither device can ask
  // it again.
  await here.locator(".article img").waitFor();
  // Closing a server only refuses new connections. Those that are kept open have to be ended
  // separately, or they could still be answered.
  site.closeAllConnections();
  site.close();

  await there.locator("aside").getByText("my pumps", { exact: true }).click({ timeout: 30_000 });
  // Its title is written with the address of the stored article.
  await there.locator("[data-test='Source Pill']").getByText("127.0.0.1", { exact: true }).click({ timeout: 30_000 });
  const seen = () =>
    there
      .locator(".article img")
      .evaluateAll((images) => images.map((each) => (each as HTMLImageElement).naturalWidth));
  await expect.poll(seen, { timeout: 60_000 }).toEqual([1]);
});

test("slides become a PDF to read where a server can make one", async () => {
  const page = await applications[0].window();
  await press(page, "Control+Shift+p");
  await page.getByPlaceholder("Find a command").fill("Import");
  await page.getByRole("option", { name: "Import" }).first().click();
  // The bytes are those of a PDF. Only the ending of the name makes this a presentation, as the
  // type is left empty.
  const slides = { name: "Lungs.pptx", mimeType: "", buffer: await writtenPdf(["Lungs"]) };
  await page.locator("[data-test=import-file]").setInputFiles(slides);
  await page.getByRole("tab", { name: "Lungs" }).waitFor();
  await page.locator("canvas").first().waitFor();
  expect(backend.calls("file_conversion")[0].body.input.convertToFileType).toBe("pdf");
});

test("a backup has the pictures that only another device has so far", async () => {
  const [here] = await Promise.all(applications.map((application) => application.window()));
  const folder = mkdtempSync(path.join(os.tmpdir(), "kessaro-backup-"));
  const saved = path.join(folder, "saved.zib");
  // In place of the desktop's dialog.
  writeFileSync(path.join(folder, "zenity"), `#!/bin/sh\necho ${saved}\n`, { mode: 0o755 });
  // The folder stands first in PATH, so the script is found before an installed program of the
  // same name. It has to be written before this device starts.
  const there = await startDevice({ PATH: `${folder}:${process.env.PATH}` });
  await there.locator("aside").getByText("pictures").waitFor({ timeout: 30_000 });
  await press(here, "Control+n");
  await press(here, "unseen", "Enter", "two ");
  await pastePicture(here);
  await there.locator("aside").getByText("unseen").waitFor({ timeout: 30_000 });
  // Takes the last part of the path: "/files/a.png" gives "a.png". Calls that do not fit give an
  // empty list, which flatMap drops.
  const pictures = () =>
    backend.calls().flatMap(({ method, path: asked }) => (method === "PUT" && /[^/]+\.png$/.exec(asked)?.[0]) || []);
  // One picture is from the first test and one was pasted just now. The picture of the article is
  // no PNG and does not count.
  await expect.poll(pictures).toHaveLength(2);
  // The line with the picture may come a second later than the picture.
  const notesThere = path.join(applications.at(-1)!.homeFolder, "kessaro", "kessaro-userA", "kessaro.db");
  const hasLine = () =>
    storedColumn<string>(notesThere, "SELECT doc FROM quanta").some((doc) => doc.includes(pictures()[1]!));
  await expect.poll(hasLine).toBe(true);
  await press(there, "Control+Shift+p");
  await there.getByPlaceholder("Find a command").fill("Export");
  await there.getByRole("option", { name: "Export" }).first().click();
  await there.locator("[data-test=export-start]").click();
  await there.getByText("The export is saved").waitFor();
  const members = await membersOf(new Blob([readFileSync(saved)]));
  // Neither of the two documents was opened on the exporting device, so the export has to see to
  // it that the pictures are there.
  expect(members).toEqual(expect.arrayContaining(pictures().map((name) => `files/${name}`)));
  rmSync(folder, { recursive: true });
});

test("a picture of a further knowledge base comes to the other device, too", async () => {
  const [here, there] = await Promise.all(applications.map((application) => application.window()));
  const openMenu = (page: Page) => page.locator("[data-test=knowledge-base-menu]").click();
  // The wait is set up before the step that causes the load. Set up afterwards, it could miss the
  // event and hang.
  const whileItLoads = async (page: Page, run: () => Promise<unknown>) => {
    const loaded = page.waitForEvent("load");
    await run();
    await loaded;
  };
  /** Those of the account, its own one first. */
  const choose = async (page: Page, place: number) => {
    await openMenu(page);
    await whileItLoads(page, () => page.getByRole("menuitemradio").nth(place).click());
    // The load event alone is too early here: the page has this global for a while longer, and the
    // next step waits until it is gone.
    await page.waitForFunction(() => !("earlyKeys" in window));
  };
  await openMenu(here);
  await here.getByRole("menuitem", { name: "New knowledge base" }).click();
  await here.keyboard.type("Physics");
  await whileItLoads(here, () => here.keyboard.press("Enter"));
  await here.getByText("Write your first note").waitFor();
  await press(here, "Control+n");
  await press(here, "waves", "Enter", "one ");
  await pastePicture(here);
  await expect.poll(() => widths(here)).toEqual([40]);
  // Places count from zero, so this is the knowledge base that was just made on the other device.
  await choose(there, 1);
  await there.locator("aside").getByText("waves").click({ timeout: 30_000 });
  await expect.poll(() => widths(there), { timeout: 60_000 }).toEqual([40]);
  // Brings both devices back to the first knowledge base, where the test began.
  for (const page of [here, there]) await choose(page, 0);
});

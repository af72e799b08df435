import { readdirSync } from "node:fs";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { oldestPackage } from "#client/import_export/anki/test_packages.ts";
import { Application } from "./application.ts";
import { press } from "./press.ts";
import { indentedLines } from "./written_notes.ts";

let application: Application;
let page: Page;
beforeAll(async () => {
  application = await Application.start();
  page = await application.window();
});
afterAll(() => application?.stop());

const PICTURE = "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg==";

async function importPackage(file: Blob): Promise<void> {
  await press(page, "Control+Shift+p", "import", "Enter");
  const buffer = Buffer.from(await file.arrayBuffer());
  await page.locator("[data-test=import-file]").setInputFiles({ name: "Geo.apkg", mimeType: "", buffer });
  await page.locator("[data-test=import-start]").click();
}

test("an Anki package arrives with its pictures and sounds, once", async () => {
  const picture = "à la carte 50%.png";
  const file = await oldestPackage("Geo::Capitals", (made) => {
    made.addMedia(picture, Buffer.from(PICTURE, "base64"));
    made.addMedia("hi.mp3", Buffer.from("sound"));
    made.addCard(`Capital of France? <img src="${picture}">`, "Paris [sound:hi.mp3]", { tags: ["eu", "city"] });
    made.addCard("Capital of Peru?", "Lima");
  });
  const lines = ["Capital of France? →Paris ", "Capital of Peru?→Lima"];
  const shownImages = () => [...document.images].filter(({ naturalWidth }) => naturalWidth > 0).length;
  const storedFiles = () =>
    readdirSync(application.homeFolder, { recursive: true, encoding: "utf8" }).filter((name) => /files.*\./.test(name));

  await importPackage(file);
  await expect.poll(() => indentedLines(page)).toEqual(lines);
  await expect.poll(() => page.evaluate(shownImages)).toBe(1);
  expect(storedFiles()).toHaveLength(2);

  await importPackage(file);
  await page.getByText("0 added").waitFor();
  expect(await indentedLines(page)).toEqual(lines);
  expect(storedFiles()).toHaveLength(2);
});

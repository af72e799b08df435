import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { Application } from "../application.ts";
import { press } from "../press.ts";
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

async function startDevice(): Promise<Page> {
  const { application, page } = await startSignedInApplication(backend);
  applications.push(application);
  return page;
}

async function pastePicture(page: Page): Promise<void> {
  await page.evaluate(async () => {
    const canvas = new OffscreenCanvas(40, 30);
    canvas.getContext("2d")!.fillRect(0, 0, 40, 30);
    const clipboardData = new DataTransfer();
    clipboardData.items.add(new File([await canvas.convertToBlob()], "a.png", { type: "image/png" }));
    document.activeElement!.dispatchEvent(
      new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }),
    );
  });
}

const widths = (page: Page) =>
  page
    .locator("main .line-image img")
    .evaluateAll((images) => images.map((image) => (image as HTMLImageElement).naturalWidth));

test("a picture comes to the other device of the account", async () => {
  const here = await startDevice();
  const there = await startDevice();
  await press(here, "Control+n");
  await press(here, "pictures", "Enter", "one ");
  await there.locator("aside").getByText("pictures").click({ timeout: 30_000 });
  await pastePicture(here);
  await expect.poll(() => widths(here)).toEqual([40]);
  await expect.poll(() => widths(there), { timeout: 60_000 }).toEqual([40]);
});

test("slides become a PDF to read where a server can make one", async () => {
  const page = await applications[0].window();
  await press(page, "Control+Shift+p");
  await page.getByPlaceholder("Find a command").fill("Import");
  await page.getByRole("option", { name: "Import" }).first().click();
  const slides = { name: "Lungs.pptx", mimeType: "", buffer: await writtenPdf(["Lungs"]) };
  await page.locator("[data-test=import-file]").setInputFiles(slides);
  await page.getByRole("tab", { name: "Lungs" }).waitFor();
  await page.locator("canvas").first().waitFor();
  expect(backend.calls("file_conversion")[0].body.input.convertToFileType).toBe("pdf");
});

/*
 * Drives the table of flashcards in a running application: one document with three cards is
 * written, then the table opened from it is sorted, searched, narrowed by the disabled state and
 * used to start practice. The steps form one chain in a single window, so each expectation rests
 * on the order, filter and selection that the steps before it have left.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { Application } from "./application.ts";
import { press } from "./press.ts";
import { writeDocument } from "./written_notes.ts";

let application: Application;
beforeAll(async () => {
  application = await Application.start();
});
afterAll(() => application?.stop());

test("the cards of a document are found, sorted, switched off and on again, and practised", async () => {
  const page = await application.window();
  const rows = page.locator('[data-test="Card Row"]');
  const button = (name: string | RegExp) => page.getByRole("button", { name, exact: true });
  // The texts of the second column show both which rows pass the filters and how these are sorted.
  const fronts = () => rows.locator("td:nth-child(2)").allTextContents();
  await writeDocument(page, "Spanish", "puente >> bridge", "carpeta >> folder", "fiesta >> party");
  await page.getByRole("button", { name: /^3 cards/ }).click();
  await page.getByText("Show its cards").click();
  await expect.poll(fronts).toEqual(["puente", "carpeta", "fiesta"]);
  await button("Front of the Card").click();
  await expect.poll(fronts).toEqual(["carpeta", "fiesta", "puente"]);

  await press(page, "Control+f", "folder");
  await expect.poll(fronts).toEqual(["carpeta"]);
  await press(page, "Escape", "Escape");
  await expect.poll(fronts).toHaveLength(3);

  await rows.first().click();
  // A range from the first row to the second takes in carpeta and fiesta, so puente alone remains
  // enabled.
  await rows.nth(1).click({ modifiers: ["Shift"] });
  await button("Disable").click();
  await expect.poll(fronts).toEqual(["puente"]);
  await button("Disabled 2").click();
  await expect.poll(fronts).toEqual(["carpeta", "fiesta"]);
  await press(page, "Control+a");
  await button("Enable").click();
  await page.getByText("No cards match").waitFor();
  await button("Clear filters").click();
  await expect.poll(fronts).toHaveLength(3);

  // Right where the button has been, it would be the second press of a double click on that.
  await rows.nth(1).click({ position: { x: 8, y: 8 } });
  // Under the order chosen above, row 1 is fiesta, so practice has to begin with that card and not
  // with puente, which was written first.
  await button("Practice").click();
  await page.getByText("Show Answer").waitFor();
  expect(await page.locator("main").textContent()).toContain("fiesta");
  expect(application.pageErrors).toEqual([]);
});

/*
 * Runs two copies of the application against one backend and checks that their notes end up equal,
 * on the screen and in the database files. Each copy reaches the backend through a cable of its
 * own, so one can be cut off while the other goes on. What is on the screen is read through the
 * page, and what is stored is read straight from the files. The tests share both devices and must
 * run in order, since the later ones work on the notes that the first one writes.
 */
import { existsSync } from "node:fs";
import path from "node:path";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import type { StoredDocument } from "#client/records/document_fields.ts";
import { ZibFieldSchema } from "#client/records/zib_fields.ts";
import { exchangedFields } from "#client/storage/documents/merging/document_merge.ts";
import type { Application } from "../application.ts";
import { press } from "../press.ts";
import { storedColumn } from "../stored_notes.ts";
import { Cable } from "./cable.ts";
import { startSignedInApplication } from "./signed_in_application.ts";
import { TestBackend } from "./test_backend.ts";

// What every window offers on its console.
declare function setDatabaseError(message: string): void;

/**
 * The page is not fixed: a restart opens a new window, and whoever goes on with the device has to
 * put that window here first.
 */
interface Device {
  application: Application;
  cable: Cable;
  page: Page;
}

/**
 * Keyed by the key that each field names itself, whatever name the field has in ZibFieldSchema.
 */
const zibSchema = Object.fromEntries(Object.values(ZibFieldSchema).map((field) => [field.key, field]));

let backend: TestBackend;
const devices: Device[] = [];
beforeAll(async () => {
  backend = await TestBackend.start();
  // One starts after the other, so the first entry is "here" in the tests and the second is
  // "there".
  for (let count = 0; count < 2; count++) devices.push(await startDevice());
});
afterAll(async () => {
  // Only devices that have started are in the list, so a failure halfway through the start still
  // stops what runs.
  for (const { application, cable } of devices) {
    await application.stop();
    cable.remove();
  }
  await backend?.stop();
});

/** Two of them share nothing but the backend. */
async function startDevice(): Promise<Device> {
  // The application is given the address of the cable and not of the backend; otherwise cutting
  // the cable would change nothing for it.
  const cable = await Cable.to(backend.url);
  const { application, page } = await startSignedInApplication(backend, cable.url);
  return { application, cable, page };
}

const databaseFile = ({ application }: Device) =>
  path.join(application.homeFolder, "kessaro", "kessaro-userA", "kessaro.db");

/** The notes on the disk, without what each device has for itself or computes again. */
function storedNotes(device: Device): StoredDocument[] {
  // The order by _id lets the lists of two devices be compared entry by entry.
  const docs = storedColumn<string>(databaseFile(device), "SELECT doc FROM quanta ORDER BY _id");
  return docs.map((doc) => exchangedFields(JSON.parse(doc), zibSchema));
}

function storedSchedulerIds(device: Device): unknown[] {
  return storedColumn(databaseFile(device), "SELECT _id FROM spaced_repetition_scheduler ORDER BY _id");
}

/**
 * Everything but letters, digits and underscores is dropped, so "one from here" is read as
 * "onefromhere".
 */
const lines = ({ page }: Device) =>
  page.locator("main .outline-line").evaluateAll((rows) => rows.map((row) => row.textContent.replace(/\W/g, "")));

/**
 * The text has to occur in one line only, as a click refuses several matches. End comes first, so
 * the keys go behind what is already there.
 */
async function writeAtTheEnd({ page }: Device, after: string, ...keys: string[]): Promise<void> {
  await page.locator("main .outline-text", { hasText: after }).click();
  await press(page, "End", ...keys);
}

test("two applications that write to the same notes, one of them offline, end with the same", async () => {
  const [here, there] = devices;
  await press(here.page, "Control+n", "shared notes", "Enter", "one", "Enter", "two", "Enter", "three");
  // On the second device this also waits until the new document has come over the backend.
  for (const { page } of devices) await page.locator("aside").getByText("shared notes").click({ timeout: 30_000 });
  await expect.poll(() => lines(there), { timeout: 30_000 }).toEqual(["one", "two", "three"]);

  there.cable.cut();
  await writeAtTheEnd(here, "one", " from here");
  await writeAtTheEnd(here, "three", "Enter", "four", "Tab");
  await writeAtTheEnd(there, "two", " from there", "Enter", "between");
  // Once the device itself says that it is offline, the lines of the other one are checked: they
  // must show nothing of what was written there.
  await there.page.getByRole("button", { name: "Not connected" }).waitFor();
  expect(await lines(here)).toEqual(["onefromhere", "two", "three", "four"]);
  // What was written offline survives that the application is killed.
  await expect.poll(() => storedNotes(there).map(({ key }) => key)).toContainEqual(["between"]);
  // The address is given again for the new process. The cable is still cut and is mended only
  // after the restart, so what gets merged can only come from the disk.
  await there.application.restart({ env: { KESSARO_BACKEND: there.cable.url } });
  there.page = await there.application.window();
  there.cable.mend();

  // Both changes survive: "between" stays behind the line after which it was written, and "four"
  // behind "three".
  const merged = ["onefromhere", "twofromthere", "between", "three", "four"];
  for (const device of devices) await expect.poll(() => lines(device), { timeout: 60_000 }).toEqual(merged);
  // Both sides are read anew at each attempt, because either database may still be changing.
  await vi.waitFor(() => expect(storedNotes(there)).toEqual(storedNotes(here)), { timeout: 30_000 });
  // The five lines and the document that holds them.
  expect(storedNotes(here)).toHaveLength(6);
  for (const { application, page } of devices) {
    await page.getByRole("button", { name: "Everything is synced" }).waitFor();
    expect(application.pageErrors).toEqual([]);
  }
});

test("a device whose database was put aside gets its notes again", async () => {
  const [, there] = devices;
  // Both are read while the database still exists, to compare with what comes back later.
  const before = storedNotes(there);
  const schedulerIds = storedSchedulerIds(there);
  await there.page.evaluate(() => setDatabaseError("test"));
  await there.page.getByText("Reloading does not help").click();
  await there.page.getByText("Delete local databases").click();
  await there.page.getByLabel("Please type Guest").fill("guest");
  await there.page.keyboard.press("Enter");
  await there.page.getByText("The old database was not erased").waitFor();
  // With no file left at this path, the notes found after the restart must have come from the
  // backend.
  expect(existsSync(databaseFile(there))).toBe(false);
  await there.application.restart({ env: { KESSARO_BACKEND: there.cable.url } });
  await vi.waitFor(() => expect(storedNotes(there)).toEqual(before), { timeout: 60_000 });
  // A scheduler of its own would take the place of the one that the user has set up, on all devices.
  await expect.poll(() => storedSchedulerIds(there)).toEqual(schedulerIds);
});

test("a note that one application has removed comes back from the trash of the other", async () => {
  const [here, there] = devices;
  // The test before has restarted this device without taking its new window.
  there.page = await there.application.window();
  await there.page.locator("aside").getByText("shared notes").click();
  await here.page.locator("main .outline-text", { hasText: "between" }).click();
  // The shortcut acts on the line with the focus, so the focus has to be there before the keys are
  // pressed.
  await here.page.locator(".outline-text:focus", { hasText: "between" }).waitFor();
  await press(here.page, "Control+Shift+Backspace");
  const ofBoth = () => Promise.all(devices.map(async (device) => (await lines(device)).includes("between")));
  await expect.poll(ofBoth, { timeout: 30_000 }).toEqual([false, false]);
  // Only the path is replaced; the origin stays that of the running window.
  await there.page.goto(new URL("/trash", there.page.url()).href);
  await there.page.locator("main").getByText("between").first().click();
  await there.page.getByRole("button", { name: "Restore 1 bullet" }).click();
  await here.page.locator("main .outline-text", { hasText: "between" }).waitFor({ timeout: 30_000 });
});

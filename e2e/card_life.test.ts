/*
 * Follows a deck of cards through practice, a kill, the passing of weeks and a failed answer,
 * comparing what the windows show with what stands in the database file. The three tests share one
 * application and run in order: the deck written in the first is paused and resumed in the second
 * and answered again in the third. Only the pages' clocks are moved ahead, so nothing has to wait
 * for a card to fall due.
 */
import path from "node:path";
import Database from "better-sqlite3";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { CardFields } from "#client/records/card_fields.ts";
import { Application } from "./application.ts";
import { press } from "./press.ts";
import { DAY_MS, setClockAhead } from "./shifted_clock.ts";
import { notesFolderIn, storedColumn } from "./stored_notes.ts";
import { withNotes, writeDocument } from "./written_notes.ts";

const NUM_CARDS = 20;

let application: Application;
beforeAll(async () => {
  application = await Application.start();
});
afterAll(() => application?.stop());

const databaseFile = () => path.join(notesFolderIn(application.homeFolder), "kessaro.db");

/**
 * Opens the way to the file afresh on every call, so a poll sees each answer as soon as it is
 * written.
 */
function storedCards(): CardFields[] {
  return storedColumn<string>(databaseFile(), "SELECT doc FROM cards").map((doc) => JSON.parse(doc));
}

const answeredCards = () => storedCards().filter(({ h }) => h?.length);
const countActive = () => storedCards().filter((card) => card.activeNextTime).length;
const open = (page: Page, name: string) => page.locator("aside").getByText(name).first().click();

test("a kill in the middle of practice leaves whole answers, and each of them counted", async () => {
  let page = await application.window();
  await page.locator("aside").waitFor();
  await writeDocument(page, "sums", ...Array.from({ length: NUM_CARDS }, (_, i) => `q${i}>>a`), "");
  await page.getByRole("button", { name: `Practice ${NUM_CARDS}` }).click();
  const question = page.locator(".queue-card .queue-question");
  // Nineteen of the twenty cards are answered. The one left over means there is always a next
  // question whose text the loop can wait for.
  for (let i = 0; i < NUM_CARDS - 1; i++) {
    // At i = 15 the first fifteen answers must have reached the file. The last four are given
    // without such a wait, so the kill may come before they are written, which is why at least 15
    // are expected afterwards.
    if (i === NUM_CARDS - 5) await expect.poll(() => answeredCards().length).toBe(i);
    const asked = await question.textContent();
    await press(page, "Space", "4");
    await expect.poll(() => question.textContent(), { interval: 5 }).not.toBe(asked);
  }
  await application.restart();

  page = await application.window();
  await page.locator("aside").waitFor();
  const answered = answeredCards();
  expect(answered.length).toBeGreaterThanOrEqual(NUM_CARDS - 5);
  for (const { h, lastRepetitionTime, nextTime } of answered) {
    // A whole answer has one entry in its history, that entry's date as the last repetition and a
    // next time more than a day away. An answer written by halves would break one of the three.
    expect([h!.length, lastRepetitionTime, nextTime > Date.now() + DAY_MS]).toEqual([1, h![0]!.date, true]);
  }
  await open(page, "Flashcards");
  // With the card the menu gets more entries.
  await page.locator(".queue-card .queue-question").waitFor();
  await page.locator("[data-queue-actions]").getByRole("button", { name: "More" }).click();
  await page.getByText("Streak and practice history").click();
  // The last answers may come from what the window had kept.
  const counted = page.getByRole("cell", { name: /\d+ answers/ }).first();
  // Both numbers are read again on each round and only their difference is judged, as the two may
  // still be growing after the restart.
  await expect.poll(async () => Number.parseInt(await counted.innerText(), 10) - answeredCards().length).toBe(0);
  await page.getByText("day so far").waitFor();
});

test("weeks later all are due in both windows, and a deck that is paused in one rests in the other", async () => {
  await application.openWindow();
  const [first, second] = [await application.window(), await application.window(1)];
  for (const page of [first, second]) {
    await open(page, "All notes");
    // Each window has a clock of its own, so it has to be moved in both.
    await setClockAhead(page, 20 * DAY_MS);
  }
  await open(second, "sums");
  await second.getByRole("button", { name: `Practice ${NUM_CARDS}` }).waitFor();
  await open(second, "Flashcards");
  await second.locator(".queue-card").waitFor();

  // The change is made in the first window only; the card vanishing from the second shows that it
  // got there without a reload.
  await withNotes(first, ["sums"], (deck) => deck.setDeckStatus("Paused"));
  await expect.poll(countActive).toBe(0);
  await second.locator(".queue-card").waitFor({ state: "detached" });
  await open(first, "sums");
  await first.getByRole("button", { name: "Paused" }).click();
  await first.getByRole("menuitemradio", { name: "Currently Studying" }).click();
  await expect.poll(countActive).toBe(NUM_CARDS);
  await second.locator(".queue-card").waitFor();
  expect(application.pageErrors).toEqual([]);
});

test("an answer for which no next time can be found is not lost in silence, and counts for nothing", async () => {
  // The application is ended first, so that the file is edited while nothing else uses it and the
  // changed setting is read at the next start.
  await application.kill("SIGTERM");
  const database = new Database(databaseFile());
  // Retention is a share of at most 1, so 1.5 leaves no interval that could be worked out.
  database.exec("UPDATE spaced_repetition_scheduler SET doc = json_set(doc, '$.targetRetention', 1.5)");
  database.close();
  await application.restart();
  const page = await application.window();
  await open(page, "All notes");
  await setClockAhead(page, 20 * DAY_MS);
  await open(page, "Flashcards");
  const question = page.locator(".queue-card .queue-question");
  // The cards and the question are noted before the answer, to show below that practice moves on
  // to another card while the stored ones stay exactly as they were.
  const [before, asked] = [storedCards(), await question.textContent()];

  await press(page, "Space", "3");
  await page.getByText("Your answer was not saved").waitFor();
  await page.getByText(/^0 of \d+ today/).waitFor();
  expect(await question.textContent()).not.toBe(asked);
  expect(storedCards()).toEqual(before);
});

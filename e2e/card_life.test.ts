import path from "node:path";
import Database from "better-sqlite3";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { CardFields } from "#client/records/card_fields.ts";
import { Application } from "./application.ts";
import { press } from "./press.ts";
import { setClockAhead } from "./shifted_clock.ts";
import { notesFolderIn } from "./stored_notes.ts";
import { withNotes, writeDocument } from "./written_notes.ts";

const DAY_MS = 86_400_000;
const NUM_CARDS = 20;

let application: Application;
beforeAll(async () => {
  application = await Application.start();
});
afterAll(() => application?.stop());

function storedCards(): CardFields[] {
  const database = new Database(path.join(notesFolderIn(application.homeFolder), "kessaro.db"), { readonly: true });
  try {
    return (database.prepare("SELECT doc FROM cards").pluck().all() as string[]).map((doc) => JSON.parse(doc));
  } finally {
    database.close();
  }
}

const answeredCards = () => storedCards().filter(({ h }) => h?.length);
const countActive = () => storedCards().filter((card) => card.activeNextTime).length;
const open = (page: Page, name: string) => page.locator("aside").getByText(name).first().click();
const goTo = (page: Page, address: string) => page.goto(new URL(address, page.url()).href);

test("a kill in the middle of practice leaves whole answers, and each of them counted", async () => {
  let page = await application.window();
  await page.locator("aside").waitFor();
  await writeDocument(page, "sums", ...Array.from({ length: NUM_CARDS }, (_, i) => `q${i}>>a`), "");
  await page.getByRole("button", { name: `Practise ${NUM_CARDS}` }).click();
  const question = page.locator(".queue-card .queue-question");
  for (let i = 0; i < NUM_CARDS - 1; i++) {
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
    expect([h!.length, lastRepetitionTime, nextTime > Date.now() + DAY_MS]).toEqual([1, h![0]!.date, true]);
  }
  await goTo(page, "/flashcards/streak");
  await page.getByRole("cell", { name: `${answered.length} cards` }).waitFor();
  await page.getByText("Days in a row: 1.").waitFor();
});

test("weeks later all are due in both windows, and a deck that is paused in one rests in the other", async () => {
  await application.startAgain();
  const [first, second] = [await application.window(), await application.window(1)];
  for (const page of [first, second]) {
    await open(page, "All notes");
    await setClockAhead(page, 20 * DAY_MS);
  }
  await open(second, "sums");
  await second.getByRole("button", { name: `Practise ${NUM_CARDS}` }).waitFor();
  await open(second, "Flashcards");
  await second.locator(".queue-card").waitFor();

  await withNotes(first, ["sums"], (deck) => deck.setDeckStatus("Paused"));
  await expect.poll(countActive).toBe(0);
  await second.locator(".queue-card").waitFor({ state: "detached" });
  await withNotes(first, ["sums"], (deck) => deck.setDeckStatus("Active"));
  await expect.poll(countActive).toBe(NUM_CARDS);
  await second.locator(".queue-card").waitFor();
  expect(application.pageErrors).toEqual([]);
});

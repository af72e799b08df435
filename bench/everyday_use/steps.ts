import { setTimeout as sleep } from "node:timers/promises";
import type { Database } from "better-sqlite3";
import type { Page } from "playwright-core";

/** What a person does in a window. */

const FIRST_START_TIMEOUT_MS = 30 * 60_000;

/** Answers once a letter typed into the first line is on screen. The very first start shows a list of documents instead. */
export async function openFirstLine(page: Page, name: string): Promise<void> {
  const line = page.locator(".outline-text").first();
  const entry = page.locator("aside").getByText(name);
  await line.or(entry).first().waitFor({ timeout: FIRST_START_TIMEOUT_MS });
  if (!(await line.isVisible())) await entry.click();
  await line.click();
  const before = await line.textContent();
  await page.keyboard.press("z");
  await page.waitForFunction((text) => document.querySelector(".outline-text")?.textContent !== text, before);
}

export async function openDocument(page: Page, name: string): Promise<void> {
  await page.locator("aside").getByText(name).click();
  await page.locator(".outline-title", { hasText: name }).waitFor();
  await page.locator(".outline-text").first().waitFor();
}

export async function openSearch(page: Page): Promise<void> {
  await page.keyboard.press("Control+p");
  await page.getByRole("textbox", { name: "Find a note" }).waitFor();
}

export async function openPractice(page: Page): Promise<void> {
  await page.locator("aside").getByText("Flashcards").click();
  await page.locator(".queue-question").waitFor();
}

/** Shows the back of the card, and says that it was known. */
export async function answerCard(page: Page): Promise<void> {
  for (const key of ["Space", "3"]) {
    await page.keyboard.press(key);
    await page.waitForTimeout(300);
  }
}

/** Waits for what the application does by itself. Answers how long it took from now on. */
export async function untilStored(database: Database, key: string, table: string): Promise<number> {
  const startedAt = Date.now();
  const row = database.prepare(`SELECT 1 FROM ${table} WHERE key = ?`);
  while (!row.get(key)) await sleep(100);
  return Date.now() - startedAt;
}

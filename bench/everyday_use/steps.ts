import { setTimeout as sleep } from "node:timers/promises";
import type { Database } from "better-sqlite3";
import type { Page } from "playwright-core";

/** What a person does in a window. */

const FIRST_START_TIMEOUT_MS = 30 * 60_000;

/** Answers once a letter typed into the first line is on screen. The very first start shows a list of documents instead. */
export async function openFirstLine(page: Page, name: string): Promise<void> {
  // The driver's own waits look only every half second, and its clicks wait for a page at rest. A person does neither.
  const placeOfLine = () => {
    const line = document.querySelector(".outline-text");
    const { x, y } = line?.getBoundingClientRect() ?? { x: 0, y: 0 };
    const isInReach = line?.contains(document.elementFromPoint(x + 2, y + 10));
    return isInReach ? { x: x + 2, y: y + 10, before: line!.textContent } : location.pathname === "/notes" && "list";
  };
  const look = async () =>
    (await page.waitForFunction(placeOfLine, null, { timeout: FIRST_START_TIMEOUT_MS })).jsonValue();
  let place = await look();
  if (place === "list") {
    await page.locator("aside").getByText(name).click({ timeout: FIRST_START_TIMEOUT_MS });
    await page.locator(".outline-text").first().waitFor();
    place = await look();
  }
  const { x, y, before } = place as Exclude<typeof place, string | false>;
  await page.mouse.click(x, y);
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

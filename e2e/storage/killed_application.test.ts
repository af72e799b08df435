import { readdirSync } from "node:fs";
import path from "node:path";
import Database from "better-sqlite3";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { CURRENT_KNOWLEDGE_BASE } from "#client/storage/ids/knowledge_base_forms.ts";
import { Application } from "../application.ts";
import { press } from "../press.ts";

/** A longer run: KESSARO_TEST_KILLS=200 */
const KILLS = Number(process.env.KESSARO_TEST_KILLS ?? 3);
const LINES = 10;

// What every window offers on its console.
declare function waitUntilChangesAreStored(reason: string): Promise<void>;
declare function Zib(knowledgeBaseId: string): {
  insert(document: object): Promise<unknown>;
  update(id: string, change: object): Promise<void>;
};
declare function tellStored(id: string): void;

let application: Application;
beforeAll(async () => {
  application = await Application.start();
});
afterAll(() => application?.stop());

/** Writes on until it is killed, and says what is safe. */
async function writeOn(page: Page, round: number): Promise<void> {
  await page.evaluate(
    async ([prefix, current]) => {
      const notes = Zib(current);
      for (let count = 0; ; count++) {
        const _id = `${prefix}.${count}`;
        await notes.insert({ _id, key: ["draft"], f: "a0" });
        await notes.update(_id, { $set: { key: ["done"] } });
        await waitUntilChangesAreStored("test");
        tellStored(_id);
      }
    },
    [`kill ${round}`, CURRENT_KNOWLEDGE_BASE],
  );
}

/** Each time many lines with one action. */
async function pasteOn(page: Page, round: number): Promise<void> {
  for (let count = 0; ; count++) {
    await page.evaluate(
      ([name, lines]) => {
        const clipboardData = new DataTransfer();
        clipboardData.setData(
          "text/plain",
          Array.from({ length: Number(lines) }, (_, line) => `${name} ${line}`).join("\n"),
        );
        document.activeElement!.dispatchEvent(
          new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }),
        );
      },
      [`paste ${round}.${count}`, String(LINES)],
    );
    await page.waitForTimeout(100);
    await press(page, "End", "Enter");
  }
}

function storedTexts(): Map<string, string> {
  const folder = path.join(application.homeFolder, "kessaro");
  const name = readdirSync(folder).find((entry) => entry.startsWith("kessaro-local"))!;
  const database = new Database(path.join(folder, name, "kessaro.db"), { readonly: true });
  const rows = database.prepare("SELECT _id, doc ->> '$.key[0]' AS text FROM quanta").all() as Record<string, string>[];
  expect(database.pragma("integrity_check", { simple: true })).toBe("ok");
  database.close();
  return new Map(rows.map(({ _id, text }) => [_id, text]));
}

test(
  "killed at any moment, the application has everything that it had called stored, and no action by half",
  async () => {
    const promised: string[] = [];
    for (let round = 0; round < KILLS; round++) {
      const page = await application.window();
      await page.exposeFunction("tellStored", (id: string) => void promised.push(id));
      await page.locator("aside [data-row]", { hasText: "New document" }).click();
      await expect.poll(() => page.locator(".outline-title").last().textContent()).toMatch(/^\W*$/);
      await press(page, `round ${round}`, "Enter");
      await page.locator(".outline-line").waitFor();
      const ignore = () => {};
      writeOn(page, round).catch(ignore);
      pasteOn(page, round).catch(ignore);
      await page.waitForTimeout(1000 + Math.random() * 2000);
      await application.restart();

      const texts = storedTexts();
      expect(promised.filter((id) => texts.get(id) !== "done")).toEqual([]);
      const counts: Record<string, number> = {};
      for (const text of texts.values()) {
        const paste = /^paste \S+/.exec(text)?.[0];
        if (paste) counts[paste] = (counts[paste] ?? 0) + 1;
      }
      expect(Object.entries(counts).filter(([, count]) => count !== LINES)).toEqual([]);
    }
    expect(promised.length).toBeGreaterThan(KILLS);
  },
  60_000 + KILLS * 15_000,
);

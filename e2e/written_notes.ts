import type { Page } from "playwright-core";
import { expect } from "vitest";
import type { ZibObject } from "#client/model/zib/zib_object.ts";

/** Until the caret is in a title that has no words yet. A document that is still loading has none either. */
export async function untilNewDocument(page: Page): Promise<void> {
  const titleWithCaret = page.locator(".outline-title:focus");
  await expect.poll(() => titleWithCaret.allTextContents()).toEqual([expect.stringMatching(/^\W*$/)]);
}

/** By the sidebar. */
export async function clickNewDocument(page: Page): Promise<void> {
  await page.locator("aside [data-row]", { hasText: "New document" }).click();
  await untilNewDocument(page);
}

/** The lines on screen, with two spaces for each level. Tables are none. */
export function indentedLines(page: Page): Promise<string[]> {
  return page.evaluate(() =>
    [...document.querySelectorAll<HTMLElement>(".outline-line:has(.outline-text)")].map((row) => {
      const text = row.querySelector(".outline-text")!.textContent.replace(/[\u200B\u2060\uFEFF]/g, "");
      return "  ".repeat(Number(row.style.getPropertyValue("--indent"))) + text;
    }),
  );
}

/** Begins a document and types its title and its lines. */
export async function writeDocument(page: Page, ...lines: string[]): Promise<void> {
  await page.keyboard.press("Control+n");
  await untilNewDocument(page);
  for (const [index, line] of lines.entries()) {
    if (index > 0) await page.keyboard.press("Enter");
    await page.keyboard.type(line);
  }
}

/**
 * Runs a function in the page with the notes that have exactly these texts, once search finds them. It is for setting up
 * what would take long by hand.
 */
export async function withNotes(page: Page, texts: string[], act: (...zibs: ZibObject[]) => unknown): Promise<void> {
  const idOf = async (text: string) => {
    const { search } = globalThis as unknown as { search: typeof import("#client/search/search.ts").search };
    return (await search(text, null)).find(({ q }) => q?.getKeyAsString() === text)?.q?._id;
  };
  const ids: (string | undefined)[] = [];
  for (const [index, text] of texts.entries()) {
    await expect.poll(async () => (ids[index] = await page.evaluate(idOf, text)), { message: text }).toBeDefined();
  }
  // A window that has just opened has it a moment later. As a text it could be asked only once: the policy of the page forbids the second time.
  await page.waitForFunction(() => "qa" in globalThis);
  await page.evaluate(`Promise.all(${JSON.stringify(ids)}.map(qa)).then((zibs) => (${act})(...zibs)).then(() => {})`);
}

/**
 * All fields of the notes in these documents, or in the one that has the focus. Without times and histories: what is taken away
 * leaves an empty entry, which tells other devices.
 */
export function storedNotes(page: Page, documentIds?: readonly string[]): Promise<Record<string, unknown>> {
  return page.evaluate(async (ids) => {
    const { currentFocusedDocument, qa } = globalThis as unknown as {
      currentFocusedDocument(): ZibObject;
      qa(id: string): Promise<ZibObject>;
    };
    const keep = (value: unknown): unknown => {
      if (typeof value !== "object" || !value) return Number(value) > 1e12 ? undefined : value || undefined;
      if (Array.isArray(value)) return value.map(keep);
      const entries = Object.entries(value)
        .map(([name, each]) => [name, /_history$|dup_key$|name_key$/.test(name) ? undefined : keep(each)])
        .filter(([, each]) => each !== undefined);
      return entries.length > 0 ? Object.fromEntries(entries) : undefined;
    };
    const documents = ids ? await Promise.all(ids.map(qa)) : [currentFocusedDocument()];
    const below = await Promise.all(documents.map((document) => document.allDescendantsAsync()));
    const zibs = [...documents, ...below.flat()];
    // A note that comes back gets another number.
    return Object.fromEntries(zibs.map((zib) => [zib._id, keep({ ...zib, x: undefined })]));
  }, documentIds);
}

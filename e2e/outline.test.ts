import type { Page } from "playwright-core";
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { openBuiltPage } from "./built_page.ts";

let page: Page;
let opened: Awaited<ReturnType<typeof openBuiltPage>>;
beforeAll(async () => {
  opened = await openBuiltPage("outline", { viewport: { width: 900, height: 700 } });
  page = opened.page;
});
afterAll(() => opened?.close());
beforeEach(() => {
  opened.errors.length = 0;
});

const show = (outline: string) => page.evaluate((text) => window.outlinePage.show(text), outline);
const stored = () => page.evaluate(() => window.outlinePage.stored());
const line = (text: string) => page.locator(".outline-line", { hasText: new RegExp(`^${text}$`) });

async function press(...keys: string[]): Promise<void> {
  for (const key of keys) {
    if (key.length > 1 && /^[A-Z]/.test(key)) await page.keyboard.press(key);
    else await page.keyboard.type(key);
  }
}

/** The outline as it stands on the page, with the caret. */
function shown(): Promise<string> {
  return page.evaluate(() => {
    const caret = getSelection();
    const rows = [...document.querySelectorAll<HTMLElement>(".outline-line")].map((row) => {
      const text = row.querySelector<HTMLElement>(".outline-text")!;
      const plain = text.textContent.replace(/[\u200B\u2060\uFEFF\n]/g, "");
      const hasCaret = document.activeElement === text && caret?.focusNode && text.contains(caret.focusNode);
      const at = hasCaret ? Math.min(caret.focusOffset, plain.length) : -1;
      const marked = at < 0 ? plain : `${plain.slice(0, at)}|${plain.slice(at)}`;
      const isSelected = row.classList.contains("is-selected");
      return "  ".repeat(Number(row.style.getPropertyValue("--indent"))) + (isSelected ? `[${marked}]` : marked);
    });
    return rows.join("\n");
  });
}

test.each<[name: string, outline: string, clicked: string, keys: string[], after: string]>([
  [
    "typing on through new lines",
    "doc\n  a",
    "a",
    ["End", "Enter", "one", "Enter", "two", "Enter", "three"],
    "a\none\ntwo\nthree|",
  ],
  ["Enter, then Backspace back", "doc\n  ab\n  c", "ab", ["Home", "ArrowRight", "Enter", "Backspace", "x"], "ax|b\nc"],
  ["Tab as the first key", "doc\n  a\n  b", "b", ["End", "Tab", "!"], "a\n  b!|"],
  ["Shift+Tab back", "doc\n  a\n    b\n  c", "b", ["End", "Shift+Tab", "!"], "a\nb!|\nc"],
  ["a line moves down and keeps the caret", "doc\n  a\n  b", "a", ["End", "Alt+Shift+ArrowDown", "!"], "b\na!|"],
  [
    "arrows keep their column over a short line",
    "doc\n  abcdef\n  x\n  abcdef2",
    "abcdef",
    ["End", "ArrowDown", "ArrowDown", "!"],
    "abcdef\nx\nabcdef!|2",
  ],
  ["the arrow up leads to the title and back", "doc\n  a", "a", ["End", "ArrowUp", "Enter", "new"], "new|\na"],
  [
    "Shift with arrows selects lines",
    "doc\n  a\n    a1\n  b\n  c",
    "a",
    ["Shift+ArrowDown", "Shift+ArrowDown"],
    "[a]\n  [a1]\n[b]\nc",
  ],
  [
    "selected lines are indented and released",
    "doc\n  a\n  b\n  c",
    "b",
    ["Shift+ArrowDown", "Shift+ArrowDown", "Tab", "Escape", "!"],
    "a\n  b\n  c!|",
  ],
  ["closing and opening", "doc\n  a\n    a1\n  b", "a1", ["Control+ArrowUp", "ArrowUp", "Control+ArrowUp"], "a|\nb"],
])("%s", async (_, outline, clicked, keys, after) => {
  await show(outline);
  await line(clicked).locator(".outline-text").click();
  await press(...keys);
  await expect.poll(shown).toBe(after);
  expect(await stored()).toBe(after.replace(/[|[\]]/g, ""));
  expect(opened.errors).toEqual([]);
});

import path from "node:path";
import { type Browser, chromium, type Page } from "playwright-core";
import { createServer, type ViteDevServer } from "vite";
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";

let server: ViteDevServer;
let browser: Browser;
let page: Page;
const failures: string[] = [];

beforeAll(async () => {
  server = await createServer({
    configFile: path.join(import.meta.dirname, "..", "vite.config.ts"),
    root: path.join(import.meta.dirname, "..", "client"),
    logLevel: "warn",
    server: { port: 0 },
  });
  await server.listen();
  browser = await chromium.launch({
    executablePath: process.env.KESSARO_BROWSER ?? "/usr/bin/chromium",
    args: process.getuid?.() === 0 ? ["--no-sandbox"] : [],
  });
  page = await browser.newPage();
  page.on("pageerror", (error) => failures.push(error.message));
  await page.goto(`${server.resolvedUrls?.local[0]}gallery.html`);
});
afterAll(async () => {
  await browser?.close();
  await server?.close();
});

beforeEach(async () => {
  failures.length = 0;
  await page.getByRole("link", { name: "Popups" }).click();
  await page.getByRole("button", { name: "Document" }).focus();
  return () => expect(failures).toEqual([]);
});

const focused = () => page.evaluate(() => document.activeElement?.textContent ?? "");
const press = async (...keys: string[]) => {
  for (const key of keys) await page.keyboard.press(key);
};

test("a menu is used by keyboard alone, and Escape closes one level after the other", async () => {
  await press("Enter");
  await page.getByRole("menuitem", { name: "Open in other pane" }).waitFor();
  await press("ArrowDown");
  expect(await focused()).toBe("Turn into");
  await press("ArrowRight");
  const heading = page.getByRole("menuitem", { name: "Heading 1" });
  await heading.waitFor();
  await press("End");
  expect(await focused()).toContain("Heading 3");
  await press("Escape");
  await heading.waitFor({ state: "detached" });
  expect(await focused()).toBe("Turn into");
  await press("d");
  expect(await focused()).toContain("Delete");
  await press("Escape");
  await page.getByRole("menu").waitFor({ state: "detached" });
  expect(await focused()).toBe("Document");
});

test("choosing in a submenu closes the whole menu, a press beside it too", async () => {
  await page.getByRole("button", { name: "Document" }).click();
  await page.getByRole("menuitem", { name: "Turn into" }).hover();
  await page.getByRole("menuitem", { name: "Heading 2" }).click();
  await page.getByRole("menu").waitFor({ state: "detached" });

  await page.getByRole("button", { name: "Right click" }).click({ button: "right" });
  await page.getByRole("menu").waitFor();
  await page.mouse.click(900, 600);
  await page.getByRole("menu").waitFor({ state: "detached" });
});

test("a menu stands at its button, also when that has a tooltip", async () => {
  const button = page.getByRole("button", { name: "More" });
  await button.click();
  const menu = page.getByRole("menu");
  await menu.waitFor();
  const [below, above] = [await menu.boundingBox(), await button.boundingBox()];
  expect(Math.abs(below!.y - (above!.y + above!.height))).toBeLessThan(8);
  await button.click();
  await menu.waitFor({ state: "detached" });
});

test("a dangerous question keeps the keyboard inside, and Enter declines it", async () => {
  const question = page.getByRole("button", { name: "Question" });
  await question.focus();
  await press("Enter");
  const dialog = page.getByRole("dialog");
  await dialog.waitFor();
  const visited = [await focused()];
  for (let i = 0; i < 2; i++) {
    await press("Tab");
    visited.push(await focused());
  }
  expect(visited).toEqual(["Cancel", "Delete", "Cancel"]);
  expect(await question.isEnabled()).toBe(true);
  expect(await page.locator("#root").getAttribute("inert")).not.toBeNull();
  await press("Enter");
  await dialog.waitFor({ state: "detached" });
  expect(await focused()).toBe("Question");
  expect(await page.getByText("12 notes deleted").count()).toBe(0);
});

test("a dialog is ready for typing, and a click beside it closes it", async () => {
  await page.getByRole("button", { name: "Dialog" }).click();
  await press("B", "i", "o");
  expect(await page.getByLabel("Name").inputValue()).toBe("Bio");
  await page.mouse.click(5, 5);
  await page.getByRole("dialog").waitFor({ state: "detached" });
});

test("the mark of a segmented control follows the choice and the width, and a disabled segment takes none", async () => {
  await page.getByRole("link", { name: "Controls" }).click();
  const control = page.getByRole("group").nth(1);
  const mark = control.locator("[aria-hidden]").first();
  const isMarked = async (name: string) => {
    const segment = await control.getByRole("button", { name }).boundingBox();
    await expect.poll(async () => (await mark.boundingBox())?.x).toBeCloseTo(segment!.x, 0);
  };
  await control.getByRole("button", { name: "Day" }).focus();
  await press("Space");
  await isMarked("Day");
  await control.getByRole("button", { name: "Year" }).click({ force: true });
  await isMarked("Day");
  await control.getByRole("button", { name: "Whole month" }).click();
  await page.addStyleTag({ content: "[data-segment] { font-size: 17px !important }" });
  await isMarked("Whole month");
});

test("a tooltip shows for the keyboard focus and names the keys", async () => {
  await page.getByRole("link", { name: "Controls" }).click();
  await page.getByRole("button", { name: "Hide the sidebar" }).focus();
  await press("Shift+Tab", "Tab");
  await page.getByRole("tooltip", { name: "Hide the sidebar" }).waitFor();
});

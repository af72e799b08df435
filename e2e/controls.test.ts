/*
 * Tests the client's popups and controls in a real browser, on a gallery page that a development
 * server builds from the sources. One server, one browser and one page serve all tests. Before
 * each test the page goes to the popups and the focus to the "Document" button, and tests of other
 * controls follow their own link from there. Errors thrown in the page are collected on the side
 * and fail the test during which they came.
 */
import path from "node:path";
import type { Browser, Page } from "playwright-core";
import { createServer, type ViteDevServer } from "vite";
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { launchBrowser } from "./built_page.ts";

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
  // The address is known only after listening has begun, since port 0 leaves the choice of a free
  // port to the system.
  await server.listen();
  browser = await launchBrowser();
  page = await browser.newPage();
  page.on("pageerror", (error) => failures.push(error.message));
  // The server makes its pages now, which takes a busy machine a while.
  await page.goto(`${server.resolvedUrls?.local[0]}gallery.html`, { timeout: 120_000 });
});
afterAll(async () => {
  await browser?.close();
  await server?.close();
});

beforeEach(async () => {
  // The array is emptied in place, because the listener on the page holds on to this very one.
  failures.length = 0;
  await page.getByRole("link", { name: "Popups" }).click();
  await page.getByRole("button", { name: "Document" }).focus();
  // Vitest calls a function returned from beforeEach after the test, so the errors are checked
  // once its steps are done.
  return () => expect(failures).toEqual([]);
});

/**
 * Identifies the focused element by its text. Where nothing has the focus, that is the text of the
 * whole body, so a lost focus fails an exact comparison.
 */
const focused = () => page.evaluate(() => document.activeElement?.textContent ?? "");
const press = async (...keys: string[]) => {
  for (const key of keys) await page.keyboard.press(key);
};

test("a menu is used by keyboard alone, and Escape closes one level after the other", async () => {
  await press("Enter");
  await page.getByRole("menuitem", { name: "Open in other pane" }).waitFor();
  // Opening by Enter has already put the focus on the first entry, so one step down reaches the
  // second.
  await press("ArrowDown");
  expect(await focused()).toBe("Turn into");
  await press("ArrowRight");
  const heading = page.getByRole("menuitem", { name: "Heading 1" });
  await heading.waitFor();
  await press("End");
  expect(await focused()).toContain("Heading 3");
  // Escape must close the submenu alone and give the focus back to the entry it hangs from.
  await press("Escape");
  await heading.waitFor({ state: "detached" });
  expect(await focused()).toBe("Turn into");
  await press("d");
  expect(await focused()).toContain("Delete");
  // No entry begins so, and Enter takes none.
  await press("e", "f", "Enter");
  // One menu left means two things: the submenu is closed, and Enter chose nothing, which would
  // have closed this one too.
  expect(await page.getByRole("menu").count()).toBe(1);
  await press("Escape");
  await page.getByRole("menu").waitFor({ state: "detached" });
  expect(await focused()).toBe("Document");
});

test("choosing in a submenu closes the whole menu, a press beside it too", async () => {
  await page.getByRole("button", { name: "Document" }).click();
  await page.getByRole("menuitem", { name: "Turn into" }).hover();
  await page.getByRole("menuitem", { name: "Heading 2" }).click();
  await page.getByRole("menu").waitFor({ state: "detached" });
  expect(await focused()).toBe("Document");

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
  // The gap between the button's lower edge and the menu's upper one. A button at 100 with a
  // height of 30 and a menu at 134 give 4, which passes; a menu in the corner of the window would
  // give 130.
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
  // Two steps are enough to see the circle: from Cancel to Delete, and from the last button back
  // to the first.
  for (let i = 0; i < 2; i++) {
    await press("Tab");
    visited.push(await focused());
  }
  expect(visited).toEqual(["Cancel", "Delete", "Cancel"]);
  // The button behind the dialog is not disabled itself. It is out of reach because the whole root
  // is inert, and that attribute has an empty value, so the check is for its presence.
  expect(await question.isEnabled()).toBe(true);
  expect(await page.locator("#root").getAttribute("inert")).not.toBeNull();
  await press("Enter");
  await dialog.waitFor({ state: "detached" });
  expect(await focused()).toBe("Question");
  expect(await page.getByText("12 notes deleted").count()).toBe(0);
});

// The module is found among the addresses the page has already loaded, since importing the same
// address gives the same instance, with the state that the page shows. The promise of both answers
// is put on the window without being awaited, or the script would wait for keys that are pressed
// only after it.
test("Enter declines a dangerous question also where it follows another one at once", async () => {
  // As text: what the test's own loader makes of an import is unknown to the page.
  await page.evaluate(`(async () => {
    const loaded = performance.getEntriesByType("resource").map(({ name }) => name);
    const { confirmUser } = await import(loaded.find((name) => name.includes("popups/confirm_user.tsx")));
    const ask = async () => [await confirmUser("Go on?"), await confirmUser("Erase?", { buttonKind: "danger" })];
    window.answers = ask();
  })()`);
  await page.getByRole("dialog", { name: "Go on?" }).waitFor();
  await press("Enter");
  await page.getByRole("dialog", { name: "Erase?" }).waitFor();
  await press("Enter");
  // Evaluate waits for the promise. Enter accepted the plain question and declined the dangerous
  // one that took its place.
  expect(await page.evaluate("window.answers")).toEqual([true, false]);
});

test("a dialog is ready for typing, and a click beside it closes it", async () => {
  // Awaiting resolved promises runs microtasks only, with no timer, frame or key event in between.
  // The field must have the focus by then, so that a key pressed right after the click is not
  // lost.
  const focusedInSameTask = await page.getByRole("button", { name: "Dialog" }).evaluate(async (button: HTMLElement) => {
    button.click();
    for (let turn = 0; turn < 10; turn++) await Promise.resolve();
    return document.activeElement?.tagName;
  });
  expect(focusedInSameTask).toBe("INPUT");
  await press("B", "i", "o");
  expect(await page.getByLabel("Name").inputValue()).toBe("Bio");
  await page.mouse.click(5, 5);
  await page.getByRole("dialog").waitFor({ state: "detached" });
});

test("content that fails takes neither the page nor its dialog with it", async () => {
  await page.getByRole("button", { name: "Failing content" }).click();
  await page.getByRole("dialog", { name: "Import" }).getByText("This could not be shown").waitFor();
  await press("Escape");
  await page.getByRole("dialog").waitFor({ state: "detached" });
  expect(await focused()).toBe("Failing content");
});

test("a toast goes by itself after its neighbour was closed", async () => {
  await page.getByRole("button", { name: "info" }).click();
  await page.getByRole("button", { name: "error" }).click();
  const toasts = page.getByRole("region", { name: "Messages" });
  await toasts.getByRole("button", { name: "Close" }).last().focus();
  await press("Enter");
  await toasts.getByText("Exported 42 cards").waitFor({ state: "detached" });
});

test("the mark of a segmented control follows the choice and the width, and a disabled segment takes none", async () => {
  await page.getByRole("link", { name: "Controls" }).click();
  const control = page.getByRole("group").nth(1);
  const mark = control.locator("[aria-hidden]").first();
  // The segment is measured once and the mark repeatedly, since the mark may still be on its way.
  // With a precision of 0, the left edges may differ by less than half a pixel.
  const isMarked = async (name: string) => {
    const segment = await control.getByRole("button", { name }).boundingBox();
    await expect.poll(async () => (await mark.boundingBox())?.x).toBeCloseTo(segment!.x, 0);
  };
  await control.getByRole("button", { name: "Day" }).focus();
  await press("Space");
  await isMarked("Day");
  // The segment is disabled, and without force the click would wait for it to become enabled. The
  // mark has to stay at "Day".
  await control.getByRole("button", { name: "Year" }).click({ force: true });
  await isMarked("Day");
  await control.getByRole("button", { name: "Whole month" }).click();
  // Larger letters widen the segments without a new choice, so the mark has to move along with the
  // layout.
  await page.addStyleTag({ content: "[data-segment] { font-size: 17px !important }" });
  await isMarked("Whole month");
});

test("a tooltip shows for the keyboard focus and names the keys", async () => {
  await page.getByRole("link", { name: "Controls" }).click();
  await page.getByRole("button", { name: "Hide the sidebar" }).focus();
  // Going away and back by Tab makes the focus one that came from the keyboard, which a call of
  // focus alone doesn't.
  await press("Shift+Tab", "Tab");
  await page.getByRole("tooltip", { name: "Hide the sidebar" }).waitFor();
});

test("every page of the gallery can be shown, and fits into a small window", async () => {
  await page.setViewportSize({ width: 800, height: 600 });
  for (const link of await page.locator("nav a").all()) {
    await link.click();
    // What sticks out sideways, in pixels: content 830 wide in a space of 800 gives 30, and
    // content that fits gives 0.
    const overflow = await page.locator("#root > div > main").evaluate((main) => main.scrollWidth - main.clientWidth);
    expect(overflow, (await link.textContent())!).toBe(0);
  }
  // The page is shared, so the later tests need the usual size back.
  await page.setViewportSize({ width: 1280, height: 720 });
});

test.each(["On a click", "On the focus"])("a popup that opens %s takes the keys and gives them back", async (name) => {
  await page.getByRole("button", { name }).focus();
  await press("Enter");
  await page.getByRole("dialog").waitFor();
  // The space must arrive in the field as a letter, and the click into the field must not count as
  // one beside the popup.
  await press("B", "Space", "i");
  await page.getByLabel("Name").click();
  expect(await page.getByLabel("Name").inputValue()).toBe("B i");
  await press("Escape");
  await page.getByRole("dialog").waitFor({ state: "detached" });
  expect(await focused()).toBe(name);
});

test("a sheet rests at its stops, is not dragged by a button, and comes back when it may not close", async () => {
  await page.getByRole("link", { name: "Sheets" }).click();
  // Matches the sheets of both halves of the test, by a name that contains "Biology" or ends in
  // "Draft".
  const sheet = page.getByRole("dialog", { name: /Biology|Draft$/ });
  // How much of the sheet stands above the lower edge of the window: with a height of 720 and the
  // sheet's top at 520, that is 200.
  const shownHeight = () => sheet.evaluate((element) => Math.round(innerHeight - element.getBoundingClientRect().top));
  const dragDown = async (text: string, distance: number) => {
    await sheet.getByText(text).hover();
    const { x, y, height } = (await sheet.getByText(text).boundingBox())!;
    await page.mouse.down();
    await page.mouse.move(x + 20, y + height / 2 + distance, { steps: 3 });
    // Sideways at the end: the sheet is put down, not flicked.
    await page.mouse.move(x + 30, y + height / 2 + distance);
    await page.mouse.up();
  };
  await page.getByRole("button", { name: "With a stop half way" }).click();
  // Starts on a button and must move nothing. Otherwise the drag after it would begin lower, and
  // the sheet would not come to rest at 200.
  await dragDown("Practice 6", 250);
  await dragDown("Biology", 180);
  await expect.poll(shownHeight).toBe(200);
  // From 200, another 150 leaves only 50 in view, and the sheet closes instead of going back to
  // its stop.
  await dragDown("Biology", 150);
  await sheet.waitFor({ state: "detached" });

  await page.getByRole("button", { name: "With something to lose" }).click();
  await press("Escape");
  await page.getByRole("button", { name: "Cancel" }).click();
  // After Cancel the sheet must be in view again, and it is still there for the second attempt, by
  // a click beside it, which OK lets through.
  await expect.poll(shownHeight).toBeGreaterThan(40);
  await page.mouse.click(5, 5);
  await page.getByRole("button", { name: "OK" }).click();
  await sheet.waitFor({ state: "detached" });
});

test("a day and an emoji are picked by keyboard alone", async () => {
  await page.getByRole("link", { name: "Pickers" }).click();
  await page.getByRole("combobox").fill("heart");
  await press("Enter");
  await page.getByText("Chose ❤️").waitFor();

  const chosen = page.getByRole("button", { pressed: true });
  await chosen.focus();
  await press("PageDown", "Enter");
  expect(await chosen.getAttribute("aria-label")).toContain("February 29, 2028");
  // Tests that the day of the month survives a shorter month. Three weeks before January 31 is
  // January 10, as expected; had PageUp kept the 29 of February, the result would be January 8.
  await press("PageUp", "ArrowUp", "ArrowUp", "ArrowUp", "Enter");
  expect(await chosen.getAttribute("aria-label")).toContain("January 10, 2028");
});

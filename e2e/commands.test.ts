import type { Page } from "playwright-core";
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { defaultKeysByPlace, type ShortcutActionId, shortcutActionIds } from "#client/editor/keys/default_keys.ts";
import { Application } from "./application.ts";
import { press } from "./press.ts";

let application: Application;
let page: Page;
beforeAll(async () => {
  application = await Application.start();
  page = await application.window();
  await page.getByRole("button", { name: "New document" }).first().waitFor();
});
afterAll(() => application?.stop());

beforeEach(async () => {
  await press(page, "Control+n");
  await newPage();
  await press(page, "document", "Enter");
});

const newPage = () =>
  expect.poll(() => page.locator(".outline-title:focus").allTextContents()).toEqual([expect.stringMatching(/^\W*$/)]);

/** Every line after its marks, as the user sees it. */
const lines = () =>
  page.locator(".outline-line").evaluateAll((rows) =>
    (rows as HTMLElement[]).map((row) => {
      const { heading, todo, highlight } = row.dataset;
      const look = [heading && `h${heading}`, todo, highlight, row.classList.contains("is-list-item") && "1."];
      const text = row
        .querySelector(".outline-text, .outline-portal-origin")!
        .textContent.replace(/[\u200B\u2060\uFEFF]/g, "");
      return [...look.filter(Boolean), text].join(" ");
    }),
  );

test("a command at the caret acts on the line, and what found it is never part of the text", async () => {
  await press(page, "title", "/h1", "Enter");
  await expect.poll(lines).toEqual(["h1 title"]);
  await press(page, "s", "Control+z", "Control+z");
  await expect.poll(lines).toEqual(["title"]);
  await press(page, "Control+Shift+z");
  await expect.poll(lines).toEqual(["h1 title"]);
});

test("categories lead to commands by arrow keys, and Escape leaves what was typed", async () => {
  await press(page, "one ", "/", "ArrowDown", "ArrowDown", "ArrowRight", "ArrowDown", "Enter");
  await expect.poll(lines).toEqual(["h2 one "]);
  await press(page, "/qu", "Escape", "Enter", "1/2");
  await expect.poll(lines).toEqual(["h2 one /qu", "1/2"]);
});

test("keys run commands on the line with the caret, and on all selected lines", async () => {
  await press(page, "one", "Control+Enter", "Enter", "two", "Control+Shift+7");
  await expect.poll(lines).toEqual(["open one", "open 1. two"]);
  await press(page, "Shift+ArrowUp", "Shift+ArrowUp", "Control+b", "Control+Shift+h");
  await expect.poll(lines).toEqual(["open Yellow one", "open Yellow 1. two"]);
  const ground = (element: Element) => getComputedStyle(element).backgroundColor;
  expect(await page.locator("[data-highlight] > .outline-text").first().evaluate(ground)).toMatch(/\d{2}/);
  await expect.poll(() => page.locator(".outline-text .mark-bold").allTextContents()).toEqual(["one", "two"]);
  await press(page, "Control+b");
  await expect.poll(() => page.locator(".outline-text .mark-bold").count()).toBe(0);
});

test("a question stands in front of the page while nothing is being written", async () => {
  await press(page, "card", "/reset", "Enter");
  const question = page.getByRole("dialog");
  await question.waitFor();
  await press(page, "Escape");
  await question.waitFor({ state: "detached" });
  await press(page, "s", "Enter", "next");
  await expect.poll(lines).toEqual(["cards", "next"]);
});

test("a reference shows what its note is called, leads there, and makes the note if there is none", async () => {
  await press(page, "see [[Mitochondria", "Enter", " and so on");
  await expect.poll(lines).toEqual(["see Mitochondria and so on"]);
  await page.locator(".reference").click();
  await expect.poll(() => page.locator(".outline-title").textContent()).toBe("Mitochondria");
  await page.locator(".outline-title").click();
  await press(page, "End", " (cells)", "Alt+ArrowLeft");
  await expect.poll(lines).toEqual(["see Mitochondria (cells) and so on"]);
});

test("a note becomes a tag or a portal at the caret", async () => {
  await press(page, "heart ", "##Organ", "Enter");
  await expect.poll(() => page.locator(".outline-tag").allTextContents()).toEqual(["Organ"]);
  await press(page, "Enter", "((Organ");
  await page.getByRole("option", { name: /Organ/ }).first().waitFor();
  await press(page, "Enter", "below");
  await expect.poll(lines).toEqual(["heart ", "", "Organ", "below"]);
});

test("a day is found by name and becomes a reference to its page", async () => {
  await press(page, "due !!tomorrow", "Enter", "!");
  await expect.poll(lines).toEqual([expect.stringMatching(/^due \w+ \d+\w+, \d{4}!$/)]);
});

test("selected words lead to a web address", async () => {
  await press(page, "see here", "Control+Shift+ArrowLeft", "Control+k", "a.example", "Enter");
  await expect.poll(() => page.locator(".mark-inline-link-url").allTextContents()).toEqual(["here"]);
  await press(page, "End", "!");
  await expect.poll(lines).toEqual(["see here!"]);
  expect(await page.locator(".mark-inline-link-url").allTextContents()).toEqual(["here"]);
  await page.context().grantPermissions(["clipboard-read", "clipboard-write"]);
  await page.evaluate(() => navigator.clipboard.writeText("https://b.example/"));
  await press(page, " or there", "Control+Shift+ArrowLeft", "Control+v", "End", ".");
  await expect.poll(lines).toEqual(["see here! or there."]);
  expect(await page.locator(".mark-inline-link-url").allTextContents()).toEqual(["here", "there"]);
});

test("selected words that become a cloze are the whole of it", async () => {
  await press(page, "made by mitochondria", "Control+Shift+ArrowLeft", "Control+Shift+c", "End", " in cells");
  await expect.poll(() => page.locator(".mark-cloze").allTextContents()).toEqual(["mitochondria"]);
  await expect.poll(lines).toEqual(["made by mitochondria in cells"]);
});

test("the palette finds commands for the line and for the window", async () => {
  await press(page, "one", "Control+Shift+p", "quote", "Enter");
  await expect.poll(() => page.locator(".is-quote").count()).toBe(1);
  await press(page, "!", "Control+Shift+p", "new doc", "Enter");
  await newPage();
});

test("a lecture is written without a pause: nothing is lost, and every word stays where it was typed", async () => {
  const browser = await page.context().newCDPSession(page);
  // The browser is behind the keys all the time.
  await browser.send("Emulation.setCPUThrottlingRate", { rate: 4 });
  await page.keyboard.type("The heart has four chambers::it pumps");
  await page.keyboard.press("Enter");
  await page.keyboard.type("left {{ventricle((which?))}} is thick");
  await page.keyboard.press("Enter");
  await page.keyboard.type("see [[Aorta");
  await page.keyboard.press("Enter");
  await page.keyboard.type(" and [[Vena cava]], both");
  await page.keyboard.press("Enter");
  await page.keyboard.type("tagged ##Vessel");
  await page.keyboard.press("Enter");
  await page.keyboard.type(" today");
  await page.keyboard.press("Enter");
  await page.keyboard.type("/h2");
  await page.keyboard.press("Enter");
  await page.keyboard.type("Flow in km/h");
  await page.keyboard.press("Enter");
  await page.keyboard.type("$$v$$ and so on");
  await browser.send("Emulation.setCPUThrottlingRate", { rate: 1 });
  await expect
    .poll(lines)
    .toEqual([
      "The heart has four chambers→it pumps",
      "left ventriclewhich? is thick",
      "see Aorta and Vena cava, both",
      "tagged today",
      "h2 Flow in km/h",
      expect.stringMatching(/^v.* and so on$/s),
    ]);
  await expect.poll(() => page.locator(".outline-tag").allTextContents()).toEqual(["Vessel"]);
});

test("selected words become a reference that still reads the same", async () => {
  await press(page, "the aorta", "Enter", "blood leaves by the main vessel", "Control+Shift+ArrowLeft");
  await press(page, "Control+/", "turn selection", "Enter");
  await page.getByRole("option", { name: "vessel" }).first().waitFor();
  await press(page, "Control+Backspace", "the aor");
  await page.getByRole("option", { name: "the aorta" }).first().waitFor();
  await press(page, "Enter", "!");
  await expect.poll(() => page.locator(".reference").allTextContents()).toEqual(["vessel"]);
  await expect.poll(lines).toEqual(["the aorta", "blood leaves by the main vessel!"]);
});

/** What has keys of its own as soon as it is there. */
const actionsOfComingFeatures: readonly ShortcutActionId[] = [
  // The window
  ...(["QuickAdd"] as const),
  ...(["DisableCustomCSS"] as const),
  ...(["OperatingSystemQuickAdd", "OperatingSystemFocus", "OpenTestRecorder"] as const),
  // In a browser, where tabs are the browser's
  ...(["AddNewTabBrowser", "CloseTabBrowser"] as const),
  // Sounds, films, pages and files beside the notes
  ...(["EmbedAudio", "EmbedVideo", "AddSource", "TurnIntoRightSideImage"] as const),
  ...(["HighlightReference", "HighlightNote", "CopyAsImageOrPlainText"] as const),
  ...(["IncreaseLearningPagePlaybackRate", "DecreaseLearningPagePlaybackRate"] as const),
  ...(["QueuePlayTTSFront", "QueuePlayTTSBack", "QueueTTSStop", "QueueHighlightKeyInformation"] as const),
  // Assistants
  ...(["ExplainSelectedText", "ToggleAiChat", "NewAiChat", "OpenAiTutorFullScreen"] as const),
  // Cards
  ...(["OpenFlashcardsHome", "OpenEditLaterQueue", "EditSrsData", "QueueAddTag"] as const),
  ...(["QueueDontImport"] as const),
  // Searches that follow the outline
  ...(["HierarchicalSearchOnlyConcepts", "HierarchicalSearchPinContext", "MoveToParent"] as const),
  ...(["ToggleDefaultDocument"] as const),
  // Drawings
  "ImageOcclusionToggleForceRevealOtherClozes",
  ...(Object.keys(defaultKeysByPlace.canvas) as ShortcutActionId[]),
];

test("every action can be called by a key, which the user can choose", async () => {
  await press(page, "F1");
  await page.getByRole("dialog").locator("[data-test=Bold]").waitFor();
  const offered = await page
    .getByRole("dialog")
    .locator("section [data-test]")
    .evaluateAll((rows) => (rows as HTMLElement[]).map((row) => row.dataset.test));
  await press(page, "Escape");
  const coming: ReadonlySet<string> = new Set(actionsOfComingFeatures);
  expect(shortcutActionIds.filter((action) => !offered.includes(action) && !coming.has(action))).toEqual([]);
  expect(
    offered.filter((action) => coming.has(action!)),
    "no longer coming, but there",
  ).toEqual([]);
});

/*
 * Types signs that also begin commands, links, tags or formulas into the running application, and
 * checks that the lines on the page and in its home folder hold the same characters. One
 * application and its first window serve the tests in turn, so the notes of earlier tests are
 * still stored in later ones. The last test closes that shared window and waits until the
 * application has no processes left, so it has to stay last.
 */
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { Application } from "./application.ts";
import { press } from "./press.ts";
import { storedTexts } from "./stored_notes.ts";
import { indentedLines, writeDocument } from "./written_notes.ts";

/**
 * Exists only in the page: functions handed to evaluate may call it, the process of the tests may
 * not.
 */
declare const currentFocusedDocument: () => ZibObject;

let application: Application;
let page: Page;
beforeAll(async () => {
  application = await Application.start();
  page = await application.window();
  await page.getByText("Write your first note").waitFor();
});
afterAll(() => application?.stop());

/**
 * Reads the home folder anew at each call, so it can be polled. Empty texts are dropped: a line
 * without words doesn't count.
 */
const stored = () => [...storedTexts(application.homeFolder).values()].filter(Boolean);

/** As people write them. */
const texts = Object.values({
  units: ["15 €/h", "max 4 g /d", "100 %/a", "-5 °C", "38,5 °C / 101.3 °F"],
  doses: ["0.5 mg/kg/d", "1-0-1-0", "NaCl 0,9 % 500 ml i.v.", "Ibuprofen 400 mg !"],
  prices: ["US$5/US$6", "5 $ or 6 $", "R$ 1.500,00"],
  dates: ["24. Dezember", "5.1.2027, 14:30", "12/24/2027"],
  paths: ["Logs are in /logs", "cd /", "in /data/", "~/notes/*.md", String.raw`C:\Users\Anna`],
  code: [
    "/* comment */",
    "// note",
    "print((a, b))",
    "$((1 + 2))",
    "if [[ -f x ]]; then",
    "x = [[]]",
    "y = x[[1]]",
    "a -> b",
  ],
  formulas: ["(a+b)/2", "((a + b) * c) / 2", "m = [[1, 2], [3, 4]]", "v = [[1, 2]]", "f'(x) = x^2", "|x| < 1"],
  names: ["Set/Reset", "Tel: N/A", "D'Artagnan & Söhne", "anna@example.com", "#1 of 3"],
  otherScripts: ["यह सही है!!", "你好，世界！", "مرحبا (بالعالم)", "Привет, «мир»!", "Καλημέρα;"],
  remarks: ["Fall risk !!", 'He said "No"!!', "full 100 %%", "bed /e/", "### Heading"],
}).flat();

test("lines hold what was typed, followed by Enter and by a click elsewhere", async () => {
  const textsOnPage = () =>
    page.evaluate(async () =>
      (await currentFocusedDocument().descendantsInViewSortedAsync()).map((zib) => zib.getKeyAsString()),
    );
  // The title takes the caret out of the line. Wherever the second click lands in the text, End
  // puts the caret behind it, or the Enter that follows would split the line.
  const clickElsewhere = async () => {
    await page.locator(".outline-title").click();
    await page.locator(".outline-line .outline-text").last().click();
    await press(page, "End");
  };
  // Each of the two rounds adds the 49 texts, a title and the line of links. Anna and Tom are
  // added once, though both rounds name them: 2 * (49 + 2) + 2 = 104 more.
  const before = stored().length;
  for (const leave of [() => {}, clickElsewhere]) {
    await writeDocument(page, "Signs", "");
    for (const text of texts) {
      await page.keyboard.type(text);
      await leave();
      await press(page, "Enter");
    }
    await page.keyboard.type("[[Anna]]/[[Tom]]");
    await expect.poll(textsOnPage).toEqual([...texts, "Anna/Tom"]);
  }
  // Nothing but the two notes was made for them.
  await expect.poll(() => stored().length).toBe(before + 2 * (texts.length + 2) + 2);
  expect(stored()).toEqual(expect.arrayContaining(["Anna", "Tom"]));
});

test.each(["NaCl 9 g /l", "Allergy !!", "x = [[", "Set ##"])(
  "“%s” is whole when its window closes with the caret behind it",
  async (text) => {
    await application.openWindow();
    const other = (await application.windows(2)).find((each) => each !== page)!;
    await writeDocument(other, "Last words", text);
    // Without a listener Playwright answers dialogs by itself. With this one a question before
    // closing stays open, and the close event awaited below doesn't come.
    other.on("dialog", () => {});
    const isClosed = other.waitForEvent("close");
    await other.close({ runBeforeUnload: true });
    await isClosed;
    expect(stored()).toContain(text);
  },
);

test("a command behind text is asked for behind a blank, and undo brings back what was typed for it", async () => {
  await writeDocument(page, "Infusions", "Ringer 42 ml /h1");
  const headings = page.locator(".outline-line[data-heading]");
  await press(page, "Enter");
  await expect.poll(() => headings.count()).toBe(1);
  await press(page, "Control+z");
  await expect.poll(() => headings.count()).toBe(0);
  await press(page, "Control+z");
  await expect.poll(() => indentedLines(page)).toEqual(["Ringer 42 ml /h1"]);
});

test("dollars stay where no formula was written, unless they are deleted", async () => {
  const popup = page.locator(".formula-field");
  await writeDocument(page, "Shell", "echo $$");
  // Enter in the empty field keeps the first dollars, Backspace deletes the second, and Escape
  // below keeps the third: "echo $$", then ", and " without them, then ", and $$".
  for (const key of ["Enter", "Backspace"]) {
    await popup.waitFor();
    await press(page, key);
    await popup.waitFor({ state: "detached" });
    await press(page, ", and $$");
  }
  await popup.waitFor();
  await press(page, "Escape");
  await expect.poll(() => indentedLines(page)).toEqual(["echo $$, and , and $$"]);
});

test("what was typed behind the sign of commands is whole after a crash, and when the window closes at once", async () => {
  await writeDocument(page, "Speeds", "Logs are in /logs", "/grid");
  await press(page, "Enter", "m/s");
  // Read while the application still runs, so this is what a crash at that moment would leave.
  await expect.poll(stored).toEqual(expect.arrayContaining(["m/s"]));
  await writeDocument(page, "Places", "See /var");
  await expect.poll(stored).toEqual(expect.arrayContaining(["See /var"]));
  await press(page, "Escape", "Enter", "/logs");
  page.on("dialog", () => {});
  await page.close({ runBeforeUnload: true });
  await expect.poll(() => application.processes()).toEqual([]);
  expect(stored()).toEqual(expect.arrayContaining(["/logs"]));
});

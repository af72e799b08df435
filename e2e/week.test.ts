/*
 * Plays a week of learning in one application: a lecture is written down and rearranged, its cards
 * are practised, and on each of six more days the application restarts with its clock moved ahead.
 * The tests are one story and need their order, since later ones look for words that earlier ones
 * typed, such as "in 1665" or the question of each day. The helpers at the end write, read, drag
 * and practise through the keyboard, the mouse and the clipboard.
 */
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { Application } from "./application.ts";
import { press } from "./press.ts";
import { DAY_MS, moveToDay, setClockAhead } from "./shifted_clock.ts";

let application: Application;
/**
 * Set anew after each restart, before a helper is called: the helpers read this variable and would
 * otherwise act on a window that is gone.
 */
let page: Page;
beforeAll(async () => {
  application = await Application.start();
  page = await application.window();
});
afterAll(() => application?.stop());

/** Line by line; an indented line is a level deeper. What follows "[[" or "##" is chosen from the list with Enter; stars stand for Ctrl+B. */
const lecture = `
/h1 The cell
  Every living thing is made of cells
  Robert Hooke saw them first, in cork
  Which instrument did Hooke use?>>A microscope
  Smallest cells::Bacteria
  see [[History of biology]] for more
/h1 Parts
  Nucleus
    Keeps the DNA
    What surrounds the nucleus?>>Two membranes
  Mitochondria
    Powerhouse of the cell>>Mitochondria
    They have {{DNA of their own}}
    inherited from the mother
  Ribosomes
    build proteins
    read the messenger RNA
  Membrane
    lets water through
    What is it made of?>>Lipids
/h1 Energy
  Sugar and oxygen become water and carbon dioxide
  The currency is called {{ATP}}
  Plants also make sugar
    in chloroplasts
    from light
/h1 Division
  Phases of mitosis>>
    Prophase
    Metaphase
    Anaphase
    Telophase
  Cells that do not divide
    nerve cells
    muscle cells
  How many cells come out of meiosis?>>Four
/h1 For next week
  Read chapter 3 ##school
  Ask about *viruses* again
  Bring the drawings
  /todo Buy a microscope
`;

/** As a person copies it out. */
const written = lecture
  .trim()
  .replace(/ ##\w+|\/h1 |[[\]{}*]|>>$/gm, "")
  .replace("/todo", "[ ]")
  .replace(/>>|::/g, " → ");

test("day 1: forty lines with ten cards", async () => {
  await page.getByText("Write your first note").waitFor();
  await press(page, "Control+n");
  await page.getByText("and write").waitFor();
  await press(page, "Biology of the cell", "Enter");
  await writeOutline(lecture);
  // Six lines with ">>", two with braces, and one with "::" that asks in both directions: 6 + 2 +
  // 2 = 10.
  await page.getByRole("button", { name: "Practice 10" }).waitFor();
  const texts = (selector: string) => page.locator(selector).allTextContents();
  await expect.poll(() => texts(".outline-text .mark-bold")).toEqual(["viruses"]);
  await expect.poll(() => texts(".outline-tag")).toEqual(["school"]);
  await expect.poll(() => texts(".outline-line[data-todo] .outline-text")).toEqual(["Buy a microscope"]);
  // In the expected text "Smallest cells::Bacteria" has an arrow, but "Phases of mitosis>>" has
  // none, since signs at the end of a line go before the others are replaced. The "[ ]" of the
  // task is put in after the brackets of links are removed, or it would be lost with them.
  await expect.poll(() => outlineText()).toBe(written);
});

test("day 1: lines find another order in two windows, and twenty steps are undone and redone", async () => {
  await application.openWindow();
  const second = await application.window(1);
  await second.locator("aside").getByText("Biology of the cell").click();
  // It opens where it was read last.
  await second.locator(".outline-text:focus").waitFor();
  await press(second, "Control+Home");
  await second.getByText("Robert Hooke saw").click();
  await press(second, "End", " in 1665");

  // The edit has to arrive from the second window first, so that the lines are moved in a document
  // that already holds it.
  await expect.poll(() => outlineText()).toContain("in cork in 1665");
  await page.getByText("How many cells").click();
  const [up, down] = ["Alt+Shift+ArrowUp", "Alt+Shift+ArrowDown"];
  // Eight keys that move or indent and one drag are fewer than the twenty steps undone below. In
  // between the text only has to differ; after as many steps forward it has to be the same again,
  // in both windows.
  await press(page, up, up, "Shift+Tab", up, down, "Escape", "Shift+Tab", "Tab", up);
  await dragLine("Plants also make sugar", "Sugar and oxygen");
  const restructured = await outlineText();
  for (let step = 0; step < 20; step++) await press(page, "Control+z");
  await expect.poll(() => outlineText()).not.toBe(restructured);
  for (let step = 0; step < 20; step++) await press(page, "Control+Shift+z");
  await expect.poll(() => outlineText()).toBe(restructured);
  await expect.poll(() => outlineText(second)).toBe(restructured);
  await second.close();
});

test("day 1: the cards are practised, two of them after a wrong answer", async () => {
  await page.getByRole("button", { name: "Practice 10" }).click();
  // The first two cards get "1", the rest "3". Wrong answers don't raise the number at the end: of
  // ten cards one is left for later, and nine are done.
  await practise(["1", "1"]);
  await page.getByRole("heading", { name: "Done: 9 cards" }).waitFor();
  // The other direction of a card whose answer was just seen.
  await page.getByText("Left for later: 1").waitFor();
});

test.for([1, 2, 3, 4, 5, 6])(
  "%i days later: the day's page, the goal reached, and one more day in a row",
  async (day) => {
    await application.restart({ signal: "SIGTERM" });
    page = await application.window();
    // The distance is given from the first day, not from the day before: on day 3 the clock below
    // is 3 * DAY_MS ahead.
    await moveToDay(page, day);
    await page.locator("aside").getByText("Biology of the cell").waitFor();
    // The worker counts what is due by its own clock.
    await setClockAhead(page, day * DAY_MS);
    await page.locator("aside").getByText("Today").click();
    await expect.poll(() => page.locator(".outline-title").textContent()).toContain(dateOfDay(day));
    await page.locator("aside [aria-current]", { hasText: "Today" }).waitFor();
    // With a card a day, something is due on each.
    await press(page, `Which day is it?>>number ${day}`, "Enter");
    await page.getByText("1 card, 1 due").waitFor();
    await page.locator("aside").getByText("Flashcards").click();
    await page.getByText(/^0 of \d+ today/).waitFor();
    await practise();
    // The first day was practised too, so day 1 makes two in a row and day 6 makes seven.
    await page.getByText(`${day + 1} days in a row`).waitFor();
    await expect
      .poll(() => page.locator("aside [data-row]", { hasText: "Flashcards" }).textContent())
      .toBe("Flashcards");
    // Whoever ends the application from outside does not wait for that.
    await page.evaluate(`waitUntilChangesAreStored("test")`);
  },
);

test("the day before stands below the page of a day, and is searched like a page of its own", async () => {
  await page.locator("aside").getByText("Today").click();
  const dayBefore = page.getByRole("region", { name: /^Earlier/ }).first();
  // The clock still stands at day 6, so the first earlier page is that of day 5, with its "number
  // 5". The caret has to be in it before Ctrl+F, for the search to count there.
  await dayBefore.locator(".outline-text").first().click();
  await press(page, "Control+f", "number 5");
  await expect.poll(() => dayBefore.locator("[data-num-matches]").textContent()).toBe("1 of 1");
  await press(page, "Escape");
});

test("the first day's lines are found again, and those of the other days", async () => {
  await press(page, "Control+p", "hooke cork");
  await page.getByRole("option", { name: /in cork in 1665/ }).waitFor();
  await press(page, "Enter");
  await page.locator(".outline-text", { hasText: "in cork in 1665" }).waitFor();
  await press(page, "Control+p", "which day");
  await expect.poll(() => page.getByRole("option", { name: /Which day is it/ }).count()).toBe(6);
  expect(application.pageErrors).toEqual([]);
});

/** Answers what is due with "good" after these first grades, and goes on through everything between the cards. */
async function practise(grades: string[] = []): Promise<void> {
  const good = page.locator("[data-grade=GOOD]");
  const goOn = page.getByRole("button", { name: /^Show Answer|^Next card/ });
  // Each round presses at most one key, chosen by what is on screen at that moment. Only a heading
  // that begins with "Done" or "Nothing is due" ends the loop; with anything else it goes on until
  // the test runs out of time.
  for (;;) {
    // Takes the grades out of the given array one by one; once it is empty, each further card gets
    // "3".
    if (await good.isVisible()) await press(page, grades.shift() ?? "3");
    else if (await goOn.isVisible()) await press(page, "Space");
    else {
      // What stands in place of a card. The keys would lead away from the last one.
      const title = (await page.locator("main section > h1").allTextContents()).join();
      if (/^Done|^Nothing is due/.test(title)) return;
      if (title) await press(page, "Space");
    }
    // Gives the page time to change, or the next round could press a key for what it has already
    // answered.
    await page.waitForTimeout(100);
  }
}

/**
 * At two at night on March 11 the four hours lead back to March 10, so day 2 is "March 12". Past
 * the end of a month, setDate goes on into the next.
 */
function dateOfDay(day: number): string {
  const date = new Date();
  // The page of a day lasts until four at night.
  date.setHours(date.getHours() - 4);
  date.setDate(date.getDate() + day);
  return date.toLocaleDateString("en", { month: "long", day: "numeric" });
}

/** The whole document as it comes out of the clipboard. */
async function outlineText(window = page): Promise<string> {
  // The browser gives the clipboard only to a page that has the focus.
  await window.bringToFront();
  // Emptied first, so that the poll below can't take an earlier copy for this one. A document
  // without text would therefore never pass it.
  await window.evaluate(() => navigator.clipboard.writeText(""));
  await press(window, "Control+a", "Control+a", "Control+c", "Escape");
  // The keys that copy wait behind the edits before them.
  let copied = "";
  await expect.poll(async () => (copied = await window.evaluate(() => navigator.clipboard.readText()))).not.toBe("");
  // Four spaces for a level become two before the bullets go: "    - Nucleus" turns into "  -
  // Nucleus" and then "  Nucleus", the form in which the lecture is written.
  return copied
    .replaceAll("    ", "  ")
    .replace(/^( *)- /gm, "$1")
    .replace(/ +$/gm, "")
    .trim();
}

/** By its bullet, to behind another line. */
async function dragLine(text: string, other: string): Promise<void> {
  const bulletOf = async (line: string) => {
    const bullet = page.locator(".outline-line", { hasText: line }).locator(".outline-bullet");
    const { x, y, width, height } = (await bullet.boundingBox())!;
    return [x + width / 2, y + height / 2];
  };
  const [fromX, fromY] = await bulletOf(text);
  await page.mouse.move(fromX, fromY);
  await page.mouse.down();
  // Measured once the button is down, so it holds even if the lines shift when one is picked up.
  // Eight pixels below the middle of the bullet mean behind that line, and the steps give the page
  // several moves to follow.
  const [toX, toY] = await bulletOf(other);
  await page.mouse.move(toX, toY + 8, { steps: 5 });
  await page.mouse.up();
}

async function writeOutline(text: string): Promise<void> {
  const { keyboard } = page;
  // The level at which the caret stands; the loops press Tab or Shift+Tab until it is that of the
  // line. After "Phases of mitosis>>" it is raised from 1 to 2 without a key, so "Prophase" with
  // its four spaces needs no Tab.
  let level = 0;
  for (const [number, line] of text.trim().split("\n").entries()) {
    // "  Read chapter 3 ##school" gives two spaces, no command, "Read chapter 3 " and "##school".
    const [, spaces, command, written, end] = /^( *)(\/\S+ )?(.*?)(##\S+)?$/.exec(line)!;
    if (number > 0) await keyboard.press("Enter");
    for (; level < spaces.length / 2; level++) await keyboard.press("Tab");
    for (; level > spaces.length / 2; level--) await keyboard.press("Shift+Tab");
    if (command) await press(page, command.trim(), "Enter");
    // "Ask about *viruses* again" has three parts, with Ctrl+B before the second and the third:
    // bold on, then off.
    for (const [part, words] of written.split("*").entries()) {
      if (part > 0) await keyboard.press("Control+b");
      await keyboard.type(words);
    }
    if (end) await press(page, end, "Enter");
    // The next line is the first part of the answer.
    if (written.endsWith(">>")) level++;
  }
}

/*
 * Follows courses and their calendar through one application, from making a course to practising
 * its cards. The tests build on one another and need their order: the course of the first is
 * renamed in a later one, and the last finds it under its final name. The tests of events start in
 * the calendar that the first of them opened, at the week where the one before stopped. Undo, a
 * restart and a reload check that changes can be taken back or are really kept.
 */
import type { Locator, Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { Application } from "./application.ts";
import { reload } from "./reload.ts";
import { withNotes, writeDocument } from "./written_notes.ts";

// What every window offers on its console.
declare const waitUntilChangesAreStored: (reason: string) => Promise<void>;

/**
 * Both are set before the first test, and the page once more after the restart there, so the tests
 * should read the variable and not keep an old page.
 */
let application: Application;
let page: Page;

beforeAll(async () => {
  application = await Application.start();
  page = await application.window();
});
afterAll(() => application?.stop());

const addLecture = async (topic: string) => {
  await page.getByRole("button", { name: "Add", exact: true }).click();
  await page.getByRole("menuitem", { name: "New lecture" }).click();
  await page.getByLabel("Topic").fill(topic);
  await page.keyboard.press("Enter");
  // Waiting for the entry in the list makes sure that one lecture is there before the next is
  // begun, which keeps their order.
  await page.locator("li").getByText(topic).first().waitFor();
};

test("a course is made by hand, takes a file to its lecture, and has its page again after a restart", async () => {
  await page.getByRole("button", { name: "New document or folder" }).click();
  await page.getByRole("menuitem", { name: "New course" }).click();
  await page.getByRole("dialog").getByRole("textbox").fill("Cell biology");
  await page.keyboard.press("Enter");
  await addLecture("What makes a cell");
  await addLecture("Membrane transport");
  // The first line of a PDF is all the file has; the test is about where it is put, not about its
  // pages.
  const buffer = Buffer.from("%PDF-1.4\n");
  await page.setInputFiles("[data-test=course-files]", {
    name: "lec 2 pumps.pdf",
    mimeType: "application/pdf",
    buffer,
  });
  // The file is expected at the second lecture. Its name shares the number 2 with that place, but
  // no word with the topic.
  const second = page.getByRole("listitem").filter({ hasText: "Membrane transport" }).first();
  const slides = second.getByText("lec 2 pumps");
  await slides.waitFor();
  await page.keyboard.press("Control+z");
  // Searches the whole page and not just the lecture, so undo must remove the file altogether and
  // not move it elsewhere in the course.
  await page.getByText("lec 2 pumps").waitFor({ state: "detached" });
  await page.keyboard.press("Control+Shift+z");
  await slides.waitFor();
  // Nothing in the course has cards yet, so an exam is on its lectures.
  await page.getByRole("button", { name: "Add", exact: true }).click();
  await page.getByRole("menuitem", { name: "New exam" }).click();
  await page.getByRole("button", { name: "Get Started" }).click();
  await page.getByRole("button", { name: "Continue" }).click();
  await page.getByText("Which lectures are on this exam?").waitFor();
  await page.getByRole("checkbox", { name: "Membrane transport" }).waitFor();
  await page.getByRole("dialog").getByRole("button", { name: "Close" }).click();
  // Restarting before the changes are stored could lose the latest of them, and the test would
  // then fail for the wrong reason.
  await page.evaluate(() => waitUntilChangesAreStored("test"));

  await application.restart();
  page = await application.window();
  await page.locator("aside").getByText("Courses").click();
  await page.locator("main").getByRole("button", { name: "Cell biology", exact: true }).click();
  // The earlier locators belong to the window that is gone, so the lecture is looked up anew.
  const again = page.getByRole("listitem").filter({ hasText: "Membrane transport" }).first();
  await again.getByText("lec 2 pumps").waitFor();
});

test("an event that was deleted in the calendar comes back there with the keys for undo, and by the message", async () => {
  await page.locator("aside").getByText("Courses").click();
  await page.getByRole("button", { name: "Calendar", exact: true }).click();
  await page.getByRole("button", { name: "New event", exact: true }).click();
  await page.getByLabel("Title").waitFor();
  // Of a double click, the second press falls beside the dialog.
  await page.mouse.down({ clickCount: 2 });
  await page.mouse.up({ clickCount: 2 });
  await page.getByLabel("Title").fill("Dentist");
  await page.keyboard.press("Enter");
  const event = page.getByRole("main").getByRole("button", { name: "Dentist" });
  const undo = page.getByRole("button", { name: "Undo" });
  // Both ways start from the same state, because the first brings the event back before the second
  // deletes it again.
  for (const takeBack of [() => page.keyboard.press("Control+z"), () => undo.click()]) {
    await event.click();
    await page.getByRole("button", { name: "Delete" }).click();
    await undo.waitFor();
    await takeBack();
    await event.waitFor();
  }
});

test("a weekly event ends with the one at which somebody has it repeat no more", async () => {
  const repeat = async (how: string) => {
    await page.getByLabel("Repeats").click();
    // The words may also stand elsewhere on the page, as in the field itself, so the last match is
    // taken, which is the entry of the list just opened.
    await page.getByText(how).last().click();
  };
  await page.getByRole("button", { name: "New event", exact: true }).click();
  await page.getByLabel("Title").fill("Yoga");
  await repeat("Every week");
  await page.getByRole("button", { name: "Add", exact: true }).click();
  const yoga = page.getByRole("main").getByRole("button", { name: "Yoga" });
  await yoga.waitFor();
  const turn = (name: string) => page.getByRole("button", { name, exact: true }).click();
  // With the weeks counted from the first event, the repetition is ended in week 2. Week 3 must
  // then be empty, while week 2 and week 1 still have theirs, and the test ends in the week where
  // it began.
  await turn("Later");
  await yoga.click();
  await repeat("Does not repeat");
  await page.getByRole("button", { name: "Save" }).click();
  await turn("Later");
  await yoga.waitFor({ state: "detached" });
  await turn("Earlier");
  await yoga.waitFor();
  await turn("Earlier");
  await yoga.waitFor();
});

// Changes the event in its second week and deletes it in the third. The first week must keep the
// old name and hour, and the second must keep the change after the deletion.
test("who changes or deletes one day of a weekly event leaves alone what has been", async () => {
  const turn = (name: string) => page.getByRole("button", { name, exact: true }).click();
  const choir = page.getByRole("main").getByRole("button", { name: "Choir" });
  // From nine o'clock on: above the hours stand more rows in some weeks than in others.
  const topOf = async (place: Locator) => (await place.boundingBox())!.y;
  // The distance from the line of nine o'clock, so that it can be compared across weeks. It grows
  // when the event moves to ten.
  const heightOfChoir = async () => (await topOf(choir)) - (await topOf(page.getByText("9 AM", { exact: true })));
  await page.getByRole("button", { name: "New event", exact: true }).click();
  await page.getByLabel("Title").fill("Choir");
  await page.getByLabel("From").fill("9:00");
  await page.getByLabel("Repeats").click();
  await page.getByText("Every week").last().click();
  await turn("Add");
  await choir.waitFor();
  const atNine = await heightOfChoir();
  await turn("Later");
  await choir.click();
  await page.getByLabel("Day", { exact: true }).fill("tomorrow");
  // The field, which reads its words when it is left, still has the caret.
  await page.keyboard.press("Escape");
  // The question whether to discard comes although the day was still being typed. After it the
  // event opens unchanged for the real edit.
  await turn("Discard");
  await choir.click();
  await page.getByLabel("Title").pressSequentially(": Bach");
  await page.getByLabel("From").fill("10:00");
  const notes = page.getByRole("region", { name: "Notes" });
  await notes.locator("[tabindex='0']").pressSequentially("bring a pencil");
  await turn("Save");
  await expect.poll(heightOfChoir).toBeGreaterThan(atNine);
  expect(await choir.textContent()).toContain("Choir: Bach");
  await turn("Earlier");
  await expect.poll(heightOfChoir).toBe(atNine);
  expect(await choir.textContent()).not.toContain("Bach");
  // Two weeks on from the first is the third. The changed name and the notes must have carried
  // over to it, since the edit was made in the second.
  await turn("Later");
  await turn("Later");
  await choir.click();
  // The caret doesn't go back to the notes once they are read.
  await notes.getByText("bring a pencil").waitFor();
  expect(await page.locator(":focus").getAttribute("aria-label")).toBe("Title");
  await turn("Delete");
  await page.getByText("“Choir: Bach” ends before").waitFor();
  await choir.waitFor({ state: "detached" });
  // Back in the second week, the last one before the end that the deletion set.
  await turn("Earlier");
  await choir.waitFor();
});

test("who swaps or leaves out one day of an event has all others still", async () => {
  const press = (name: string) => page.getByRole("button", { name, exact: true }).click();
  const shifts = page.getByRole("main").getByRole("button", { name: "Night shift" });
  // Left edges in steps of ten pixels, so that an event and the column it stands in compare as
  // equal despite a small inset.
  const leftEdges = (buttons: Locator) =>
    buttons.evaluateAll((found) => found.map((button) => Math.round(button.getBoundingClientRect().left / 10)));
  // Turns positions into days of the month. The first column is January 4, 2027, a Monday, so
  // events in the columns 0, 1, 2 and 3 give 4, 5, 6 and 7. An event that matches no column would
  // give 3.
  const days = async () => {
    const columns = await leftEdges(page.getByRole("button", { name: /^New event on/ }));
    return (await leftEdges(shifts)).map((left) => 4 + columns.indexOf(left));
  };
  const typeDay = async (day: string) => {
    await page.getByLabel("Day", { exact: true }).fill(day);
    // Leaving the field makes it read the typed day.
    await page.keyboard.press("Tab");
  };
  await press("New event");
  await page.getByLabel("Title").fill("Night shift");
  await typeDay("2027-01-04");
  await page.getByLabel("Repeats").click();
  await page.getByText("Every day").last().click();
  await page.getByLabel("Until").fill("2027-01-07");
  await press("Add");
  await expect.poll(days).toEqual([4, 5, 6, 7]);
  // The third shift is that of the 6th. Moved to the 9th without repeating, it leaves a gap in the
  // series and stands alone: 4, 5, 7, 9.
  await shifts.nth(2).click();
  await typeDay("2027-01-09");
  await page.getByLabel("Repeats").click();
  await page.getByText("Does not repeat").last().click();
  await press("Save");
  await expect.poll(days).toEqual([4, 5, 7, 9]);
  await page.getByText("“Night shift” stays on its other days.").waitFor();
  // One undo must reverse both halves, the gap and the single event.
  await page.keyboard.press("Control+z");
  await expect.poll(days).toEqual([4, 5, 6, 7]);
  await shifts.first().click();
  // The day typed here must not matter for leaving out: the shift that was opened, on the 4th,
  // goes, and the one on the 5th stays.
  await typeDay("2027-01-05");
  await press("Leave out this day");
  await expect.poll(days).toEqual([5, 6, 7]);
});

test("an event comes back each year, also one that was on the last day of each month before", async () => {
  const press = (name: string) => page.getByRole("main").getByRole("button", { name, exact: true }).click();
  const fair = page.getByRole("main").getByRole("button", { name: "Fair" });
  const repeat = async (how: string) => {
    await page.getByLabel("Repeats").click();
    await page.getByText(how).last().click();
  };
  await press("New event");
  await page.getByLabel("Title").fill("Fair");
  await page.getByLabel("Day", { exact: true }).fill("2027-01-31");
  await repeat("Every month");
  await page.getByRole("button", { name: "Add", exact: true }).click();
  await fair.waitFor();
  await press("Month");
  // From January to February, which has no 31st. The event must show there all the same, on the
  // last day.
  await press("Later");
  // Two separate saves on the February event: the first gives it another hour, the second makes it
  // yearly. The last match is taken, as the month may also show days of the one before.
  for (const change of [() => page.getByLabel("From").fill("8:00"), () => repeat("Every year")]) {
    await fair.last().click();
    await change();
    await page.getByRole("button", { name: "Save" }).click();
    await page.getByLabel("Title").waitFor({ state: "detached" });
  }
  // March must be empty, because the event no longer comes monthly. Eleven more steps lead from
  // March 2027 to February 2028, where the yearly one is due.
  await press("Later");
  await fair.waitFor({ state: "detached" });
  for (let month = 0; month < 11; month++) await press("Later");
  await fair.waitFor();
});

test("the name of a course counts also when a key leads away while it is typed", async () => {
  const name = page.getByLabel("Name of the course");
  const openCourse = async (title: string) => {
    await page.locator("aside").getByText("Courses").click();
    await page.locator("main").getByRole("button", { name: title, exact: true }).click();
  };
  await openCourse("Cell biology");
  await name.fill("Botany");
  // The key leaves the page while the caret is still in the field. That the list then has a course
  // "Botany" shows that the name was stored on the way out.
  await page.keyboard.press("Alt+ArrowLeft");
  await name.waitFor({ state: "detached" });
  await openCourse("Botany");
  await name.fill("Zoology");
  // The reload comes right after the typing, with nothing in between that would leave the field.
  await reload(page);
  await expect.poll(() => name.inputValue()).toBe("Zoology");
});

test("the cards of a course are practised from its page, and no others", async () => {
  await writeDocument(page, "Elsewhere", "Capital of France>>Paris");
  await writeDocument(page, "Chapter 1", "Membrane>>fat", "Nucleus>>DNA");
  // Puts the chapter with its two cards under the course, while "Elsewhere" stays outside with its
  // one.
  await withNotes(page, ["Chapter 1", "Zoology"], (chapter, course) => chapter!.setParent(course!));
  await page.locator("aside").getByText("Courses").click();
  await page.locator("main").getByRole("button", { name: "Zoology", exact: true }).click();
  // The sidebar counts all three cards, which also shows that they have been taken in before
  // studying begins. From the course's page, only its own two may be due.
  await page
    .locator("aside")
    .getByRole("button", { name: /^Flashcards/ })
    .getByText("3", { exact: true })
    .waitFor();
  await page.getByRole("button", { name: "Study", exact: true }).click();
  await page.getByRole("dialog").getByText("2 cards due").click();
  await page.getByText("0 of 2").waitFor();
});

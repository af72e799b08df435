/*
 * Walks through the exam wizard twice: for a single document, and for chosen documents of a
 * folder. The tests share one application and fetch its window themselves. `answerTheRest` takes
 * over once a date is chosen and stops at the summary, where the test confirms the schedule. Later
 * steps check what the exam leads to: its button, the notice about falling behind, changing it and
 * removing it.
 */
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { Application } from "./application.ts";
import { press } from "./press.ts";
import { reload } from "./reload.ts";
import { withNotes, writeDocument } from "./written_notes.ts";

let application: Application;
beforeAll(async () => {
  application = await Application.start();
});
afterAll(() => application?.stop());

const wizardOf = (page: Page) => page.getByRole("dialog", { name: "Exam setup" });
const goOnIn = (page: Page) => wizardOf(page).locator('[data-test="Exam Wizard Continue"]');

/** From the date to the last question. */
async function answerTheRest(page: Page): Promise<void> {
  // The first click leaves the question of the date. From then on the words of a question are
  // awaited before Continue is clicked, so that no click is spent on the question before.
  await goOnIn(page).click();
  for (const words of [
    "Are you still learning",
    "tuned for exam day",
    "once more before the exam?",
    "Recommended",
    "Stay on track",
    "On which days",
    "Ensure mastery?",
  ]) {
    await wizardOf(page).getByText(words).waitFor();
    // The chart belongs to this question alone. `missToday` puts the day back as it was, so the
    // schedule that is confirmed later is not changed by it.
    if (words === "Recommended") await missToday(page);
    await goOnIn(page).click();
  }
}

/** In the chart: nothing is left to do today, and it is again once the day is not missed any more. */
async function missToday(page: Page): Promise<void> {
  const today = wizardOf(page).getByRole("group").getByRole("button").first();
  // The label is kept before the first click, because the second click has to bring back exactly
  // this text and not merely remove "missed".
  const label = await today.getAttribute("aria-label");
  await today.click();
  await expect.poll(() => today.getAttribute("aria-label")).toMatch(/: missed$/);
  await today.click();
  await expect.poll(() => today.getAttribute("aria-label")).toBe(label);
}

test("an exam is set up question by question, has its part of the day, and is removed again", async () => {
  const page = await application.window();
  const wizard = wizardOf(page);
  const open = async () => {
    // Clicking the title first puts the focus there, so the command is given for the whole
    // document whatever had the focus before.
    await page.locator(".outline-title").click();
    await press(page, "Control+/", "Set Exam Date", "Enter");
  };
  // Twelve cards are followed by an empty line, which is where the caret stays and where "/exam"
  // is typed.
  await writeDocument(page, "Biology", ...Array.from({ length: 12 }, (_, index) => `Question ${index}>>Answer`), "");
  await page.getByRole("button", { name: "Practice 12" }).waitFor();
  // The caret is in an empty line: its document is meant.
  await press(page, "/exam", "Enter");
  await wizard.getByText("Ace your exam.").waitFor();
  await press(page, "Enter");
  await wizard.getByText("When is your exam?").waitFor();
  await press(page, "ArrowDown", "Enter");
  await wizard.getByText("days from now").waitFor();
  // With a date chosen, Escape asks before it leaves. Keep Editing has to return to the same
  // question, since `answerTheRest` starts with Continue on the date. On the very first page,
  // further down, Escape closes the wizard without asking.
  await press(page, "Escape");
  await page.getByText("Leave exam setup?").waitFor();
  await page.getByRole("button", { name: "Keep Editing" }).click();
  await answerTheRest(page);
  await wizard.getByRole("button", { name: "Confirm Schedule" }).click();
  await wizard.waitFor({ state: "detached" });

  await page.getByRole("button", { name: /Exam in \d+ days/ }).waitFor();

  // Somebody who can do one card a day is behind.
  await withNotes(page, ["Biology"], (deck) => {
    // Spreading the old configuration keeps the date and the other answers. Only the daily range
    // shrinks to 1 through 1, at which twelve cards would take twelve days.
    const config = deck!.getExamConfigOrThrow();
    return deck!.setExamConfig({ ...config, dailyGoalRangeMin: 1, dailyGoalRangeMax: 1 });
  });
  await reload(page);
  await page.getByText("You're falling behind for Biology").waitFor();
  await page.getByRole("button", { name: "Review options" }).click();
  await page.getByRole("button", { name: /^Apply/ }).waitFor();
  await page.getByRole("button", { name: /^Apply/ }).click();
  await page.getByText("You're falling behind").waitFor({ state: "detached" });

  // For a document that has an exam the wizard opens with Update Schedule. After the removal it
  // begins with "Ace your exam." again, which shows that the exam is really gone.
  await open();
  await wizard.getByRole("button", { name: "Update Schedule" }).waitFor();
  await wizard.getByRole("button", { name: "Remove Exam Date" }).click();
  await page.locator('[data-test="confirm-accept"]').click();
  await wizard.waitFor({ state: "detached" });
  await open();
  await wizard.getByText("Ace your exam.").waitFor();
  await press(page, "Escape");
  await wizard.waitFor({ state: "detached" });
  expect(application.pageErrors).toEqual([]);
});

test("an exam on some documents of a folder is a deck of its own", async () => {
  const page = await application.window();
  const wizard = wizardOf(page);
  const goOn = goOnIn(page);
  await writeDocument(page, "Course", "on genes");
  // Tab makes the new line a child and Shift+Tab goes back out. The result is "on genes" with the
  // DNA card below it, and "on cells" beside it with the other card.
  await press(page, "Enter", "Tab", "What is DNA>>A molecule", "Enter", "Shift+Tab", "on cells", "Enter", "Tab");
  await press(page, "Smallest living thing>>The cell", "Enter");
  await page.getByRole("button", { name: "Practice 2" }).waitFor();
  // Both lines become documents, since the wizard is about to offer the documents of the folder
  // for selection.
  await withNotes(page, ["on genes", "on cells"], (...zibs) => Promise.all(zibs.map((zib) => zib.setIsDocument(true))));
  await page.locator(".outline-title").click();
  await press(page, "Control+/", "Set Exam Date", "Enter");
  await wizard.getByText("Ace your exam.").waitFor();
  await goOn.click();
  await wizard.getByText("Select Specific Documents").click();
  await goOn.click();
  // Unchecking "on cells" leaves "on genes", the selection that is looked up again at the end.
  await wizard.getByLabel("on cells").uncheck();
  await goOn.click();
  await wizard.getByLabel("Name your exam").fill("Midterm");
  await press(page, "Enter");
  await wizard.getByText("When is your exam?").waitFor();
  // PageDown moves the date on by a month, hence "Exam in 1 month" below.
  await press(page, "PageDown", "Enter");
  await answerTheRest(page);
  await wizard.getByText("Midterm").waitFor();
  await wizard.getByRole("button", { name: "Confirm Schedule" }).click();
  await wizard.waitFor({ state: "detached" });
  await page.getByRole("button", { name: /Midterm in \d+ days/ }).waitFor();
  // It opens as a page. Its own lines are one step further.
  await withNotes(page, ["Midterm"], (exam) => exam.zoomIntoZib());
  await page.getByRole("heading", { name: "Midterm" }).waitFor();
  await page.getByText("Exam in 1 month").waitFor();
  // Who changes its documents begins with those that it is on.
  await page.getByRole("button", { name: "Change the exam…" }).click();
  // The step to the parent element limits the search to the Content section, so that the Edit
  // button of another section is not clicked.
  await wizard.getByText("Content", { exact: true }).locator("..").getByRole("button", { name: "Edit" }).click();
  // The first box is polled because its state may arrive after the list does. Once it is checked,
  // the second can be read a single time.
  await expect.poll(() => wizard.getByLabel("on genes").isChecked()).toBe(true);
  expect(await wizard.getByLabel("on cells").isChecked()).toBe(false);
  await wizard.getByRole("button", { name: "Close" }).click();
  await wizard.waitFor({ state: "detached" });
  await page.getByRole("button", { name: "Open as a document" }).click();
  await page.locator(".outline-title").getByText("Midterm").waitFor();
  expect(application.pageErrors).toEqual([]);
});

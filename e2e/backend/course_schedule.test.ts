/*
 * Follows one course from its syllabus to the homework: the schedule is imported and changed,
 * shared material and files come in, a quiz and an exam are prepared, and a learning session is
 * ended. What a model would answer is set with backend.reply before the step that asks for it. The
 * tests share one application and build on each other: the first makes the course "BIO 1 Biology",
 * and the exam preparation needs the "Chapter 1" that the quiz test has written.
 */
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { Application } from "../application.ts";
import { press } from "../press.ts";
import { withNotes, writeDocument } from "../written_notes.ts";
import { writtenPdf } from "../written_pdf.ts";
import { startSignedInApplication } from "./signed_in_application.ts";
import { TestBackend } from "./test_backend.ts";

let backend: TestBackend;
let application: Application;
let page: Page;

beforeAll(async () => {
  backend = await TestBackend.start();
  ({ application, page } = await startSignedInApplication(backend));
});
afterAll(async () => {
  await application?.stop();
  await backend?.stop();
});

/**
 * Dates of the next year lie ahead on whatever day the tests run.
 */
const nextYear = new Date().getFullYear() + 1;
/**
 * Only the day of the exam differs between two schedules: "11-12" becomes 12 November of next
 * year. Title and kind stay the same, so the application can see that it is the same exam.
 */
const scheduleWith = (dueDate: string) => {
  const coverage = { startsAfterExam: null, fromDate: null, toDate: null };
  const exam = { title: "Midterm", evidence: "Midterm", kind: "exam", dueDate: `${nextYear}-${dueDate}`, coverage };
  const biology = { title: "Biology", days: ["fri"], startTime: "9:00", endTime: "10:15" };
  const term = { termStartDate: `${nextYear}-11-01`, termEndDate: `${nextYear}-12-17` };
  return JSON.stringify({ todos: [exam], weeklyClasses: [biology], ...term });
};

const addToCalendar = async () => {
  await page.getByRole("button", { name: "Add to the calendar" }).click();
  // While the dialog is open it would stand in the way of the next clicks.
  await page.getByText("What we found").waitFor({ state: "detached" });
};

test("a syllabus becomes a course with its classes, and the exam that another schedule has moved stays one", async () => {
  backend.reply("extract_class_todos", scheduleWith("11-12"));
  await page.getByRole("button", { name: "New document or folder" }).last().click();
  await page.getByRole("menuitem", { name: "New course" }).click();
  // In the way of an old editor: the ä is one byte, and "12." is no number of a list.
  const buffer = Buffer.from("BIO 1 Biology\n12. M\xe4rz", "latin1");
  await page.setInputFiles("[data-test=syllabus-file]", { name: "Syllabus.txt", mimeType: "text/plain", buffer });
  await page.getByRole("button", { name: "Create", exact: true }).click();
  await addToCalendar();
  // The request must hold the text as it was written. Read as UTF-8, the single byte would have
  // come out as a replacement character instead of the ä.
  expect(backend.calls("extract_class_todos")[0]!.body.args.text).toContain("BIO 1 Biology\n12. März");
  // The class meets each Friday from the start of November to the middle of December, so there is
  // more than one lecture.
  await page.getByRole("main").getByText("L2", { exact: true }).waitFor();

  // The same exam, now 13 days later.
  backend.reply("extract_class_todos", scheduleWith("11-25"));
  // In a small window the schedule has a view of its own, and a large one shows it beside the lectures.
  await page.setViewportSize({ width: 1000, height: 700 });
  await page.getByRole("button", { name: "Import schedule" }).click();
  await page.getByRole("button", { name: "Paste the text" }).click();
  await page.getByRole("dialog").getByRole("textbox").fill("Midterm on 25 November");
  // What was pasted is there again after a wrong key.
  await page.keyboard.press("Escape");
  await page.setViewportSize({ width: 1440, height: 900 });
  await page.getByRole("button", { name: "Import schedule" }).click();
  await page.getByRole("button", { name: "Paste the text" }).click();
  // Nothing is filled in this time, so there is something to read only if the pasted text was
  // kept.
  await page.getByRole("button", { name: "Read it" }).click();
  await addToCalendar();
  const exams = page.locator("aside").getByRole("button", { name: "Midterm" });
  // The list has to consist of exactly one entry, so an exam that stands there twice, on the old
  // and the new day, fails as well. It is polled because the sidebar follows the change a little
  // later.
  const isOn = (day: string) =>
    expect.poll(() => exams.allInnerTexts()).toEqual([expect.stringContaining(`${day}, ${nextYear}`)]);
  await isOn("Nov 25");
  // A single undo has to bring back the old date, and a single redo the new one.
  await page.keyboard.press("Control+z");
  await isOn("Nov 12");
  await page.keyboard.press("Control+Shift+z");
  await isOn("Nov 25");
});

test("what classmates have shared goes into the course", async () => {
  const section = { sectionId: "s1", title: "Membranes", outlineText: ["# Membranes", "- They let water through"] };
  // The second section has neither an id nor a text, and the outline has to open in spite of it.
  const outline = { title: "Membranes", sections: [section, { title: "no section" }] };
  const lectures = [{ _id: "l1", title: "Cells", items: [{ itemType: "outline", itemId: "o1", title: "Membranes" }] }];
  const record = { _id: "class1", institutionId: "school1", className: "Biology", courseCode: "BIO 1" };
  // These replies go before the lists of the backend, where the class has no such lecture.
  backend.reply("GET /api/platform/classes/:id", { data: { ...record, lectures } });
  backend.reply("GET /api/platform/classes/shared_learning_outlines/:id", { data: outline });
  const main = page.getByRole("main");
  // Its syllabus has led to the class already.
  for (const entry of ["Leave the class", "Join a class…"]) {
    // The menu may be opened before its entry is there, so it is closed and opened again until the
    // entry appears. The class is left first, because only then can it be joined by hand.
    await expect
      .poll(async () => {
        await page.getByRole("button", { name: "Add", exact: true }).click();
        const item = page.getByRole("menuitem", { name: entry });
        // The count is taken at once, without waiting, so a missing entry leads to the next
        // attempt. After the click the poll gets the true that ends it.
        if ((await item.count()) > 0) return item.click().then(() => true);
        await page.keyboard.press("Escape");
        return false;
      })
      .toBe(true);
  }
  await page.getByLabel("Find your class").fill("Biol");
  await page.getByRole("dialog").getByRole("button", { name: "BIO 1 Biology" }).click();
  await main.getByRole("button", { name: "Membranes" }).click();
  await page.getByRole("dialog").getByRole("button", { name: "Save" }).click();
  await page.getByRole("article").getByText("They let water through").waitFor();
});

test("a file goes into the course, and its plan to the class, once", async () => {
  const main = page.getByRole("main");
  await page.locator("aside").getByText("Courses").click();
  await main.getByRole("button", { name: "BIO 1 Biology", exact: true }).click();
  const buffer = await writtenPdf(["Osmosis moves water."]);
  await page.setInputFiles("[data-test=course-files]", { name: "Osmosis.pdf", mimeType: "application/pdf", buffer });
  const share = page.getByRole("dialog").getByRole("button", { name: "Share with the class" });
  await share.click();
  // The question goes away after the answer; only then are the calls looked at.
  await share.waitFor({ state: "detached" });
  const shared = backend.calls("/api/platform/classes/class1/shared_learning_outlines");
  // A list with one title proves both that the plan has arrived at this class and that it was sent
  // only once.
  expect(shared.map(({ body }) => body.sections[0].title)).toEqual(["Osmosis moves water"]);
  // With its plan it gets a title of its own.
  const file = main.locator("[draggable]", { hasText: "Cell Biology" });
  await file.hover();
  await file.getByRole("button", { name: "Move to a lecture" }).click();
  // The entry is there but disabled, so the same plan cannot be shared a second time.
  await expect.poll(() => page.getByRole("menuitem", { name: "Shared with the class" }).isDisabled()).toBe(true);
  await page.keyboard.press("Escape");
});

/** Quizzes and lessons hide the sidebar. */
async function openCourses(): Promise<void> {
  const showSidebar = page.getByRole("button", { name: "Show sidebar" });
  // This looks without waiting, so nothing happens when the sidebar is already shown.
  if (await showSidebar.isVisible()) await showSidebar.click();
  await page.locator("aside").getByText("Courses").click();
}

test("what was missed for an exam is asked in a quiz, where the course can do without a question", async () => {
  // The ">>" parts the question from its answer and makes the line a flashcard.
  await writeDocument(page, "Chapter 1", "Who saw the nucleus?>>Brown");
  await withNotes(page, ["Chapter 1", "BIO 1 Biology"], async (deck, course) => {
    // The deck is put under the course, so that its missed card belongs to what the course
    // reviews. The exam date of next year makes it a deck with an exam ahead.
    await deck!.setParent(course!);
    const [Deck, examDate] = ["de", "e"] as any[];
    await deck!.setPowerupPropertyAsEnum(Deck, examDate, `${new Date().getFullYear() + 1}-06-01` as never);
  });
  await page.locator("aside").getByText("Flashcards").click();
  await page.locator(".queue-card").waitFor();
  // The answer is shown and then rated with the lowest key, which is what makes the question a
  // missed one.
  await press(page, "Space", "1");
  await openCourses();
  const review = page.getByRole("main").getByRole("button", { name: "Review" });
  await review.click();
  await page.getByText("1 of 1").waitFor();
  // A function, so that each use sees the calls made up to then: the first quiz is at the start of
  // the list and the latest at its end.
  const asked = () => backend.calls("make_practice_exam").map(({ body }) => body.args);
  // The missed card is sent to the model as one line, with a dash between question and answer.
  expect(asked()[0].outline).toContain("Who saw the nucleus? – Brown");

  backend.reply("course_scope_categories", { names: { noul: 0.9 } });
  // Used twice, before and after the undo, so that leaving out is shown to work again once it was
  // taken back.
  const leaveOut = async () => {
    await page.getByRole("button", { name: "Don’t need to know this for my course" }).click();
    await page.getByRole("menuitem", { name: "Names of people" }).click();
    await page.getByText("Quizzes won’t ask about: Names of people").waitFor();
  };
  await leaveOut();
  // It was the only question: the results have come, and it can still be taken back.
  await page.getByText("Accuracy").waitFor();
  await page.getByRole("button", { name: "Undo", exact: true }).click();
  await leaveOut();
  await openCourses();
  await review.click();
  // The choice is more than a filter on the device: the request for the next quiz has to tell the
  // model what not to ask. It is polled because the request follows the click.
  await expect.poll(() => asked().at(-1).course_rules).toContain("who discovered");
});

test("before an exam the tutor asks what it covers, and the exam keeps the answer", async () => {
  await openCourses();
  await page.getByRole("main").getByRole("button", { name: "Exam prep" }).click();
  const popup = page.getByRole("dialog");
  await popup.getByText("Which of these will").waitFor();
  const file = popup.getByRole("checkbox").first();
  // One file is ticked, and one is what the exam must cover at the end.
  await file.check();
  await popup.getByRole("button", { name: "Ask me about it" }).click();
  // Its appearance shows that the answer was taken, so the notes can be looked at now.
  await page.getByRole("button", { name: "Create Practice Exam" }).waitFor();
  // "Chapter 1" is the document that got its exam date in the quiz test. Its sources are read from
  // the notes themselves and not from the page, and any number but one fails the test.
  await withNotes(page, ["Chapter 1"], async (exam) => {
    const covered = await exam!.getSourcesAsync();
    if (covered.length !== 1) throw new Error(`The exam covers ${covered.length} files.`);
  });
});

test("a learning session is ended from its page also when its homework was deleted", async () => {
  const main = page.getByRole("main");
  // Leaves behind what the test before may still have open.
  await page.keyboard.press("Escape");
  await openCourses();
  await main.getByRole("button", { name: "BIO 1 Biology", exact: true }).last().click();
  await page.getByRole("button", { name: "Add", exact: true }).click();
  await page.getByRole("menuitem", { name: "New task" }).click();
  await page.getByLabel("What needs to be done").fill("Essay");
  await page.keyboard.press("Enter");
  await openCourses();
  await main.getByRole("button", { name: "Homework" }).click();
  // Only the beginning of the name is fixed, since the button may show more than the title of the
  // task.
  await page.getByRole("button", { name: /^Essay/ }).click();
  await page.getByRole("button", { name: "Start now" }).click();
  // The task is deleted from its own page while the session runs, so the session outlives the
  // homework that it was started for.
  await page.getByRole("button", { name: "Open its notes" }).click();
  await page.getByText("Due date").waitFor();
  await page.getByRole("button", { name: "More", exact: true }).last().click();
  await page.getByRole("menuitem", { name: "Delete" }).click();
  await page.getByRole("button", { name: "Delete", exact: true }).click();
  await openCourses();
  await main.getByRole("button", { name: "Homework" }).click();
  // The session has to be still on offer here although its task is no longer in the list;
  // otherwise it could not be ended from this page.
  await page.getByRole("button", { name: "End the session" }).click();
  await page.getByText("Well done!").waitFor();
  expect(application.pageErrors).toEqual([]);
});

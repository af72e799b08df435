/*
 * Plays a whole year of use in one running application and asks two questions at the end: is
 * everything that was written still there, and has the application become slower. Each week moves
 * the clock on by seven days, writes a lecture, answers cards and returns its times, while the
 * backend is away for two long stretches. The texts of all weeks are then looked for in the
 * databases of the first application, of a second one on the same account, and of a third that
 * restored a backup. The times of the first eight weeks serve as the baseline for the last eight.
 */
import { existsSync, mkdtempSync, readdirSync, writeFileSync } from "node:fs";
import os from "node:os";
import path from "node:path";
import type { Page } from "playwright-core";
import { Application } from "../../e2e/application.ts";
import { startSignedInApplication } from "../../e2e/backend/signed_in_application.ts";
import { TestBackend } from "../../e2e/backend/test_backend.ts";
import { recorderOf, withMicrophone } from "../../e2e/microphone.ts";
import { press } from "../../e2e/press.ts";
import { DAY_MS, moveToDay, setClockAhead } from "../../e2e/shifted_clock.ts";
import { storedColumn } from "../../e2e/stored_notes.ts";
import { writtenPdf } from "../../e2e/written_pdf.ts";
import type { BenchRun } from "../bench_run.ts";
import { startChangeClock } from "../everyday_use/change_clock.ts";
import { answerCard } from "../everyday_use/steps.ts";
import { percentile95, type Result, timeOf } from "../measurement.ts";
import { writePackage } from "../package_import/written_package.ts";

const WEEKS = 52;
const COURSES = 3;
/** Each has two cards. */
const IMPORTED_NOTES = 10_000;
/**
 * Eight weeks are pooled for each comparison, which makes 64 answers on either side.
 */
const ANSWERS_A_WEEK = 8;
const SENTENCE = "Water moves through the wall.";
/** What a key or a click may take longer at the end of the year. */
const SLOWER_MS = 1000 / 60;

/**
 * What one week yields, in milliseconds: a list for the keys, a list for the answers, and a single
 * value for opening the cards.
 */
interface Week {
  typing: number[];
  answers: number[];
  opening: number;
}

/**
 * A student's year: courses with their PDFs, each week a lecture, cards, now and then a table, a recording or an exam. For half
 * of the time the server cannot be reached. In the end everything is on the disk, on another computer of the same account, and
 * in a backup of which somebody without an account makes new notes.
 */
export async function measureYear(run: BenchRun): Promise<Result[]> {
  run.say(`a year of ${WEEKS} weeks`);
  const folder = mkdtempSync(path.join(os.tmpdir(), "year-"));
  // The script below prints this path as the chosen one, and `backUp` waits for a file to appear
  // here. The folder stands first in the application's PATH, so its `zenity` is found before an
  // installed one.
  const backup = path.join(folder, "year.zib");
  // In place of the desktop's dialog.
  writeFileSync(path.join(folder, "zenity"), `#!/bin/sh\necho ${backup}\n`, { mode: 0o755 });
  const backend = await TestBackend.start();
  const { application, page } = await startSignedInApplication(backend, backend.url, {
    ...withMicrophone().env,
    PATH: `${folder}:${process.env.PATH}`,
  });
  page.setDefaultTimeout(120_000);
  // Offered now and then after an exam was planned.
  const offer = page.locator("[data-test=PractiseReminderDialog]");
  // The dialog can turn up in the middle of any step. Playwright runs this handler when the dialog
  // blocks an action, then goes on with the action.
  await page.addLocatorHandler(offer, () => page.keyboard.press("Escape"));
  const others: Application[] = [];
  try {
    await importDeck(page);
    for (let course = 1; course <= COURSES; course++) await makeCourse(page, `Course ${course}`);
    const weeks: Week[] = [];
    for (let week = 1; week <= WEEKS; week++) {
      // The remainder is 13 in weeks 13 and 39, and 0 in weeks 26 and 52. The backend is thus away
      // in weeks 13 to 25 and 39 to 51, 26 weeks in all, and is back for week 52, before the other
      // computer has to fetch everything.
      if (week % 26 === 13) await backend.goAway();
      if (week % 26 === 0) await backend.comeBack();
      await moveOn(page, week * 7);
      weeks.push(await liveThrough(page, week));
      if (hasSecondWindow(week)) await writeInSecondWindow(application, fromSecondWindow(week));
    }
    // Week numbers begin at 1, list positions at 0.
    const written = weeks.flatMap((_, index) => linesOf(index + 1));
    // Checked first, so that a text missing here is not mistaken for one lost on the way to the
    // other computer or in the backup.
    await untilAllAreIn(() => textsIn(application), written, "on the disk");

    const another = await startSignedInApplication(backend);
    // Noted as soon as it runs, so that the end stops it even when a later step throws.
    others.push(another.application);
    // A newly started application knows nothing of the shifted time and has to be brought to the
    // same day as the first.
    await moveOn(another.page, WEEKS * 7);
    await untilAllAreIn(() => textsIn(another.application), written, "on the other computer");

    const stranger = await Application.start();
    others.push(stranger);
    await backUp(page, backup);
    await restore(await stranger.window(), backup);
    await untilAllAreIn(() => textsIn(stranger), written, "in the backup");

    // Weeks 1 to 8 against weeks 45 to 52.
    const [early, late] = [weeks.slice(0, 8), weeks.slice(-8)];
    // An early value of 40 ms gives a budget of about 56.7 ms, one frame at 60 Hz more. The budget
    // therefore follows the speed of the machine.
    const compare = (what: string, of: (weeks: Week[]) => number): Result => {
      const baseline = of(early);
      return { what: `${what}, last weeks`, unit: "ms", ours: of(late), baseline, budget: baseline + SLOWER_MS };
    };
    // Keys and answers are pooled over the eight weeks before the percentile is taken. Opening has
    // one value a week, too few for a percentile, so the fastest of the eight stands for them.
    return [
      compare("typing, 95 of 100 keys", (weeks) => percentile95(weeks.flatMap(({ typing }) => typing))),
      compare("an answer, 95 of 100", (weeks) => percentile95(weeks.flatMap(({ answers }) => answers))),
      compare("to the first card", (weeks) => Math.min(...weeks.map(({ opening }) => opening))),
    ];
  } finally {
    // The real time comes back before anything is stopped, and also when a step has failed, since
    // whatever else runs in this process shares `Date`.
    Date.now = now;
    for (const each of others) await each.stop();
    await application.stop();
    await backend.stop();
  }
}

/**
 * Taken while the module loads, before `moveOn` puts its own function in place. That function must
 * call this one: calling `Date.now` there would call itself without end.
 */
const { now } = Date;

/** All windows, their workers and the server, which runs in this process, believe in one time. */
async function moveOn(page: Page, days: number): Promise<void> {
  // Counted from the real day, not from the last move: week 2 passes 14 and ends up 14 days ahead,
  // not 21.
  Date.now = () => now() + days * DAY_MS;
  await moveToDay(page, days);
  await setClockAhead(page, days * DAY_MS);
}

/**
 * A second window in weeks 8, 16 and so on to 48, a recording in weeks 3, 9 and so on to 51, an
 * exam in weeks 4, 17, 30 and 43.
 */
const hasSecondWindow = (week: number) => week % 8 === 0;
const isRecorded = (week: number) => week % 6 === 3;
const hasExam = (week: number) => week % 13 === 4;
const fromSecondWindow = (week: number) => `From the second window in week ${week}`;

/**
 * The texts that must be found again at the end. `liveThrough` takes the first four by their
 * position, so their order matters and the optional ones have to stay behind them.
 */
const linesOf = (week: number) => [
  `Lecture of week ${week}`,
  `Cells of week ${week}`,
  `What did week ${week} ask`,
  `Remember number ${week}`,
  ...(hasSecondWindow(week) ? [fromSecondWindow(week)] : []),
  ...(isRecorded(week) ? [`Said in week ${week}`] : []),
];

async function liveThrough(page: Page, week: number): Promise<Week> {
  await page.waitForFunction(() => !("earlyKeys" in window));
  const [title, first, question, last] = linesOf(week) as [string, string, string, string];
  await page.keyboard.press("Control+n");
  await page.locator(".outline-title:focus").waitFor();
  // The question goes in together with its answer on one line. The search at the end compares
  // beginnings, so what follows the question does no harm there.
  await press(page, title, "Enter", first, "Enter", `${question}?>>Answer ${week}`, "Enter", last, "Enter");
  // Started after the week's other texts are typed, so that the 29 characters of the sentence are
  // what is timed.
  await page.evaluate(startChangeClock, ".outline-text");
  await page.keyboard.type(SENTENCE, { delay: 60 });
  // Read now, because the same clock is started again for the cards further down.
  const typing = await page.evaluate(() => changeTimes);
  if (week % 4 === 0) {
    await press(page, "Enter", "/grid");
    await page.getByText("Simple Table").waitFor();
    await press(page, "Enter", "term", "Tab", "meaning", "Enter", `osmosis ${week}`, "Tab", "water moves", "Escape");
  }
  if (isRecorded(week)) await recordLecture(page, `Said in week ${week}`);
  if (hasExam(week)) await planExam(page);
  // From the click in the sidebar until a card is there.
  const opening = await timeOf(async () => {
    await page.locator("aside").getByText("Flashcards").click();
    await page.locator(".queue-card").waitFor();
  });
  await page.evaluate(startChangeClock, ".queue-card");
  for (let answer = 0; answer < ANSWERS_A_WEEK; answer++) await answerCard(page);
  // The times are fetched from the page here, after the last answer.
  return { typing, opening, answers: await page.evaluate(() => changeTimes) };
}

async function recordLecture(page: Page, note: string): Promise<void> {
  await press(page, "Enter", "/audio");
  await page.getByText("/au", { exact: true }).waitFor();
  await press(page, "Enter");
  const recorder = recorderOf(page);
  await recorder.getByText("Recording", { exact: true }).waitFor();
  // Typed while the recording runs; this is the text that `linesOf` expects for such a week.
  await press(page, note);
  await page.waitForTimeout(2000);
  await recorder.getByRole("button", { name: "Finish" }).click();
  // The player's slider shows that the recording has become something that can be played, so the
  // week does not go on before that.
  await page.getByRole("slider", { name: "Position" }).waitFor();
}

/** On the cards of the open document. Its day comes and goes in the weeks after. */
async function planExam(page: Page): Promise<void> {
  await page.locator(".outline-title").click();
  await press(page, "Control+/", "Set Exam Date", "Enter");
  const wizard = page.getByRole("dialog", { name: "Exam setup" });
  const next = wizard.locator('[data-test="Exam Wizard Continue"]');
  const confirm = wizard.getByRole("button", { name: "Confirm Schedule" });
  await next.click();
  await wizard.getByText("When is your exam?").waitFor();
  await press(page, "ArrowDown", "Enter");
  // The number of steps is not assumed: it goes on until the button that confirms is visible.
  // `first` is needed because `or` may match both buttons, and Playwright refuses to click when
  // several match.
  while (!(await confirm.isVisible())) await next.or(confirm).first().click();
  await confirm.click();
  await wizard.waitFor({ state: "detached" });
}

async function backUp(page: Page, file: string): Promise<void> {
  await runCommand(page, "Export");
  await page.locator("[data-test=export-JSON]").click();
  await page.locator("[data-test=export-start]").click();
  // The export is started in the page but its outcome is a file, so the disk is asked ten times a
  // second.
  while (!existsSync(file)) await page.waitForTimeout(100);
}

async function restore(page: Page, file: string): Promise<void> {
  await runCommand(page, "Import");
  await page.locator("[data-test=import-file]").setInputFiles(file);
  await page.locator("[data-test=import-start]").click();
  // Ten minutes in place of the page's usual two, since the whole year and the imported deck are
  // restored.
  await page.getByText("notes restored").waitFor({ timeout: 600_000 });
}

async function runCommand(page: Page, name: string): Promise<void> {
  await page.keyboard.press("Control+Shift+p");
  await page.getByPlaceholder("Find a command").fill(name);
  // The name matches as part of a label too, so several options can remain; the first is taken.
  await page.getByRole("option", { name }).first().click();
}

async function importDeck(page: Page): Promise<void> {
  // With two cards to a note, the year begins with 20,000 imported cards.
  const file = await writePackage(mkdtempSync(path.join(os.tmpdir(), "package-")), "Biology", IMPORTED_NOTES);
  await runCommand(page, "Import");
  await page.locator("[data-test=import-file]").setInputFiles(file);
  await page.getByRole("checkbox", { name: "Biology" }).check();
  await page.locator("[data-test=import-start]").click();
  await page.getByRole("button", { name: "Keep History" }).click();
  await page.getByText("cards imported.").waitFor({ timeout: 600_000 });
  await page.keyboard.press("Escape");
}

async function makeCourse(page: Page, name: string): Promise<void> {
  await runCommand(page, "New course");
  await page.getByText("Begin with a name").click();
  await page.getByRole("dialog").getByLabel("Name of the course").fill(name);
  await page.keyboard.press("Enter");
  await page.getByText("No lectures yet").waitFor();
  // Built in memory and handed to the file input as a buffer. It bears the name of the course,
  // which is also what is waited for in the end.
  const buffer = await writtenPdf([`What ${name} is about`]);
  await page.setInputFiles("[data-test=course-files]", { name: `${name}.pdf`, mimeType: "application/pdf", buffer });
  await page.locator("main").getByText(name).first().waitFor();
}

async function writeInSecondWindow(application: Application, text: string): Promise<void> {
  await application.openWindow();
  // The first window stays at position 0, and the new one comes after it.
  const second = (await application.windows(2))[1]!;
  await second.waitForFunction(() => !("earlyKeys" in window));
  await second.keyboard.press("Control+n");
  await second.locator(".outline-title:focus").waitFor();
  await press(second, text);
  // Without a listener, the driver would let the page go before it has stored anything.
  second.on("dialog", () => {});
  // Listening begins before the closing, so the event cannot slip by. With `runBeforeUnload`,
  // `close` returns without waiting for the page to be gone.
  const isClosed = second.waitForEvent("close");
  await second.close({ runBeforeUnload: true });
  await isClosed;
}

/**
 * Reads the databases themselves and not what a window shows. Folders without a database are
 * passed over, and the first text of each note from all the others goes into one set.
 */
function textsIn({ homeFolder }: Application): Set<string> {
  const folder = path.join(homeFolder, "kessaro");
  const databases = readdirSync(folder)
    .map((name) => path.join(folder, name, "kessaro.db"))
    .filter(existsSync);
  return new Set(databases.flatMap((file) => storedColumn<string>(file, "SELECT doc ->> '$.key[0]' FROM quanta")));
}

async function untilAllAreIn(read: () => Set<string>, wanted: string[], where: string): Promise<void> {
  // `Date.now` may be shifted by a year here, but the shift stays the same during the wait, so two
  // minutes remain two minutes.
  const endsAt = Date.now() + 120_000;
  for (;;) {
    const stored = read();
    // The beginning is enough: "What did week 3 ask" is found in a note that goes on with a
    // question mark. Notes without a text are skipped by the `?.`.
    const missing = wanted.filter((text) => ![...stored].some((each) => each?.startsWith(text)));
    if (missing.length === 0) return;
    // Comes after a fresh look, so the error names what was missing at the last reading.
    if (Date.now() > endsAt) throw new Error(`Not ${where}: ${missing.join(", ")}`);
    await new Promise((resolve) => setTimeout(resolve, 1000));
  }
}

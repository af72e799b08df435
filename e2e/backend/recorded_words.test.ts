/*
 * Drives the real application against a test backend and checks what becomes of a recording's
 * words while it runs, after it ends, and when the backend fails. The tests here each start their
 * own backend and application, keep them in two shared variables, and leave the stopping to the
 * hook that runs after each test. Most of the work goes through the page: a recording is started,
 * left to run for a while and finished, and the transcript view is then polled until the words
 * arrive. Disturbances set on the backend have to be in place before the step that they should
 * hit.
 */
import { readdirSync, rmSync } from "node:fs";
import path from "node:path";
import type { Locator, Page } from "playwright-core";
import { afterEach, expect, test } from "vitest";
import type { Application } from "../application.ts";
import { recorderOf, startRecording, withMicrophone } from "../microphone.ts";
import { press } from "../press.ts";
import { reload } from "../reload.ts";
import { withNotes, writeDocument } from "../written_notes.ts";
import { writtenPdf } from "../written_pdf.ts";
import { startSignedInApplication } from "./signed_in_application.ts";
import { TestBackend } from "./test_backend.ts";

let backend: TestBackend;
let application: Application;
// The application goes first, so that it does not lose its backend while it still runs. The
// question marks cover a start that failed before anything was assigned.
afterEach(async () => {
  await application?.stop();
  await backend?.stop();
});

test("a recording is written down when it ends, gets its title from its words, and plays also when they cannot be loaded", async () => {
  backend = await TestBackend.start();
  const started = await startSignedInApplication(backend, backend.url, withMicrophone().env);
  application = started.application;
  const { page } = started;
  await startRecording(page, "Biology");
  // Gives the recording some length. The position is later expected to pass 0.5, which a recording
  // that is finished at once could not reach.
  await page.waitForTimeout(2000);
  await recorderOf(page).getByRole("button", { name: "Finish" }).click();

  // A locator is looked up anew at each use, so this one stays valid across the reloads below.
  const viewer = page.locator("[data-transcript-scroller]");
  await viewer.getByText("A cell has a membrane.").waitFor();
  await viewer.getByRole("heading", { name: "Lecture" }).waitFor();
  const title = viewer.getByRole("textbox", { name: "Title" });
  // Polled, because the field can be there before its title: inputValue reads once and does not
  // wait for a certain value.
  await expect.poll(() => title.inputValue()).toBe("Cells");
  // Its outline is its summary, which no model has to write once more.
  const summaryOf = async () => {
    // This function is sent to the page as text. It can use what is global there, but no variable
    // of this test, which is why the title is written out again.
    const hits = await (globalThis as any).search("Cells", null);
    return hits.find(({ q }: any) => q?.getKeyAsString() === "Cells")?.q.summary_content;
  };
  await expect.poll(() => page.evaluate(summaryOf)).toContain("A cell has a membrane.");

  // From here on the backend refuses. That the words still appear after the first reload shows
  // that they are kept on this device, and the files removed next are where they are kept.
  backend.disturb("*", { kind: "refuse", code: "INTERNAL_SERVER_ERROR" });
  await reload(page);
  await viewer.getByText("A cell has a membrane.").waitFor();
  const folder = path.join(application.homeFolder, "kessaro");
  // A recursive listing gives paths relative to the folder, such as "a/b/words.json", so each has
  // to be joined to the folder again before it is removed.
  const kept = readdirSync(folder, { encoding: "utf8", recursive: true }).filter((name) => name.endsWith("words.json"));
  for (const name of kept) rmSync(path.join(folder, name));
  await reload(page);
  await viewer.getByText("The transcript could not be loaded.").waitFor();
  await page.getByRole("button", { name: "Play", exact: true }).click();
  const position = page.getByRole("slider", { name: "Position" });
  // A slider gives its value as text, hence the conversion. A position that moves on shows that
  // the sound really plays, which a pressed button alone would not.
  await expect.poll(async () => Number(await position.inputValue())).toBeGreaterThan(0.5);
  // Has to come before the click, or the second try would be refused like the first.
  backend.calm();
  await viewer.getByRole("button", { name: "Try again" }).click();
  await viewer.getByText("A cell has a membrane.").waitFor();
});

const isPrivate = "Private notes are not given to AI.";
// A field that a row leaves out is undefined and counts as false: without isBefore the ban comes
// during the recording, and without isAiOff it is the note that becomes private.
test.each([
  { when: "its notes are private", isBefore: true, reason: isPrivate },
  { when: "its notes become private during it", reason: isPrivate },
  { when: "AI is switched off during it", isAiOff: true, reason: "Lecture Recorder AI is disabled." },
])("what is recorded is heard by nobody when $when", async ({ isAiOff, isBefore, reason }) => {
  backend = await TestBackend.start();
  const started = await startSignedInApplication(backend, backend.url, withMicrophone().env);
  application = started.application;
  const { page } = started;
  await writeDocument(page, "Diary", "Monday");
  // Called once in each case, either before the recording starts or after it has run for a second.
  // Both ways end in the same check, that nothing was sent.
  const forbid = () =>
    isAiOff
      ? page.evaluate(() => (globalThis as any).UserDataStore.enableAIFeatures.set(false))
      : withNotes(page, ["Diary"], (diary) => diary!.setIsPrivate(true));
  if (isBefore) await forbid();
  await press(page, "Enter", "/audio");
  await page.getByText("/au", { exact: true }).waitFor();
  await press(page, "Enter");
  await recorderOf(page).getByText("Recording", { exact: true }).waitFor();
  await page.waitForTimeout(1000);
  if (!isBefore) await forbid();
  await recorderOf(page).getByRole("button", { name: "Finish" }).click();
  await page.getByText(reason).waitFor();
  // Looked at only after the reason is on screen. Checked sooner, the lists could be empty just
  // because the application had not got that far.
  for (const call of ["audio_transcription", "/files/upload_lecture_recording"])
    expect(backend.calls(call)).toEqual([]);
});

test("passages of what was said can be marked, and the slides that were shown play the recording", async () => {
  backend = await TestBackend.start();
  const started = await startSignedInApplication(backend, backend.url, withMicrophone().env);
  application = started.application;
  const { page } = started;
  // The slides, the recording and the notes stand side by side.
  await page.setViewportSize({ width: 1900, height: 900 });
  await startRecording(page, "Biology");
  await page.keyboard.press("Control+/");
  await page.keyboard.type("add source");
  await page.getByText("Add Source", { exact: true }).click();
  // The file exists in memory only: the input takes a name, a type and the bytes in place of a
  // path.
  const slides = {
    name: "Slides.pdf",
    mimeType: "application/pdf",
    buffer: await writtenPdf(["The membrane of a cell"]),
  };
  await page.getByRole("dialog").locator("input[type=file]").setInputFiles(slides);
  // The recording may end only after the slides are open, since it is the time they were shown
  // during it that ties them to its sound.
  await page.locator("main").getByText("Slides", { exact: true }).waitFor();
  await recorderOf(page).getByRole("button", { name: "Finish" }).click();

  const viewer = page.locator("[data-transcript-scroller]");
  // One element for each marked stretch, so the count tells whether a mark is drawn at all.
  const mark = viewer.locator(".article-highlights > div");
  // The title moves the text below it when it comes.
  await expect.poll(() => viewer.getByRole("textbox", { name: "Title" }).inputValue()).toBe("Cells");
  const words = (await viewer.getByText("A cell has a membrane.").boundingBox())!;
  // Starts one pixel inside the left edge and ten below the top, on the first line of the text.
  // The drag has to end just behind the m of "membrane", because the note is asked for below as "A
  // cell has a m". Another font size or width would move that end.
  await page.mouse.move(words.x + 1, words.y + 10);
  await page.mouse.down();
  // The steps send moves in between, as a hand would, with the button held down from the first to
  // the last.
  await page.mouse.move(words.x + 100, words.y + 10, { steps: 3 });
  await page.mouse.up();
  await page.getByRole("button", { name: "Green Highlight" }).click();
  await expect.poll(() => mark.count()).toBe(1);
  // An earlier version has shown each text without an element of its own. This is the third "a" of the sentence.
  await withNotes(page, ["A cell has a m"], async (note) => {
    // The two paths and offsets in what remains are overwritten below, while its other fields are
    // kept as the application has stored them.
    const { startXPath, ...stored } = note!.getPowerupPropertyJSON("ah", "d");
    // Drops the last step of the path, which leaves the parent element: "/p[1]/span[1]" becomes
    // "/p[1]".
    const above = startXPath.slice(0, startXPath.lastIndexOf("/"));
    // Offsets count from zero and the end is exclusive. In "A cell has a membrane." the letters of
    // "cell" are 2 to 5 and those of "has" 7 to 9, so 11 to 12 is the single "a" before
    // "membrane".
    const older = { ...stored, startXPath: above, endXPath: above, startOffset: 11, endOffset: 12, text: "a" };
    await note!.setPowerupProperty("ah", "d", [JSON.stringify(older)], { storeInHistory: false });
  });
  await reload(page);
  // The old mark began at the left edge of the sentence. One that begins more than 50 pixels
  // further right must come from the offsets just stored. Until it is drawn there is no box, and
  // the undefined value makes the poll go on.
  await expect.poll(async () => (await mark.boundingBox())?.x).toBeGreaterThan(words.x + 50);
  await viewer.getByText("A cell has a membrane.").click();
  await page.keyboard.press("Control+f");
  await page.keyboard.type("membrane");
  const found = page.getByRole("search", { name: "Find in this document" });
  await found.getByText("1 of 1").waitFor();
  await page.keyboard.press("Escape");
  await found.waitFor({ state: "hidden" });
  await viewer.getByRole("button", { name: /^Transcript view/ }).click();
  await page.getByText("Outline", { exact: true }).click();
  // Marks belong to the words of the transcript, so the outline shows none of them.
  await expect.poll(() => mark.count()).toBe(0);
  await viewer.getByRole("button", { name: /^Transcript view/ }).click();
  await page.getByText("Appearance").click();
  await page.getByText("20 px").click();
  const firstWords = viewer.locator("[data-seconds]").first();
  // The browser reports a computed size without a space, unlike the label in the menu.
  await expect.poll(() => firstWords.evaluate((words) => getComputedStyle(words).fontSize)).toBe("20px");

  await viewer.getByRole("button", { name: "Link PDF" }).click();
  await page.getByRole("dialog").getByRole("button", { name: "Slides" }).click();
  await viewer.getByTitle("Page 1").waitFor();
  await viewer.getByRole("button", { name: "Slides" }).click();
  // The view of the recording has one slider of this name. The second comes with the slides, which
  // can now play the recording themselves.
  await expect.poll(() => page.getByRole("slider", { name: "Position" }).count()).toBe(2);
});

/** Answers the view of the recording, once it has words. */
async function recordLive(page: Page): Promise<Locator> {
  await writeDocument(page, "Biology", "notes");
  await page.keyboard.press("Control+/");
  await page.keyboard.type("recorder");
  await page.getByText("Recorder", { exact: true }).click();
  await page.getByRole("button", { name: /^Transcription/ }).click();
  // The choice may be a menu item or plain text; whichever is there is clicked.
  await page.getByRole("menuitem", { name: "Live Transcription" }).or(page.getByText("Live Transcription")).click();
  await page.getByRole("button", { name: "Start Recording" }).click();
  const viewer = page.locator("[data-transcript-scroller]");
  // Callers can rely on the live words having got this far, so that a pause or an end comes after
  // something was heard.
  await viewer.getByText("Sentence 2.").waitFor();
  return viewer;
}

test("what is said can be read while it is said, and what a lost connection has missed comes afterwards", async () => {
  backend = await TestBackend.start();
  const started = await startSignedInApplication(backend, backend.url, withMicrophone().env);
  application = started.application;
  const { page } = started;
  const viewer = await recordLive(page);
  // Once they are stored, sentences share a paragraph.
  const heardTimes = async () => (await viewer.textContent())!.split("Sentence 1.").length - 1;
  await recorderOf(page).getByRole("button", { name: "Pause" }).click();
  await viewer.getByText("Paused Recording").waitFor();
  // Stored, it has a heading, and stands there once.
  await viewer.getByRole("heading", { name: "Lecture" }).waitFor();
  // Splitting gives one piece more than there are matches: a text with the sentence twice falls
  // into three pieces, which makes 2. Each stretch of live transcription begins again with
  // "Sentence 1.", so the number tells how many stretches are shown. A sentence shown both live
  // and stored would count twice.
  await expect.poll(heardTimes).toBe(1);
  await recorderOf(page).getByRole("button", { name: "Resume" }).click();
  await expect.poll(heardTimes).toBe(2);
  await backend.goAway();
  await page.getByText("Live transcription is interrupted.").waitFor();
  // This time is recorded without a connection, and its words are what has to be made up for once
  // the backend is back.
  await page.waitForTimeout(4000);
  await backend.comeBack();
  // One stretch before the pause, one after it, and now the one that was missed.
  await expect.poll(heardTimes).toBe(3);
  // Its file is written down at the end. Until then nothing of it goes.
  await recorderOf(page).getByRole("button", { name: "Pause" }).click();
  await viewer.getByText("Paused Recording").waitFor();
  await recorderOf(page).getByRole("button", { name: "Resume" }).click();
  await expect.poll(heardTimes).toBe(4);
  // Read once, without polling: the button must not be there while the recording still goes on.
  expect(await viewer.getByRole("button", { name: "Generate Transcript" }).count()).toBe(0);
  await recorderOf(page).getByRole("button", { name: "Finish" }).click();
  // None of the steps above has waited for this sentence. It is awaited only after the end, when
  // the whole file is written down.
  await viewer.getByText("It lets water through.").waitFor();
});

test("what was heard stays on screen after the end, while a model makes its outline", async () => {
  backend = await TestBackend.start();
  const started = await startSignedInApplication(backend, backend.url, withMicrophone().env);
  application = started.application;
  const { page } = started;
  const viewer = await recordLive(page);
  // Stretches the making of the outline, so that the checks after the end fall into the time when
  // it is not ready yet.
  backend.disturb("audio_transcript_to_cleaned_bullets_step_2", { kind: "slow", ms: 300 });
  await recorderOf(page).getByRole("button", { name: "Finish" }).click();
  await expect.poll(() => page.getByRole("button", { name: "Play", exact: true }).isEnabled()).toBe(true);
  // Both counts are read once, right when the recording can be played. A poll would pass over a
  // moment in which the words were gone.
  expect(await viewer.getByText("Sentence 2.").count()).toBe(1);
  expect(await viewer.getByRole("button", { name: "Generate Transcript" }).count()).toBe(0);
  await viewer.getByRole("heading", { name: "Lecture" }).waitFor();
  // Exactly one, also after the outline has come: the words are neither lost nor shown a second
  // time.
  await expect.poll(() => viewer.getByText("Sentence 2.").count()).toBe(1);
});

// Each of its steps takes long on a busy machine.
const inTime = { timeout: 300_000 };
test(
  "a recording that could not be uploaded is written down at the next start, by one window for all",
  inTime,
  async () => {
    backend = await TestBackend.start();
    const started = await startSignedInApplication(backend, backend.url, withMicrophone().env);
    application = started.application;
    const { page } = started;
    // Set before the recording starts, so that its first upload already fails.
    backend.disturb("/files/upload_lecture_recording", { kind: "refuse", code: "INTERNAL_SERVER_ERROR" });
    await startRecording(page, "Biology");
    await page.waitForTimeout(2000);
    await recorderOf(page).getByRole("button", { name: "Finish" }).click();
    await page.getByText("Failed to upload file").waitFor();

    const numTries = () => backend.calls("/files/upload_lecture_recording").length;
    // Taken after the failure is shown, so that a further call can only be another try.
    const before = numTries();
    await application.openWindow();
    const windows = await application.windows(2);
    // The new window tries too. One that is loaded anew while it has a recording written down leaves that to the user.
    await expect.poll(numTries).toBeGreaterThan(before);
    // Locks are shared by all windows of one origin, so this page also sees a try that runs in the
    // new window.
    const isTrying = async () =>
      (await navigator.locks.query()).held?.some(({ name }) => name === "uploadAllQueuedAudioRecordings");
    await expect.poll(() => page.evaluate(isTrying)).toBe(false);
    // Only after the running try is over. Otherwise that try could still succeed, and the reloads
    // would have nothing left to do.
    backend.calm();
    // A window that still has something to write puts that off for a moment, and the driver takes it for refused.
    for (const window of windows) void window.reload().catch(() => {});
    // It is open in this window, whichever of them has it written down.
    await page.getByText("A cell has a membrane.").waitFor({ timeout: 80_000 });
    // A call that begins a transcription carries an input in its body; others to the same address
    // are left out of the count. Both windows were reloaded, yet just one such call may be there.
    const begun = backend.calls("audio_transcription").filter(({ body }) => "input" in (body as object));
    expect(begun.length).toBe(1);
  },
);

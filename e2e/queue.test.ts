/*
 * Practises flashcards in the running application, mostly by keys, from the typed question to the
 * end of the queue. One application serves the tests in turn and its notes and cards remain, so
 * later tests count on what earlier ones have made, and a test that opens a second window closes
 * it again. Each test waits for a visible sign, such as a button with the number of cards or the
 * words "Done", before it presses on, since a key pressed too early would go to whatever has the
 * focus then. The collected page errors are compared with an empty list at the end of most tests.
 */
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { Application } from "./application.ts";
import { press } from "./press.ts";
import { DAY_MS } from "./shifted_clock.ts";
import { withNotes, writeDocument } from "./written_notes.ts";

// What every window offers on its console.
declare function waitUntilChangesAreStored(reason: string): Promise<void>;

let application: Application;
beforeAll(async () => {
  application = await Application.start();
});
afterAll(() => application?.stop());

const openFlashcards = (page: Page) => page.locator("aside").getByText("Flashcards").click();
const card = (page: Page) => page.locator(".queue-card");

test("what is typed as a question is practised by keys, and stays answered when the process is killed", async () => {
  let page = await application.window();
  await openFlashcards(page);
  await page.getByText("creating your first flashcard").waitFor();

  await press(page, "Control+n");
  // The keys that follow go to whatever has the focus, so the title has to be ready for writing
  // first. The other tests wait here for the same reason.
  await page.locator(".outline-title[contenteditable]").waitFor();
  await press(page, "my geography", "Enter", "Capital of France>>Paris", "Enter", "Capital of Italy>>Rome", "Enter");
  await page.getByRole("button", { name: "Practice 2" }).waitFor();
  await openFlashcards(page);

  await card(page).getByText("Capital of").waitFor();
  expect(
    await card(page)
      .getByText(/Paris|Rome/)
      .count(),
  ).toBe(0);
  // Which of the two cards comes first isn't fixed, so its question is kept to recognise it after
  // going back.
  const first = await card(page).locator(".queue-question").textContent();
  await press(page, "Space");
  await card(page)
    .getByText(/Paris|Rome/)
    .waitFor();
  await page.getByRole("button", { name: /Good.*(day|h)/ }).waitFor();
  // "3" answers the first card, Space uncovers the second and "4" answers that one as Easy.
  await press(page, "3", "Space", "4");
  await page.getByText("Done: 2 cards").waitFor();

  // Both answers can be gone back to, and the first one given anew: the card comes once more.
  await press(page, "Backspace", "Backspace");
  await expect.poll(() => card(page).locator(".queue-question").textContent()).toBe(first);
  await press(page, "1");
  // With the first card answered anew by "1", the second comes up with the answer it already has.
  // Space leaves that as it is and goes on to the first card, which has to be asked once more.
  await page.getByText("Your answer: Easy").waitFor();
  await press(page, "Space");
  await page.getByRole("button", { name: "Show Answer" }).waitFor();
  await press(page, "Space", "3");
  await page.getByText("Done: 2 cards").waitFor();

  // The answers must be on their way to nowhere but the disk before the process ends. Without this
  // wait the test would depend on how fast they are written.
  await page.evaluate(() => waitUntilChangesAreStored("test"));
  await application.restart();
  // The restart brings a new window, so the old page can't be used any longer.
  page = await application.window();
  await openFlashcards(page);
  await page.getByText(/^Nothing is due now|^You're done for today/).waitFor();
  expect(application.pageErrors).toEqual([]);
});

test("a document is practised from its own page, and a card is rewritten on the way", async () => {
  const page = await application.window();
  await press(page, "Control+n");
  await page.locator(".outline-title[contenteditable]").waitFor();
  await press(page, "my biology", "Enter", "Powerhouse of the cell>>Mitochondria", "Enter");
  await page.getByRole("button", { name: "Practice 1" }).click();
  await card(page).getByText("Powerhouse of the cell").waitFor();
  // Both ways out of editing have to keep the words. The first round makes "Mitochondria, mostly"
  // and the second adds " so" to it, so the final text shows at once whether either was dropped.
  for (const [words, end] of [
    [", mostly", "Control+Enter"],
    [" so", "Escape"],
  ]) {
    await press(page, "e");
    await page.locator(".queue-edited-line[contenteditable]").waitFor();
    await press(page, "End", words!, end!);
    await card(page).waitFor();
  }
  await press(page, "Space");
  await card(page).getByText("Mitochondria, mostly so").waitFor();
  await press(page, "3");
  await page.getByText("Done: one card").waitFor();
  await page.getByRole("button", { name: "Go back to your document" }).click();
  // The card was rewritten in the queue, and the same words must stand in the document it came
  // from.
  await page.locator("main").getByText("Mitochondria, mostly so").waitFor();
  expect(application.pageErrors).toEqual([]);
});

test("days later the cards are due again, and two windows that practise agree", async () => {
  await application.openWindow();
  const windows = [await application.window(), await application.window(1)];
  for (const page of windows) {
    // Sets the clock of each window ten days ahead. The two cards of the first test and the one of
    // the second are due by then, which makes the three that are counted below.
    await page.clock.setFixedTime(Date.now() + 10 * DAY_MS);
    // Leaves the flashcards and comes back to them, so that the queue is asked for anew under the
    // changed time.
    await page.locator("aside").getByText("All notes").click();
    await openFlashcards(page);
    await card(page).waitFor();
    await page.getByText("0 of 3 today").waitFor();
  }
  await press(windows[0], "Space", "3");
  // One answer in the first window has to move the count in both: one of three is done, and two
  // are left. The second window may answer the rest after that without asking the same card again.
  for (const page of windows) {
    await page.getByText("1 of 3 today").waitFor();
    await page.getByRole("button", { name: "Flashcards 2" }).waitFor();
  }
  await press(windows[1], "Space", "3", "Space", "3");
  for (const page of windows) await page.getByText("The next card comes in").waitFor();
  await windows[1].close();
  expect(application.pageErrors).toEqual([]);
});

test("each kind of card that the editor makes is practised to its end", async () => {
  await application.restart({ signal: "SIGTERM" });
  const page = await application.window();
  await page.locator("aside").getByText("All notes").click();
  await press(page, "Control+n");
  await page.locator(".outline-title[contenteditable]").waitFor();
  await press(page, "my cells", "Enter", "a {{ribosome}} makes proteins", "Enter", "dog<<Hund", "Enter");
  // Types the question with a slash command behind it and clicks the matching entry of the menu.
  // The caret must stand in an empty line, and is left where the answers are to be written.
  const insert = async (question: string, command: string, name: RegExp) => {
    await press(page, `${question} /${command}`);
    await page.getByRole("option", { name }).click();
  };
  await insert("organelles", "ml", /Multi-Line/);
  // Tab puts "a secret" below "nucleus", and the first Shift+Tab goes back up for "vacuole". The
  // second one leaves the answers, so that the next question becomes a card of its own.
  await press(page, "nucleus", "Enter", "Tab", "a secret", "Enter", "Shift+Tab", "vacuole", "Enter", "Shift+Tab");
  await insert("green part", "mcq", /Multiple-Choice/);
  await press(page, "chloroplast", "ArrowDown", "wall", "Enter", "Shift+Tab");
  await insert("phases", "lc", /Numbered-Answer/);
  await press(page, "prophase", "Enter", "metaphase");
  await withNotes(page, ["a secret"], (line) => line.setIsPrivate(true));
  await page.getByRole("button", { name: "Practice 5" }).click();

  const shows = (text: string | RegExp) => expect.poll(() => card(page).innerText()).toMatch(text);
  // Looks once and doesn't wait. It is therefore called when the card is already known to be
  // there, after shows or after the loop has found the question.
  const hides = async (text: string) => expect(await card(page).innerText()).not.toContain(text);
  // Keyed by words that tell each card from the others, as the order in which they come isn't
  // fixed. Each way has to answer its card completely, or the loop would go on waiting for the
  // next one.
  const waysByQuestion: Record<string, () => Promise<void>> = {
    async "makes proteins"() {
      await hides("ribosome");
      await card(page).locator(".fill-in-the-blank").click();
      await shows("ribosome");
      await page.getByRole("button", { name: /^Good/ }).click();
    },
    async Hund() {
      await hides("dog");
      await press(page, "Space");
      await shows("dog");
      await press(page, "Space");
    },
    // "vacuole" is clicked and "nucleus" isn't, so the latter counts as forgotten. The card comes
    // back for that line alone, which is checked behind the loop. Below it, the private note has
    // to be announced without its words.
    async organelles() {
      await hides("nucleus");
      await press(page, "Space");
      await shows("Private note");
      await hides("a secret");
      // A line that was clicked must not keep the next key for itself.
      await card(page).getByRole("button", { name: "vacuole" }).click();
      await press(page, "Space");
    },
    async "green part"() {
      await card(page).getByRole("button", { name: "chloroplast" }).click();
      await press(page, "Space");
    },
    // The answers of this card are uncovered one after the other. "3" grades the first, and Space
    // and "3" do the same for the second.
    async phases() {
      await press(page, "Space");
      await shows("prophase");
      await hides("metaphase");
      await press(page, "3", "Space", "3");
    },
  };
  const left = new Set(Object.keys(waysByQuestion));
  while (left.size > 0) {
    // The pattern holds the questions that are still open. The card just answered is no longer in
    // it, so this waits until another one has replaced it. It also relies on the card with the
    // forgotten line coming after the other four.
    await shows(new RegExp([...left].join("|")));
    const text = await card(page).innerText();
    const question = [...left].find((each) => text.includes(each))!;
    left.delete(question);
    await waysByQuestion[question]!();
  }
  // The forgotten line alone.
  await shows("nucleus");
  await hides("vacuole");
  await press(page, "Space", "3");
  // The card that came back was answered twice and is still counted once.
  await page.getByText("Done: 5 cards").waitFor();
  expect(application.pageErrors).toEqual([]);
});

test("a card cluster asks its lines in their order on one slide, and covers those to come", async () => {
  const page = await application.window();
  await page.locator("aside").getByText("All notes").click();
  await press(page, "Control+n");
  await page.locator(".outline-title[contenteditable]").waitFor();
  await press(page, "my circulation", "Enter", "heart /card cluster");
  await page.getByRole("option", { name: /Card Cluster/ }).click();
  await press(page, "Enter", "Tab", "left side>>arterial", "Enter", "right side>>venous");
  await page.getByRole("button", { name: "Practice 2" }).click();
  // Several lines stand on the slide, and the one that is asked at the moment carries this mark.
  const asked = () => card(page).locator("[data-being-tested]").innerText();
  await expect.poll(asked).toContain("left side");
  expect(await card(page).innerText()).not.toMatch(/arterial|venous/);
  await press(page, "Space", "1");
  await expect.poll(asked).toContain("right side");
  // The answer already given may be read, the one still to come may not. The pattern wants
  // "arterial" without "venous" anywhere behind it, and its flag "s" lets the dot reach across
  // line breaks.
  expect(await card(page).innerText()).toMatch(/arterial(?!.*venous)/s);
  await press(page, "Space", "3");
  // "left side" was answered with "1" and is therefore asked again after the other line. By now
  // "venous" has been answered and stays uncovered.
  await expect.poll(asked).toContain("left side");
  expect(await card(page).innerText()).toContain("venous");
  await press(page, "Space", "3");
  await page.getByText("Done: 2 cards").waitFor();
  expect(application.pageErrors).toEqual([]);
});

test("a long card is read by keys, a double click answers once, and a card that is put off leaves the queue", async () => {
  const page = await application.window();
  await page.locator("aside").getByText("All notes").click();
  await press(page, "Control+n", "my long cards", "Enter");
  for (const question of ["first", "second"]) {
    // insertText writes to the element that has the focus, and the line made by the last Enter
    // must have it first.
    await page.locator(".outline-text:focus").waitFor();
    // Puts 300 times 14 characters into the line, 4200 in all, in one step and not key by key.
    // That makes the question higher than the window.
    await page.keyboard.insertText(`${question} ${"of many words ".repeat(300)}`);
    await press(page, ">>yes", "Enter");
  }
  await page.getByRole("button", { name: "Practice 2" }).click();
  await card(page).waitFor();
  await press(page, "PageDown");
  await expect.poll(() => page.locator("[data-queue-scroller]").evaluate((box) => box.scrollTop)).toBeGreaterThan(100);

  await press(page, "Space");
  // The first click answers the card. The second one falls on what comes next, and must neither
  // answer nor uncover it: the missing "yes" below shows that the second card is still covered.
  await page.getByRole("button", { name: /^Easy/ }).dblclick({ delay: 60 });
  await page.getByRole("button", { name: "More" }).click();
  expect(await card(page).innerText()).not.toContain("yes");
  await page.getByText("Change its schedule…").click();
  // A date far ahead takes the second card out of the queue without an answer, so one card is done
  // at the end and not two.
  await page.getByLabel("Next practice").fill("2999-01-01");
  await page.getByRole("button", { name: "Save" }).click();
  await page.getByText("Done: one card").waitFor();
  expect(application.pageErrors).toEqual([]);
});

test("a finger scrolls a long card without answering it, and takes it to the side of a grade", async () => {
  const page = await application.window();
  await press(page, "Control+n");
  await page.locator(".outline-title[contenteditable]").waitFor();
  await press(page, "my hands", "Enter");
  await page.locator(".outline-text:focus").waitFor();
  await page.keyboard.insertText(`asked ${"of many words ".repeat(300)}`);
  await press(page, ">>yes", "Enter");
  await page.getByRole("button", { name: "Practice 1" }).click();
  await card(page).waitFor();
  await press(page, "Space");
  const scrolled = () => page.locator("[data-queue-scroller]").evaluate((box) => box.scrollTop);
  // The answer is below the long question, and the view goes down to it. It has to be well away
  // from the top, or the swipe below would have no way to scroll back.
  await expect.poll(scrolled).toBeGreaterThan(500);
  const before = await scrolled();
  // Touches are sent through the debugging protocol of Chromium, which lets the test guide a
  // finger point by point.
  const screen = await page.context().newCDPSession(page);
  const swipe = async (byX: number, byY: number) => {
    const touch = (type: "touchStart" | "touchMove" | "touchEnd", ...touchPoints: { x: number; y: number }[]) =>
      screen.send("Input.dispatchTouchEvent", { type, touchPoints });
    await touch("touchStart", { x: 600, y: 200 });
    // Moves in three steps, as a real finger doesn't jump. For a swipe by 250 downwards from a
    // height of 200 these are 250, 350 and 450.
    for (const part of [0.2, 0.6, 1]) await touch("touchMove", { x: 600 + byX * part, y: 200 + byY * part });
    await touch("touchEnd");
  };
  await swipe(0, 250);
  await expect.poll(scrolled).toBeLessThan(before - 100);
  // The scrolling must not have graded the card, so the buttons for the answer are still there.
  // The sideways swipe that follows does grade it: it goes to relearning and has to be answered
  // again.
  await page.getByRole("button", { name: /^Good/ }).waitFor();
  await swipe(-200, 0);
  await page.getByText("Relearning").waitFor();
  await press(page, "Space", "3");
  await page.getByText("Done: one card").waitFor();
  expect(application.pageErrors).toEqual([]);
});

test("a card that another window deletes while it is rewritten comes back with all words", async () => {
  const page = await application.window();
  await press(page, "Control+n");
  await page.locator(".outline-title[contenteditable]").waitFor();
  await press(page, "my chemistry", "Enter", "Sign of gold>>Au", "Enter");
  await page.getByRole("button", { name: "Practice 1" }).click();
  await card(page).waitFor();
  await press(page, "e");
  await page.locator(".queue-edited-line[contenteditable]").waitFor();
  await press(page, "End", ", from");
  await application.openWindow();
  const second = await application.window(1);
  await second.locator("aside").getByText("my chemistry").click();
  const line = second.locator(".outline-line", { hasText: "Sign of gold" });
  // Waiting for these words shows that the unfinished edit has already reached the second window.
  // The click puts the caret into the line that is deleted next.
  await line.getByText("Au, from").click();
  // Keeps the id in the first window for the check further down. Behind void the callback returns
  // nothing, and not the global object that Object.assign gives back.
  await withNotes(page, ["Sign of gold"], ({ _id }) => void Object.assign(globalThis, { writtenId: _id }));
  await press(second, "Control+Shift+Backspace");
  await expect.poll(() => line.count()).toBe(0);
  // What is written before the first window hears of it goes with the note.
  await page.waitForFunction(() => {
    const { q, writtenId } = globalThis as unknown as { q(id: string): unknown; writtenId: string };
    return q(writtenId) === undefined;
  });
  await press(page, " aurum");
  // The words typed after the deletion bring the note back with its earlier text, not with "
  // aurum" alone, and the second window shows it again.
  await line.getByText("Au, from aurum").waitFor();
  await press(page, "Escape", "Space");
  await card(page).getByText("Au, from aurum").waitFor();
  await press(page, "3");
  await page.getByText("Done: one card").waitFor();
  await second.close();
  expect(application.pageErrors).toEqual([]);
});

test("a document that is no longer practiced is again after the key for undo", async () => {
  const page = await application.window();
  await press(page, "Control+n");
  await page.locator(".outline-title[contenteditable]").waitFor();
  await press(page, "my music", "Enter", "Lowest string>>E", "Enter", "Highest string>>E", "Enter");
  await page.getByRole("button", { name: "Practice 2" }).click();
  await card(page).waitFor();
  await page.getByRole("button", { name: "More" }).click();
  await page.getByText("Don't practice this document…").click();
  await page.getByRole("button", { name: "OK", exact: true }).click();
  await page.getByText("This document is no longer practiced.").waitFor();
  await card(page).waitFor({ state: "detached" });
  // Undo has to bring back the practice of the document with both cards, although the queue was
  // already closed by then.
  await press(page, "Control+z");
  // The names merely count the rounds. Which card comes first doesn't matter, as both are answered
  // alike.
  for (const _ of ["Lowest", "Highest"]) {
    await card(page).waitFor();
    await press(page, "Space", "3");
  }
  await page.getByText("Done: 2 cards").waitFor();
  expect(application.pageErrors).toEqual([]);
});

test("who answers on behind the last card writes nothing into the document", async () => {
  const page = await application.window();
  await press(page, "Control+n");
  await page.locator(".outline-title[contenteditable]").waitFor();
  await press(page, "my physics", "Enter", "Sign of force>>F", "Enter");
  await page.getByRole("button", { name: "Practice 1" }).click();
  await card(page).waitFor();
  await press(page, "Space", "3");
  await page.getByText("Done: one card").waitFor();
  const line = page.locator(".outline-text:focus");
  // In the rhythm of a person: a busy window answers the driver late, and would slow it down.
  const keys: Promise<void>[] = [];
  // The keys are sent without waiting for the earlier ones, and their promises are kept to be
  // awaited later. A slow window thus doesn't stretch the rhythm.
  const answer = () => keys.push(press(page, "Space"), press(page, "3"));
  const rhythm = setInterval(answer, 200);
  await line.waitFor();
  clearInterval(rhythm);
  // Once more after the line has the focus: this is the moment at which an answer out of habit
  // would be written into the document.
  answer();
  // Every key sent so far must have arrived before "words" is typed, or a late one could land in
  // the middle of it.
  await Promise.all(keys);
  await press(page, "words");
  // A "3" in front would break the pattern, since a digit counts as a word character. One other
  // sign is let through before the word.
  await expect.poll(() => line.innerText()).toMatch(/^\W?words$/);
});

test("answers go to the card, and not into the notes beside it where the caret was", async () => {
  const page = await application.window();
  await writeDocument(page, "my ledger", "Who brought it");
  // Puts the open document into the sidebar, so that its note stays beside the next document and
  // can hold the caret while the cards are practised.
  await page.evaluate("currentFocusedDocument().zoomIntoZibInSidebar()");
  await writeDocument(page, "my archive", "Who wrote it>>Weiss", "Who lost it>>Moreau", "");
  const practice = page.getByRole("button", { name: "Practice 2" });
  await practice.waitFor();
  const note = page.locator("aside .outline-text", { hasText: "Who brought it" });
  await note.click();
  await practice.click();
  await card(page).waitFor();
  // The caret was last in the note of the sidebar, and these keys must reach the card without a
  // click on it.
  await press(page, "Space", "3");
  await page.getByText("Show Answer").waitFor();
  await note.click();
  await press(page, "End", ", and when");
  await card(page).click();
  // A single Space finishes the card, because the click before it has already uncovered the
  // answer.
  await press(page, "Space");
  await page.getByText("Done: 2 cards").waitFor();
  // The exact text shows both sides: the words meant for the note are there, and no space or "3"
  // meant for a card has slipped in.
  expect(await note.innerText()).toBe("Who brought it, and when");
});

/*
 * Drives one page of one running application by keyboard, mouse and the methods of its notes, then
 * reads the outcome from what is on screen. A test mostly writes a document of its own, reaches
 * into its notes by their text through withNotes, and polls until the page has followed. The page
 * and its documents are shared, so order matters: "Mitochondria", "cristae", "see below" and "own
 * genes" come from the portal test and are looked up again by later ones. Changing such a text, or
 * running a later test alone, breaks those lookups.
 */
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { Application } from "./application.ts";
import { paste, pastePicture } from "./paste.ts";
import { press } from "./press.ts";
import { reload } from "./reload.ts";
import { withNotes, writeDocument } from "./written_notes.ts";

let application: Application;
let page: Page;
beforeAll(async () => {
  application = await Application.start();
  page = await application.window();
  await page.getByText("Write your first note").waitFor();
});
// The errors are fetched before the application stops and compared after it, so that a failed
// comparison does not leave it running. If the start itself failed, there is nothing to stop.
afterAll(async () => {
  const errors = application?.pageErrors;
  await application?.stop();
  expect(errors).toEqual([]);
});

/**
 * These three read the page once, without waiting, which is why most callers poll them. There is
 * one title for each open pane, and the lines include those shown inside portals.
 */
const titles = () => page.locator(".outline-title").allTextContents();
const lines = () => page.locator(".outline-text").allTextContents();
const lineWithCaret = () => page.locator(".outline-text:focus").allTextContents();

test("a folder makes documents in itself, and tells of the exams in it", async () => {
  await writeDocument(page, "Biology");
  await withNotes(page, ["Biology"], (folder) => folder.setIsFolder(true));
  await page.getByText("Create a Document").click();
  // Keys go to whatever has the focus, so typing has to wait until the title of the new document
  // has it.
  await page.locator(".outline-title:focus").waitFor();
  await press(page, "finals");
  // The date lies 3 * 24 - 4 = 68 hours ahead. At 10:00 on a Monday that is Thursday 06:00, three
  // days on. At 02:00 on a Monday it is Wednesday 22:00, and as the day before has not ended yet,
  // Wednesday is again three days from Sunday. A full 72 hours would give four days there.
  await withNotes(page, ["finals"], async (exam) => {
    // The day of who learns late in the evening ends at four in the morning.
    const inThreeDays = new Date(Date.now() + (3 * 24 - 4) * 3_600_000).toISOString();
    await exam.setDeckStatus("Exam");
    await exam.setPowerupProperty("de", "e", [inThreeDays]);
  });
  await page.getByRole("navigation", { name: "Where it is" }).getByText("Biology").click();
  await page.getByText("finals in 3 days").waitFor();
  await expect.poll(lines).toEqual(["finals"]);
});

test("a to-do that is open as a page has its dates", async () => {
  await writeDocument(page, "Tax return");
  await withNotes(page, ["Tax return"], (zib) => zib.setIsTodo(true));
  // A locator looks its element up at each use, so this one still works after the reload below.
  const dueDate = page.getByRole("button", { name: "Due date" });
  await dueDate.click();
  // Without exact, labels that merely contain the word "date" would match as well.
  await page.getByLabel("Date", { exact: true }).fill("2031-05-17");
  await page.getByRole("button", { name: "Repeat" }).click();
  await page.getByText("Every month").click();
  await page.getByLabel("Date", { exact: true }).press("Enter");
  await expect.poll(() => dueDate.textContent()).toBe("May 17, 2031 · Every month");
  expect(await page.getByRole("button", { name: "Start date" }).textContent()).toBe("No date");
  await dueDate.click();
  // The calendar has the focus by now.
  await press(page, "12 february 2032", "Enter", "Enter");
  await expect.poll(() => dueDate.textContent()).toBe("Feb 12, 2032 · Every month");
  // No Enter follows this time: a date that was just filled in has to survive the reload, and the
  // repetition has to stay with it.
  await dueDate.click();
  await page.getByLabel("Date", { exact: true }).fill("2032-06-18");
  await reload(page);
  await expect.poll(() => dueDate.textContent()).toBe("Jun 18, 2032 · Every month");
});

test("the to-dos of all documents are listed, ticked off there, and kept above a document on demand", async () => {
  await writeDocument(page, "Garden", "Mow the lawn", "Water the plants");
  // The notes arrive in the order of the texts that were asked for.
  await withNotes(page, ["Mow the lawn", "Water the plants"], async (...lines) => {
    for (const line of lines) await line.setIsTodo(true);
  });
  await page.locator("aside").getByText("To-dos").click();
  await page.getByRole("checkbox", { name: "Mow the lawn" }).click();
  const list = page.locator("main");
  await list.getByText("Garden").last().hover();
  await page.getByRole("button", { name: "Show above the document" }).last().click();
  await list.getByText("Water the plants").click();
  const done = page.locator('.outline-line[data-todo="done"]');
  await expect.poll(() => done.allTextContents()).toEqual([expect.stringContaining("Mow the lawn")]);
  // One of the two to-dos is done, so the panel holds a single box. Ticking it brings the done
  // lines to two and empties the panel.
  const panel = page.getByRole("region", { name: "To-dos" }).getByRole("checkbox");
  await expect.poll(() => panel.count()).toBe(1);
  await panel.click();
  await expect.poll(() => done.count()).toBe(2);
  await expect.poll(() => panel.count()).toBe(0);
});

test("rows stay where they are when a to-do that repeats is ticked off in the list", async () => {
  await writeDocument(page, "Chores", "Feed the cat", "Post the letter");
  await withNotes(page, ["Feed the cat", "Post the letter"], async (cat, letter) => {
    // The cat's to-do repeats and the letter's does not, while both have the same date in the
    // past. So ticking off the first one moves its date instead of finishing it.
    await cat!.setPowerupPropertyAsEnum("t", "r", "Daily");
    for (const line of [cat!, letter!]) {
      await line.setIsTodo(true);
      await line.setPowerupPropertyAsEnum("t", "dd", "2024-05-17");
    }
  });
  await page.locator("aside").getByText("To-dos").click();
  const late = () => page.locator("main").getByRole("checkbox", { name: /cat|letter/ });
  const names = () => late().evaluateAll((boxes) => boxes.map((box) => box.getAttribute("aria-label")));
  await expect.poll(names).toEqual(["Feed the cat", "Post the letter"]);
  await late().first().click();
  // The new date has to be on screen before the names are compared. Otherwise the comparison could
  // pass on the list as it was before the click.
  await page.locator("main").getByText("Tomorrow").waitFor();
  expect(await names()).toEqual(["Feed the cat", "Post the letter"]);
});

test("a to-do takes over the date at its end as the caret leaves, and one step back gives its words again, for good", async () => {
  await writeDocument(page, "Dates", "");
  await press(page, "Control+Enter", "Call the dentist 2031-05-17", "Enter");
  // Matches a line without any word character, whether it is truly empty or holds some invisible
  // filler.
  const emptyLine = expect.stringMatching(/^\W*$/);
  await expect.poll(lines).toEqual(["Call the dentist", emptyLine]);
  // A single step has to bring the date back into the text.
  await press(page, "Control+z");
  await expect.poll(lines).toEqual(["Call the dentist 2031-05-17", emptyLine]);
  // ArrowUp leaves the second line, whose date is taken over. ArrowDown then leaves the first line
  // once more, and that one has to keep the words that undo gave back.
  await press(page, "Pay the rent 2031-06-01", "ArrowUp", "ArrowDown");
  await expect.poll(lines).toEqual(["Call the dentist 2031-05-17", "Pay the rent"]);
  // Who looks something up in the middle of a sentence goes on with it.
  await press(page, "Enter", "Ask who comes 2031-07-02", "Control+f");
  // The search field has the focus now, yet the date must still be in the text: after Escape the
  // typing goes on right behind it.
  await page.locator("input:focus").waitFor();
  await press(page, "Escape", " or later");
  await expect.poll(lines).toContain("Ask who comes 2031-07-02 or later");
  await press(page, "Enter", "Mow the lawn 2031-07-04", "Control+f");
  await page.locator("input:focus").waitFor();
  // Here the search is not followed by a return to the line. Going to another page counts as
  // leaving it, so the date is taken over after all.
  await page.locator("aside").getByText("To-dos").click();
  await page.locator("main").getByRole("checkbox", { name: "Mow the lawn", exact: true }).waitFor();
  await page.locator("main").getByText("Jul 4, 2031").waitFor();
});

test("a new to-do is written on their page, with its date; a line without words is none yet", async () => {
  await writeDocument(page, "Plans", "", "Water the trees");
  // Makes to-dos of both lines, the written one first and then the empty one above it. The empty
  // one counts as open in the document but must not show up in the list.
  await press(page, "Control+Enter", "ArrowUp", "Control+Enter");
  await expect.poll(() => page.locator('.outline-line[data-todo="open"]').count()).toBe(2);
  await page.locator("aside").getByText("To-dos").click();
  await page.getByRole("button", { name: "New to-do" }).click();
  await press(page, "Call Anna 2031-05-17 5pm", "Enter");
  const main = page.locator("main");
  await main.getByText("May 17, 2031, 5 PM").waitFor();
  await main.getByRole("checkbox", { name: "Call Anna", exact: true }).waitFor();
  await main.getByRole("checkbox", { name: "Water the trees" }).waitFor();
  // Read once without polling, which works because the waits above have already seen the list
  // filled.
  expect(await main.getByText("Untitled").count()).toBe(0);
});

test("to-dos are listed as they were written, whatever number they have got since, and without those of templates", async () => {
  await writeDocument(page, "Trip", "Agenda", "Send minutes", "Pack the bags", "Book a room");
  // From the last line the caret goes up two lines to "Send minutes", and Tab puts that line under
  // "Agenda". It is therefore inside what becomes the template and has to be missing from the
  // list.
  await press(page, "ArrowUp", "ArrowUp", "Tab");
  await withNotes(
    page,
    ["Agenda", "Send minutes", "Pack the bags", "Book a room"],
    async (template, minutes, bags, room) => {
      await template!.addPowerupByCode("tt");
      for (const line of [minutes, bags, room]) await line!.setIsTodo(true);
      // One less than the creation time of "Pack the bags", so "Book a room" has to be listed
      // first although it stands below it in the document.
      await room!.update({ createdAt: bags!.createdAt! - 1 });
    },
  );
  await page.locator("aside").getByText("To-dos").click();
  const listed = () =>
    page.getByRole("checkbox").evaluateAll((boxes) => boxes.map((box) => box.getAttribute("aria-label")));
  // The list also holds to-dos of earlier tests, so the names are narrowed to the three of this
  // one. Boxes without a label count as an empty name.
  await expect
    .poll(async () => (await listed()).filter((name) => /minutes|bags|room/.test(name ?? "")))
    .toEqual(["Book a room", "Pack the bags"]);
});

test("a to-do whose text ends with a date offers to take it over", async () => {
  await writeDocument(page, "Errands", "Pay 2031-05-17 5pm");
  // The caret stays in the line, so the date is not taken over by itself and the offer can be
  // clicked.
  await press(page, "Control+Enter");
  await page.getByText("Sat, May 17, 2031, 5 PM").click();
  await expect.poll(lines).toEqual(["Pay"]);
  // The same words now stand for the date that the to-do has, no longer for an offer. One undo has
  // to take back both the date and the shortened text.
  await page.getByText("Sat, May 17, 2031, 5 PM").waitFor();
  await press(page, "Control+z");
  await expect.poll(lines).toEqual(["Pay 2031-05-17 5pm"]);
});

test("what a portal hides is counted, found and brought in", async () => {
  await writeDocument(page, "Cells", "Mitochondria");
  // Puts three lines under "Mitochondria". The portal made below shows none of them at first,
  // hence the "+3".
  await press(page, "Enter", "Tab", "two membranes", "Enter", "own genes", "Enter", "crista");
  await writeDocument(page, "Summary", "see below");
  await withNotes(page, ["Summary", "see below", "Mitochondria", "crista"], async (summary, line, shown) => {
    await summary.makeVisibleInDocumentOrCreatePortal(line._id, shown, 1, { forceAddPortal: true });
  });
  await page.getByText("+3").click();
  await page.getByRole("option", { name: "own genes" }).waitFor();
  // "cri" finds "crista", Enter brings it into the portal with the caret at its end, and "e" makes
  // it "cristae". Later tests look the line up by that new name.
  await press(page, "cri", "Enter", "e");
  await expect.poll(lines).toEqual(["see below", "Mitochondria", "cristae"]);
  await expect.poll(lineWithCaret).toEqual(["cristae"]);
  await page.getByText("+2").click();
  await page.getByRole("button", { name: "Add all" }).click();
  // The two added lines take their places from the original, before "cristae", although they came
  // in after it.
  await expect.poll(lines).toEqual(["see below", "Mitochondria", "two membranes", "own genes", "cristae"]);
});

test("clozes that were switched off are grey, in texts and in formulas", async () => {
  await writeDocument(page, "Growth", "by {{cell}} and {{root}}", "length");
  await withNotes(page, ["by cell and root", "length"], async (words, formula) => {
    // The first cloze of the line is "cell", so that word alone has to turn grey while "root"
    // stays as it is.
    await words.setClozeIdEnabled(words.cardTypesInZibThatShouldExist()[0]!, false);
    // The formula is stored first, since c2 has to exist before it can be switched off. Of a and
    // b, just b then turns grey.
    await formula.update({ key: [{ i: "x", text: "{{c1::a}}{{c2::b}}", latexClozes: ["c1", "c2"] }] });
    await formula.setClozeIdEnabled("c2", false);
  });
  await expect.poll(() => page.locator(".is-unasked").allTextContents()).toEqual(["cell"]);
  await expect.poll(() => page.locator('.formula .mord[style*="gray"]').allTextContents()).toEqual(["b"]);
  await withNotes(page, ["by cell and root"], (words) => words.setClozeIdEnabled(words.disabled_cloze_ids![0]!, true));
  await expect.poll(() => page.locator(".is-unasked").count()).toBe(0);
});

test("a line is dragged into a portal and behind it, and undo selects it where it was", async () => {
  await writeDocument(page, "Room", "lamp");
  await writeDocument(page, "Shelf", "atlas", "globe");
  await withNotes(page, ["Shelf", "globe", "lamp"], async (root, line, shown) => {
    await root.makeVisibleInDocumentOrCreatePortal(line._id, shown, 1, { forceAddPortal: true });
  });
  const inPortal = page.locator(".outline-portal .outline-text");
  await expect.poll(() => inPortal.allTextContents()).toEqual(["lamp"]);
  // Drags "atlas" to a height counted from the lower edge of "lamp": -4 still lies within that
  // line and so within the portal, 60 lies below the portal. Both positions are measured anew for
  // each drag, as the lines have moved in between.
  const dragAtlas = async (belowLamp: number) => {
    const bullet = (await page
      .locator(".outline-line", { hasText: "atlas" })
      .locator(".outline-bullet")
      .boundingBox())!;
    const lamp = (await inPortal.boundingBox())!;
    await page.mouse.move(bullet.x + 8, bullet.y + 8);
    await page.mouse.down();
    // Several moves in place of a single jump, so that the page sees the pointer travel while the
    // button is down.
    await page.mouse.move(lamp.x + 8, lamp.y + lamp.height + belowLamp, { steps: 3 });
    await page.mouse.up();
  };
  await dragAtlas(-4);
  await expect.poll(() => inPortal.allTextContents()).toEqual(["lamp", "atlas"]);
  await press(page, "Control+z");
  // Undo takes the line out of the portal and back to the top, where it has to be selected.
  await expect.poll(lines).toEqual(["atlas", "globe", "lamp"]);
  await expect.poll(() => page.locator(".is-selected").allTextContents()).toEqual(["atlas"]);
  await dragAtlas(60);
  await expect.poll(lines).toEqual(["globe", "lamp", "atlas"]);
  expect(await inPortal.allTextContents()).toEqual(["lamp"]);
});

test("what is typed right behind a click on a bullet goes into the page that it opens", async () => {
  // A busy computer stores new lines a moment later.
  await page.evaluate(() => {
    // The original function is kept, because the replacement calls it after 300 milliseconds. The
    // change lasts until the reload at the end of this test.
    const idle = requestIdleCallback;
    window.requestIdleCallback = (act, options) => window.setTimeout(idle, 300, act, options);
  });
  await writeDocument(page, "Ship", "mast", "keel");
  const bullet = page.locator(".outline-line", { hasText: "mast" }).locator(".outline-bullet");
  // Measured before typing, so that the click can follow the key without a pause.
  const { x, y } = (await bullet.boundingBox())!;
  // The page waits for what was typed before.
  await press(page, "s");
  await page.mouse.click(x + 8, y + 8);
  // The short delay spreads the keys over the time in which the page opens. Letters that got lost
  // or went into the old page would leave something other than "mast" + "head" in the title.
  await page.keyboard.type("head", { delay: 12 });
  await expect.poll(titles).toEqual(["masthead"]);
  await reload(page);
});

test("a large document stays on screen when its deletion is called off", async () => {
  await writeDocument(page, "Index", "first");
  await page.evaluate(() => navigator.clipboard.writeText("entry\n".repeat(100)));
  await press(page, "Control+v");
  // nth counts from zero, so this waits for the 21st entry, by which time the paste is on screen.
  await page.getByText("entry").nth(20).waitFor();
  await page.getByRole("button", { name: "More" }).first().click();
  await page.getByRole("menuitem", { name: "Delete" }).click();
  await page.getByRole("button", { name: "Cancel" }).click();
  await page.getByRole("dialog").waitFor({ state: "detached" });
  expect(await titles()).toEqual(["Index"]);
});

test("a portal that would be there twice stays closed for as long as the other one is open", async () => {
  await writeDocument(page, "Twice", "holder", "last");
  // Puts a portal to "cristae" inside "holder", as its child. A second view of "holder" would then
  // show that same portal again.
  await withNotes(page, ["Twice", "holder", "cristae"], (root, holder, shown) =>
    root.makeVisibleInDocumentOrCreatePortal(holder._id, shown, 0, {
      forceAddPortal: true,
      addAsChildOfSourceId: true,
    }),
  );
  await expect.poll(lines).toEqual(["holder", "cristae", "last"]);
  await withNotes(page, ["Twice", "holder", "last"], async (root, holder, last) => {
    const second = await root.makeVisibleInDocumentOrCreatePortal(last._id, holder, 1, { forceAddPortal: true });
    // Opened within the second portal only. Its "cristae" would be the duplicate, so a message
    // takes its place and the lines end with "holder".
    await holder.portalContext(second!._id).setIsCollapsed(false);
  });
  await page.getByText("Duplicate Portal Found:").waitFor();
  expect(await lines()).toEqual(["holder", "cristae", "last", "holder"]);
  await page.getByText("holder").first().click();
  // Closes the upper "holder". With its portal out of sight, the lower one may open, and "cristae"
  // moves from the second place to the last.
  await press(page, "Control+ArrowUp");
  await expect.poll(lines).toEqual(["holder", "last", "holder", "cristae"]);
  expect(await page.getByText("Duplicate Portal Found:").count()).toBe(0);
});

test("the count at a line lists what leads there, without a word of what is private", async () => {
  await writeDocument(page, "Diary", "dreamt of it");
  await withNotes(page, ["Diary", "dreamt of it", "Mitochondria"], async (diary, line, named) => {
    // Replaces the last words by a reference to "Mitochondria", so that a line in a private
    // document leads there.
    await line.update({ key: ["dreamt of ", { i: "q", _id: named._id }] });
    await diary.setIsPrivate(true);
    await named.goToZib();
  });
  await page.locator('.outline-references[data-reference-count="1"][data-document-count="1"]').click();
  // Two places lead here: the reference from the diary, whose name is withheld, and the portal in
  // "Summary".
  await expect.poll(() => page.getByRole("option").allTextContents()).toEqual(["Private note", "Summary"]);
  await press(page, "ArrowDown", "Enter");
  await expect.poll(titles).toEqual(["Summary"]);
  await press(page, "Control+p", "dreamt");
  // Searching for a word from the private line still finds it, but the result must not show the
  // text.
  await expect.poll(() => page.getByRole("option").allTextContents()).toEqual(["Private note", "Create “dreamt”"]);
  await press(page, "Escape");
});

test("the count at a line follows what is written elsewhere", async () => {
  await writeDocument(page, "Organelles", "Ribosome", "Vacuole");
  const counts = () => page.locator(".outline-references").allTextContents();
  // The referring line belongs to "Summary", while "Organelles" is the document on screen. Its
  // count has to change without being opened again.
  await withNotes(page, ["see below", "Vacuole"], (line, named) => line.update({ key: [{ i: "q", _id: named._id }] }));
  await expect.poll(counts).toEqual(["1"]);
  await withNotes(page, ["Vacuole"], async (named) => {
    // Restores the words "see below", which removes the reference.
    for (const line of await named.referenceZibsAsync()) await line.update({ key: ["see below"] });
  });
  // At zero the count disappears altogether; it is not shown as "0".
  await expect.poll(counts).toEqual([]);
});

test("a popup shows a document in front of the screen, and hands it over to a pane", async () => {
  await withNotes(page, ["own genes"], (line) => line.goToZibInPopup());
  await expect.poll(lineWithCaret).toEqual(["own genes"]);
  await page.getByRole("button", { name: "Open as document" }).click();
  // What opens is the document that contains the line, in place of the one that was in the pane.
  await expect.poll(titles).toEqual(["Cells"]);
});

test("of two panes, the one whose document is deleted closes; one whose document is merged shows what remains", async () => {
  await writeDocument(page, "Draft one");
  await writeDocument(page, "Draft two");
  await writeDocument(page, "Staying");
  await withNotes(page, ["Draft one"], (zib) => zib.zoomIntoZib({ openInNewPane: true }));
  await expect.poll(titles).toEqual(["Staying", "Draft one"]);
  // The second pane shows the note that is merged away, so it has to go on with "Draft two", into
  // which it went.
  await withNotes(page, ["Draft one", "Draft two"], (merged, survivor) => survivor.mergeAll([merged]));
  await expect.poll(titles).toEqual(["Staying", "Draft two"]);
  await withNotes(page, ["Draft two"], (zib) => zib.remove("test"));
  // The button is there only while several panes are open. Taking the first one is needed because
  // waitFor does not accept a locator with two matches.
  await page.getByRole("button", { name: "Close pane" }).first().waitFor({ state: "detached" });
  expect(await titles()).toEqual(["Staying"]);
});

test("a new document that is taken back in two panes leaves one of them, from which redo brings it back", async () => {
  await page.locator("aside").getByText("All notes").click();
  await writeDocument(page, "Speech");
  await press(page, "Control+/", "Split Pane Right", "Enter");
  await expect.poll(titles).toEqual(["Speech", "Speech"]);
  // Two steps take the new document back while both panes show it. One pane has to close and the
  // other to say that the note is gone; the two redo steps then fill that one.
  await press(page, "Control+z", "Control+z");
  await expect.poll(() => page.getByText("This note is no longer there").count()).toBe(1);
  await press(page, "Control+y", "Control+y");
  await expect.poll(titles).toEqual(["Speech"]);
});

test("a reference shows its note under the pointer; whoever has written there goes on where the caret was", async () => {
  await writeDocument(page, "Previews", "shown");
  // Copied without a selection, the line "shown" is pasted as a reference to it, between "see "
  // and " too".
  await press(page, "Control+c", "Enter", "see ", "Control+v", " too");
  await page.locator("aside").getByText("My notes").click();
  await page.getByRole("menuitem", { name: "Settings", exact: true }).click();
  // The click flips the switch, so the test relies on the setting having been off.
  await page.getByRole("switch", { name: "Preview references on hover" }).click();
  await page.keyboard.press("Escape");
  await page.locator(".outline-text .reference").hover();
  const title = page.getByRole("dialog", { name: "Preview" }).locator(".outline-title");
  await title.click();
  // "!" goes to the end of the previewed title. Escape closes the preview and returns the caret to
  // the referring line, where "?" lands. The reference shows the changed note, hence "see shown!
  // too?".
  await press(page, "End", "!", "Escape", "?");
  await expect.poll(lines).toEqual(["shown!", "see shown! too?"]);
});

test("a reference under the pointer stays the same element while other words of its line change", async () => {
  await writeDocument(page, "Pointed at", "aim");
  await press(page, "Control+c", "Enter", "see ", "Control+v", " too", "Enter", "below");
  // A handle stays bound to this one element, whereas a locator would also find a replacement and
  // so prove nothing.
  const reference = await page.locator(".outline-text .reference").elementHandle();
  await withNotes(page, ["see aim too"], (line) => line.update({ key: ["Please ", ...line.key!] }));
  await expect.poll(lines).toEqual(["aim", "Please see aim too", "below"]);
  expect(await reference!.evaluate((element) => element.isConnected)).toBe(true);
});

test("what was done to all lines is taken back without leaving those in view", async () => {
  await writeDocument(page, "Long list", "first");
  await paste(page, { "text/plain": Array.from({ length: 80 }, (_, i) => `item ${i}`).join("\n") });
  const first = page.locator(".outline-text", { hasText: "first" });
  // Moves from the title to the first line, widens the selection to all lines with the second
  // Control+a, and makes to-dos of them.
  await press(page, "Control+Home", "ArrowDown", "Control+a", "Control+a", "Control+Enter");
  const firstTodo = page.locator(".outline-row[data-todo]", { has: first });
  await firstTodo.waitFor();
  // The second step waits for the first.
  await press(page, "Control+z", "Control+Shift+z");
  await firstTodo.waitFor();
  await press(page, "Control+z");
  await firstTodo.waitFor({ state: "detached" });
  // A list that had scrolled away would leave the first line above the window, with a negative y,
  // or without a box at all.
  expect((await first.boundingBox())?.y).toBeGreaterThan(0);
});

test("words are written behind a picture below the pointer, each syllable once", async () => {
  await writeDocument(page, "Views", "See ");
  await pastePicture(page);
  const picture = page.locator(".outline-text .line-image img");
  await picture.waitFor();
  await press(page, "there");
  await picture.click();
  // The click selects the picture; the arrow puts the caret right behind it, before "there".
  await press(page, "ArrowRight");
  // An unfinished composition, as input methods for Japanese produce it, is sent through the
  // browser's own protocol.
  const input = await page.context().newCDPSession(page);
  for (const text of ["に", "にほ"]) {
    // Each text replaces the one composed before: "に" becomes "にほ", not "ににほ". Waiting for it in
    // front of "there" shows that the page has taken it in before the next one comes.
    await input.send("Input.imeSetComposition", { text, selectionStart: text.length, selectionEnd: text.length });
    await page.locator(".outline-text", { hasText: `${text}there` }).waitFor();
  }
  // Ends the composition, with "日本" standing in for "にほ".
  await input.send("Input.insertText", { text: "日本" });
  await expect.poll(lines).toEqual(["See 日本there"]);

  // So does who has covered parts of it, and it stays.
  await picture.click({ button: "right" });
  await page.getByText("Make Image Occlusion Flashcards").click();
  await page.getByRole("dialog").getByRole("button", { name: "Done" }).click();
  await page.getByRole("dialog").waitFor({ state: "detached" });
  await press(page, "!");
  // The "!" stands before "日本", so the caret was right behind the picture again once the dialog
  // had closed.
  await expect.poll(lines).toEqual(["See !日本there"]);
  expect(await picture.count()).toBe(1);
});

test("the debug report has no word of what is written", async () => {
  await writeDocument(page, "Dandelion", "a card about marmalade >> orange peel");
  // The title is changed as well, so that the report is made after both a new text and a changed
  // one.
  await withNotes(page, ["Dandelion"], (zib) => zib.update({ key: ["Dandelion wine"] }));
  const report = await page.evaluate<string>("debugInfo()");
  // Shows that a report was really made, as an empty one would pass the next check too.
  expect(report).toContain("<ROUTING>");
  expect(report).not.toMatch(/dandelion|marmalade|orange/i);
});

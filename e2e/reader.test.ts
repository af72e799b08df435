/*
 * Drives the running application through a real window and checks reading of PDFs and web
 * articles: marking, notes, undo, practice, search, printing and returning to one's place. One
 * application and one page serve the whole run, and the tests build on each other: later ones
 * open, count or search what earlier ones left in the notes folder, so their order matters. Places
 * in a PDF are given as an x and a line number, which pointOnPage turns into window coordinates
 * for the mouse. Results are read from the window, from the canvas object on globalThis, or from
 * the stored notes on disk, mostly by polling because they arrive late.
 */
import http from "node:http";
import type { AddressInfo } from "node:net";
import path from "node:path";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { Application } from "./application.ts";
import { press } from "./press.ts";
import { reload } from "./reload.ts";
import { notesFolderIn, storedColumn, storedTexts } from "./stored_notes.ts";
import { withNotes, writeDocument } from "./written_notes.ts";
import { dropPdf, LINE_HEIGHT, MARGIN, writtenPdf } from "./written_pdf.ts";

let application: Application;
/**
 * Replaced when the application is restarted, so helpers have to read it at the time of the call
 * and not keep a locator made earlier.
 */
let page: Page;
/**
 * Set by the first test and used again by the last one, which needs the very same bytes.
 */
let cells: Buffer;
beforeAll(async () => {
  application = await Application.start();
  page = await application.window();
  await page.getByText("Write your first note").waitFor();
});
// If the start itself failed there is no application to stop, and the optional call keeps that
// first error from being followed by a second.
afterAll(() => application?.stop());

/** A place on the PDF's first page, in its points. */
async function pointOnPage(x: number, line: number): Promise<readonly [number, number]> {
  return page.evaluate(
    ([x, y]) => {
      const { zoomModule } = (globalThis as any).drawingCanvas;
      const { clientX, clientY } = zoomModule.workspaceToClientPoint({ x, y });
      return [clientX, clientY] as const;
    },
    [x, MARGIN + line * LINE_HEIGHT + 8] as const,
  );
}

/**
 * Both ends are an x and a line, as in pointOnPage. A line past the written ones is allowed and
 * means the empty part of the page.
 */
async function drag(from: readonly [number, number], to: readonly [number, number]): Promise<void> {
  await page.mouse.move(...(await pointOnPage(...from)));
  await page.mouse.down();
  // With three steps the page sees moves between the two ends, as it would from a hand, and not
  // one jump.
  await page.mouse.move(...(await pointOnPage(...to)), { steps: 3 });
  await page.mouse.up();
}

/**
 * A function and not a constant, so that after the restart it looks in the new window.
 */
const marks = () => page.locator(".zq-pdf-highlight-rect");

/**
 * The count has to match the PDF being opened; two suits the ones most used here. Until the canvas
 * exists the expression gives undefined, which the poll takes as not yet.
 */
async function openPdf(pages = 2): Promise<void> {
  await page.getByRole("toolbar", { name: "Reading tools" }).waitFor();
  // The words can be selected once the pages are known.
  await expect
    .poll(() => page.evaluate(() => (globalThis as any).drawingCanvas?.store.getPagesInfo().length))
    .toBe(pages);
}

async function goBackToPdf(): Promise<void> {
  await page.getByRole("button", { name: "Back", exact: true }).click();
  await openPdf();
  // It comes once the cards are counted, and moves the pages down.
  await page.getByRole("button", { name: /^Practice \d/ }).waitFor();
}

test("what is marked in a PDF stays, with its note, after the application was killed", async () => {
  const lines = ["The pump moves three ions.", "The heart is an art."];
  cells = await writtenPdf(lines, ["Another page."]);
  await dropPdf(page, "Cells.pdf", cells);
  await openPdf();
  // Begins 5 points left of the text so that the first letter is included.
  await drag([MARGIN - 5, 0], [300, 0]);
  await page.getByRole("button", { name: "Green Highlight" }).click();
  await expect.poll(() => marks().count()).toBe(1);

  // A plain click on marked words, without a drag, offers what can be done with the highlight.
  await page.mouse.click(...(await pointOnPage(100, 0)));
  await page.getByRole("button", { name: "Add a note" }).click();
  await page.getByText("Page 1").waitFor();
  await press(page, "Why three?");
  await page.getByText("Why three?").waitFor();
  // The style holds where the mark is drawn. Comparing it after the restart shows that the mark
  // came back to the same spot, and not just that there is one.
  const place = await marks().getAttribute("style");
  // The restart must wait until the note is on disk. Without this the test could end the
  // application while the words were still only in the window.
  await expect.poll(() => [...storedTexts(application.homeFolder).values()]).toContain("Why three?");

  await application.restart();
  // The old window went with the old process, and calls on its page would fail.
  page = await application.window();
  await openPdf();
  await expect.poll(() => marks().count()).toBe(1);
  expect(await marks().getAttribute("style")).toBe(place);
  await page.mouse.click(...(await pointOnPage(100, 0)));
  await page.getByRole("button", { name: "Open notes" }).click();
  await page.getByText("Why three?").waitFor();

  // From one of the notes back to all of them, beside the pages.
  const notes = page.getByRole("complementary", { name: "Notes" });
  const words = notes.locator(".outline-line", { hasText: "The pump moves" });
  // The bullet opens that one note by itself, so its line leaves the list; the path above it then
  // leads back to all notes of the PDF.
  await words.locator(".outline-bullet").click();
  await words.waitFor({ state: "detached" });
  await notes.getByRole("navigation", { name: "Where it is" }).getByText("Cells").click();
  await words.waitFor();

  // And from its words to where they stand.
  await page.locator(".drawing-canvas").focus();
  await press(page, "End");
  // A negative y means the mark has been scrolled out above the window. That makes the check after
  // the click meaningful, since the mark has to come back into view.
  await expect.poll(async () => (await marks().boundingBox())!.y).toBeLessThan(0);
  await words.getByText("Page 1").click();
  await expect.poll(async () => (await marks().boundingBox())!.y).toBeGreaterThan(0);
});

test("the notes beside a PDF are those of the one that is open, and what is typed first is a line below their title", async () => {
  const notes = page.getByRole("complementary", { name: "Notes" });
  const title = notes.locator(".outline-title");
  await dropPdf(page, "Nerves.pdf", await writtenPdf(["A nerve."]));
  await expect.poll(() => title.textContent()).toBe("Nerves");
  await openPdf(1);
  // It has the keys, and who reads means the words of its page.
  await page.locator(".drawing-canvas:focus").waitFor();
  // Selects anew at each attempt, because the first key press may come before the words of the
  // page can be selected.
  const isMarkable = async () => {
    await press(page, "Control+a");
    return page.getByRole("button", { name: "Green Highlight" }).isVisible();
  };
  await expect.poll(isMarkable).toBe(true);
  await press(page, "Escape");
  await page.getByRole("toolbar", { name: "Reading tools" }).getByRole("button", { name: "More" }).click();
  await page.getByRole("menuitem", { name: "Notes" }).click();
  await press(page, "reflex arc");
  await notes.locator(".outline-text", { hasText: "reflex arc" }).waitFor();
  expect(await title.textContent()).toBe("Nerves");
  // The keys for undo leave it alone while they are for the pages.
  await page.locator(".drawing-canvas").focus();
  await press(page, "Control+z");
  // That nothing happens cannot be polled for, as it would be true at once. The wait gives a wrong
  // undo time to show itself before the line is checked.
  await page.waitForTimeout(500);
  expect(await notes.locator(".outline-text").allTextContents()).toEqual(["reflex arc"]);
  // Goes back to Cells.pdf, which the following tests expect to find open.
  await press(page, "Alt+ArrowLeft");
  await expect.poll(() => title.textContent()).toBe("Cells");
  await openPdf();
});

test("printed pages show what is marked on them", async () => {
  await page.evaluate(() => {
    const held = globalThis as unknown as { finishPrinting?(): void };
    window.print = () => new Promise<void>((resolve) => (held.finishPrinting = resolve)) as unknown as undefined;
  });
  await page.getByRole("toolbar", { name: "Reading tools" }).getByRole("button", { name: "More" }).click();
  await page.getByRole("menuitem", { name: "Print" }).click();
  await page.waitForFunction(() => "finishPrinting" in globalThis);
  const sheet = page.locator(".canvas-sheet").first();
  await sheet.locator("image").waitFor({ state: "attached" });
  // The highlight is looked for by its fill, as it is drawn into the sheet as a plain rectangle.
  // One is right here because only one green mark has been made on this page so far.
  expect(await sheet.locator("g > rect[fill='rgb(209, 245, 224)']").count()).toBe(1);
  await page.evaluate("finishPrinting()");
  await sheet.waitFor({ state: "detached" });
});

test("a covered part of a page is asked in practice, on the page and as large as its settings say", async () => {
  await page.locator("[data-test='Reading Tool: occlusion_box']").click();
  await drag([200, 3], [300, 6]);
  await page.getByRole("button", { name: "Settings for these covers…" }).click();
  await page.getByRole("menuitemcheckbox", { name: "Zoom to what is asked" }).click();
  await page.locator("[data-test='Cover Settings Frame']").waitFor();
  await page.keyboard.press("Escape");
  await page.getByRole("button", { name: /^Practice \d/ }).click();
  await page.locator(".is-drawing .practised-picture-enlarged [data-look='asked']").waitFor();
  const pageBehind = page.locator(".is-drawing img").first();
  // naturalWidth is the picture's own width in pixels, whatever size it is shown at, and is 0
  // until it has loaded. It tells a picture drawn large from a small one that was stretched.
  await expect.poll(() => pageBehind.evaluate((image) => (image as HTMLImageElement).naturalWidth)).toBe(1200);
  await goBackToPdf();
});

test("the second of two same words becomes the gap of its sentence", async () => {
  // In "The heart is an art." the letters "art" stand at index 6, within "heart", and again at
  // index 16. The point lies on the later one, so a plain search for the selected text would find
  // the wrong place.
  const [x, y] = await pointOnPage(149, 1);
  await page.mouse.dblclick(x, y);
  await page.getByRole("button", { name: "Cloze" }).click();
  const line = page.locator("aside .outline-line", { hasText: "The heart is an art." });
  await expect.poll(() => line.locator(".mark-cloze, [class*=cloze]").first().textContent()).toBe("art");
  expect(await line.textContent()).toContain("an art.");
});

test("keys of one's own note, refer to and copy what is marked", async () => {
  // The page reads the clipboard itself further down, which the browser refuses without leave.
  await page.context().grantPermissions(["clipboard-read", "clipboard-write"]);
  await press(page, "F1");
  const keys = { HighlightNote: "n", HighlightReference: "g", CopyAsImageOrPlainText: "y" };
  // A click on an action makes it wait for its new key, and the key pressed next becomes its own.
  // The rest of the test uses these three letters.
  for (const [action, key] of Object.entries(keys)) {
    await page.locator(`[data-test=${action}]`).click();
    await press(page, key);
  }
  await press(page, "Escape");
  // Joins the kinds of the first clipboard entry and its plain text into one string, so that one
  // poll can check both. "text/html T" is found if text/html is the last kind and the text begins
  // with T, as "The pump" does.
  const copied = () =>
    page.evaluate(async () => {
      const [{ types }] = await navigator.clipboard.read();
      return [...types, await navigator.clipboard.readText()].join(" ");
    });
  // Earlier tests left marks on these pages, so the counts below are relative to this one.
  const before = await marks().count();

  await drag([MARGIN - 5, 0], [60, 0]);
  await page.keyboard.press("g");
  await expect.poll(() => marks().count()).toBe(before + 1);
  await expect.poll(copied).toContain("text/html T");
  await drag([MARGIN - 5, 1], [300, 1]);
  // The key marks the words and also opens a note for them, which takes what is typed next.
  await page.keyboard.press("n");
  await expect.poll(() => marks().count()).toBe(before + 2);
  await press(page, "Which art?");
  await page.getByText("Which art?").waitFor();

  await page.locator("[data-test='Reading Tool: pdf_area']").click();
  await drag([200, 5], [300, 8]);
  // Passed as a string, it is evaluated in the window, where drawingCanvas is a global.
  const isMarked = "drawingCanvas.store.getItemsArray().some(({ type }) => type === 'pdf_area_highlight')";
  await expect.poll(() => page.evaluate(isMarked)).toBe(true);
  await page.locator("[data-test='Reading Tool: pdf_text']").click();
  await page.mouse.click(...(await pointOnPage(250, 6)));
  await page.getByRole("button", { name: "Copy the text of the image" }).waitFor();
  await page.keyboard.press("y");
  await expect.poll(copied).toContain("image/png");
  await page.keyboard.press("Escape");
});

test("a marked area that is moved gets the picture of its new place, also if the PDF is left at once", async () => {
  const file = path.join(notesFolderIn(application.homeFolder), "kessaro.db");
  const stored = () => storedColumn<string>(file, "SELECT doc FROM quanta WHERE doc LIKE '%imageUrl%'").join();
  // Skips whatever quotes, colons and backslashes follow the name and stops at the next quote or
  // backslash. So both "imageUrl":"abc" and the same text escaped inside another string give abc.
  // Without a match the result is undefined, which the first poll waits out.
  const picture = () => /imageUrl\W+([^"\\]+)/.exec(stored())?.[1];
  await expect.poll(picture).toBeTruthy();
  const before = picture();
  // Moves the area through the store, so that leaving the PDF can follow with no pause in which a
  // new picture might be made.
  await page.evaluate(() => {
    const { store } = (globalThis as any).drawingCanvas;
    const area = store.getItemsArray().find(({ type }: { type: string }) => type === "pdf_area_highlight");
    store.updateItem(area._id, { y: area.y + 20 });
  });
  await page.locator("aside").getByText("All notes").click();
  await expect.poll(picture).not.toBe(before);
  await goBackToPdf();
});

test("undo takes a highlight back, and redo brings the same one again", async () => {
  const before = await marks().count();
  await drag([MARGIN - 5, 0], [90, 0]);
  await page.getByRole("button", { name: "Blue Highlight" }).click();
  await expect.poll(() => marks().count()).toBe(before + 1);
  // Sorted, because redo may put the highlight elsewhere among its siblings. Comparing ids and not
  // a count shows that the same highlight returned, so what refers to it still fits.
  const ids = () =>
    page
      .locator(".pdf-viewer__highlight-container")
      .evaluateAll((all) => all.map((each) => (each as HTMLElement).dataset.zibId).sort());
  const made = await ids();
  await page.locator(".drawing-canvas").focus();
  await page.keyboard.press("Control+z");
  await expect.poll(() => marks().count()).toBe(before);
  await page.keyboard.press("Control+Shift+z");
  await expect.poll(ids).toEqual(made);

  // What was written below it since does not go without a question.
  await drag([MARGIN - 5, 1], [90, 1]);
  await page.getByRole("button", { name: "Red Highlight" }).click();
  await expect.poll(() => marks().count()).toBe(before + 2);
  await page.mouse.click(...(await pointOnPage(MARGIN + 10, 1)));
  await page.getByRole("button", { name: "Add a note" }).click();
  await press(page, "Three of them.");
  await page.getByText("Three of them.").waitFor();
  // Moves the keys from the note to the pages; otherwise undo would concern the typed words and
  // not the highlight.
  await page.locator(".drawing-canvas").focus();
  await page.keyboard.press("Control+z");
  await page.getByText("This highlight has 1 note.").waitFor();
  await page.getByRole("button", { name: "Cancel" }).click();
  // Cancelling leaves both the blue highlight, brought back by redo, and the red one with its
  // note.
  expect(await marks().count()).toBe(before + 2);
});

test("who practises reads the marked words behind a pin beside the card", async () => {
  const marked = await page.locator(".pdf-viewer__highlight-container").first().getAttribute("data-zib-id");
  // The function given to withNotes reads the id from the window's globals, so it has to be put
  // there first.
  await page.evaluate((id) => Object.assign(globalThis, { marked: id }), marked);
  await writeDocument(page, "Deck", "What does page one say?");
  await withNotes(page, ["What does page one say?"], (line) => {
    const pin = { i: "q", _id: (globalThis as unknown as { marked: string }).marked, pin: true } as const;
    return line!.update({ value: ["See ", pin] });
  });
  await page.getByText("1 card, 1 due").waitFor();
  await page.getByRole("button", { name: "Practice 1" }).click();
  await page.locator(".queue-card").click();
  await page.locator(".queue-card .is-passage").click();
  const mark = page.locator(`.pdf-viewer__highlight-container[data-zib-id="${marked}"]`);
  await mark.waitFor({ state: "attached" });
  await press(page, "3");
  await page.getByText("Done: one card").waitFor();
  // It belongs to the card, not to the next screen.
  await page.locator("aside").getByText("Deck", { exact: true }).first().click();
  await mark.waitFor({ state: "detached" });
});

test("the words of a PDF begin at the page in view, and lead back to it", async () => {
  // Each page names its own number, so the text alone tells which page it came from. The full stop
  // keeps page 1 apart from page 12.
  const pages = Array.from({ length: 40 }, (_, i) => [`This is page ${i + 1}.`]);
  await dropPdf(page, "Long.pdf", await writtenPdf(...pages));
  const pageInView = () =>
    page.evaluate(() => {
      const { pageManager, store } = (globalThis as any).drawingCanvas;
      // Gives false until all 40 pages are known, and from then on the page in view counted from
      // 1.
      return store.getPagesInfo().length === 40 && pageManager.getCurrentVisiblePageIndex() + 1;
    });
  await expect.poll(pageInView).toBe(1);
  await page.locator(".drawing-canvas").focus();
  for (let i = 0; i < 12; i++) await press(page, "PageDown");
  await expect.poll(pageInView).toBeGreaterThan(5);
  const shown = await pageInView();

  await page.getByRole("toolbar", { name: "Reading tools" }).getByRole("button", { name: "More" }).click();
  await page.getByRole("menuitem", { name: "Show as text" }).click();
  const words = page.getByText(`This is page ${shown}.`);
  // Less than 200 here and more than 0 below mean that the words stand near the top of the window,
  // and are not merely somewhere in the text.
  await expect.poll(async () => (await words.boundingBox())?.y).toBeLessThan(200);
  expect((await words.boundingBox())!.y).toBeGreaterThan(0);
  await page.getByRole("button", { name: "Show the pages" }).click();
  await openPdf(40);
  await expect.poll(pageInView).toBe(shown);
});

test("Ctrl+F finds words in the PDF that one reads, and not in the notes beside it", async () => {
  const filler = Array.from({ length: 30 }, (_, i) => `Line ${i}`);
  // "ion" occurs once, in "ions". "pump moves" occurs twice: on the first page, and on the second
  // in other case and across a line break. The note written below holds the same words and would
  // make it three if it were searched too.
  await dropPdf(page, "Pumps.pdf", await writtenPdf(["A pump moves ions."], [...filler, "Each PUMP", "moves three."]));
  await page.getByRole("tab", { name: "Pumps" }).waitFor();
  await openPdf();
  await writeDocument(page, "notes", "a pump moves");
  await press(page, "Control+p", "pumps");
  await page.getByRole("option", { name: "Pumps" }).first().waitFor();
  await press(page, "Shift+Enter");
  await openPdf();
  await press(page, "Control+f", "ion");
  const bar = page.getByRole("search");
  await bar.getByText("1 of 1").waitFor();
  await bar.getByRole("textbox").fill("pump moves");
  await bar.getByText("1 of 2").waitFor();
  await press(page, "Enter");
  await bar.getByText("2 of 2").waitFor();
  // The boxes that mark what was found can stay in the page hidden, so only the shown ones are
  // counted.
  const marked = page.locator(".pdf-text-selection > div:not([hidden])");
  await expect.poll(() => marked.count()).toBe(2);
  await press(page, "Escape");
  await expect.poll(() => marked.count()).toBe(0);
});

test("an article is read without its site, and nothing in it runs", async () => {
  const paragraph = `<p>${"Ions are moved against the gradient, which has to be paid for. ".repeat(12)}</p>`;
  const picture = Buffer.from("R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7", "base64");
  // Holds what must not survive along with what must: a fixed position, an error handler, a script
  // inside an svg and a form, beside links, a picture, a lettered list and a formula. The server
  // reads this variable at each request, so changing it later changes the site.
  let content = `<title>Pumps</title><base href="/pumps"><article><h1>Pumps</h1><h2>The note.</h2>${paragraph}
    <p style="position:fixed;inset:0">See <a href="#note">the note</a> and <a href="/wiki">more</a>.</p>
    <img src="x" onerror="window.hit=1"><svg><script>window.hit=2</script></svg><img src="/a.gif">
    <ol style="color: red; list-style-type: lower-alpha"><li>A pump,</li></ol><form><input></form>${paragraph}${paragraph}<p>It costs <span class="katex"><b>E</b> = 2</span>.</p><p id="note">The note.</p></article>`;
  let news = "";
  const site = http.createServer(({ url }, answer) => {
    const isPage = url === "/pumps";
    if (isPage) answer.setHeader("content-type", "text/html").end(content.replace("</h1>", `</h1>${news}`));
    else if (url === "/a.gif") answer.setHeader("content-type", "image/gif").end(picture);
    else answer.writeHead(404).end();
  });
  // Port 0 lets the system choose a free one, and the address is known only once the server
  // listens.
  await new Promise<void>((listening) => site.listen(0, "127.0.0.1", listening));
  const origin = `http://127.0.0.1:${(site.address() as AddressInfo).port}`;

  await press(page, "Control+n");
  await press(page, "My notes on pumps", "Enter", "/add source");
  await page.getByRole("option", { name: "Add Source" }).first().waitFor();
  await press(page, "Enter");
  await page.getByRole("textbox", { name: "Address of a web page" }).fill(`${origin}/pumps`);
  await press(page, "Enter");
  await page.locator("[data-test='Source Pill']").click();
  const article = page.locator(".article");
  // A paragraph says the same.
  const passage = article.locator("h2", { hasText: /^The note\.$/ });
  await passage.click({ clickCount: 3 });
  await page.getByRole("button", { name: "Green Highlight" }).click();
  const mark = page.locator(".article-highlights > div");
  await mark.waitFor();
  // By default a click lands in the middle of the element, which for a short heading can be to the
  // right of its words. This point is on the first word.
  await passage.click({ position: { x: 15, y: 10 } });
  await page.getByRole("button", { name: "Delete highlight" }).click();
  await mark.waitFor({ state: "detached" });
  await page.keyboard.press("Control+z");
  await mark.waitFor();

  // A word within it can be marked, found and freed by itself.
  await passage.evaluate(({ firstChild }) => {
    // Selects offsets 0 to 3 of the heading's text, which is "The". A selection made by script
    // comes without pointer events, so the one that ends a selection is sent by hand.
    getSelection()!.setBaseAndExtent(firstChild!, 0, firstChild!, 3);
    dispatchEvent(new PointerEvent("pointerup"));
  });
  await page.getByRole("button", { name: "Red Highlight" }).click();
  await expect.poll(() => mark.count()).toBe(2);
  // Both highlights cover this point. The shorter red one has to go and the green one around it
  // has to stay.
  await passage.click({ position: { x: 15, y: 10 } });
  await page.getByRole("button", { name: "Delete highlight" }).click();
  await expect.poll(() => mark.evaluateAll((all) => all.map((each) => each.dataset.highlight))).toEqual(["Green"]);

  // The mark follows its words to where the site has them by now.
  news = "<p>Lately, somebody has written more.</p>";
  await page.getByRole("button", { name: "Read the page again" }).click();
  await article.getByText("Lately").waitFor();
  const topOf = (all: typeof mark) => all.evaluate((element) => element.getBoundingClientRect().top);
  // The new paragraph pushes the heading down. A mark that kept its old position would be off by
  // that paragraph's height.
  await expect.poll(async () => Math.abs((await topOf(mark)) - (await topOf(passage)))).toBeLessThan(10);
  // By now the site wants to be paid. The saved article stays, or comes back.
  content = "<title>Pumps</title><article><h1>Pumps</h1><p>Subscribe to go on reading. It costs little.</p></article>";
  news = "";
  // The first answer leaves the article with "Lately" in place, the second brings the short one
  // with "Subscribe". The undo after the loop then has to restore the text and its mark together.
  for (const answer of ["Keep the saved article", "Replace it"]) {
    await page.getByRole("button", { name: "Read the page again" }).click();
    await page.getByRole("button", { name: answer }).click();
    await article.getByText(answer.startsWith("Keep") ? "Lately" : "Subscribe").waitFor();
  }
  await page.locator("[data-test=toast-success]").getByRole("button", { name: "Undo" }).click();
  await mark.waitFor();
  // Open connections would keep the server from closing. From here on the site answers nothing,
  // and the checks after the reload have to do without it.
  site.closeAllConnections();
  site.close();

  await reload(page);
  await mark.waitFor();
  // A formula that was drawn, and has no source.
  await article.getByText("It costs E = 2.").waitFor();
  expect(await page.evaluate(() => (globalThis as { hit?: number }).hit)).toBeUndefined();
  // Lists are left out of the style check because they may keep their kind of numbering; the next
  // check shows that the colour is gone from it.
  expect(await article.locator("form, input, script, svg, [style]:not(ol), [onerror]").count()).toBe(0);
  expect(await article.locator("ol").getAttribute("style")).toBe("list-style-type: lower-alpha;");
  await expect
    .poll(() => article.locator("img").evaluateAll((all) => all.map((each) => (each as HTMLImageElement).naturalWidth)))
    .toEqual([1]);
  const links = await article.locator("a").evaluateAll((all) => all.map((each) => each.getAttribute("href")));
  // The link within the article still leads to a place in it, under a longer name that ends the
  // same. The other one was relative and now carries the site's address.
  expect(links).toEqual([expect.stringMatching(/^#.+note$/), `${origin}/wiki`]);
});

test("with an article in use, it is searched, selected and printed, and not the notes beside it", async () => {
  await page.locator(".article h1, .article p").first().click();
  await press(page, "Control+f", "SEE the note and");
  await page.getByRole("search").getByText("1 of 1").waitFor();
  // Turns the found ranges into their text. The words run from plain text into a link, and were
  // typed in other case than they are written.
  const marked = () => page.evaluate(() => [...CSS.highlights.get("current-found-text")!].join());
  expect(await marked()).toBe("See the note and");
  await press(page, "Escape");
  await expect.poll(marked).toBe("");

  await page.locator(".article p").first().click();
  // Backspace must not change an article: the selection afterwards still runs from its first
  // paragraph to its last.
  await press(page, "Control+a", "Backspace");
  expect(await page.evaluate(() => String(getSelection()))).toMatch(/^Lately.*The note\.$/s);
  const bar = await page.getByRole("toolbar", { name: "Selected text" }).boundingBox();
  // The selection can be taller than the window, yet its toolbar has to end above the lower edge.
  expect(bar!.y + bar!.height).toBeLessThan(await page.evaluate(() => innerHeight));

  await page.evaluate(() => {
    const held = globalThis as unknown as { finishPrinting?(): void };
    window.print = () => new Promise<void>((resolve) => (held.finishPrinting = resolve)) as unknown as undefined;
  });
  await page.getByRole("button", { name: "More", exact: true }).first().click();
  await page.getByRole("menuitem", { name: "Print", exact: true }).click();
  await page.getByRole("dialog").getByRole("button", { name: "Print", exact: true }).click();
  await page.waitForFunction(() => "finishPrinting" in globalThis);
  const sheet = page.locator(".print-sheet");
  expect(await sheet.locator("[data-highlight=Green]").allTextContents()).toEqual(["The note."]);
  await page.evaluate("finishPrinting()");
  await sheet.waitFor({ state: "detached" });
});

test("an article opens where one was, also if that was a moment ago", async () => {
  const scroller = page.locator("[role=document]");
  const place = await scroller.evaluate((element) => {
    // Asks for more than can be scrolled, so the browser stops at the end. The place is therefore
    // read back and not computed.
    element.scrollTo(0, element.scrollHeight);
    return element.scrollTop;
  });
  await page.locator("aside").getByText("All notes").click();
  await scroller.waitFor({ state: "detached" });
  await page.getByRole("button", { name: "Back", exact: true }).click();
  // A precision of -2 allows a difference of less than 50 pixels: for 1000, anything between 950
  // and 1050 will do.
  await expect.poll(() => scroller.evaluate(({ scrollTop }) => scrollTop)).toBeCloseTo(place, -2);

  const middle = await scroller.evaluate((element) => {
    element.scrollTo(0, element.scrollTop / 2);
    return element.scrollTop;
  });
  // Reloads right after scrolling, with no wait for the place to be stored.
  await reload(page);
  await expect.poll(() => scroller.evaluate(({ scrollTop }) => scrollTop)).toBeCloseTo(middle, -2);
});

test("the same file for another document is the PDF that is there already, with its marks", async () => {
  await writeDocument(page, "Essay", "/add source");
  await page.getByRole("option", { name: "Add Source" }).first().waitFor();
  await press(page, "Enter");
  const file = { name: "Cells.pdf", mimeType: "application/pdf", buffer: cells };
  await page.getByRole("dialog").locator("input[type=file]").setInputFiles(file);
  // The new document brought no marks of its own, so these can only be the ones made on Cells.pdf
  // earlier.
  await expect.poll(() => marks().count()).toBeGreaterThan(0);
  // A second copy of the PDF would show up as another stored title with the same text.
  expect([...storedTexts(application.homeFolder).values()].filter((text) => text === "Cells")).toHaveLength(1);
});

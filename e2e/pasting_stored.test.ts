/*
 * Drives a running application through Playwright and checks what pasting, dropping, copying and
 * cutting do to a document's title, lines, images and tables. The tests share one application and
 * one page, and each starts in a new document with the caret put into the title, so what is typed
 * before the first Enter usually becomes the name. Text comes by the clipboard or the paste
 * helper, images by files kept on window and handed over in synthetic events. Most results are
 * polled, because the screen follows the keys with a delay. Whoever restarts the application must
 * also assign the page anew.
 */
import { readdirSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import path from "node:path";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { RichTextElementKind } from "#client/records/rich_text.ts";
import { sleep } from "#client/runtime/waiting/sleep.ts";
import { Application } from "./application.ts";
import { keepBusy } from "./busy_page.ts";
import { paste } from "./paste.ts";
import { press } from "./press.ts";
import { reload } from "./reload.ts";
import { storedTexts } from "./stored_notes.ts";
import { clickNewDocument, indentedLines } from "./written_notes.ts";

/**
 * Both are shared by all tests. The helpers below read the page when they are called, so after a
 * restart they work on the new window without being built again.
 */
let application: Application;
let page: Page;
beforeAll(async () => {
  application = await Application.start();
  page = await application.window();
});
// When the start has failed the variable is still undefined, and the optional call keeps a second
// error from being added to the first.
afterAll(() => application?.stop());

// A document for each test keeps the lines and images of earlier tests out of the expected lists,
// which name the whole content of the screen.
beforeEach(async () => {
  await clickNewDocument(page);
  await page.locator(".outline-title").click();
});

/**
 * Two spaces stand for each level of nesting, and the title is not among the lines: a child of
 * "Part" is expected as "  see Other".
 */
const lines = () => indentedLines(page);
/**
 * Gives false for an image that is still loading and 0 for a broken one, so polling for the
 * expected widths waits for the loading too. The order is that of the document, which lets tests
 * check the order of images by their widths.
 */
const imageWidths = () =>
  page.evaluate(() => [...document.images].map((image) => image.complete && image.naturalWidth));

/**
 * The width doubles as the mark by which a test knows an image again. The files stay in the page,
 * on window, since File objects cannot be handed over to the test process; each call replaces
 * those of the call before, and a reload loses them.
 */
async function copyImages(...widths: number[]): Promise<void> {
  await page.evaluate(async (sizes) => {
    const files = sizes.map(async (width) => {
      const canvas = new OffscreenCanvas(width, 20);
      // Nothing is drawn, but Chromium does not turn a canvas into a blob before it has a context.
      canvas.getContext("2d");
      const image = await canvas.convertToBlob();
      return new File([image], `${width}.png`, { type: image.type });
    });
    // Promise.all keeps the order of the widths, whichever blob is ready first.
    Object.assign(window, { copiedFiles: await Promise.all(files) });
  }, widths);
}

/** The clipboard of a test holds one image at most, so files come by an event. */
const pasteFiles = (options: { thenKey?: string } = {}) =>
  page.evaluate(({ thenKey: key }) => {
    const clipboardData = new DataTransfer();
    for (const file of (window as unknown as { copiedFiles: File[] }).copiedFiles) clipboardData.items.add(file);
    const event = new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true });
    document.activeElement!.dispatchEvent(event);
    // The key follows within the same task, so whatever the paste handler does asynchronously is
    // still open when it arrives. The active element is looked up again, as the paste may have
    // moved the focus.
    if (key)
      document.activeElement!.dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true, cancelable: true }));
  }, options);

// The second row offers HTML beside the plain text, so the same order of undo steps is checked for
// formatted words. The first column serves the test's name alone.
test.each([
  ["words", { "text/plain": "pasted" }],
  ["words of a page", { "text/plain": "pasted", "text/html": "<b>pas</b>ted" }],
])("what is typed right behind pasted %s is taken back before them", async (_, entries) => {
  await press(page, "pastes", "Enter", "a ");
  await paste(page, entries);
  await expect.poll(lines).toEqual(["a pasted"]);
  // One key: between two a busy machine may pause so long that each is a step of its own.
  await press(page, "!");
  await expect.poll(lines).toEqual(["a pasted!"]);
  // From "a pasted!" the first undo may take back only the "!", the second only the paste. The "a
  // " typed before must be left, so the paste may not merge with the typing on either side.
  for (const left of ["a pasted", "a "]) {
    await press(page, "Control+z");
    await expect.poll(lines).toEqual([left]);
  }
});

test("a pasted text is one step for undo, with the notes that it names", async () => {
  await press(page, "pastes", "Enter", "before");
  // The marks turn into structure: "# Part" loses its sign and becomes the parent of the two
  // items, the brackets around Other vanish, and the tag leaves the words of its line, which reads
  // just "done", to be shown in an element of its own.
  await page.evaluate(() => navigator.clipboard.writeText("# Part\n- see [[Other]]\n- [x] done #[[Tag]]"));
  await press(page, "Control+v");
  await expect.poll(lines).toEqual(["before", "Part", "  see Other", "  done"]);
  await expect.poll(() => page.locator(".outline-tag").allTextContents()).toEqual(["Tag"]);
  // A single undo has to remove all three lines, and the redo must bring them back with the same
  // nesting.
  await press(page, "Control+z");
  await expect.poll(lines).toEqual(["before"]);
  await press(page, "Control+Shift+z");
  await expect.poll(lines).toEqual(["before", "Part", "  see Other", "  done"]);
});

test("a table among other lines stays a table, and comes and goes with them", async () => {
  await press(page, "pastes", "Enter", "before", "Enter");
  await paste(page, { "text/plain": "Sizes\n\n| name | size |\n|---|---|\n| cell | 10 |\n\nEnd" });
  const cells = () => page.locator(".outline-table-text").allTextContents();
  await expect.poll(cells).toEqual(["name", "size", "cell", "10"]);
  // Cells do not count as lines. The blank lines around the table make no lines either, and
  // "Sizes" has taken the empty line in which the caret stood.
  expect(await lines()).toEqual(["before", "Sizes", "End"]);
  await press(page, "Control+z");
  // The empty line that Enter had made must come back after "before". Only the first two lines are
  // compared, so a further one would not fail the test.
  await expect.poll(async () => [await cells(), (await lines()).slice(0, 2)]).toEqual([[], ["before", ""]]);
  await press(page, "Control+Shift+z");
  await expect.poll(cells).toHaveLength(4);
  await page.getByText("before").click();
  // The eight cells expected at the end mean that the selection reached by the two presses has to
  // hold the table as well as the lines around it.
  await press(page, "Control+a", "Control+a", "Control+c");
  await page.getByText("End").click();
  await press(page, "End", "Enter", "Control+v");
  await expect.poll(cells).toEqual(["name", "size", "cell", "10", "name", "size", "cell", "10"]);
});

test("whoever has pasted a text that ends with a table writes on below that", async () => {
  await press(page, "pastes", "Enter");
  await paste(page, { "text/plain": "Sizes\n\n| name | size |\n|---|---|\n| cell | 10 |" });
  // Typing starts only when the table is there; before that the words could land in the line that
  // takes the paste.
  await page.locator(".outline-table-text").first().waitFor();
  await press(page, "below");
  // The sibling selector demands that the typed line comes after the table's block under the same
  // parent. The list of lines below could not show this, since it leaves the table out.
  await page.locator(".outline-block ~ .outline-line", { hasText: "below" }).waitFor();
  expect(await lines()).toEqual(["Sizes", "below"]);
});

test("words of another knowledge base keep their clozes and sounds, and name its notes", async () => {
  await press(page, "pastes", "Enter", "see ");
  // The array mixes plain strings with elements. The reference carries an id only, and the id
  // "ada" gets its name from the map in the holder's attribute, which is how the line comes to
  // read "cloze by Ada".
  const reference = { i: "q", _id: "ada" };
  const words = [{ i: "m", text: "cloze", cId: "c" }, " by ", reference, { i: "a", url: "%LOCAL_FILE%a.webm" }];
  // Single quotes enclose the attributes that hold JSON, because JSON itself needs the double
  // ones.
  const holder = `<span data-kessaro-knowledge-base="other" data-kessaro-names='{"ada":"Ada"}'`;
  const html = `${holder} data-kessaro-rich-text='${JSON.stringify(words)}'>cloze by Ada</span>`;
  await paste(page, { "text/html": html, "text/plain": "cloze by Ada" });
  await expect.poll(async () => (await lines())[0]).toMatch(/^see cloze by Ada/);
  await page.locator(".outline-text .mark-cloze", { hasText: "cloze" }).waitFor();
  await page.locator(".outline-text .line-audio").waitFor();
  // The first undo takes back the "!", the second the whole paste, so that "see " is left. The
  // redo that follows brings back the paste, which is recognised by its sound.
  await press(page, "!", "Control+z", "Control+z");
  await expect.poll(lines).toEqual(["see "]);
  await press(page, "Control+Shift+z");
  await page.locator(".outline-text .line-audio").waitFor();
  // In place of a selected card they bring their own delimiter.
  await press(page, "Control+a", "front >> back");
  await press(page, "Control+a");
  // The greedy pattern swaps only the rich text, up to the end of the opening tag; the base and
  // the names stay as they were. The new words carry a delimiter between "a" and "b", and a count
  // of exactly one below shows that the delimiter of the replaced card has not stayed beside it.
  const card = html.replace(/data-kessaro-rich-text='.*'>/, `data-kessaro-rich-text='["a ",{"i":"s"}," b"]'>`);
  await paste(page, { "text/html": card, "text/plain": "cloze by Ada" });
  await expect.poll(async () => (await lines())[0]).toMatch(/^a\W+b$/);
  expect(await page.locator(".outline-text .card-delimiter").count()).toBe(1);
});

test("what is pasted before a new document is on screen goes into its title", async () => {
  await page.evaluate(() => navigator.clipboard.writeText("Pasted name #shop"));
  // Nothing is awaited between Control+n and the keys behind it, so paste, Enter and "next" arrive
  // while the new document may still be on its way. They must be applied in this order: first the
  // title, then the first line.
  await press(page, "Control+n", "Control+v", "Enter", "next");
  await expect.poll(() => page.locator(".outline-title").textContent()).toBe("Pasted name");
  await expect.poll(lines).toEqual(["next"]);
  await page.locator(".outline-tag", { hasText: "shop" }).waitFor();
});

test("the heading of an article names a new document, and lines come in place of selected words, each in one step", async () => {
  const title = () => page.locator(".outline-title").textContent();
  // The caret is still in the title here, as no Enter has been pressed. The heading therefore
  // becomes the title and the paragraph the first line.
  await paste(page, { "text/html": "<h1>Cells</h1><p>one or two</p>", "text/plain": "Cells\none or two" });
  await expect.poll(async () => [await title(), ...(await lines())]).toEqual(["Cells", "one or two"]);
  // Selects the last word, "two". The rest, "one or ", keeps its line, and the pasted "a" and "b"
  // come below it instead of joining it.
  await press(page, "Control+Shift+ArrowLeft");
  await paste(page, { "text/plain": "a\nb" });
  await expect.poll(lines).toEqual(["one or ", "a", "b"]);
  await press(page, "Control+z");
  await expect.poll(lines).toEqual(["one or two"]);
  await press(page, "Control+z");
  // The second undo must empty title and line together. Everything but word characters is dropped
  // from the title before comparing, so a filler character in an empty title does no harm.
  await expect.poll(async () => [(await title())?.replace(/\W/g, ""), ...(await lines())]).toEqual([""]);
});

test("what is pasted while the application starts goes into the document, in its turn", async () => {
  await press(page, "starts", "Enter", "one");
  await expect.poll(lines).toEqual(["one"]);
  await page.evaluate(() => navigator.clipboard.writeText("pasted"));
  // On a slow disk the lines come seconds after the rest of the screen.
  await page.addInitScript(() => {
    // An init script runs before the page's own scripts at each load, so the reload below already
    // finds the changed send.
    const { send } = WebSocket.prototype;
    // Settles six seconds after the first pane has appeared, which is looked for every 50
    // milliseconds.
    const isFound = new Promise((found) => {
      const look = setInterval(() => {
        if (!document.querySelector("[data-pane-id]")) return;
        clearInterval(look);
        setTimeout(found, 6000);
      }, 50);
    });
    // Only messages with this piece of a query are held back. The others meet no await and leave
    // at once, in their order, so the rest of the screen can come up while the lines are missing.
    WebSocket.prototype.send = async function (data) {
      if (String(data).includes("doc FROM quanta")) await isFound;
      send.call(this, data);
    };
  });
  await reload(page);
  // Before it has painted, the browser drops all keys.
  await page.evaluate(() => new Promise(requestAnimationFrame));
  // The query for the lines is still held at this moment. Typed words and paste must wait for the
  // stored "one" and then go behind it in the order of the keys, giving "one a pasted b".
  await press(page, " a ", "Control+v", " b");
  await expect.poll(lines).toEqual(["one a pasted b"]);
});

test("images are files of the knowledge base: a few go into the line, more become lines in their order", async () => {
  await press(page, "images", "Enter", "two: ");
  await copyImages(30, 31);
  await pasteFiles();
  await expect.poll(imageWidths).toEqual([30, 31]);
  await press(page, "!", "Enter");
  await copyImages(40, 41, 42, 43);
  await pasteFiles();
  await expect.poll(imageWidths).toEqual([30, 31, 40, 41, 42, 43]);
  // Images add nothing to a line's text. The two pasted first share the line "two: !", and each of
  // the four later ones has a line that reads as empty; the first of them uses the line that Enter
  // had opened, or there would be one more.
  expect(await lines()).toEqual(["two: !", "", "", "", ""]);
  const files = readdirSync(application.homeFolder, { recursive: true }).map(String);
  // Two and four images make six files. The whole home folder is counted, which all tests share,
  // so a test put before this one that stores a file would change the number.
  expect(files.filter((file) => path.basename(path.dirname(file)) === "files")).toHaveLength(6);
  // After the restart the pictures can no longer come from the memory of the old page; the same
  // widths show that they were kept on disk.
  await application.restart({ signal: "SIGTERM" });
  page = await application.window();
  await page.getByText("images").first().click();
  await expect.poll(imageWidths).toEqual([30, 31, 40, 41, 42, 43]);
});

test("an image gives way only to what takes its place, and arrives in its own line whatever the user does meanwhile", async () => {
  // The line "q>>a" turns into a card, shown as "q→a". ArrowUp and End bring the caret back from
  // "other" to the end of that card, which is where the image belongs.
  await press(page, "places", "Enter", "q>>a", "Enter", "other", "ArrowUp", "End");
  await copyImages(30);
  // In one task, so that the caret has left before the file is written.
  await pasteFiles({ thenKey: "Enter" });
  await press(page, "next");
  // Enter has moved the caret to a new line, where "next" is typed, yet the image must arrive in
  // the card in which it was pasted.
  await expect.poll(() => page.locator(".outline-line", { hasText: "q→a" }).locator("img").count()).toBe(1);
  expect(await lines()).toContain("next");
  await page.evaluate(() => navigator.clipboard.writeText("x"));
  await press(page, "ArrowUp", "End", "Control+v");
  // The click selects the image, so the next paste is aimed at its place.
  await page.locator(".line-image").click();
  // Name and type say PNG while the content does not. The paste is refused with a message, and the
  // selected image must survive it: the widths are still [30].
  await page.evaluate(() =>
    Object.assign(window, { copiedFiles: [new File(["%PDF"], "a.png", { type: "image/png" })] }),
  );
  await pasteFiles();
  await page.getByText("Image type not supported.").waitFor();
  expect([await imageWidths(), await lines()]).toEqual([[30], expect.arrayContaining(["q→ax"])]);
  // The clipboard still holds "x", because the synthetic paste does not touch it. This time the
  // paste succeeds and replaces the selected image, so "q→ax" becomes "q→axx".
  await press(page, "Control+v");
  await expect.poll(imageWidths).toEqual([]);
  expect(await lines()).toContain("q→axx");
});

test("an image comes into the line with which its own was joined meanwhile", async () => {
  await press(page, "joined", "Enter", "upper", "Enter", "lower", "Home");
  // The larger the picture, the longer it takes to store. This leaves time for Backspace, at the
  // start of "lower", to join the two lines before the image arrives, when the line it was pasted
  // into is gone.
  await copyImages(3000);
  await pasteFiles();
  await press(page, "Backspace");
  await expect.poll(imageWidths).toEqual([3000]);
  expect(await lines()).toEqual(["upperlower"]);
});

test("dropped images become lines in their order, and lines that replace selected text can be taken back", async () => {
  await press(page, "drops", "Enter", "a", "Enter", "b");
  // The largest comes first, so an order by the time at which each is ready would probably show
  // the small ones earlier. The expected order is that of the files.
  await copyImages(900, 300, 20);
  await page.locator(".outline-title").evaluate((title) => {
    const dataTransfer = new DataTransfer();
    for (const file of (window as unknown as { copiedFiles: File[] }).copiedFiles) dataTransfer.items.add(file);
    // A synthetic drop reports the point 0, 0 unless it is told another, so it gets the corner of
    // the title.
    const { x: clientX, y: clientY } = title.getBoundingClientRect();
    title.dispatchEvent(new DragEvent("drop", { dataTransfer, clientX, clientY, bubbles: true, cancelable: true }));
  });
  await expect.poll(imageWidths).toEqual([900, 300, 20]);
  await press(page, "Control+z");
  await expect.poll(lines).toEqual(["a", "b"]);
  await page.evaluate(() => navigator.clipboard.writeText("c\nd"));
  await page.getByText("b", { exact: true }).click();
  // Here the whole line "b" is selected, not just a part of it. Nothing is left over, so "c" takes
  // its place and no empty line remains.
  await press(page, "End", "Shift+Home", "Control+v");
  await expect.poll(lines).toEqual(["a", "c", "d"]);
  await press(page, "Control+z");
  await expect.poll(lines).toEqual(["a", "b"]);
});

test.each([
  ["another line", "Seen today"],
  ["the line in which somebody writes", ""],
])("photos that are dropped on %s leave the sentence whole that is being written", async (_, droppedOn) => {
  await press(page, "photos", "Enter", "Seen today", "Enter");
  await copyImages(2000, 2100, 2200);
  // An empty text would match every line, so the second row uses a pattern for lines without any
  // word character and thereby finds the empty line that holds the caret. The last match is taken
  // in both cases.
  const line = page.locator(".outline-text", { hasText: droppedOn || /^\W*$/ }).last();
  await line.evaluate((element) => {
    const dataTransfer = new DataTransfer();
    for (const file of (window as unknown as { copiedFiles: File[] }).copiedFiles) dataTransfer.items.add(file);
    const { x: clientX, y: clientY } = element.getBoundingClientRect();
    element.dispatchEvent(new DragEvent("drop", { dataTransfer, clientX, clientY, bubbles: true, cancelable: true }));
    // Keys come before all else that a busy page has to do.
    document.execCommand("insertText", false, "Orchids near the old quarry");
  });
  await expect.poll(imageWidths).toEqual([2000, 2100, 2200]);
  // Typed only after all images have come. If one of them had moved the caret or split the line,
  // the "!" would not stand right behind the sentence.
  await press(page, "!");
  await expect.poll(lines).toContain("Orchids near the old quarry!");
});

test("an image is made smaller by its edge, and a click selects it, to be copied as a picture", async () => {
  await press(page, "one image", "Enter", "a");
  await copyImages(400);
  await pasteFiles();
  await press(page, "b", "Enter", "next");
  const image = page.locator(".line-image");
  await expect.poll(() => image.boundingBox()).toMatchObject({ width: 400 });
  await image.hover();
  const { x, y, width, height } = (await image.boundingBox())!;
  // Takes hold of the right edge at half height. Moving it 200 pixels to the left turns the width
  // of 400 into 200, while the pointer ends 30 pixels below the image.
  await page.mouse.move(x + width, y + height / 2);
  await page.mouse.down();
  // No hand goes straight, and the next line is close.
  await page.mouse.move(x + width - 200, y + height + 30, { steps: 3 });
  await page.mouse.up();
  // Compares tens of pixels, so any width from 195 to just under 205 passes.
  await expect.poll(async () => Math.round((await image.boundingBox())!.width / 10)).toBe(20);
  // The drag ended over the next line, but it must count as resizing and not select lines.
  expect(await page.locator(".has-selected-lines").count()).toBe(0);
  await image.click();
  await page.locator(".is-selected-item").waitFor();
  await press(page, "Control+c");
  const copiedTypes = () => page.evaluate(async () => (await navigator.clipboard.read())[0].types);
  await expect.poll(copiedTypes).toContain("image/png");
  await page.locator(".outline-title").click();
  await page.locator(".is-selected-item").waitFor({ state: "detached" });
  await image.click();
  // Only the selected image goes. The "a" before it and the "b" behind it stay and close up to
  // "ab".
  await press(page, "Delete");
  await expect.poll(lines).toEqual(["ab", "next"]);
  await expect.poll(() => image.count()).toBe(0);
});

test("a drawing that says its proportions alone is seen", async () => {
  // Without width and height, the browser falls back to a width of 300 pixels, and the 20 to 10 of
  // the view box then gives a height of 150.
  const drawing =
    '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 20 10"><path d="M0 0h20v10H0" fill="red"/></svg>';
  await press(page, "drawn", "Enter", "a");
  await paste(page, { "text/html": `<img src="data:image/svg+xml,${encodeURIComponent(drawing)}">` });
  const image = page.locator(".line-image img");
  await expect.poll(() => image.boundingBox()).toMatchObject({ width: 300, height: 150 });
});

test("a cropped image shows its part alone, in that part's proportions, and can be cropped in another way", async () => {
  const halves =
    '<svg xmlns="http://www.w3.org/2000/svg" width="400" height="200"><path d="M0 0h200v200H0" fill="red"/></svg>';
  // The crop is measured on a picture 800 wide that is shown 400 wide, so every length is halved:
  // a crop of 400 by 200 appears as 200 by 100. It covers the left half of the drawing, which is
  // the red one.
  const bounds = { type: "fixed", width: 800, height: 400, crop: { x: 0, y: 0, width: 400, height: 200 } };
  const url = `data:image/svg+xml,${encodeURIComponent(halves)}`;
  await press(page, "cropped", "Enter", "a");
  await page.evaluate(
    (copied) => {
      const clipboardData = new DataTransfer();
      // The attribute is enclosed in single quotes and encodeURIComponent leaves such quotes as
      // they are, so the drawing must not contain any.
      clipboardData.setData("text/html", `<span data-kessaro-rich-text='${copied}'></span>`);
      document.activeElement!.dispatchEvent(new ClipboardEvent("paste", { clipboardData, bubbles: true }));
    },
    JSON.stringify([{ i: RichTextElementKind.IMAGE, url, width: 400, height: 200, drawing: { bounds } }]),
  );
  const image = page.locator(".line-image img");
  await expect.poll(() => image.boundingBox()).toMatchObject({ width: 200, height: 100 });
  // Reads one pixel near the lower right corner. If the whole drawing were squeezed into the same
  // box, red would end at x = 100 and the pixel at 180 would not be red.
  const colourAtRight = await page.evaluate(
    async (shot) => {
      const context = new OffscreenCanvas(200, 100).getContext("2d")!;
      context.drawImage(await createImageBitmap(new Blob([new Uint8Array(shot)])), 0, 0);
      return [...context.getImageData(180, 80, 1, 1).data];
    },
    [...(await image.screenshot())],
  );
  expect(colourAtRight).toEqual([255, 0, 0, 255]);

  await image.hover();
  await page.locator(".image-menu-button").click();
  await page.getByText("Crop Image").click();
  const canvas = page.locator(".picture-crop");
  // The point lies below the crop, which ends at a height of 200. The click gives up the old crop,
  // and the image is shown whole at 400 by 200.
  await canvas.click({ position: { x: 300, y: 300 }, force: true });
  await expect.poll(() => image.boundingBox()).toMatchObject({ width: 400, height: 200 });
  await canvas.hover({ position: { x: 400, y: 100 }, force: true });
  await page.mouse.down();
  // The drag from 400, 100 to 600, 400 spans 200 by 300, which halved gives the 100 by 150
  // expected next.
  await canvas.hover({ position: { x: 600, y: 400 }, force: true });
  await page.mouse.up();
  await page.getByRole("button", { name: "Done" }).click();
  await expect.poll(() => image.boundingBox()).toMatchObject({ width: 100, height: 150 });
  await image.dblclick();
  const large = page.getByRole("dialog").locator("img");
  await expect.poll(() => large.boundingBox()).toMatchObject({ width: 100, height: 150 });
  await press(page, "Escape");
  await page.locator(".outline-title").click();
  // One undo leads back to the whole picture, not to the crop with which it was pasted.
  await press(page, "Control+z");
  await expect.poll(() => image.boundingBox()).toMatchObject({ width: 400, height: 200 });
});

test("the images of a pasted page come into the knowledge base, also from a cell that was empty and is written in", async () => {
  const image = Buffer.from(
    "iVBORw0KGgoAAAANSUhEUgAAAAUAAAAFCAYAAACNbyblAAAAHElEQVQI12P4//8/w38GIAXDIBKE0DHxgljNBAAO9TXL0Y4OHwAAAABJRU5ErkJggg==",
    "base64",
  );
  let isSlow = false;
  const server = createServer(async (_, response) => {
    // Only the second image is slow. The typing below lasts at least three seconds, so the answer
    // comes while keys are still being pressed in the cell.
    if (isSlow) await sleep(1000);
    response.writeHead(200, { "content-type": "image/png" }).end(image);
  });
  // Port 0 lets the system pick a free one, which is read from the server afterwards.
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const { port } = server.address() as AddressInfo;
  await press(page, "page", "Enter");
  await paste(page, { "text/html": `<p>a</p><p><img src="http://127.0.0.1:${port}/a.png"> b</p>` });
  // The host of each source tells whether the picture still hangs on the foreign server or has
  // been taken over as a local file.
  const hosts = () => page.evaluate(() => [...document.images].map(({ src }) => new URL(src).hostname));
  const here = "local-files.kessaro.localhost";
  await expect.poll(hosts).toEqual([here]);
  await press(page, "Enter", "/grid");
  await page.getByText("Simple Table").waitFor();
  await press(page, "Enter");
  await page.locator(".outline-table-cell.is-active").waitFor();
  await press(page, "ArrowDown", "Tab", "Enter");
  // The paste must wait for the editor of the cell, as before that there is nothing editable in
  // the cell to receive it.
  await page.locator(".outline-table-body .outline-table-cell.is-active [contenteditable]").waitFor();
  isSlow = true;
  await paste(page, { "text/html": `<p>c <img src="http://127.0.0.1:${port}/b.png"> d</p>` });
  for (let i = 0; i < 30; i++) {
    await press(page, "e");
    await sleep(100);
  }
  await expect.poll(hosts).toEqual([here, here]);
  server.close();
  await expect.poll(imageWidths).toEqual([5, 5]);
});

test("a caret copies its line: pasted it is a reference, a link on selected words, or a portal", async () => {
  // Copies without any selection, so the clipboard holds the line itself. The same content then
  // serves all three pastes.
  await press(page, "copies", "Enter", "source", "Control+c", "Enter", "see ", "Control+v", " there");
  await expect.poll(lines).toEqual(["source", "see source there"]);
  // On the selected "word" the paste sets a link and keeps the letters. On an empty line it makes
  // a portal, and what is typed there after Tab joins the text of the line shown in it.
  await press(page, "Enter", "word", "Shift+Home", "Control+v", "End", "Enter", "Control+v", "Tab", " and more");
  await expect.poll(() => page.locator(".outline-portal .outline-text").allTextContents()).toEqual(["source and more"]);
  expect(await page.locator(".mark-inline-link", { hasText: "word" }).count()).toBe(1);
});

test("what stands below closed lines is copied along before it was read, also when one clicks elsewhere or pastes at once", async () => {
  await press(page, "chapters", "Enter", "start", "Enter", "one", "Enter", "Tab", "verse", "Enter", "Shift+Tab", "two");
  // Two steps up lead from "two" past "verse" to "one", which is then closed, so "verse"
  // disappears from the lines.
  await press(page, "ArrowUp", "ArrowUp", "Control+ArrowUp");
  await expect.poll(lines).toEqual(["start", "one", "two"]);
  // The restart has to find the lines on disk, and writing lags behind the keys.
  await expect.poll(() => [...storedTexts(application.homeFolder).values()]).toContain("two");
  await application.restart({ signal: "SIGTERM" });
  page = await application.window();
  await page.locator(".outline-text", { hasText: "one" }).click();
  // No wait stands between copy and paste, though "verse" has not been on screen since the start.
  // The pasted copy is open and shows it, while the original stays closed.
  await press(page, "Shift+ArrowDown", "Control+c", "ArrowDown", "Control+v");
  await expect.poll(lines).toEqual(["start", "one", "one", "  verse", "two"]);

  // Makes the page forget what it has read, so that the closed child has to be fetched again for
  // the next copy.
  await reload(page);
  await page.locator(".outline-text", { hasText: "one" }).first().click();
  await press(page, "Shift+ArrowDown", "Control+c");
  await page.locator(".outline-text", { hasText: "start" }).click();
  await expect.poll(() => page.evaluate(() => navigator.clipboard.readText())).toContain("verse");
  await press(page, "Control+v");
  await expect.poll(lines).toEqual(["start", "one", "  verse", "one", "one", "  verse", "two"]);
  // The second "one" is the closed original, as the copy was pasted above it. Opening it shows its
  // own "verse".
  await page.locator(".outline-text", { hasText: "one" }).nth(1).click();
  await press(page, "Control+ArrowDown");
  await expect.poll(lines).toEqual(["start", "one", "  verse", "one", "  verse", "one", "  verse", "two"]);
  // Without what was deleted since, also where that is written late.
  await page.evaluate(() => {
    // For one second, work put off to idle time runs a second later than usual. The deletion below
    // may then be unsaved when the line is copied, and the copy must still come without "verse".
    const request = requestIdleCallback;
    window.requestIdleCallback = (run) => request(() => setTimeout(run, 1000));
    setTimeout(() => Object.assign(window, { requestIdleCallback: request }), 1000);
  });
  await press(page, "ArrowDown", "Shift+ArrowDown", "Backspace");
  await expect.poll(lines).toEqual(["start", "one", "  verse", "one", "one", "  verse", "two"]);
  await page.locator(".outline-text", { hasText: "one" }).nth(1).click();
  await press(page, "Shift+ArrowDown", "Control+c", "End", "Control+v");
  await expect.poll(lines).toEqual(["start", "one", "  verse", "one", "one", "one", "  verse", "two"]);
});

test("a right click on any of the selected lines offers to cut them all, and who comes back writes on beside their place", async () => {
  await press(
    page,
    "from here",
    "Enter",
    "start",
    "Enter",
    "first",
    "Enter",
    "Tab",
    "below it",
    "Enter",
    "Shift+Tab",
    "last",
  );
  // From "last" the selection grows upwards over "below it" to "first", which makes the three
  // lines counted as cut below.
  await press(page, "Shift+ArrowUp", "Shift+ArrowUp");
  await page.locator(".outline-text", { hasText: "below it" }).click({ button: "right" });
  await page.getByRole("menuitem", { name: "Cut" }).click();
  await expect.poll(() => page.locator(".is-cut").count()).toBe(3);
  await clickNewDocument(page);
  await press(page, "Enter", "Control+v");
  await expect.poll(lines).toEqual(["first", "  below it", "last"]);
  await page.locator("aside [data-row]", { hasText: "from here" }).click();
  // Typed without a click into the text. The caret must already stand in "start", the neighbour of
  // the lines that were moved away.
  await press(page, "!");
  await expect.poll(lines).toEqual(["start!"]);
});

test("of a cut line only the words come into code and into fields, and a message says that it stays", async () => {
  await press(page, "snippets", "Enter", "one", "Enter", "/code");
  await page.getByRole("option").first().waitFor();
  await press(page, "Enter", "let ");
  await expect.poll(lines).toEqual(["one", "let "]);
  await page.locator(".outline-text", { hasText: "one" }).click();
  await press(page, "Shift+ArrowDown", "Control+x");
  await page.locator(".outline-text", { hasText: "let" }).click();
  await press(page, "End", "Control+v");
  // Code takes the words only, so the line "one" is not moved and remains above. Its mark as cut
  // is lifted too, as checked below.
  await expect.poll(lines).toEqual(["one", "let one"]);
  await page.getByText("still in its place").waitFor();
  expect(await page.locator(".is-cut").count()).toBe(0);
  await press(page, "Control+Shift+e", "Control+v");
  await expect.poll(() => page.locator("[role=dialog] [role=textbox]").textContent()).toBe("one");
  // Closes the dialog, which would otherwise stand over the page for the next test.
  await press(page, "Escape");
});

test("a formula is typed between dollars, also faster than its popup opens", async () => {
  // Enter ends the formula, and no key waits for the popup; " holds" must therefore land behind
  // the formula and not in it.
  await press(page, "formulas", "Enter", "so $$\\frac{a}{b}", "Enter", " holds");
  await expect.poll(() => page.locator(".outline-text .katex").count()).toBe(1);
  await expect.poll(() => page.locator(".outline-text").first().textContent()).toMatch(/^so .* holds/);
  // Opened and left at once, it stays what it is.
  await page.locator(".katex").click();
  await press(page, "Escape", ",");
  // KaTeX keeps the source of a formula in its markup, so "frac" can be found in the text content.
  // The comma must follow right behind it.
  await expect.poll(() => page.locator(".outline-text").first().textContent()).toMatch(/frac.*, holds/);
  // Frames come late on a busy computer, and the keys do not wait for them.
  await page.evaluate(() => {
    // For one second each frame callback comes 300 milliseconds late, so the keys below arrive
    // before anything that waits for a frame.
    const request = requestAnimationFrame;
    window.requestAnimationFrame = (run) => request(() => setTimeout(run, 300));
    setTimeout(() => Object.assign(window, { requestAnimationFrame: request }), 1000);
  });
  await page.locator(".katex").click();
  await press(page, "Delete", "Backspace", "!");
  await expect.poll(lines).toEqual(["so !, holds"]);
  // Keys that have waited for a new document wait again for the popup.
  await press(page, "Control+n", "more", "Enter", "$$x$$ too");
  await page.locator(".outline-line", { hasText: " too" }).locator(".katex").waitFor();
});

test("words that the pointer selects get a bar of formats", async () => {
  await press(page, "bar", "Enter", "word");
  await page.locator(".outline-text").getByText("word").dblclick();
  await page.getByRole("button", { name: "Colors" }).click();
  await page.getByRole("button", { name: "Green Highlight" }).click();
  await page.getByRole("button", { name: "Bold" }).click();
  // Both marks have to sit on one element around "word", which shows that the selection outlived
  // the first click on the bar.
  await page.locator('.mark-bold[data-highlight="4"]', { hasText: "word" }).waitFor();
  await press(page, "End");
  await page.getByRole("button", { name: "Bold" }).waitFor({ state: "detached" });
});

test("a note that is copied as a pin, or with its content, is pasted so", async () => {
  // Runs the copy command from the end of the first line. Waiting for the message matters, since a
  // paste before it could still get the earlier content of the clipboard.
  const copy = async (name: string) => {
    await page.locator(".outline-text").first().click();
    await press(page, "End", ` /Copy Reference ${name}`);
    await page.getByRole("option", { name }).click();
    await page.getByText(`Copied Reference ${name}`).waitFor();
  };
  await press(page, "copies", "Enter", "capital>>Paris");
  await copy("as a Pin");
  await press(page, "End", "Enter", "Control+v");
  await page.locator(".outline-text .is-pin").waitFor();
  await copy("with content");
  await press(page, "End", "Enter", "Control+v");
  // The new line is opened directly below the first, so it has index 1 and pushes the line with
  // the pin further down.
  await expect.poll(async () => (await lines())[1]).toMatch(/^capital: Paris/);
});

test("an image is found by the words in it", async () => {
  await page.evaluate(async () => {
    const canvas = new OffscreenCanvas(600, 100);
    const context = canvas.getContext("2d")!;
    context.font = "32px sans-serif";
    context.fillText("Photosynthesis needs light", 20, 60);
    Object.assign(window, { copiedFiles: [new File([await canvas.convertToBlob()], "a.png", { type: "image/png" })] });
  });
  await press(page, "scan", "Enter");
  await pasteFiles();
  await expect.poll(imageWidths).toEqual([600]);
  await press(page, "Control+p", "photosyn");
  const results = page.getByRole("option");
  // The list asks once: what is read later is found by the next query.
  const askAgain = async () => {
    // Removes the last letter and types it again: the query is "photosyn" as before, but the list
    // has to ask anew.
    await press(page, "Backspace", "n");
    return (await results.allTextContents()).join();
  };
  await expect.poll(askAgain, { interval: 500 }).toContain("Photosynthesis needs light");
  await press(page, "Escape");
});

test("lines whose names make notes are all there after a close, also where the computer needs long to write them", async () => {
  await press(page, "guests", "Enter");
  // Each line names a note of its own, so 400 lines also mean 400 notes to be made.
  const guests = Array.from({ length: 400 }, (_, i) => `guest ${i} is [[Person ${i}]]`);
  await paste(page, { "text/plain": guests.join("\n") });
  await page.locator(".outline-text", { hasText: "guest 399" }).waitFor();
  // For longer than an application that was told to end waits for a page that hangs.
  await keepBusy(page, 10_000);
  await application.restart({ signal: "SIGTERM" });
  page = await application.window();
  const stored = [...storedTexts(application.homeFolder).values()];
  // Counted in the store after the restart, not on screen. A line that was still waiting to be
  // written when the application was told to end would be missing here.
  expect(stored.filter((text) => text?.startsWith("guest "))).toHaveLength(guests.length);
});

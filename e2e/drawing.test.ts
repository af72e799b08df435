/*
 * Draws on the canvas of a running application with pen, mouse, finger and keys, and checks the
 * outcome in the page's global `drawingCanvas`, in the pixels of the canvas tiles, in the page's
 * elements, in the database on disk and in exported files. The application, its page and a
 * temporary folder are shared, and the order matters: the first three tests go on with the same
 * drawing and its stroke count. Later tests make a drawing or document of their own, and compare
 * counts on disk with a number taken beforehand. A restart gives a new window, so `page` has to be
 * set again after it.
 */
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import os from "node:os";
import path from "node:path";
import { getDocument, OPS } from "pdfjs-dist/legacy/build/pdf.mjs";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { Application } from "./application.ts";
import { pastePicture } from "./paste.ts";
import { press } from "./press.ts";
import { reload } from "./reload.ts";
import { notesFolderIn, storedColumn } from "./stored_notes.ts";
import { writeDocument } from "./written_notes.ts";
import { dropPdf, writtenPdf } from "./written_pdf.ts";

let application: Application;
let page: Page;
let folder: string;
/**
 * A function, because `folder` has no value until `beforeAll` has run. The folder comes first in
 * PATH, so the `zenity` written there is found before an installed one. Each restart needs the
 * same environment again.
 */
const withDialog = () => ({ env: { PATH: `${folder}:${process.env.PATH}` } });
beforeAll(async () => {
  folder = mkdtempSync(path.join(os.tmpdir(), "kessaro-drawings-"));
  // In place of the desktop's dialog for saving a file.
  writeFileSync(path.join(folder, "zenity"), `#!/bin/sh\necho ${path.join(folder, "saved.pdf")}\n`, { mode: 0o755 });
  application = await Application.start(withDialog());
  page = await application.window();
});
afterAll(async () => {
  await application?.stop();
  rmSync(folder, { recursive: true });
});

/** As a pen reports it: samples with pressure, sent without waiting for the page. */
async function draw(target: Page, points: readonly (readonly [x: number, y: number])[]): Promise<void> {
  const canvas = target.locator(".drawing-canvas");
  await canvas.waitFor();
  const { x, y } = (await canvas.boundingBox())!;
  const session = await target.context().newCDPSession(target);
  // Points count from the corner of the canvas, the protocol counts from that of the viewport:
  // with the canvas at x 240, a point at 100 is sent as 340. On release `buttons` is 0, as nothing
  // is held down any more.
  const send = (type: "mousePressed" | "mouseMoved" | "mouseReleased", [px, py]: readonly [number, number]) =>
    session.send("Input.dispatchMouseEvent", {
      type,
      x: x + px,
      y: y + py,
      button: "left",
      buttons: type === "mouseReleased" ? 0 : 1,
      clickCount: 1,
      pointerType: "pen",
      force: 0.5,
    });
  // The array is built in order, so the press is sent first and the release last, and only then
  // are the answers awaited. The last point is sent twice, as a move and as the release.
  await Promise.all([
    send("mousePressed", points[0]!),
    ...points.slice(1).map((point) => send("mouseMoved", point)),
    send("mouseReleased", points.at(-1)!),
  ]);
}

/**
 * Thirty points, 8 apart, that waver by up to 4 downwards: `line(100)` runs from [100, 100] over
 * [132, 104] and [140, 100] to [332, 104].
 */
const line = (y: number) => Array.from({ length: 30 }, (_, i) => [100 + i * 8, y + (i % 5)] as const);

/**
 * Undefined while no canvas is open, which lets a poll simply go on until there is one.
 */
const strokesOn = (target: Page) =>
  target.evaluate(() => (globalThis as { drawingCanvas?: { store: { size: number } } }).drawingCanvas?.store.size);

/**
 * Fails where there is no canvas, unlike `strokesOn`. The lowest item comes first.
 */
const typesOn = (target: Page) =>
  target.evaluate(() =>
    (globalThis as unknown as { drawingCanvas: { getDrawingItemsSortedByZIndex(): { type: string }[] } }).drawingCanvas
      .getDrawingItemsSortedByZIndex()
      .map(({ type }) => type),
  );

async function openNewDrawing(): Promise<void> {
  // The one that is open may be empty, too.
  await page.evaluate(() => Object.assign(globalThis, { drawingCanvas: undefined }));
  await page.getByRole("button", { name: "New document or folder" }).last().click();
  await page.getByText("New drawing").click();
  // Since the global was cleared before the click, the canvas of the drawing that was open cannot
  // satisfy this.
  await page.waitForFunction(() => (globalThis as { drawingCanvas?: { isPlaced: boolean } }).drawingCanvas?.isPlaced);
}

const strokesOnDisk = () => {
  const file = path.join(notesFolderIn(application.homeFolder), "kessaro.db");
  // Sums over all notes, so strokes that are spread over several notes are counted together, and
  // so are those of other drawings. A note without drawing items adds 0.
  const count = "SELECT sum((SELECT count(*) FROM json_each(doc, '$.drawing_items'))) FROM quanta";
  return storedColumn<number>(file, count)[0];
};

/** With what the tests before have drawn last: a page that is loaded anew stores that first. */
async function allStrokesOnDisk(): Promise<number> {
  await reload(page);
  await page.getByRole("button", { name: "New document or folder" }).last().waitFor();
  // In a table without rows the sum is null, which counts as no strokes.
  return strokesOnDisk() ?? 0;
}

/** Pixels that are not of the paper's colour. */
const hasInkAt = (target: Page, y: number) =>
  target.evaluate((top) => {
    const canvas = document.querySelector(".drawing-canvas")!.getBoundingClientRect();
    return [...document.querySelectorAll<HTMLCanvasElement>(".drawing-canvas canvas")].some((tile) => {
      const box = tile.getBoundingClientRect();
      // Goes from the page's pixels to those of the tile, which may be finer. With the canvas at
      // 60, a tile at 40 that has 1024 rows on a height of 512, and `top` 100, the row is (60 +
      // 100 - 40) × 2 = 240.
      const row = Math.round((canvas.top + top - box.top) * (tile.height / box.height));
      // The six rows must lie wholly within a tile for it to count. One without width is left out,
      // as `getImageData` throws on an empty area.
      if (row < 0 || row + 6 > tile.height || tile.width === 0) return false;
      // Untouched pixels of a canvas are 0 in all four channels, so one value above 0 is enough.
      // At one tile pixel per page pixel, six rows take in the whole wavering of `line`.
      return tile
        .getContext("2d")!
        .getImageData(0, row, tile.width, 6)
        .data.some((value) => value > 0);
    });
  }, y);

test("strokes are there again after the document, the window and the whole application were closed", async () => {
  await openNewDrawing();
  await draw(page, line(100));
  await draw(page, line(150));
  await expect.poll(() => hasInkAt(page, 100)).toBe(true);

  // Sooner than the pause after which strokes are saved.
  await page.getByText("All notes", { exact: true }).first().click();
  await page.getByText("Drawing of").first().click();
  await expect.poll(() => strokesOn(page)).toBe(2);
  await draw(page, line(200));
  // Listening starts before the key is pressed, or the event could be over before anyone waits for
  // it.
  const isLoaded = page.waitForEvent("load");
  await page.keyboard.press("Control+r");
  await isLoaded;
  await expect.poll(() => strokesOn(page)).toBe(3);
  await expect.poll(() => hasInkAt(page, 200)).toBe(true);

  await draw(page, line(250));
  // The restart must not come before the last stroke is stored. No test has drawn before this one,
  // so the sum over all notes is that of this drawing.
  await expect.poll(strokesOnDisk).toBe(4);
  await application.restart(withDialog());
  page = await application.window();
  await expect.poll(() => strokesOn(page)).toBe(4);
});

test("a page with more strokes than one note holds is whole again after a restart", async () => {
  await page.evaluate(() => {
    const { store } = (globalThis as any).drawingCanvas;
    const [stroke] = store.getItemsArray();
    // Each copy needs an `_id` of its own to count as a further item. They lie below the others,
    // at heights from 400 to 649.
    store.addItems(Array.from({ length: 250 }, (_, i) => ({ ...stroke, _id: `copy${i}`, y: 400 + i })));
  });
  // The 4 strokes of the test before and the 250 copies.
  await expect.poll(strokesOnDisk).toBe(254);
  await application.restart(withDialog());
  page = await application.window();
  await expect.poll(() => strokesOn(page)).toBe(254);
  // Takes the copies away again, as the next test expects the 4 strokes it began with.
  await page.evaluate(() => {
    const { store } = (globalThis as any).drawingCanvas;
    store.removeItems(Array.from({ length: 250 }, (_, i) => `copy${i}`));
  });
});

test("two windows on one canvas show the same strokes, and undo takes back only one's own", async () => {
  await page.keyboard.press("Control+Shift+N");
  const other = (await application.windows(2))[1]!;
  await other.getByText("Drawing of").first().click();
  await expect.poll(() => strokesOn(other)).toBe(4);
  await draw(page, line(300));
  await draw(other, line(350));
  // Both windows start with 4, and each stroke has to reach the other one too.
  await expect.poll(async () => [await strokesOn(page), await strokesOn(other)]).toEqual([6, 6]);
  await other.keyboard.press("Control+z");
  await expect.poll(async () => [await strokesOn(page), await strokesOn(other)]).toEqual([5, 5]);
  // The stroke at 350 was drawn in the other window, where undo was pressed. The one at 300 is
  // newer than what was there before but belongs to this window, so it must stay.
  await expect.poll(() => hasInkAt(page, 350)).toBe(false);
  expect(await hasInkAt(page, 300)).toBe(true);
});

test("a stroke stays when the window loses the pen, and a held one becomes a clean shape", async () => {
  await openNewDrawing();
  const session = await page.context().newCDPSession(page);
  const { x, y } = (await page.locator(".drawing-canvas").boundingBox())!;
  // Without a pointer type and a force these are events of a plain mouse. They are awaited one by
  // one, and the button can be left down between them, which `draw` does not allow.
  const send = (type: "mousePressed" | "mouseMoved" | "mouseReleased", [px, py]: readonly [number, number]) =>
    session.send("Input.dispatchMouseEvent", { type, x: x + px, y: y + py, button: "left", buttons: 1, clickCount: 1 });
  await send("mousePressed", line(100)[0]!);
  for (const point of line(100)) await send("mouseMoved", point);
  // Comes while the button is still down, so the stroke has to be kept without a release. The late
  // release after it must not add another, which the exact lists below would show.
  await page.evaluate(() => dispatchEvent(new Event("blur")));
  await expect.poll(() => strokesOn(page)).toBe(1);
  await send("mouseReleased", line(100).at(-1)!);

  await send("mousePressed", line(200)[0]!);
  for (const point of line(200)) await send("mouseMoved", point);
  // Nothing moves any more, but the button is still held: the change of shape has to come from
  // resting, before the release.
  await expect.poll(() => typesOn(page)).toEqual(["squiggle", "line_segments"]);
  await send("mouseReleased", line(200).at(-1)!);
  // Asked at once and not polled, since the release must leave both types as they are.
  expect(await typesOn(page)).toEqual(["squiggle", "line_segments"]);
});

test("a stroke that is moved leaves its old place at once", async () => {
  await openNewDrawing();
  await draw(page, line(100));
  await expect.poll(() => hasInkAt(page, 100)).toBe(true);
  await page.locator("[data-test='Drawing Tool: select']").click();
  const { x, y } = (await page.locator(".drawing-canvas").boundingBox())!;
  // The stroke has a point at [180, 100], so this hits it. The click selects it; the press that
  // follows begins the move.
  await page.mouse.click(x + 180, y + 102);
  await page.mouse.move(x + 180, y + 102);
  await page.mouse.down();
  await page.mouse.move(x + 180, y + 302, { steps: 5 });
  // The button is still down here: the old place has to be empty during the move, not just after
  // the drop.
  await expect.poll(() => hasInkAt(page, 100)).toBe(false);
  await page.mouse.up();
  await expect.poll(() => hasInkAt(page, 300)).toBe(true);
});

test("words can be read through a marker that lies over them, and changed", async () => {
  await openNewDrawing();
  await page.evaluate(() => {
    const { store } = (globalThis as any).drawingCanvas;
    const place = { createdAt: 1, x: 100, y: 90, width: 300, height: 40, rotation: 0, opacity: 1 };
    const pen = { color: 10, thickness: 6, dashing: "solid", penType: "ink", strokeType: "DEFAULT_HIGHLIGHTER" };
    // Sixty points from 0 to 295 at half the height, so the marker runs right across the words.
    // Its higher `zIndex` puts it over them.
    const p = Array.from({ length: 60 }, (_, i) => [i * 5, 20, 0.5]);
    store.addItems([
      { ...place, _id: "words", type: "text", text: ["MMMMMMMM"], fontSize: 24, zIndex: 1 },
      { ...place, _id: "marker", type: "squiggle", ...pen, p, zIndex: 2 },
      { ...place, _id: "box", type: "shape", shape: "rect", text: ["M"], color: 10, thickness: 1, y: 200, height: 200 },
    ]);
  });
  const words = page.locator(`[data-drawing-item-id="words"]`);
  // Takes a screenshot, because the words and the marker may lie in different layers, and only the
  // finished picture shows what covers what. The bytes travel as a list of numbers, since a buffer
  // could not be handed to the page as it is.
  const colours = async () =>
    page.evaluate(
      async (shot) => {
        const picture = await createImageBitmap(new Blob([new Uint8Array(shot)]));
        const context = new OffscreenCanvas(picture.width, picture.height).getContext("2d")!;
        context.drawImage(picture, 0, 0);
        const { data } = context.getImageData(0, 0, picture.width, picture.height);
        // Four bytes make a pixel; the view takes the first three and leaves out the opacity.
        const pixels = Array.from({ length: data.length / 4 }, (_, i) => data.subarray(4 * i, 4 * i + 3));
        // Words count as seen where even the brightest channel is below 60. For the marker red
        // must exceed blue by more than 100; white, grey and black give 0 there, so neither paper
        // nor letters can pass for it.
        return {
          hasWords: pixels.some((pixel) => Math.max(...pixel) < 60),
          hasMarker: pixels.some(([red = 0, , blue = 0]) => red - blue > 100),
        };
      },
      [...(await words.screenshot())],
    );
  await expect.poll(colours).toEqual({ hasWords: true, hasMarker: true });

  await page.locator('[data-test="Drawing Tool: text"]').click();
  const { x, y, height } = (await words.boundingBox())!;
  // Aims between two letters, so that the typed one must have an M on both sides.
  await page.mouse.click(x + 60, y + height / 2);
  await press(page, "x");
  await expect.poll(() => words.textContent()).toMatch(/Mx+M/);

  // Far from the words of a shape, the caret still goes into them.
  await press(page, "Escape");
  const box = page.locator(`[data-drawing-item-id="box"]`);
  const place = (await box.boundingBox())!;
  // The box is 200 high and its click lands 20 from the lower left corner. The typed letter then
  // comes before the M.
  await page.mouse.click(place.x + 20, place.y + place.height - 20);
  await press(page, "x");
  await expect.poll(() => box.textContent()).toBe("xM");

  // The next key is that of a tool again.
  await press(page, "Escape", "p");
  // The pressed tool shows that "p" was taken as a shortcut; the unchanged text after it shows
  // that it was not typed as well.
  await page.locator('[data-test="Drawing Tool: pen"][aria-pressed="true"]').waitFor();
  expect(await box.textContent()).toBe("xM");
});

test("a page that became small with its window becomes large with it", async () => {
  await openNewDrawing();
  const widthOfPage = async () => (await page.locator(".drawing-page").first().boundingBox())!.width;
  const before = await widthOfPage();
  await page.setViewportSize({ width: 525, height: 600 });
  await expect.poll(widthOfPage).toBeLessThan(before / 2);
  await page.setViewportSize({ width: 1050, height: 780 });
  // The width must come back exactly, so the size set above has to give the page the room it had
  // when `before` was measured.
  await expect.poll(widthOfPage).toBe(before);
});

test("the hand that rests on the page neither draws on it nor moves it", async () => {
  await openNewDrawing();
  const session = await page.context().newCDPSession(page);
  const { x, y } = (await page.locator(".drawing-canvas").boundingBox())!;
  // Called without points, as for "touchEnd", it reports that no finger is left on the screen.
  const touch = (type: "touchStart" | "touchMove" | "touchEnd", ...points: [number, number][]) =>
    session.send("Input.dispatchTouchEvent", {
      type,
      touchPoints: points.map(([px, py]) => ({ x: x + px, y: y + py })),
    });
  const placeOfPage = () => page.locator(".drawing-page").first().boundingBox();
  const before = await placeOfPage();
  await touch("touchStart", [500, 400]);
  await touch("touchMove", [505, 404]);
  await draw(page, line(200));
  // A far longer way than the first move, and made after the pen has drawn: this would shift the
  // page if the hand were taken for a finger that scrolls.
  await touch("touchMove", [540, 340]);
  await touch("touchEnd");
  await expect.poll(() => strokesOn(page)).toBe(1);
  expect(await placeOfPage()).toEqual(before);
});

test("a covered part of a page is asked in practice", async () => {
  await openNewDrawing();
  await draw(page, line(200));
  await page.locator('[data-test="Drawing Tool: occlusion_box"]').click();
  await draw(page, [
    [90, 180],
    [150, 200],
    [250, 220],
  ]);
  await page.locator('[data-test="Cover Menu"]').waitFor();
  // The next line, nearer than the corners of the first cover reach.
  await draw(page, [
    [90, 224],
    [150, 232],
    [250, 250],
  ]);
  // Covers are kept as shapes. Three items mean that the second drag made a cover of its own and
  // did not change the first.
  await expect.poll(() => typesOn(page)).toEqual(["squiggle", "shape", "shape"]);
  // Together with a stroke it has the menu of a selection, not both, one upon the other.
  await page.locator('[data-test="Drawing Tool: select"]').click();
  await press(page, "Control+a");
  await page.locator('[data-test="Selection Menu"]').waitFor();
  // Needs no poll, as the menu of the selection is already there and the two must not be seen
  // together.
  expect(await page.locator('[data-test="Cover Menu"]').count()).toBe(0);
  await page.locator('[data-test="Drawing Tool: occlusion_tape"]').click();
  await draw(page, line(300));
  // Two boxes and one tape make three things to ask.
  await page.getByRole("button", { name: "Practice 3" }).click();
  await page.locator('.is-drawing [data-look="asked"]').waitFor();
  await page.keyboard.press("Space");
  await page.locator('.is-drawing [data-look="shown"]').waitFor();
});

test("a picture that is pasted among the words of a drawing stands beside them, and undo takes it back", async () => {
  await openNewDrawing();
  await page.locator('[data-test="Drawing Tool: text"]').click();
  await page.locator(".drawing-canvas").click({ position: { x: 200, y: 200 } });
  await press(page, "words");
  await pastePicture(page);
  await expect.poll(() => typesOn(page)).toEqual(["text", "image"]);
  // One undo has to take back the picture alone; the words typed before it stay.
  await press(page, "Control+z");
  await expect.poll(() => typesOn(page)).toEqual(["text"]);
});

test("words on the drawing of a line stay when the stroke after them is taken back", async () => {
  await writeDocument(page, "labels", "");
  await press(page, "/drawing", "Enter");
  await page.locator(".drawing-canvas").waitFor();
  await page.locator('[data-test="Drawing Tool: text"]').click();
  await page.locator(".drawing-canvas").click({ position: { x: 200, y: 100 } });
  await press(page, "lable");
  // Who selects words often begins behind the last one.
  const { x, y } = (await page.locator(".drawing-canvas").boundingBox())!;
  // The words begin at 200. Dragging from 290 back to 190 passes both their ends, so the typing
  // that follows replaces the whole of them.
  await page.mouse.move(x + 290, y + 100);
  await page.mouse.down();
  await page.mouse.move(x + 190, y + 100, { steps: 5 });
  await page.mouse.up();
  await press(page, "label");
  await expect.poll(() => page.locator(".drawing-item-text").textContent()).toBe("label");
  await page.locator(".drawing-canvas").click({ position: { x: 300, y: 100 } });
  await press(page, "next");
  await page.locator('[data-test="Drawing Tool: pen"]').click();
  await draw(page, line(250));
  // The second label is an item of its own, and the stroke lies on top.
  await expect.poll(() => typesOn(page)).toEqual(["text", "text", "squiggle"]);
  await press(page, "Control+z");
  await expect.poll(() => typesOn(page)).toEqual(["text", "text"]);
  // The second label still has the caret then, and the box of the first one reaches below it.
  for (const tool of ["text", "erase"]) {
    // The same spot is clicked with both tools. The eraser must take the second label, which was
    // placed there, and leave the first.
    await page.locator(`[data-test="Drawing Tool: ${tool}"]`).click();
    await page.locator(".drawing-canvas").click({ position: { x: 310, y: 100 } });
  }
  await expect.poll(() => page.locator(".drawing-item-text").allTextContents()).toEqual(["label"]);
  // A click outside the drawing closes it.
  await page.mouse.click(5, 5);
  await page.locator(".drawing-canvas").waitFor({ state: "detached" });
});

test("what is drawn and copied by keys alone is a drawing in notes, which one undo takes away", async () => {
  // A locator looks anew each time it is used, so the same one serves for the count before and
  // after.
  const listed = page.locator("aside").getByText("Drawing of");
  const listedBefore = await listed.count();
  const before = await allStrokesOnDisk();
  await openNewDrawing();
  await draw(page, line(100));
  await draw(page, line(150));
  await openNewDrawing();
  // Until the newest stands there, the second one is an older drawing.
  await expect.poll(() => listed.count()).toBe(listedBefore + 2);
  // The newest drawing is listed first and is empty; the one below it has the two strokes.
  await listed.nth(1).click();
  await expect.poll(() => strokesOn(page)).toBe(2);
  // The canvas is not clicked before this, so the keys must reach it without that.
  await press(page, "Control+a", "Control+c");
  await writeDocument(page, "strokes", "");
  const strokes = () => page.locator(".outline-text .line-drawing path").count();
  await press(page, "Control+v");
  await expect.poll(strokes).toBe(2);
  // They have moved to a note of their own.
  await expect.poll(strokesOnDisk).toBe(before + 4);
  await press(page, "Control+z");
  await expect.poll(strokes).toBe(0);
});

test("undo leaves a new drawing alone while nothing has the focus", async () => {
  await openNewDrawing();
  await draw(page, line(250));
  await page.evaluate(() => (document.activeElement as HTMLElement).blur());
  await press(page, "Control+z");
  // What it takes back is gone a moment later.
  await page.waitForTimeout(500);
  expect(await strokesOn(page)).toBe(1);
  expect(await page.locator(".drawing-canvas").count()).toBe(1);
});

test("a branch of a mind map goes to the node on which it is dropped", async () => {
  await openNewDrawing();
  await page.locator('[data-test="Drawing Tool: mindmap"]').click();
  await page.locator(".drawing-canvas").click({ position: { x: 200, y: 300 } });
  await press(page, "cell", "Tab", "membrane", "Enter", "Enter", "nucleus", "Escape");
  const nodeNamed = (name: string) => page.locator("[data-mind-map-level]", { hasText: name });
  const [from, to] = [await nodeNamed("nucleus").boundingBox(), await nodeNamed("membrane").boundingBox()];
  await page.mouse.move(from!.x + 20, from!.y + 8);
  await page.mouse.down();
  // The drop lies 50 to the right of "membrane", not on the node itself, and still has to count
  // for it.
  await page.mouse.move(to!.x + to!.width + 50, to!.y + 8, { steps: 10 });
  await page.mouse.up();
  // "cell" is the root at level 0 and "membrane" stands at 1, so 2 means that the branch now hangs
  // below "membrane".
  await expect.poll(() => nodeNamed("nucleus").getAttribute("data-mind-map-level")).toBe("2");
});

test("a drawing in a line opens as it was left a moment ago, and its copy stays whole when the first one is deleted", async () => {
  const before = await allStrokesOnDisk();
  await writeDocument(page, "sketches", "");
  await press(page, "/drawing", "Enter");
  await page.locator(".drawing-canvas").waitFor();
  await draw(page, line(100));
  const leave = async () => {
    await page.mouse.click(5, 5);
    await page.locator(".drawing-canvas").waitFor({ state: "detached" });
  };
  await leave();
  await page.locator(".line-drawing").click();
  await page.locator(".drawing-canvas").waitFor();
  // Opened again right after leaving, the drawing has to show the stroke whether or not it has
  // reached the disk.
  await expect.poll(() => strokesOn(page)).toBe(1);
  await draw(page, line(200));
  await expect.poll(strokesOnDisk).toBe(before + 2);
  await leave();

  // Gives one number for each drawing in the text, so [2, 2] means two drawings with two strokes
  // each.
  const strokes = () =>
    page.locator(".line-drawing").evaluateAll((all) => all.map((each) => each.querySelectorAll("path").length));
  await expect.poll(strokes).toEqual([2]);
  await page.locator(".outline-text").first().focus();
  // The undo of the text also reaches what was drawn on the canvas: it takes back the second
  // stroke, and redo brings it again.
  await press(page, "Control+z");
  await expect.poll(strokes).toEqual([1]);
  await press(page, "Control+Shift+z");
  await expect.poll(strokes).toEqual([2]);
  // The caret is still in the line.
  await press(page, "Home", "Shift+ArrowUp", "Control+c", "Control+v");
  await expect.poll(strokes).toEqual([2, 2]);
  // The copy has its own.
  await expect.poll(strokesOnDisk).toBe(before + 4);
  await press(page, "ArrowUp", "Home", "Shift+ArrowUp");
  await press(page, "Delete");
  await expect.poll(strokes).toEqual([2]);
  // After loading anew the strokes can only come from what was stored, not from the memory of the
  // page.
  const isLoaded = page.waitForEvent("load");
  await page.keyboard.press("Control+r");
  await isLoaded;
  await expect.poll(strokes).toEqual([2]);

  // Cut from a line that goes before the paste.
  await page.locator(".outline-text").first().focus();
  await press(page, "Home", "Shift+ArrowRight", "Control+x");
  await expect.poll(strokes).toEqual([]);
  // Deletes the line from which the drawing was cut. The paste after it must still find both
  // strokes.
  await press(page, "Enter", "b", "ArrowUp", "Home", "Shift+ArrowUp", "Delete");
  await page.locator(".outline-text").first().focus();
  await press(page, "Control+v");
  await expect.poll(strokes).toEqual([2]);
});

test("what is drawn on an image is seen in its line and on its card", async () => {
  await writeDocument(page, "Hives", "/image");
  await page.getByText("Image", { exact: true }).waitFor();
  await press(page, "Enter");
  const hive = "<svg xmlns='http://www.w3.org/2000/svg' width='400' height='240'><path d='M0 0h400v240H0z'/></svg>";
  await page
    .getByRole("dialog")
    .locator("input[type=file]")
    .setInputFiles({ name: "hive.svg", mimeType: "image/svg+xml", buffer: Buffer.from(hive) });
  await page.locator(".outline-text img").hover();
  await page.getByRole("button", { name: "Make flashcards from this image" }).click();
  await page.locator(".drawing-canvas").waitFor();
  // The drag spans a box from [200, 180] to [280, 220], which becomes the one card.
  await draw(page, [
    [200, 180],
    [240, 200],
    [280, 220],
  ]);
  await page.getByText("1 card", { exact: true }).waitFor();
  await page.locator('[data-test="Drawing Tool: pen"]').click();
  await draw(page, line(240));
  await page.getByRole("button", { name: "Done" }).click();
  // `attached` asks only that the path exists, not that it has a visible box.
  await page.locator(".outline-text .image-ink path").waitFor({ state: "attached" });
  await page.getByRole("button", { name: "Practice 1" }).click();
  await page.locator(".practised-picture .image-ink path").waitFor({ state: "attached" });
});

test("the pages of a drawing become a PDF file of the same size, with their strokes as lines", async () => {
  await openNewDrawing();
  await draw(page, line(100));
  await page.locator(`[data-test="Drawing Menu"]`).click();
  await page.getByRole("menuitem", { name: "Export" }).click();
  await page.getByRole("menuitem", { name: "All pages as PDF" }).click();
  const file = path.join(folder, "saved.pdf");
  // The file may exist before it is written to its end. A complete PDF ends with this mark.
  await expect.poll(() => existsSync(file) && readFileSync(file, "latin1").trimEnd().endsWith("%%EOF")).toBe(true);
  const pdf = readFileSync(file, "latin1");
  // One page has one such box, and without an image object the stroke cannot have been saved as a
  // picture.
  expect(pdf.match(/\/MediaBox \[.*?\]/g)).toHaveLength(1);
  expect(pdf).not.toContain("/Subtype /Image");
});

test("the words on a drawing are in the first picture of it too", async () => {
  await openNewDrawing();
  await page.locator('[data-test="Drawing Tool: text"]').click();
  await page.locator(".drawing-canvas").click({ position: { x: 200, y: 200 } });
  // Small fonts load in time. That of these letters is large.
  await press(page, "Cell Москва", "Escape");
  const file = path.join(folder, "saved.pdf");
  const saved: string[] = [];
  while (saved.length < 2) {
    // An old file would satisfy the poll below at once, and the same picture would be compared
    // with itself.
    rmSync(file, { force: true });
    await page.locator(`[data-test="Drawing Menu"]`).click();
    await page.getByRole("menuitem", { name: "Export" }).click();
    await page.getByRole("menuitem", { name: "Everything as PNG" }).click();
    // The script answers with the same path for each export, so the picture too is in "saved.pdf".
    // IEND names the last chunk of a PNG.
    await expect.poll(() => existsSync(file) && readFileSync(file, "latin1").includes("IEND")).toBe(true);
    saved.push(readFileSync(file, "base64"));
  }
  // Compares to a boolean, so that a failure does not print two whole pictures. If letters were
  // missing from the first one because their font came late, the two would differ.
  expect(saved[0] === saved[1]).toBe(true);
});

test("in the dark theme too, nothing covers the words of a PDF that is exported", async () => {
  const file = path.join(folder, "saved.pdf");
  rmSync(file, { force: true });
  await page.emulateMedia({ colorScheme: "dark" });
  await dropPdf(page, "Cells.pdf", await writtenPdf(["Ions"]));
  await page.getByRole("toolbar", { name: "Reading tools" }).getByRole("button", { name: "More" }).click();
  await page.getByRole("menuitem", { name: "Export" }).click();
  await page.getByRole("menuitem", { name: "All pages as PDF" }).click();
  await expect.poll(() => existsSync(file) && readFileSync(file, "latin1").trimEnd().endsWith("%%EOF")).toBe(true);
  // Copied into a plain `Uint8Array`, because pdf.js refuses a Node `Buffer`.
  const pdf = await getDocument({ data: new Uint8Array(readFileSync(file)), verbosity: 0 }).promise;
  const { fnArray } = await (await pdf.getPage(1)).getOperatorList();
  // Looks at the drawing operators of the first page: the words must still be shown as text, and
  // no path may be there that could be a filled area over them.
  expect(fnArray).toContain(OPS.showText);
  expect(fnArray).not.toContain(OPS.constructPath);
});

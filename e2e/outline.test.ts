/*
 * Drives the outline editor in a browser with keys, mouse and touch, and compares what comes out
 * with a small text notation: two spaces per level, a bar for the caret, brackets around selected
 * lines. One page is opened for all tests and stays open, so a test begins by mounting its own
 * outline through `window.outlinePage`. From there the results are read in two ways: `shown` reads
 * the elements on the page, `stored` waits for pending writes and reads the notes. Where the page
 * may still be catching up with the keys, the tests poll; a plain `expect` demands that the result
 * is there at once.
 */
import type { Page } from "playwright-core";
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { openBuiltPage } from "./built_page.ts";
import { press as pressKeys } from "./press.ts";

let page: Page;
let opened: Awaited<ReturnType<typeof openBuiltPage>>;
beforeAll(async () => {
  opened = await openBuiltPage("outline", { viewport: { width: 900, height: 700 } });
  page = opened.page;
});
// The question mark matters when opening failed: `opened` is then still undefined, and the error
// from `beforeAll` should not be covered by a second one.
afterAll(() => opened?.close());
beforeEach(() => {
  // The array is emptied in place and not replaced, so code that holds the same array goes on
  // adding to the one the tests read.
  opened.errors.length = 0;
});

/**
 * The function runs inside the page and cannot see variables of the test, so the outline is passed
 * as an argument. `evaluate` waits for the promise of `show`, so the new outline is mounted when
 * this resolves.
 */
const show = (outline: string) => page.evaluate((text) => window.outlinePage.show(text), outline);
const stored = () => page.evaluate(() => window.outlinePage.stored());
/**
 * Matches the whole text: "a" does not find "a1". The text becomes part of a pattern without
 * escaping, so signs like "(" or "?" would act as pattern signs.
 */
const line = (text: string) => page.locator(".outline-line", { hasText: new RegExp(`^${text}$`) });

const press = (...keys: string[]) => pressKeys(page, ...keys);

/** The outline as it stands on the page, with the caret. */
function shown(): Promise<string> {
  return page.evaluate(() => {
    const caret = getSelection();
    const rows = [...document.querySelectorAll<HTMLElement>(".outline-line")].map((row) => {
      const text = row.querySelector<HTMLElement>(".outline-text")!;
      // Invisible characters and line breaks in the element are not part of what the user wrote,
      // so they are dropped before comparing.
      const plain = text.textContent.replace(/[\u200B\u2060\uFEFF\n]/g, "");
      // The caret is drawn in a line only if that line has the focus and the selection ends inside
      // it; a selection that lies elsewhere gives no bar.
      const hasCaret = document.activeElement === text && caret?.focusNode && text.contains(caret.focusNode);
      // The offset still counts the characters dropped above and can point past the end. With "a"
      // left and an offset of 2, it becomes 1 and the row reads "a|".
      const at = hasCaret ? Math.min(caret.focusOffset, plain.length) : -1;
      const marked = at < 0 ? plain : `${plain.slice(0, at)}|${plain.slice(at)}`;
      const isSelected = row.classList.contains("is-selected");
      // The level comes from the style property that indents the row. A row without it gives an
      // empty string, which `Number` turns into 0.
      return "  ".repeat(Number(row.style.getPropertyValue("--indent"))) + (isSelected ? `[${marked}]` : marked);
    });
    return rows.join("\n");
  });
}

// A row holds the outline with its title first, the whole text of the line that is clicked, the
// keys, and the expected lines without the title. Entries in `keys` that name no key, such as
// "one", are typed as text.
test.each<[name: string, outline: string, clicked: string, keys: string[], after: string]>([
  [
    "typing on through new lines",
    "doc\n  a",
    "a",
    ["End", "Enter", "one", "Enter", "two", "Enter", "three"],
    "a\none\ntwo\nthree|",
  ],
  ["Enter, then Backspace back", "doc\n  ab\n  c", "ab", ["Home", "ArrowRight", "Enter", "Backspace", "x"], "ax|b\nc"],
  ["Tab as the first key", "doc\n  a\n  b", "b", ["End", "Tab", "!"], "a\n  b!|"],
  ["Shift+Tab back", "doc\n  a\n    b\n  c", "b", ["End", "Shift+Tab", "!"], "a\nb!|\nc"],
  ["a line moves down and keeps the caret", "doc\n  a\n  b", "a", ["End", "Alt+Shift+ArrowDown", "!"], "b\na!|"],
  [
    "arrows keep their column over a short line",
    "doc\n  abcdef\n  x\n  abcdef2",
    "abcdef",
    ["End", "ArrowDown", "ArrowDown", "!"],
    "abcdef\nx\nabcdef!|2",
  ],
  [
    "the arrow up leads into the last row of a long text, and the one down out of it",
    `doc\n  ${"word ".repeat(60)}end\n  x`,
    "x",
    ["Home", "ArrowUp", "ArrowDown", "!"],
    `${"word ".repeat(60)}end\n!|x`,
  ],
  ["the arrow up leads to the title and back", "doc\n  a", "a", ["ArrowUp", "End", "Enter", "new"], "new|\na"],
  [
    "Shift with arrows selects lines",
    "doc\n  a\n    a1\n  b\n  c",
    "a",
    ["Shift+ArrowDown", "Shift+ArrowDown", "Shift+End", "Shift+ArrowLeft"],
    "[a]\n  [a1]\n[b]\nc",
  ],
  [
    "selected lines are indented and released",
    "doc\n  a\n  b\n  c",
    "b",
    ["Shift+ArrowDown", "Shift+ArrowDown", "Tab", "Escape", "!"],
    "a\n  b\n  c!|",
  ],
  ["closing and opening", "doc\n  a\n    a1\n  b", "a1", ["Control+ArrowUp", "ArrowUp", "Control+ArrowUp"], "a|\nb"],
])("%s", async (_, outline, clicked, keys, after) => {
  await show(outline);
  await line(clicked).locator(".outline-text").click();
  await press(...keys);
  await expect.poll(shown).toBe(after);
  // Without the bar and the brackets, the expected view is also the expected storage, so the texts
  // in the table must not contain these signs themselves. It also means that the line hidden by
  // closing, a1, is expected to be absent from `stored` as well.
  expect(await stored()).toBe(after.replace(/[|[\]]/g, ""));
  expect(opened.errors).toEqual([]);
});

/** The middle of a part of a line. */
async function middleOf(text: string, part: ".outline-text" | ".outline-bullet"): Promise<[x: number, y: number]> {
  // A text element can be much wider than its words, so the point lies at most 12 pixels from the
  // left edge: a box 800 wide gives 12, a bullet 16 wide gives 8. The box is measured in the
  // viewport, as the mouse needs it, and nothing is scrolled, so the line must be in view.
  const box = (await line(text).locator(part).boundingBox())!;
  return [box.x + Math.min(box.width / 2, 12), box.y + box.height / 2];
}

async function drag([fromX, fromY]: [number, number], [toX, toY]: [number, number]): Promise<void> {
  await page.mouse.move(fromX, fromY);
  await page.mouse.down();
  // Five moves instead of one jump, so the page sees the pointer travel between the two places.
  await page.mouse.move(toX, toY, { steps: 5 });
  await page.mouse.up();
}

test("a line is dragged by its bullet: behind another one, and further right below it", async () => {
  await show("doc\n  a\n    a1\n  b\n  c");
  const [x, y] = await middleOf("c", ".outline-text");
  // Eight pixels below the middle of c aims at its lower half, which means behind c. The child a1
  // travels with a.
  await drag(await middleOf("a", ".outline-bullet"), [x, y + 8]);
  expect(await stored()).toBe("b\nc\na\n  a1");
  // The first drop has moved the lines, so places are measured again. The 60 pixels to the right
  // make c a child of b instead of its next sibling.
  const [bx, by] = await middleOf("b", ".outline-text");
  await drag(await middleOf("c", ".outline-bullet"), [bx + 60, by + 8]);
  expect(await stored()).toBe("b\n  c\na\n  a1");
});

test("dragging from a text into another line selects lines, within the line it selects text", async () => {
  await show("doc\n  first line\n  second\n  third");
  const [x, y] = await middleOf("first line", ".outline-text");
  await drag([x, y], [x + 40, y]);
  // How many letters fit into 40 pixels depends on the font, so only a lower bound is checked.
  expect(await page.evaluate(() => getSelection()!.toString().length)).toBeGreaterThan(2);
  await drag([x, y], await middleOf("second", ".outline-text"));
  await expect.poll(shown).toBe("[first line]\n[second]\nthird");
});

test("a pointer that moves without a button during a click selects no lines", async () => {
  await show("doc\n  first\n  second");
  await page.mouse.move(...(await middleOf("first", ".outline-text")));
  await page.mouse.down();
  const [clientX, clientY] = await middleOf("second", ".outline-text");
  // An event built by hand reports no pressed buttons, although the mouse is held down at this
  // moment. A handler that relied on the earlier press alone would select both lines here.
  await page.evaluate((place) => dispatchEvent(new PointerEvent("pointermove", { pointerId: 1, ...place })), {
    clientX,
    clientY,
  });
  await page.mouse.up();
  // Typing shows where the caret is: the sign must land in the first line, although the last
  // reported place was over the second.
  await press("End", "!");
  expect(await shown()).toBe("first!|\nsecond");
});

test("a rectangle from the margin selects lines, and a text is selected again when the pointer comes back", async () => {
  await show("doc\n  first line\n  second\n  third");
  const [x, y] = await middleOf("first line", ".outline-text");
  const below = await middleOf("third", ".outline-text");
  // The rectangle starts left of the texts and below the last line, and ends 28 pixels above the
  // middle of "third". That reaches into "second" but not into "first line".
  await drag([x - 60, below[1] + 60], [x, below[1] - 28]);
  expect(await shown()).toBe("first line\n[second]\n[third]");
  // `x` lies 12 pixels inside the text, so this press is at its left edge. Going down to "third"
  // selects lines; coming back to the far right of the first line must turn that into a text
  // selection from start to end, which the typed sign then replaces.
  await page.mouse.move(x - 12, y);
  await page.mouse.down();
  await page.mouse.move(...below, { steps: 3 });
  await page.mouse.move(x + 200, y, { steps: 3 });
  await page.mouse.up();
  await press("!");
  expect(await shown()).toBe("!|\nsecond\nthird");
});

test("a line is dropped at the level that the pointer says, and never into itself", async () => {
  await show("doc\n  a\n  b\n    b1\n      b2");
  const [x, y] = await middleOf("a", ".outline-bullet");
  // The pointer is just below b2, where several levels are possible. 25 pixels right of the top
  // level's bullets means one level in, so a becomes a child of b, behind b1 and its child.
  await drag([x, y], [x + 25, (await middleOf("b2", ".outline-text"))[1] + 8]);
  expect(await stored()).toBe("b\n  b1\n    b2\n  a");
  // b2 stands below b, so this drop would put b into itself; the outline must stay as it was.
  await drag(await middleOf("b", ".outline-bullet"), await middleOf("b2", ".outline-text"));
  expect(await stored()).toBe("b\n  b1\n    b2\n  a");
  // The pointer is 100 pixels below the last line. There b1 is expected at the top level, even
  // though the pointer is far to the right.
  await drag(await middleOf("b1", ".outline-bullet"), [x + 200, (await middleOf("a", ".outline-text"))[1] + 100]);
  expect(await stored()).toBe("b\n  a\nb1\n  b2");
});

test("a finger that rests on a line takes it along, and one that taps sets the caret", async () => {
  await show("doc\n  a\n  b\n  c");
  // The finger is driven through the browser's debugging protocol because touching, moving and
  // lifting must be separate steps here.
  const screen = await page.context().newCDPSession(page);
  // Lifting the finger is sent without points: the protocol expects an empty list for `touchEnd`.
  const touch = (type: "touchStart" | "touchMove" | "touchEnd", ...points: [number, number][]) =>
    screen.send("Input.dispatchTouchEvent", { type, touchPoints: points.map(([x, y]) => ({ x, y })) });
  const [x, y] = await middleOf("c", ".outline-text");
  await touch("touchStart", await middleOf("a", ".outline-text"));
  // Waiting for the selection is the resting itself. Moving before the line is taken could count
  // as scrolling.
  await expect.poll(shown).toBe("[a]\nb\nc");
  await touch("touchMove", [x, y - 20]);
  await touch("touchMove", [x, y + 8]);
  await touch("touchEnd");
  await expect.poll(stored).toBe("b\nc\na");
  const [bx, by] = await middleOf("b", ".outline-text");
  // Both events are sent without waiting for an answer in between, since a slow answer would turn
  // the tap into a finger that rests.
  await Promise.all([touch("touchStart", [bx + 100, by]), touch("touchEnd")]);
  await expect.poll(shown).toBe("b|\nc\na");
});

test("the view follows the caret by pages, to the ends, and with a line that is moved", async () => {
  await page.evaluate(() => window.outlinePage.showLong(300));
  await page.locator(".outline-text").first().click();
  const caret = () =>
    page.evaluate(() => {
      const { top, bottom } = document.activeElement!.getBoundingClientRect();
      // The texts from `showLong` begin with their number, so the number tells which line has the
      // caret, wherever that line has been moved.
      return {
        line: Number.parseInt(document.activeElement!.textContent, 10),
        isInView: top >= 0 && bottom <= innerHeight,
      };
    });
  await press("PageDown", "PageDown");
  // How far two pages reach depends on the heights of the lines, so the line is only required to
  // be beyond 15.
  expect(await caret()).toEqual({ line: expect.toSatisfy((line) => line > 15), isInView: true });
  await press("Control+End");
  await expect.poll(caret).toEqual({ line: 299, isInView: true });
  await press("Control+Home", ...Array<string>(40).fill("Alt+Shift+ArrowDown"));
  await expect.poll(caret).toEqual({ line: 0, isInView: true });
  await press("Control+a", "Control+a", "Escape");
  await expect.poll(caret).toEqual({ line: 0, isInView: true });
  // The cut lines come from before the end, so after the paste the caret is expected in a line
  // with a number below 299, and in view at the new end.
  await press(...Array<string>(60).fill("Shift+ArrowDown"), "Control+x", "Control+End", "Control+v");
  await expect.poll(caret).toEqual({ line: expect.toSatisfy((line) => line < 299), isInView: true });
});

test("in a line higher than the view, the caret is in sight and goes on by pages", async () => {
  await show(`doc\n  before\n  ${"word ".repeat(2500)}end\n  after`);
  const caret = () =>
    page.evaluate(() => {
      // The element is taller than the window, so its own box says nothing about the caret; the
      // range does. Asking for more than 0 also rejects the empty box that a range without a place
      // reports.
      const { top } = getSelection()!.getRangeAt(0).getBoundingClientRect();
      return [document.activeElement!.textContent.slice(0, 4), top > 0 && top < innerHeight];
    });
  await line("after").locator(".outline-text").click();
  // Each group of keys goes on from where the one before left the caret. The keys stand on both
  // sides of the comparison so that a failure names the step.
  for (const keys of [["Home", "ArrowUp"], ["PageUp"], ["PageDown"], ["Control+Home", "ArrowDown"], ["PageDown"]]) {
    await press(...keys);
    // The view has a second look in the next frame.
    await page.evaluate(() => new Promise((seen) => requestAnimationFrame(() => requestAnimationFrame(seen))));
    expect([keys, await caret()]).toEqual([keys, ["word", true]]);
  }
});

test("the view follows a line that is moved out behind many, and stays with selected lines", async () => {
  await show(`long\n  top\n${Array.from({ length: 100 }, (_, i) => `    a${i}`).join("\n")}`);
  const isInView = (selector: string) =>
    page.locator(selector).evaluateAll((all) => all.some((each) => each.getBoundingClientRect().bottom < innerHeight));
  await line("a0").locator(".outline-text").click();
  // Moving a0 out puts it behind its former parent with 99 lines still below that, which is far
  // outside the window.
  await press("Shift+Tab");
  await expect.poll(() => isInView(".outline-text:focus")).toBe(true);
  await press("Control+Home", "ArrowDown", "Shift+ArrowDown", "Space");
  // The expected value is already true at the start, so polling would succeed at once. The pause
  // gives a late scroll, for example the browser's own reaction to Space, time to happen.
  await page.waitForTimeout(300);
  expect(await page.locator("#scroller").evaluate((scroller) => scroller.scrollTop)).toBe(0);
});

test("the arrow under the pointer turns when a key closes its line", async () => {
  await show("doc\n  a\n    a1");
  await line("a").locator(".outline-text").click();
  await press("Control+ArrowUp");
  await page.getByRole("button", { name: "Expand" }).click();
  await page.getByRole("button", { name: "Collapse" }).waitFor();
  expect(await shown()).toContain("a1");
});

test("numbers follow when an item in the middle ceases to be one", async () => {
  await show("doc\n  a\n  b\n  c");
  const setItem = (id: string, isListItem: boolean) =>
    page.evaluate(([id, isListItem]) => window.outlinePage.set(id, undefined, { isListItem }), [
      id,
      isListItem,
    ] as const);
  // Going from last to first makes the numbers of the later lines change: c starts as 1, is 2
  // after b, and 3 after a.
  for (const id of ["c", "b", "a"]) await setItem(id, true);
  expect(await page.locator(".outline-bullet").allTextContents()).toEqual(["1.", "2.", "3."]);
  await setItem("b", false);
  // A line without a number ends the list, so c starts a new one at 1. The bullets are read
  // without polling and must be right as soon as `set` has returned.
  expect(await page.locator(".outline-bullet").allTextContents()).toEqual(["1.", "", "1."]);
});

test("a to-do has its box wherever it stands, and many tags leave room for its text", async () => {
  await show("doc\n  plain\n  numbered\n  without bullet");
  // The keys are ids of notes, which in these written outlines are the same as the texts.
  const looks = { plain: {}, numbered: { isListItem: true }, "without bullet": { hasNoBullet: true } };
  const tags = Array.from({ length: 9 }, (_, i) => ({ id: `tag${i}`, name: `A tag with a long name ${i}` }));
  const seen = await page.evaluate(
    ({ looks, tags }) => {
      for (const [id, look] of Object.entries(looks))
        window.outlinePage.set(id, undefined, { ...look, tags, todo: "open" });
      return [...document.querySelectorAll(".outline-row")].map((row) => {
        // The box is drawn by the `::before` of the bullet, so it has no element of its own and is
        // checked through its computed style.
        const { display, visibility, width } = getComputedStyle(row.querySelector(".outline-bullet")!, "::before");
        const isWide = row.querySelector(".outline-text")!.clientWidth > 0.4 * row.clientWidth;
        return `${width} ${visibility} ${display !== "none"} ${isWide}`;
      });
    },
    { looks, tags },
  );
  expect(seen).toEqual(Array(3).fill("16px visible true true"));
});

test("lines are copied with what is below them, and cut lines move", async () => {
  await show("doc\n  a\n    a1\n  b");
  await line("a").locator(".outline-text").click();
  await press("Shift+ArrowDown", "Control+c", "ArrowDown", "ArrowDown", "ArrowDown", "Control+v");
  // The plain text on the clipboard indents by four spaces per level, while `stored` uses two.
  expect(await page.evaluate(() => navigator.clipboard.readText())).toBe("- a\n    - a1");
  expect(await stored()).toBe("a\n  a1\nb\na\n  a1");
  await line("b").locator(".outline-text").click();
  // Two steps up from b lead to a1, so b is pasted behind a1 and takes over its level.
  await press("Shift+ArrowDown", "Control+x", "ArrowUp", "ArrowUp", "Control+v");
  await expect.poll(stored).toBe("a\n  a1\n  b\na\n  a1");
});

test("cut lines are dimmed until they are pasted", async () => {
  await show("doc\n  a\n    a1\n  b");
  const dimmed = () => page.locator(".is-cut").allTextContents();
  await line("a").locator(".outline-text").click();
  await press("Shift+ArrowDown", "Control+x");
  expect(await dimmed()).toEqual(["a", "a1"]);
  await line("b").locator(".outline-text").click();
  await press("Control+v");
  await expect.poll(stored).toBe("b\na\n  a1");
  expect(await dimmed()).toEqual([]);
});

test("cut lines that were deleted before the paste come back as copies", async () => {
  await show("doc\n  a\n  b\n    b1");
  await line("b").locator(".outline-text").click();
  await press("Shift+ArrowDown", "Control+x", "Delete");
  // The deletion must be stored before pasting. The lines can then no longer be moved and have to
  // be made anew from what was cut.
  await expect.poll(stored).toBe("a");
  await press("Control+v");
  await expect.poll(stored).toBe("a\nb\n  b1");
});

test("a portal that is the last of the pasted lines is selected, and takes no words into its heading", async () => {
  await show("doc\n  a\n  b\n  p = a");
  await line("b").locator(".outline-text").click();
  // "p = a" writes a portal p that shows a. The word typed right after the paste meets a selected
  // portal and must not end up in its heading; after Enter there is a line that can take words.
  await press("Shift+ArrowDown", "Shift+ArrowDown", "Control+x", "ArrowUp", "ArrowUp", "Control+v", "lost");
  const heading = page.locator(".outline-line.is-selected .outline-portal-origin");
  await expect.poll(() => heading.allTextContents()).toEqual(["doc"]);
  await press("Enter", "kept");
  await expect.poll(stored).toMatch(/\nkept$/);
});

test("the heading of a portal leaves out notes without a name", async () => {
  await show("doc\n  x\n    b\n      a\n  p = a");
  await page.evaluate(() => {
    // An empty list counts as a text and clears the name, whereas `undefined` would leave it.
    // Mounting again builds the heading from the changed notes: x drops out between "doc" and "b".
    window.outlinePage.set("x", []);
    return window.outlinePage.mount(window.outlinePage.notes, "doc");
  });
  await expect.poll(() => page.locator(".outline-portal-origin").allTextContents()).toEqual(["doc › b"]);
});

test("a copied line, pasted onto selected ones, becomes their tag", async () => {
  await show("doc\n  a\n  b\n  TagTagTagTagTagTa");
  await line("TagTagTagTagTagTa").locator(".outline-text").click();
  await press("Control+c");
  await line("a").locator(".outline-text").click();
  await press("Shift+ArrowDown", "Shift+ArrowDown", "Control+v");
  await expect.poll(() => page.locator(".outline-tag").count()).toBe(2);
});

test("pasted as plain text signs stay, and all in one line when the user wants it", async () => {
  await show("doc\n  a");
  await page.evaluate(() => navigator.clipboard.writeText("- **x**\n- y"));
  await line("a").locator(".outline-text").click();
  await press("End", "Control+Shift+v");
  await expect.poll(stored).toBe("a\n- **x**\n- y");
  await press("End", "Control+Alt+v");
  // The second paste goes into the end of "- y" without making a line. The break before the last
  // "- y" belongs to the text of that one line.
  await expect.poll(stored).toBe("a\n- **x**\n- y- **x**\n- y");
});

test("what the first lines in view stand in is kept above them", async () => {
  await show(`doc\n  a\n    b\n${Array.from({ length: 80 }, (_, i) => `      c${i}`).join("\n")}`);
  const kept = () => page.locator(".outline-sticky-line").allTextContents();
  expect(await kept()).toEqual([]);
  await page.evaluate(() => document.querySelector("#scroller")!.scrollTo(0, 1000));
  await expect.poll(kept).toEqual(["a", "b"]);
  await page.locator(".outline-sticky-line", { hasText: "b" }).click();
  await press("End", "!");
  await expect.poll(() => line("b!").count()).toBe(1);
});

test("a text of several lines is pasted as lines", async () => {
  await show("doc\n  a\n  b");
  await page.evaluate(() => navigator.clipboard.writeText("- one\n  - two\nthree"));
  await line("a").locator(".outline-text").click();
  await press("Control+v");
  expect(await stored()).toBe("a\none\n  two\nthree\nb");
});

test("another window's changes arrive around the line that is being written", async () => {
  await show("doc\n  a\n  b");
  await line("b").locator(".outline-text").click();
  await press("End");
  // The changes go straight to the notes and not through the editor, so the editor learns of them
  // as it would from elsewhere. Together they rename a, add a line behind it and move b, which has
  // the caret, below it.
  await page.evaluate(async () => {
    const { notes } = window.outlinePage;
    const id = notes.draft({ key: ["from elsewhere"] });
    await notes.create(id, { portalId: "doc", parentId: "doc", afterId: "a" });
    await notes.writeText("a", { key: ["changed"] });
    await notes.move(["b"], { portalId: "doc" }, { portalId: "doc", parentId: "a" });
  });
  await expect.poll(shown).toBe("changed\n  b|\nfrom elsewhere");
  await press("!");
  expect(await shown()).toBe("changed\n  b!|\nfrom elsewhere");
});

test.each([
  ["the line with the caret", "End"],
  ["a selected line", "Shift+ArrowDown"],
])("when %s is deleted elsewhere, the user goes on above it, but not with what was meant for it", async (_, key) => {
  await show("doc\n  a\n  b\n  c");
  await line("c").locator(".outline-text").click();
  await press(key);
  await page.evaluate(() => window.outlinePage.notes.remove(["c"]));
  // These keys were meant for c, which is gone, so they must change nothing. Only after the caret
  // has settled at the end of b does typing count again.
  await press("typed on", "Backspace");
  await expect.poll(shown).toBe("a\nb|");
  await press("!");
  expect(await stored()).toBe("a\nb!");
});

test("of ten thousand lines only those in view are in the page, and the caret's line", async () => {
  await page.evaluate(() => window.outlinePage.showLong(10_000, 10));
  await page.locator(".outline-text").first().click();
  await page.evaluate(() => document.querySelector("#scroller")!.scrollTo(0, 150_000));
  const blank = () =>
    page.evaluate(() => {
      // The first row is the one with the caret, which is kept even when far out of view, so it is
      // left out. What remains is the larger gap above or below the rows: a last row ending at 680
      // in a window of 700 gives 20.
      const [, first, ...more] = [...document.querySelectorAll(".outline-line")].map((row) =>
        row.getBoundingClientRect(),
      );
      return Math.max(0, first.top, innerHeight - more.at(-1)!.bottom);
    });
  await expect.poll(blank).toBe(0);
  expect(await page.locator(".outline-line").count()).toBeLessThan(150);
  await press("End", "still here");
  await expect.poll(() => page.locator(".outline-text").first().textContent()).toMatch(/still here$/);
});

test("an outline opens where it was left, as high as it was", async () => {
  const state = () =>
    page.evaluate(() => {
      const { scrollTop, scrollHeight } = document.querySelector("#scroller")!;
      return { scrollTop, scrollHeight };
    });
  // Wider letters than anybody would guess.
  await page.addStyleTag({ content: "#outline .linear-editor { letter-spacing: 2px }" });
  await page.evaluate(() => window.outlinePage.showLong(300));
  // Scrolling in steps brings many lines into the page, so their heights can be measured instead
  // of estimated before the place is remembered.
  for (let i = 0; i < 30; i++) {
    await page.mouse.wheel(0, 400);
    await page.waitForTimeout(20);
  }
  await page.evaluate(() => document.querySelector("#scroller")!.scrollTo(0, 3000));
  await page.waitForTimeout(100);
  const left = await state();
  await page.evaluate(() => window.outlinePage.show("other\n  a"));
  await page.evaluate(() => window.outlinePage.showLong(300));
  await expect.poll(state).toEqual(left);
});

test("a proposed text takes the place of a line's own, also after the line was out of view, until it is taken back", async () => {
  await page.evaluate(() => window.outlinePage.showLong(300));
  const row = () => page.locator(".outline-row").first();
  // Row 0 of the controller is the title, so 1 is the first line, whose text begins with "0 ".
  const propose = (text?: string) => page.evaluate((proposed) => window.outlinePage.propose(1, proposed), text);
  const scrollTo = (top: number) =>
    page.evaluate((place) => document.querySelector("#scroller")!.scrollTo(0, place), top);
  await scrollTo(0);
  await row().getByText(/^0 /).waitFor();
  await propose("the slow fox");
  await scrollTo(5000);
  // The proposal must really have left the page before scrolling back; otherwise the test would
  // not show that it is put there again.
  await expect.poll(() => page.locator(".outline-proposal").count()).toBe(0);
  await scrollTo(0);
  await row().getByText("the slow fox").waitFor();
  expect(await row().locator(".outline-text").isVisible()).toBe(false);
  await propose();
  await row().getByText(/^0 /).waitFor();
  expect(await page.locator(".outline-proposal").count()).toBe(0);
});

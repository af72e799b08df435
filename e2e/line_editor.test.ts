/*
 * Drives the line editor in a built page with key presses, clicks and input-method messages, and
 * compares the stored rich text, the caret and the drawn text with what is expected. The page
 * offers its side of this on window.linePage, which the helpers at the end wrap: a typical test
 * shows lines, selects in one, acts, and reads the result back. One page serves all the tests, so
 * each puts up its own lines first. Offsets count UTF-16 units of text, and a reference counts as
 * one.
 */
import type { Page } from "playwright-core";
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { type RichText, RichTextMark } from "#client/records/rich_text.ts";
import { openBuiltPage } from "./built_page.ts";

let page: Page;
let opened: Awaited<ReturnType<typeof openBuiltPage>>;
beforeAll(async () => {
  opened = await openBuiltPage("line_editor");
  page = opened.page;
});
// The question mark covers a page that failed to open, so that this hook does not hide the first
// error behind a second one.
afterAll(() => opened?.close());
beforeEach(() => {
  // Errors pile up in the one page that the tests share. Without this, an error in one test would
  // also fail the next test that expects an empty list.
  opened.errors.length = 0;
});

/**
 * The page draws this reference as "ref cell", eight letters, yet in offsets it counts as one: in
 * ["a", zib, "b"] the line ends at 3.
 */
const zib = { i: "q", _id: "cell" } as const;
const link = (text: string) => ({ i: "m", text, [RichTextMark.INLINE_LINK_URL]: "https://a.example/" }) as const;
const bold = (text: string) => ({ i: "m", text, [RichTextMark.BOLD]: true }) as const;
const struck = (text: string) => ({ i: "m", text, [RichTextMark.STRIKETHROUGH]: true }) as const;
/**
 * The id is fixed, so neighbouring items made here belong to one cloze. A cloze that is made by
 * typing gets an id that cannot be foreseen, which is why several tests replace it with "id"
 * before they compare.
 */
const cloze = (text: string) => ({ i: "m", text, [RichTextMark.CLOZE]: "id" }) as const;
/**
 * The same cloze id with one more mark, for a cloze that consists of several items.
 */
const low = { ...cloze("2"), [RichTextMark.SUBSCRIPT]: true } as const;

// The caret is one offset, or anchor and focus of a selection, and the last number is the caret
// after the keys. For "over a selection with a reference", 1 to 4 covers "b", the reference and
// "c"; "x" takes their place, which leaves "axd" with the caret at 2. Plain pieces that come to
// touch are expected as one string. The emoji row starts at 9 because the letter takes one unit
// and the joined emoji eight, which one Backspace removes together.
test.each<
  [name: string, text: RichText, caret: number | [number, number], keys: string[], after: RichText, caretAfter: number]
>([
  ["into an empty line", [], 0, ["a", "b", "c"], ["abc"], 3],
  ["inside a text", ["helo"], 3, ["l"], ["hello"], 4],
  ["beside a reference", [zib], 0, ["a", "End", "b"], ["a", zib, "b"], 3],
  ["between two references", [zib, zib], 1, [",", "Space"], [zib, ", ", zib], 3],
  ["at the end of bold text", [bold("ab"), "cd"], 2, ["x"], [bold("abx"), "cd"], 3],
  ["after a line break at the end", ["ab"], 2, ["Shift+Enter", "c"], ["ab\nc"], 4],
  ["over a selection with a reference", ["ab", zib, "cd"], [1, 4], ["x"], ["axd"], 2],
  ["over everything", [bold("ab"), "cd"], [0, 4], ["x", "y"], [bold("xy")], 2],
  ["Backspace after a reference", ["a", zib], 2, ["Backspace"], ["a"], 1],
  ["Backspace to an empty line, then on", ["a"], 1, ["Backspace", "b"], ["b"], 1],
  ["Backspace of an emoji", ["a👨‍👩‍👧"], 9, ["Backspace"], ["a"], 1],
  ["a word back", ["one two"], 7, ["Control+Backspace"], ["one "], 4],
  ["a word forward", ["one two"], 0, ["Control+Delete"], [" two"], 0],
  [
    "arrows step over a reference once",
    ["a", zib, zib, "b"],
    0,
    ["ArrowRight", "ArrowRight", "ArrowRight", "x"],
    ["a", zib, zib, "xb"],
    4,
  ],
  ["arrows back", ["a", zib, "b"], 3, ["ArrowLeft", "ArrowLeft", "x"], ["ax", zib, "b"], 2],
  ["a selection by keys over a reference", ["a", zib, "b"], 0, ["ArrowRight", "Shift+ArrowRight", "Delete"], ["ab"], 1],
  ["bold by key", ["ab"], 2, ["Control+b", "c", "d", "Control+b", "e"], ["ab", bold("cd"), "e"], 5],
  ["bold over a selection", ["abcd"], [1, 3], ["Control+b"], ["a", bold("bc"), "d"], 3],
  ["on behind a link", [link("ab")], 2, ["c"], [link("ab"), "c"], 3],
  ["before and behind a cloze", [cloze("ab"), "."], 0, ["x", "End", "ArrowLeft", "y"], ["x", cloze("ab"), "y."], 4],
  ["behind words that were struck out before", [struck("ab")], 2, ["c"], [struck("ab"), "c"], 3],
  ["bold words behind a cloze", [cloze("ab")], 2, ["Control+b", "c", "d"], [cloze("ab"), bold("cd")], 4],
  [
    "right behind the delimiter, before a cloze",
    ["a", { i: "s" }, cloze("b")],
    2,
    ["x"],
    ["a", { i: "s" }, "x", cloze("b")],
    3,
  ],
  ["the last word of a cloze anew", [cloze("a b"), "."], [2, 3], ["c", "d"], [cloze("a cd"), "."], 4],
  [
    "the last word of a cloze anew, once it is cut",
    [cloze("a b")],
    [2, 3],
    ["Control+x", "c", "d"],
    [cloze("a cd")],
    4,
  ],
  ["between two parts of a cloze", [cloze("H"), low, cloze("O")], 1, ["x"], [cloze("Hx"), low, cloze("O")], 2],
  [
    "before and behind the last word of a cloze, which was made bold",
    [cloze("red fox")],
    [4, 7],
    ["Control+b", "ArrowLeft", "x", "End", "y"],
    [cloze("red x"), { ...cloze("fox"), [RichTextMark.BOLD]: true }, bold("y")],
    9,
  ],
  [
    "the only letter of bold text anew",
    ["a ", bold("b"), " c"],
    3,
    ["Backspace", "d", "e"],
    ["a ", bold("de"), " c"],
    4,
  ],
  ["two letters back over a bold one", ["ab", bold("c")], 3, ["Backspace", "Backspace", "d"], ["ad"], 2],
  ["vowel signs back one by one", ["กี่"], 3, ["Backspace"], ["กี"], 2],
  ["the end of a link anew", [link("ab")], 2, ["Backspace", "c", "d", "End", "e"], [link("acd"), "e"], 4],
])("typing: %s", async (_, text, caret, keys, after, caretAfter) => {
  await show(text);
  await select(caret);
  for (const key of keys) await page.keyboard.press(key);
  // Items are compared and not just words, so the rows also fix where marks reach. Text behind
  // bold goes on in bold, while text behind a link, a cloze or struck out words is plain. It is
  // different once the end of a cloze or link was just removed: with "b" of the cloze "a b"
  // replaced by "cd", the cloze becomes "a cd".
  expect(await stored()).toEqual(after);
  expect(await caretOffset()).toBe(caretAfter);
  // What stands there is what a fresh drawing of the stored text shows.
  expect(await shownText()).toBe(await freshlyDrawnText(after));
  expect(opened.errors).toEqual([]);
});

// The caret afterwards counts the committed word: composing at 1 in "ab" gives "a日本b" and 1 + 2 =
// 3.
test.each<[name: string, text: RichText, caret: number | [number, number], after: RichText, caretAfter: number]>([
  ["inside a text", ["ab"], 1, ["a日本b"], 3],
  ["in an empty line", [], 0, ["日本"], 2],
  ["between two references", [zib, zib], 1, [zib, "日本", zib], 3],
  ["over a selection with a reference", ["ab", zib, "cd"], [1, 4], ["a日本d"], 3],
  ["over a whole bold text", [bold("ab")], [0, 2], [bold("日本")], 2],
  ["over the first word of a cloze", [cloze("a b")], [0, 1], [cloze("日本 b")], 2],
])("composes %s", async (_, text, caret, after, caretAfter) => {
  await show(text);
  await select(caret);
  // Key presses cannot compose, so the messages go to the browser through its debugging protocol.
  // Each imeSetComposition replaces the provisional text of the one before, and insertText commits
  // the final word. Neither に nor にほ may be left over in the stored text.
  const input = await page.context().newCDPSession(page);
  await input.send("Input.imeSetComposition", { text: "に", selectionStart: 1, selectionEnd: 1 });
  await input.send("Input.imeSetComposition", { text: "にほ", selectionStart: 2, selectionEnd: 2 });
  await input.send("Input.insertText", { text: "日本" });
  expect(await stored()).toEqual(after);
  expect(await caretOffset()).toBe(caretAfter);
  // A letter typed afterwards shows that the caret really stands behind the committed word.
  // Searching the JSON for it works for each row, whatever item or mark the word ended up in.
  await page.keyboard.type("x");
  expect(JSON.stringify(await stored())).toContain("日本x");
  expect(opened.errors).toEqual([]);
});

test("signs that an input method composes mean what typed ones mean, and behind a link it writes plain text", async () => {
  const input = await page.context().newCDPSession(page);
  // Composes the text and commits it at once, with the provisional caret at its end. Each call is
  // a composition of its own.
  const compose = async (text: string) => {
    await input.send("Input.imeSetComposition", { text, selectionStart: text.length, selectionEnd: text.length });
    await input.send("Input.insertText", { text });
  };
  await show([link("ab")]);
  await select(2);
  // The two wide colons arrive in separate compositions and still make one delimiter. The wide
  // brackets arrive together and open the lookup, which names its trigger "[[" whichever signs
  // were written. After Escape the brackets stay in the text as they were composed.
  for (const text of ["日本", "：", "：", "語", "【【", "名"]) await compose(text);
  await expect
    .poll(() => page.evaluate(() => window.linePage.shownLookup))
    .toMatchObject({ trigger: "[[", query: "名" });
  await page.keyboard.press("Escape");
  expect(await stored()).toEqual([link("ab"), "日本", { i: "s" }, "語【【名"]);
  // Who writes on has words in the same composition. Signs around words are quotes.
  await show([]);
  await select(0);
  // The first ＞＞ closes what ＜＜ opened and stays text. The second has no partner and becomes the
  // delimiter, with the comma behind it. ｛｛ opens a cloze in one composition, and ｝｝ closes it in
  // the next.
  for (const text of ["＜＜母＞＞、", "はは＞＞、｛｛母", "｝｝だ"]) await compose(text);
  const written = ["＜＜母＞＞、はは", { i: "s" }, "、", { i: "m", text: "母", cId: expect.any(String) }, "だ"];
  expect(await stored()).toEqual(written);
  expect(opened.errors).toEqual([]);
});

/**
 * What is pasted unless a row brings its own content. Inside a cloze or a search it becomes the
 * words "b c" without bold and delimiter. In a line that already has a delimiter, the pasted one
 * turns into " - " and bold stays.
 */
const card: RichText = [bold("b"), { i: "s" }, "c"];
test.each<[name: string, text: RichText, typed: string, after: RichText, copied?: RichText]>([
  ["into a cloze, as part of it", ["a"], "{{", ["a", cloze("b c")]],
  ["a reference into a cloze, as part of it", ["a"], "{{", ["a", { ...zib, [RichTextMark.CLOZE]: "id" }], [zib]],
  ["into an open search, as its words", ["a"], "[[", ["a[[b c"]],
  ["a card into a card, with one delimiter", ["a", { i: "s" }], "", ["a", { i: "s" }, bold("b"), " - c"]],
])("pastes %s", async (_, text, typed, after, copied = card) => {
  await show(text);
  // The offset lies far beyond these short texts, and the expected results have the caret at the
  // end of the line.
  await select(99);
  await page.keyboard.type(typed);
  // The clipboard offers plain text and, in an attribute of the HTML, the elements themselves. The
  // row with the reference can succeed through the attribute alone, as the plain text knows
  // nothing of a reference. The JSON stands between single quotes, so a copied text must not
  // contain an apostrophe.
  await page.evaluate((copied) => {
    const clipboardData = new DataTransfer();
    clipboardData.setData("text/plain", "b\nc");
    clipboardData.setData("text/html", `<span data-kessaro-rich-text='${JSON.stringify(copied)}'>b c</span>`);
    document.activeElement!.dispatchEvent(new ClipboardEvent("paste", { clipboardData, cancelable: true }));
  }, copied);
  expect(JSON.parse(JSON.stringify(await stored()).replace(/"cId":"[^"]+"/g, '"cId":"id"'))).toEqual(after);
});

test("a click on the bracket of a hint leads into the hint", async () => {
  await show([cloze("a"), { i: "m", text: "hint", [RichTextMark.CLOZE_HINT]: true }]);
  // One pixel from the left edge is where the bracket is drawn. The letter must then become the
  // first of the hint, "xhint", and not the last of the cloze before it.
  await page.locator(".mark-cloze-hint").click({ position: { x: 1, y: 8 } });
  await page.keyboard.type("x");
  expect((await stored())[1]).toMatchObject({ text: "xhint" });
});

test("a click right above or below a reference sets the caret beside it", async () => {
  await show(["ab", zib, "cd"]);
  const { x, y, width, height } = (await page.getByText("ref cell").boundingBox())!;
  // The box is measured once for both clicks. That holds because both letters land behind the
  // reference, "xxcd", and so do not move it.
  for (const above of [y - 1, y + height + 1]) {
    await page.mouse.click(x + width / 2, above);
    await page.keyboard.type("x");
  }
  expect(await stored()).toEqual(["ab", zib, "xxcd"]);
});

test("an edit by code during a composition first ends it, and no letter strays", async () => {
  await show(["ab"]);
  await select(1);
  const input = await page.context().newCDPSession(page);
  await input.send("Input.imeSetComposition", { text: "にほ", selectionStart: 2, selectionEnd: 2 });
  await page.evaluate(async () => {
    const line = window.linePage.editors[0];
    // The composition has to be over before the node goes in, as the insertion takes place at the
    // caret. にほ is then ordinary text from 1 to 3, and the reference follows at 3. The expected
    // reference has no elementId, so the one given below must not reach the stored text.
    await line.endCurrentActiveComposition();
    window.linePage.transforms.insertNode(line.core, { i: "q", _id: "cell", elementId: "new" });
  });
  expect(await stored()).toEqual(["aにほ", zib, "b"]);
  await page.keyboard.type("x");
  expect(await stored()).toEqual(["aにほ", zib, "xb"]);
});

test("a static line turns live under the pointer: nothing moves, and the caret is where the click was", async () => {
  await show(["some words ", bold("that wrap"), " over the width of ", zib, " the page, and more"], [zib], []);
  // Rectangles are turned into strings so that the lists compare by value. Every element inside
  // the lines is measured, which also catches a shift in the two lines that are not clicked.
  const boxes = () =>
    page.evaluate(() =>
      [...document.querySelectorAll("#lines *")].map((element) => JSON.stringify(element.getBoundingClientRect())),
    );
  // The caret is hidden in both pictures, since it would be a difference of its own once the line
  // is live.
  const before = { boxes: await boxes(), picture: await page.screenshot({ caret: "hide" }) };
  // An empty range at 7 gives the place between "some wo" and "rds". The click goes one pixel to
  // the right of it, near enough that 7 is the closest gap between letters.
  const place = await page.evaluate(() => {
    const text = document.querySelector("#line-0 .linear-editor-item")!.firstChild!;
    const range = document.createRange();
    range.setStart(text, 7);
    return range.getBoundingClientRect().toJSON() as DOMRect;
  });
  await page.mouse.click(place.x + 1, place.y + 5);
  expect(await boxes()).toEqual(before.boxes);
  expect((await page.screenshot({ caret: "hide" })).equals(before.picture)).toBe(true);
  expect(await caretOffset()).toBe(7);
  await page.keyboard.type("X");
  expect((await stored())[0]).toBe("some woXrds ");
});

test("a click into a line sets the caret, though words that were just typed in another pane are missing there", async () => {
  await show(["some words"]);
  // Changes the stored text without drawing it, so the line on the screen is older than what is
  // stored when the click comes. The letter must go into the newer text and keep its end; the
  // pattern leaves open where exactly it lands.
  await page.evaluate(() => (window.linePage.stored[0] = ["some words, and more"]));
  await page.getByText("some words").click();
  await page.keyboard.type("X");
  expect(await stored()).toEqual([expect.stringMatching(/^some.*X.*more$/)]);
});

test("three clicks select all that stands in one row, references too", async () => {
  await show(["one ", zib, " two\nthree"]);
  // A row ends at the line break: "one ", the reference and " two" are replaced by the one letter,
  // while "\nthree" stays.
  await page
    .locator("#line-0 .linear-editor-item")
    .first()
    .click({ clickCount: 3, position: { x: 5, y: 8 } });
  await page.keyboard.type("x");
  expect(await stored()).toEqual(["x\nthree"]);
});

test("any keys do to a line what they do to a plain text, in which a reference is one sign", async () => {
  let seed = 7;
  // A number generator with a fixed start, so a failing run presses the same keys again. The low
  // digits of such a generator repeat soon, and the division drops them. From 7 the seed becomes
  // 1282168116, which gives 19564 and, below 12, the index 4: the first key is Shift+ArrowLeft.
  const random = (below: number) => {
    seed = (seed * 1_103_515_245 + 12_345) % 2 ** 31;
    return Math.floor(seed / 65_536) % below;
  };
  await show(["ab ", zib, " cd ", zib]);
  await select(8);
  // The model of the line: a plain string with "*" for each reference, and the two ends of the
  // selection. Offset 8 is right before the last reference, the same place as the selection made
  // in the page.
  let [text, anchor, focus] = ["ab * cd *", 8, 8];
  const pressed: string[] = [];
  // Replaces a stretch of the model and sets both ends of the selection behind what was typed.
  // Without typed text it deletes.
  const put = (from: number, to: number, typed = "") => {
    text = text.slice(0, from) + typed + text.slice(to);
    anchor = focus = from + typed.length;
  };
  const actions: Record<string, () => void> = {
    x: () => put(Math.min(anchor, focus), Math.max(anchor, focus), "x"),
    y: () => put(Math.min(anchor, focus), Math.max(anchor, focus), "y"),
    // With a selection, an arrow goes to the edge on its side and no further; without one it moves
    // by one sign and stops at the end of the text.
    ArrowLeft: () => (anchor = focus = anchor === focus ? Math.max(0, focus - 1) : Math.min(anchor, focus)),
    ArrowRight: () => (anchor = focus = anchor === focus ? Math.min(text.length, focus + 1) : Math.max(anchor, focus)),
    "Shift+ArrowLeft": () => (focus = Math.max(0, focus - 1)),
    "Shift+ArrowRight": () => (focus = Math.min(text.length, focus + 1)),
    // Without a selection the stretch begins one sign earlier: at 3 it is 2 to 3, and at 0 it is
    // empty, so nothing happens. With a selection from 2 to 5 it is just 2 to 5, whichever end is
    // the focus. Delete mirrors this towards the end.
    Backspace: () =>
      put(Math.min(anchor, focus, Math.max(0, anchor === focus ? focus - 1 : focus)), Math.max(anchor, focus)),
    Delete: () =>
      put(
        Math.min(anchor, focus),
        Math.max(anchor, focus, Math.min(text.length, anchor === focus ? focus + 1 : focus)),
      ),
    // Holds while the text fits into a single row, as Home and End are taken to reach the ends of
    // the whole text.
    Home: () => (anchor = focus = 0),
    End: () => (anchor = focus = text.length),
    "Control+b": () => {},
    "Control+i": () => {},
  };
  for (let i = 0; i < 400; i++) {
    // Twelve is the number of actions above. One that is added needs a higher number here, or the
    // last of them is never pressed.
    const key = Object.keys(actions)[random(12)];
    pressed.push(key);
    actions[key]();
    await page.keyboard.press(key);
    // Brings the stored items into the form of the model, with marks left out. This is why the
    // keys for bold and italic do nothing there: they must not change a word.
    const words = (await stored()).map((item) => (typeof item === "string" ? item : item.i === "m" ? item.text : "*"));
    // The second argument is shown when the comparison fails, here the last twelve keys that led
    // to it.
    expect(words.join(""), pressed.slice(-12).join(" ")).toBe(text);
  }
});

test("copies, cuts and pastes elements between lines, and plain words to others", async () => {
  await show(["ab", bold("cd"), zib, "ef"], ["one two"]);
  // From 1 to 6 covers "b", the bold "cd", the reference and "e", which leaves "af". As plain
  // words the reference is written the way it is drawn, hence "bcdref celle".
  await select([1, 6]);
  await page.keyboard.press("Control+x");
  expect(await stored()).toEqual(["af"]);
  expect(await page.evaluate(() => navigator.clipboard.readText())).toBe("bcdref celle");
  await select([4, 7], 1);
  await page.keyboard.press("Control+v");
  expect(await stored(1)).toEqual(["one b", bold("cd"), zib, "e"]);
  // New plain text replaces what was cut before, so the next paste must insert these words and not
  // the earlier elements again. They join the "e" behind which the caret was left.
  await page.evaluate(() => navigator.clipboard.writeText("plain"));
  await page.keyboard.press("Control+v");
  expect(await stored(1)).toEqual(["one b", bold("cd"), zib, "eplain"]);
});

test("undo has its key on a keyboard with another alphabet too", async () => {
  await show(["a"]);
  await select(1);
  await page.keyboard.type("b");
  // The key yields a letter that is not Latin, and just its code tells that it sits where Z does.
  // A shortcut that looked at the letter alone would not be found.
  await page
    .locator("[contenteditable=true]")
    .first()
    .dispatchEvent("keydown", { key: "я", code: "KeyZ", ctrlKey: true });
  expect(await page.locator("[contenteditable=true]").first().textContent()).toBe("a");
});

test("undoes and redoes by key: a run of typing is one step", async () => {
  await show(["a"]);
  await select(1);
  await page.keyboard.type("bcd");
  // The pause ends the run of typing. What follows is a step of its own, so the first undo takes
  // back "e" and the second "bcd" as a whole. Switching bold on without a selection adds no step
  // between them.
  await page.waitForTimeout(800);
  await page.keyboard.press("Control+b");
  await page.keyboard.type("e");
  await page.keyboard.press("Control+z");
  expect(await stored()).toEqual(["abcd"]);
  await page.keyboard.press("Control+z");
  expect(await stored()).toEqual(["a"]);
  await page.keyboard.press("Control+Shift+z");
  await page.keyboard.press("Control+y");
  expect(await stored()).toEqual(["abcd", bold("e")]);
  expect(await caretOffset()).toBe(5);
});

// What a line cannot do alone it reports to its owner, and the text must stay as it was. Keys that
// still have room inside the line report nothing: from 0 in "a", ArrowLeft leaves back, the first
// ArrowRight moves to 1, and the second leaves forward, so three keys make two calls. In text from
// right to left the arrows change sides. In a wrapped line, ArrowUp leaves only from the first
// row.
test.each<[name: string, text: RichText, caret: number, keys: string[], calls: string[]]>([
  ["Enter", ["ab"], 1, ["Enter"], ["enter"]],
  ["Backspace at the start", ["ab"], 0, ["Backspace"], ["merge -1"]],
  ["Delete at the end", ["ab"], 2, ["Delete"], ["merge 1"]],
  ["a word back at the start", ["ab"], 0, ["Control+Backspace"], ["merge -1"]],
  ["arrows in a single line", ["ab"], 1, ["ArrowUp", "ArrowDown"], ["leave up", "leave down"]],
  ["arrows out at both ends", ["a"], 0, ["ArrowLeft", "ArrowRight", "ArrowRight"], ["leave back", "leave forward"]],
  [
    "words at both ends",
    ["a"],
    0,
    ["Control+ArrowLeft", "Control+ArrowRight", "Control+ArrowRight"],
    ["leave back", "leave forward"],
  ],
  ["arrows from right to left", ["א"], 0, ["ArrowRight", "ArrowLeft", "ArrowLeft"], ["leave back", "leave forward"]],
  ["arrows in a wrapped line", ["word ".repeat(30).trim()], 0, ["ArrowDown", "ArrowUp", "ArrowUp"], ["leave up"]],
])("hands its owner %s", async (_, text, caret, keys, calls) => {
  await show(text);
  await select(caret);
  for (const key of keys) await page.keyboard.press(key);
  expect(await page.evaluate(() => window.linePage.calls)).toEqual(calls);
  expect(await stored()).toEqual(text);
});

test("a focused line keeps its text until the version changes, and then its caret", async () => {
  await show(["one"], ["two"]);
  await select(2);
  await page.keyboard.type("x");
  // Hands the first editor a text from outside, as its owner would, and returns the text that it
  // holds afterwards.
  const update = (text: RichText, externalTextUpdateVersion?: number) =>
    page.evaluate(
      ([next, version]) => {
        const [editor] = window.linePage.editors;
        editor.update({ ...editor.inputs, text: next, externalTextUpdateVersion: version });
        return editor.richText;
      },
      [text, externalTextUpdateVersion] as const,
    );
  // With "x" typed at 2 the line holds "onxe". Without a new version that text stands against
  // "older"; with version 1 it gives way to "changed", and the caret remains at 3.
  expect(await update(["older"])).toEqual(["onxe"]);
  expect(await update(["changed"], 1)).toEqual(["changed"]);
  expect(await caretOffset()).toBe(3);
  // Moves the focus to the other line. The first line then takes a new text although the version
  // is still 1.
  await select(0, 1);
  expect(await update(["while away"], 1)).toEqual(["while away"]);
});

test("a text from outside ends a composition first and leaves the elements it does not change", async () => {
  await show([zib, " ab"]);
  await select(2);
  const input = await page.context().newCDPSession(page);
  await input.send("Input.imeSetComposition", { text: "に", selectionStart: 1, selectionEnd: 1 });
  const isSameReference = await page.evaluate(
    async (text) => {
      const [editor] = window.linePage.editors;
      // Remembers the element itself and not its content, since a redrawn reference would look the
      // same and still be another element.
      const reference = editor.element.children[1];
      editor.update({ ...editor.inputs, text, externalTextUpdateVersion: 1 });
      // The new text has to wait for the composition to end, so the element is looked at after a
      // short while.
      await new Promise((resolve) => setTimeout(resolve, 100));
      return editor.element.children[1] === reference;
    },
    [zib, " changed"],
  );
  expect(isSameReference).toBe(true);
  await page.keyboard.type("x");
  // The caret was at 2, behind the reference and the blank, and the composed sign moved it to 3.
  // It keeps that offset in the new text, which is between "c" and "h".
  expect(await stored()).toEqual([zib, " cxhanged"]);
});

test("takes the caret back from the page while the application has the focus here", async () => {
  await show(["ab"]);
  await select(1);
  const focusAfterPress = (attribute: string) =>
    page.evaluate(async (mark) => {
      const [editor] = window.linePage.editors;
      const focus = { isInFocus: () => true, getOffsets: () => ({ anchor: 2, focus: 2 }), mayLeave: () => false };
      editor.update({ ...editor.inputs, focus });
      const button = document.querySelector("#lines")!.appendChild(document.createElement("button"));
      button.setAttribute(mark, "true");
      button.focus();
      // Leaves the editor time to react, as it may take the focus back after the button has
      // received it.
      await new Promise((resolve) => setTimeout(resolve, 20));
      return document.activeElement === button ? "button" : `line ${editor.core.selectionOffsets()?.focus}`;
    }, attribute);
  expect(await focusAfterPress("data-other")).toBe("line 2");
  expect(await focusAfterPress("data-prevent-editor-refocus")).toBe("button");
});

test("moves by the lines that are seen", async () => {
  await show(["word ".repeat(40).trim()]);
  await select(3);
  const moves = await page.evaluate(() => {
    const { core, view } = window.linePage.editors[0];
    const { moveByVisualLines, moveToVisualLineBoundary } = window.linePage.visualMoves;
    // The selection in the page is captured first, so that the measured place is the one after the
    // last move.
    const caret = () => {
      window.linePage.editors[0].captureSelection();
      const { left } = view.getAccurateNativeSelectionBoundingRect("focus")!;
      return { line: view.lineNumberOfTheNativeSelection("focus"), left: Math.round(left) };
    };
    const start = caret();
    // There is no row above the first, so this move reports false and leaves the caret where it
    // is. Rows count from 1, which makes the row below number 2. All words are alike, so the rows
    // begin with the same letters and a straight move down ends at the same left edge.
    const isUp = moveByVisualLines(core, -1);
    const isDown = moveByVisualLines(core, 1);
    const below = caret();
    moveToVisualLineBoundary(core, "end", { jump: true });
    const atLineEnd = caret();
    // The caret is already at the end of its row, and from there the same jump goes on to the end
    // of the whole text.
    moveToVisualLineBoundary(core, "end", { jump: true });
    const isAtTextEnd = core.selectionOffsets()!.focus === core.length;
    return { isUp, isDown, isStraight: below.left === start.left, lines: [below.line, atLineEnd.line], isAtTextEnd };
  });
  expect(moves).toEqual({ isUp: false, isDown: true, isStraight: true, lines: [2, 2], isAtTextEnd: true });
});

test("what something else changed in the element is dropped, and typing goes on", async () => {
  await show(["ab", bold("cd")]);
  await select(1);
  // Both changes go past the editor: foreign markup inside the bold item and loose text at the end
  // of the line. Neither may be found afterwards in the stored text or on the screen.
  await page.evaluate(() => {
    const line = document.querySelector("#line-0")!;
    line.querySelector(".mark-bold")!.innerHTML = "<font>c</font>d";
    line.append("stray");
  });
  await page.keyboard.type("xy");
  expect(await stored()).toEqual(["ab", bold("cdy")]);
  expect(await shownText()).toBe("abcdy");
});

// Each ⌫ in the typed text is a press of Backspace. In "{{x⌫hola}} ⌫, ja" the cloze stays open
// although its one letter is gone, and the blank behind it makes way for the comma. In "《红楼梦》》》后"
// the first closing sign ends the title, and the other two make the delimiter. After one delimiter
// a second ">>" remains text. Braces typed over selected words wrap them and leave the caret
// behind.
test.each<[name: string, text: RichText, caret: number | [number, number], typed: string, after: RichText]>([
  [
    "a cloze and its hint",
    ["say "],
    4,
    "{{hola((hello",
    ["say ", cloze("hola"), { ...cloze("hello"), [RichTextMark.CLOZE]: undefined, [RichTextMark.CLOZE_HINT]: true }],
  ],
  [
    "a hint for a cloze that is there",
    [cloze("hola")],
    4,
    "((hello",
    [cloze("hola"), { ...cloze("hello"), [RichTextMark.CLOZE]: undefined, [RichTextMark.CLOZE_HINT]: true }],
  ],
  ["a cloze and what follows", [], 0, "{{hola}} there", [cloze("hola"), " there"]],
  [
    "a cloze that is closed behind its hint",
    [],
    0,
    "{{hola((hello))}} there",
    [cloze("hola"), { ...cloze("hello"), [RichTextMark.CLOZE]: undefined, [RichTextMark.CLOZE_HINT]: true }, " there"],
  ],
  [
    "a cloze whose first letter was wrong, and a comma in place of a blank",
    [],
    0,
    "{{x⌫hola}} ⌫, ja",
    [cloze("hola"), ", ja"],
  ],
  ["a cloze of selected words", ["say hola"], [4, 8], "{{ there", ["say ", cloze("hola"), " there"]],
  ["sets of sets", [], 0, "(a,b) := {{a},{a,b}} = {{},{1}}", ["(a,b) := {{a},{a,b}} = {{},{1}}"]],
  ["a set with a set", ["A = "], 4, "{{1,2},3} has two", ["A = {{1,2},3} has two"]],
  ["a cloze with braces of its own", [], 0, "a {{x^{2}}} b", ["a ", cloze("x^{2}"), " b"]],
  ["a cloze whose second brace comes late", [], 0, "{{Paris} ⌫} is it", [cloze("Paris"), " is it"]],
  ["a card", [], 0, "front>>back", ["front", { i: "s" }, "back"]],
  ["a card by the wide signs of an input method", [], 0, "前》》后", ["前", { i: "s" }, "后"]],
  ["titles by the same signs", [], 0, "《》⌫⌫读《A《红楼梦》》", ["读《A《红楼梦》》"]],
  ["a card of a title", [], 0, "《红楼梦》》》后", ["《红楼梦》", { i: "s" }, "后"]],
  ["one delimiter only", [], 0, "a::b>>c", ["a", { i: "s" }, "b>>c"]],
  ["the bullet of a line without one", [], 0, "- a", ["a"]],
  ["a minus elsewhere", ["a"], 1, " - b", ["a - b"]],
  ["exclamations, and the comma of lists", [], 0, "done!! 苹果、香蕉", ["done!! 苹果、香蕉"]],
  ["one of two signs that ask for a day", [], 0, "wow !!⌫1", ["wow !1"]],
  ["fractions, dates and addresses", [], 0, "1/2 https://a.example/b", ["1/2 https://a.example/b"]],
])("typing makes %s", async (_, text, caret, typed, after) => {
  await show(text);
  await select(caret);
  // Signs go in one at a time, because they take effect with the key that completes them.
  for (const sign of typed) await (sign === "⌫" ? page.keyboard.press("Backspace") : page.keyboard.type(sign));
  // Both sides go through JSON, which drops keys whose value is undefined. The expected hints need
  // that, as they are built from a cloze whose own mark is set to undefined.
  const plain = (value: unknown) => JSON.parse(JSON.stringify(value).replace(/"cId":"[^"]+"/g, '"cId":"id"'));
  expect(plain(await stored())).toEqual(plain(after));
  expect(opened.errors).toEqual([]);
});

test("a reference is looked up in the line and takes the marks around it", async () => {
  await show([bold("see ")]);
  await select(4);
  await page.keyboard.type("[[mito");
  await expect
    .poll(() => page.evaluate(() => window.linePage.shownLookup))
    .toMatchObject({ trigger: "[[", query: "mito" });
  expect(await stored()).toEqual([bold("see [[mito")]);
  // The query is part of the stored text while the lookup is open. The reference then replaces
  // "[[mito" and takes over bold, but "!" behind it is plain.
  await page.evaluate(() => window.linePage.lookup!.insertReference({ _id: "cell" }));
  await page.keyboard.type("!");
  expect(await stored()).toEqual([bold("see "), { ...zib, [RichTextMark.BOLD]: true }, "!"]);
  await show(["The ", cloze("cell"), " lives"]);
  // Covers "cell", the whole cloze. The brackets replace the words, and the reference still ends
  // up in the cloze with the old id.
  await select([4, 8]);
  await page.keyboard.type("[[");
  await page.evaluate(() => window.linePage.lookup!.insertReference({ _id: "cell" }));
  expect(await stored()).toEqual(["The ", { ...zib, [RichTextMark.CLOZE]: "id" }, " lives"]);
});

test.each<[name: string, text: RichText, typed: string, after: RichText]>([
  [
    "that is being written is a part of it, and so is what follows",
    [],
    "{{",
    [{ ...zib, [RichTextMark.CLOZE]: "id" }, cloze(" b"), "c"],
  ],
  ["that is finished is none of it", [cloze("a")], "", [cloze("a"), zib, " b}}c"]],
])("a reference in a cloze %s", async (_, text, typed, after) => {
  await show(text);
  await select(99);
  // The difference lies in whether "{{" is still open. If so, the reference and " b" belong to the
  // cloze, and "}}" closes it before "c". Behind a finished cloze there is nothing to close, so
  // "}}" stays as typed.
  await page.keyboard.type(`${typed}[[mito`);
  await page.evaluate(() => window.linePage.lookup!.insertReference({ _id: "cell" }));
  await page.keyboard.type(" b}}c");
  const plain = JSON.stringify(await stored()).replace(/"cId":"[^"]+"/g, '"cId":"id"');
  expect(JSON.parse(plain)).toEqual(after);
});

const image = { i: "i", url: "a.png" } as const;
const titled = { ...image, title: "A cell" };
test.each<[name: string, text: RichText, caret: number, typed: string, changed: RichText, after: RichText]>([
  ["a reference", [image, "see "], 5, "[[an", [titled, "see [[an"], [titled, "see [[and"]],
  ["a command behind text", [image, "see "], 5, "/hea", [titled, "see /hea"], [titled, "see /head"]],
])("%s is looked up on while the line changes elsewhere", async (_, text, caret, typed, changed, after) => {
  await show(text);
  await select(caret);
  await page.keyboard.type(typed);
  // The text from outside holds the query as typed and differs in the title of the image alone.
  // The lookup must outlast this, so that "d" still makes the query longer.
  await page.evaluate((next) => {
    const [editor] = window.linePage.editors;
    editor.update({ ...editor.inputs, text: next, externalTextUpdateVersion: 1 });
  }, changed);
  await page.keyboard.type("d");
  // Strips the signs of the trigger: "[[and" becomes "and", and "/head" becomes "head".
  const query = `${typed}d`.replace(/^\W+/, "");
  await expect.poll(() => page.evaluate(() => window.linePage.shownLookup)).toMatchObject({ query });
  expect(await stored()).toEqual(after);
});

test("a command that begins its row leaves nothing in the text, and is never stored", async () => {
  await show([]);
  await select(0);
  await page.keyboard.type("/h1");
  await expect
    .poll(() => page.evaluate(() => window.linePage.shownLookup))
    .toMatchObject({ trigger: "/", query: "h1" });
  // The screen shows "/h1" at this point while the stored line is empty. Behind other words it is
  // different: there the command is stored with the text, as in "see /hea".
  expect(await stored()).toEqual([]);
  await page.evaluate(() => window.linePage.lookup!.removeQuery());
  expect(await stored()).toEqual([]);
  expect(await freshlyDrawnText([])).toBe(await shownText());
});

test("a query that an edit cuts in two is ordinary text as a whole", async () => {
  await show([]);
  await select(0);
  await page.keyboard.type("/abc");
  // Bold is switched on before "c", so the "x" becomes an item of its own inside the query. The
  // pieces can no longer be one query, and the slash, held back until then, is stored with them.
  for (const key of ["ArrowLeft", "Control+b", "x"]) await page.keyboard.press(key);
  await expect.poll(() => stored()).toEqual(["/ab", bold("x"), "c"]);
});

test.each([
  ["Escape", ["Escape"], "ab [[x"],
  ["leaving it", ["Home", "c"], "cab [[x"],
  ["a space without results", ["Space", "y"], "ab [[x y"],
  ["typing on without results", ["y", "z", "1", "2"], "ab [[xyz12"],
])("a lookup ends as plain text after %s", async (_, keys, after) => {
  await show(["ab "]);
  await select(3);
  await page.keyboard.type("[[x");
  // From here on the page reports that nothing is found, which is what lets a space or further
  // letters end the lookup. The results are polled because the end can come after the key.
  await page.evaluate(() => {
    window.linePage.hasResults = false;
  });
  for (const key of keys) await page.keyboard.press(key);
  await expect.poll(() => stored()).toEqual([after]);
  await expect.poll(shownText).toBe(after);
  await expect.poll(() => page.evaluate(() => window.linePage.shownLookup)).toBeUndefined();
});

test("decorations follow the typing, across items, and go with the editor", async () => {
  // Reads the ranges that the browser paints under this name and turns each into the words it
  // covers. "mark" is spread over a bold and a plain item, so one range has to cross from one to
  // the other.
  const found = () => page.evaluate(() => [...(CSS.highlights.get("found") ?? [])].map((range) => String(range)));
  await show(["a ", zib, bold("ma"), "rk"]);
  await select(0);
  expect(await found()).toEqual(["mark"]);
  await page.keyboard.type("x");
  await expect.poll(found).toEqual(["mark"]);
  await page.keyboard.press("End");
  await page.keyboard.press("Backspace");
  expect(await found()).toEqual([]);
  await page.keyboard.type("k");
  await expect.poll(found).toEqual(["mark"]);
  await show([]);
  expect(await found()).toEqual([]);
});

test("in a React view, React draws inside items and never in the text that is typed", async () => {
  const complaints: string[] = [];
  // React reports trouble with elements that were changed behind its back on the console, so the
  // test expects it to stay silent.
  page.on("console", (message) => complaints.push(message.text()));
  await page.evaluate((text) => window.linePage.showInReact(text), [image]);
  await page.evaluate(() => window.linePage.editors[0].focus());
  await page.keyboard.type("one");
  // The selection reaches over "one" and the image, so both become bold. "two" is typed before the
  // image afterwards and stays plain.
  await page.keyboard.press("Shift+Home");
  await page.keyboard.press("Control+b");
  await page.keyboard.press("Home");
  await page.keyboard.type("two");
  expect(await stored()).toEqual(["two", { ...image, [RichTextMark.BOLD]: true }, bold("one")]);
  // The count below the text is expected to follow the typing: "two", the image and "one" are
  // three items.
  expect(await page.innerText("label")).toBe("twoa.pngone\n3 items");
  expect([complaints, opened.errors]).toEqual([[], []]);
});

test("a field that keeps tags shows them, and gives up the one that is taken off", async () => {
  await page.evaluate(() => window.linePage.showInReact([], "a", "b"));
  const bar = page.locator(".hierarchy-editor__tag-bar");
  await expect.poll(() => bar.textContent()).toBe("ref aref b");
  await page.getByRole("button", { name: "Remove “ref a”", exact: true }).click();
  await expect.poll(() => bar.textContent()).toBe("ref b");
  // The tag vanishing from the bar is not enough; the owner has to be told as well, which the page
  // notes in its calls.
  expect(await page.evaluate(() => window.linePage.calls)).toContain("tags");
});

test("the spelling checker's word takes the place of the wrong one, marks and caret included", async () => {
  await show(["a ", bold("wrnog"), " word"]);
  await select(3);
  await page.evaluate(() => {
    const line = document.querySelector("#line-0")!;
    const word = line.querySelector(".mark-bold")!.firstChild!;
    // The event itself names the letters to replace, here all five of the word, while the caret
    // stands inside it at 3. Afterwards the caret is expected behind the new word, at 2 + 5 = 7.
    const target = new StaticRange({ startContainer: word, startOffset: 0, endContainer: word, endOffset: 5 });
    const init = { inputType: "insertReplacementText", data: "wrong", targetRanges: [target], cancelable: true };
    line.dispatchEvent(new InputEvent("beforeinput", init));
  });
  expect(await stored()).toEqual(["a ", bold("wrong"), " word"]);
  expect(await caretOffset()).toBe(7);
});

/**
 * Each argument is one line, and the other helpers address lines by their place in this order,
 * from 0.
 */
function show(...texts: RichText[]): Promise<void> {
  return page.evaluate((shown) => window.linePage.show(shown), texts);
}

/**
 * Returns a copy that was carried over from the page, so changing it does not touch the line.
 */
function stored(line = 0): Promise<RichText> {
  return page.evaluate((index) => window.linePage.stored[index], line);
}

/** Focuses the line's editor with this selection. */
function select(caret: number | [number, number], line = 0): Promise<void> {
  // A single number is an empty selection: 3 becomes anchor 3 and focus 3. A pair is taken as
  // anchor first, then focus.
  const [anchor, focus] = typeof caret === "number" ? [caret, caret] : caret;
  return page.evaluate(
    ([index, from, to]) => window.linePage.mount(index).focus({ anchor: from, focus: to }),
    [line, anchor, focus],
  );
}

/**
 * Captures the page's selection before reading it, so that a caret moved by a click or key is what
 * gets reported. Of a selection this is the focus end, and undefined stands for no selection.
 */
function caretOffset(line = 0): Promise<number | undefined> {
  return page.evaluate((index) => {
    const editor = window.linePage.editors[index];
    editor.captureSelection();
    return editor.core.selectionOffsets()?.focus;
  }, line);
}

/**
 * Includes the words a reference is drawn with, so this is longer than the offsets suggest when
 * the line contains one.
 */
function shownText(line = 0): Promise<string> {
  return page.evaluate((index) => document.querySelector(`#line-${index}`)!.textContent, line);
}

/**
 * Draws the text anew, apart from the line that was edited, as a measure for what editing left on
 * the screen.
 */
function freshlyDrawnText(text: RichText): Promise<string> {
  return page.evaluate((drawn) => window.linePage.draw(drawn).textContent, text);
}

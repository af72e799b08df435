/*
 * Checks the text operations by giving them small texts and comparing the results: tidying,
 * splitting, cutting, marks, id replacement, placeholders, plain strings, HTML, Markdown and list
 * markers. Three small builders make the elements, and `frozen` locks many inputs so that a write
 * into them throws. Tests that resolve references share the `keys` table, which a provided lookup
 * reads on each call; two of them add entries while running, so ids there must not collide.
 */
import { afterAll, expect, test } from "vitest";
import { type RichText, RichTextElementKind, RichTextMark } from "#client/records/rich_text.ts";
import { provide } from "#libs/shared/service.ts";
import { listMarkerPrefix } from "./list_markers.ts";
import { remapStringsAndRemovePrivateInfo } from "./private_info.ts";
import * as RichTextStore from "./rich_text_store.ts";
import { zibTexts } from "./zib_texts.ts";

const { BOLD, CLOZE, CODE, INLINE_LINK } = RichTextMark;
const text = (value: string, marks = {}) => ({ i: RichTextElementKind.TEXT, text: value, ...marks }) as const;
const ref = (_id: string, fields = {}) => ({ i: RichTextElementKind.ZIB, _id, ...fields }) as const;
const image = { i: RichTextElementKind.IMAGE, url: "https://a.b/c.png" } as const;
const emptyText = text("");

/** Stored values are shared, so an operation that writes into its input would change a document behind its back. */
function frozen<T>(value: T): T {
  // `Object.freeze` is shallow but returns its argument, so the walk continues into every nested
  // value. Primitives and undefined pass through untouched. A value that contains itself would
  // recurse without end.
  if (value && typeof value === "object") Object.values(Object.freeze(value)).forEach(frozen);
  return value;
}

/**
 * The blank at the end of "Peter Schulz " is needed by the case that expects it to vanish before
 * "'s name". The two loop entries name each other to form a circle.
 */
const keys: Record<string, RichText> = {
  cell: ["Cell"],
  schulz: ["Peter Schulz "],
  loopA: ["a", ref("loopB")],
  loopB: ["b", ref("loopA")],
};
/**
 * An id without an entry, such as "gone", finds nothing, which is how a removed Zib is simulated.
 * Every id that is found also has the alias "x", whatever its key.
 */
const restore = provide(zibTexts, {
  find: (id) => keys[id] && { key: keys[id], aliases: [{ aliasId: "x", alias: "Zelle" }] },
  load: async () => {},
});
afterAll(restore);

// In the second case "a" and "b" become "ab", then the empty element is dropped at index 1. The
// loop never steps back to compare "ab" with the "c" that moves up, so two strings stay.
test.each<[string, RichText | undefined, RichText | undefined]>([
  ["joins strings", ["a", "b", "c"], ["abc"]],
  ["keeps strings apart that an empty element separated", ["a", "b", emptyText, "c"], ["ab", "c"]],
  ["keeps an empty code block", [text("", { [CODE]: true })], [text("", { [CODE]: true })]],
  ["of nothing is nothing", undefined, undefined],
])("clean %s", (_, input, cleaned) => {
  expect(RichTextStore.clean(frozen(input))).toEqual(cleaned);
});

const cloze = text("x", { [CLOZE]: "c1" });
// In the last row `trimEnd` leaves "ab" and cuts off " \n ", of which only the line break is put
// back. In the second, the blank shrinks to an empty string, which the closing `clean` removes.
test.each<[RichText, object, RichText]>([
  [["  a "], {}, ["a"]],
  [[cloze, " "], {}, [cloze]],
  [[cloze, " "], { preventTrimEndForCloze: true }, [cloze, " "]],
  [["ab \n "], { preserveTrailingLineBreaks: true }, ["ab\n"]],
])("trim %j with %j", (input, options, trimmed) => {
  expect(RichTextStore.trim(frozen(input), options)).toEqual(trimmed);
});

// A string separator is compiled as a pattern, and "|" then means nothing or nothing. Its empty
// match counts as no cut, so the text stays in one piece.
test.each<[string, RichText[]]>([
  [">>", [["a"], ["b|"], ["c"]]],
  ["|", [["a>>b|>>c"]]],
])("split by %j", (separator, pieces) => {
  expect(RichTextStore.split(frozen(["a>>b|>>c"]), separator)).toEqual(pieces);
});

test("split once leaves the rest whole, splitRichText takes separators literally", () => {
  expect(RichTextStore.split(["a>>b>>c"], ">>", false)).toEqual([["a"], ["b>>c"]]);
  expect(RichTextStore.splitRichText([text("a|b", { [BOLD]: true }), image], ["|"])).toEqual([
    [text("a", { [BOLD]: true })],
    [text("b", { [BOLD]: true }), image],
  ]);
});

// "ab" covers positions 0 to 2, the image 2 to 3 and "cd" 3 to 5. The suffix appears only if the
// end lies before 5, so cutting at exactly 5 adds none.
test.each<[number, number, object, RichText]>([
  [1, 4, {}, ["b", image, text("c")]],
  [2, 2, {}, []],
  [0, 2, { suffix: "…" }, ["ab", "…"]],
  [0, 5, { suffix: "…" }, ["ab", image, text("cd")]],
])("substring from %i to %i", (start, end, options, part) => {
  expect(RichTextStore.substring(frozen(["ab", image, text("cd")]), start, end, options)).toEqual(part);
});

test("a truncated text ends with a whole word", () => {
  // Position 9 falls on the "h" of "three", so the cut moves back to the blank at 7.
  expect(RichTextStore.substring(["one two three"], 0, 9, { onlyTruncateAtWordBreak: true })).toEqual(["one two"]);
});

test("positions count an element as one character", () => {
  const value = frozen<RichText>(["ab", image, text("cdé")]);
  expect(RichTextStore.length(value)).toBe(6);
  expect(RichTextStore.indexOf(value, "d")).toBe(4);
  // The image between "b" and "c" counts as a character of its own, so no match can span it.
  expect(RichTextStore.indexOf(value, "bc")).toBeUndefined();
  expect(RichTextStore.indexOf(["a", text("b")], "ab")).toBe(0);
});

test("toggling a mark twice gives back the same content", () => {
  const value = frozen<RichText>(["ab", text("c", { [CODE]: true }), "d"]);
  const bold = RichTextStore.toggleMarkOnRange(value, 1, 999999999, BOLD);
  expect(bold).toEqual([
    "a",
    text("b", { [BOLD]: true }),
    text("c", { [CODE]: true, [BOLD]: true }),
    text("d", { [BOLD]: true }),
  ]);
  // `equals` is used because the pieces may still be cut as "a" and "b"; it joins neighbouring
  // plain text before comparing.
  expect(RichTextStore.equals(RichTextStore.toggleMarkOnRange(bold, 1, 4, BOLD), value)).toBe(true);
});

test("remapZibIds reaches every id, also inside texts of removed Zibs and images", () => {
  const value = frozen<RichText>([
    ref("a", { textOfDeletedZib: [ref("b")] }),
    text("x", { [INLINE_LINK]: "c" }),
    { i: RichTextElementKind.DRAWING, imgId: "d1", drawing: { itemZibIds: ["d", "gone"] } },
    {
      ...image,
      blocks: [{ x: 0, y: 0, width: 1, height: 1, cId: "c1", linkedZibId: "e", label: [ref("f")] }],
      drawingData: { itemZibIds: ["gone", "g"] },
    },
  ]);
  const upper = RichTextStore.remapZibIds(value, (id) => (id === "gone" ? undefined : id.toUpperCase()));
  expect(RichTextStore.getZibIdsFromRichText(upper)).toEqual(["A", "C", "D", "E", "G"]);
  // The id list above leaves out "B" and "F", which sit in a kept text and a label. Searching the
  // JSON for a quoted lower-case id covers those too.
  expect(JSON.stringify(upper)).not.toMatch(/"[a-g]"|gone/);
});

test("an export without texts holds none of their words, but references and formulas", () => {
  const latex = { i: RichTextElementKind.LATEX, text: "x^2" } as const;
  const removed = remapStringsAndRemovePrivateInfo(
    frozen([
      "secret",
      ref("a", { textOfDeletedZib: ["secret"] }),
      latex,
      { ...image, url: "https://secret", title: "secret", textData: { text: "secret" }, label: ["secret"] },
      text("secret", { linkUrl: "https://secret" }),
      {
        i: RichTextElementKind.DRAWING,
        imgId: "d1",
        drawing: { items: [{ _id: "i", type: "text", text: ["secret"] }] },
      },
    ]),
  );
  expect(JSON.stringify(removed)).not.toContain("secret");
  expect(removed).toEqual(expect.arrayContaining([latex, expect.objectContaining({ _id: "a" })]));
});

// In the circle, loopA gives "a" and loopB gives "b"; the second visit to loopA adds nothing.
test.each<[string, RichText, object, string]>([
  ["the key", [ref("cell"), "s"], {}, "Cells"],
  ["a name without the blank behind it", [ref("schulz"), "'s name"], {}, "Peter Schulz's name"],
  ["an alias", [ref("cell", { aliasId: "x" })], {}, "Zelle"],
  ["what was kept of a removed Zib", [ref("gone", { textOfDeletedZib: ["A | B"] })], {}, "A | B"],
  ["nothing for a pin left out", ["a", ref("cell", { pin: true })], { excludePins: true }, "a"],
  ["an end to a circle", [ref("loopA")], {}, "ab"],
])("a reference reads as %s", (_, value, options, string) => {
  expect(RichTextStore.toString(frozen(value), options)).toBe(string);
});

test("other programs get nothing of the passage that a pin leads to, and the label of a footnote", () => {
  keys.footnote = ["[^1]: below"];
  const pins = ["a", ref("cell", { pin: true }), ref("footnote", { pin: true })];
  expect([RichTextStore.toHTML(pins), RichTextStore.toString(pins, { pinsAsSeen: true })]).toEqual(["a[^1]", "a[^1]"]);
});

// Following every path that repeats no note would mean 11! = 39,916,800 orders from web0 alone, so
// the call must limit its work to return in reasonable time. Only the beginning of the result is
// fixed.
test("the text of notes that all name each other comes to an end", () => {
  const ids = Array.from({ length: 12 }, (_, i) => `web${i}`);
  for (const id of ids) keys[id] = [id, ...ids.map((other) => ref(other))];
  expect(RichTextStore.toString([ref("web0")])).toMatch(/^web0web1web2/);
});

test("clozes leave no trace in the text of a formula", () => {
  // The outermost brace of each group belongs to `\frac` and must survive, as must the braces of
  // `a^{2}` inside the first cloze.
  const formula = { i: RichTextElementKind.LATEX, text: "\\frac{{{c1::a^{2}::hint}}}{{{c2::b}}}" } as const;
  expect(RichTextStore.toString([formula])).toBe("\\frac{a^{2}}{b}");
});

test("a hint is none of the words beside it", () => {
  const hinted = frozen<RichText>([text("blood", { cId: "c" }), text("a fluid", { clozeHint: true }), " cells"]);
  const written = [RichTextStore.toString(hinted), RichTextStore.toHTML(hinted), RichTextStore.toMarkdown(hinted)];
  // The set merges equal strings, so a single expected entry requires the same words from all
  // three formats.
  expect(new Set(written)).toEqual(new Set(["blood (a fluid) cells"]));
});

test("HTML escapes what the text holds and links only to pages", () => {
  const html = RichTextStore.toHTML(["<img src=x onerror=alert(1)>", text("a", { linkUrl: "javascript:alert(1)" })]);
  expect(html).not.toContain("<");
  expect(html).not.toContain("href");
  // The cast gets a string past the numeric type; its quote would end the attribute early if
  // written out as it is.
  const picture = { ...image, width: '1"><script>' as unknown as number };
  expect(RichTextStore.toHTML([picture], { sizesImages: true })).not.toContain("script");
});

// Depth 5 uses letters as depth 2 does. After Z the letters double up: 28 is 26 + 2, hence "AB".
// An item without a position gets a dash.
test.each([
  [3, 1, "3."],
  [26, 2, "Z."],
  [28, 5, "AB."],
  [4, 3, "IV."],
  [undefined, 1, "-"],
])("list item %s at depth %i is marked %s", (position, depth, marker) => {
  expect(listMarkerPrefix(position, depth)).toBe(marker);
});

/*
 * Types sample texts sign by sign through the functions that decide whether a menu opens, and
 * checks what is still open at the end. One helper carries the state between signs, as opening
 * depends on the text before the sign and closing on the words typed since. The reading of the
 * text before the caret and the recognition of units are tested on their own, without that helper.
 */
import { expect, test } from "vitest";
import { RichTextElementKind } from "#client/records/rich_text.ts";
import { nextElementId, textItem } from "../items/items.ts";
import { LinearEditor } from "../items/linear_editor.ts";
import { isOfUnits, isTextAfterAll, type LookupTriggers, openedList, textBeforeCaret } from "./opening_signs.ts";

const triggers: LookupTriggers = { reference: "[", tag: "#", doubleSlash: false };

/** What is open when all of it is typed: the signs, and what stands behind them. */
function lookupAfter(typed: string, chosen: LookupTriggers = triggers): string | undefined {
  let [before, open, query] = ["", undefined as string | undefined, ""];
  for (const sign of typed) {
    // The sign that closes a list is not tried as the start of another. In "((((" the third
    // bracket closes, and the fourth opens nothing because three already stand in a row.
    if (open && isTextAfterAll(open, query, sign)) open = undefined;
    else if (open) query += sign;
    else open = openedList(before, sign, chosen);
    if (open === undefined) query = "";
    before += sign;
  }
  // A list that has just opened gives its signs and a blank, as "!! " does, so it differs from
  // nothing open.
  return open && `${open} ${query}`;
}

// Only the end counts: a list may open on the way. "[[1, 2]]" opens one at its second bracket and
// loses it at the last, since "1, 2" has a comma and only numbers.
test.each([
  ...[
    "50 mg/kg",
    "N/A",
    "(a+b)/2",
    "Set/Reset",
    "100 %/a",
    "// note",
    "yes / no",
    "1/2",
    "苹果、香蕉",
    "https://a.example/b",
    "bed /e/",
    "in /data/",
  ],
  ...["Done!!", "截止！！", "Was??!!", "यह सही है!!", "100%%", "Oh!!!", "Oh !!!!"],
  ...["print((a, b))", "$((1 + 2))", "f(x)((y", "((a + b) * c) / 2", "((1, 2))", "(( x", "(((("],
  ...["if [[ -f x ]]; then", "m = [[1, 2], [3, 4]]", "v = [[1, 2]]", "x = [[]]", "x = [[] + y"],
  ...["### Heading", "## Heading", "####"],
])("%s looks nothing up", (typed) => expect(lookupAfter(typed)).toBeUndefined());

// "(2020)" closes a bracket of its own, so the search goes on behind it.
test.each([
  ["/h1", "/ h1"],
  ["title /h1", "/ h1"],
  ["ml /h /heading", "/ h /heading"],
  ["、h1", "/ h1"],
  ["Exam (!!friday", "!! friday"],
  ["截止：！！", "!! "],
  ["❤️%%smile", "%% smile"],
  ["see ((Smith (2020) on cells", "(( Smith (2020) on cells"],
  ["Buy milk##task", "## task"],
  ["see[[Rivers]", "[[ Rivers]"],
  ["[[2020]", "[[ 2020]"],
])("%s looks up “%s”", (typed, lookup) => expect(lookupAfter(typed)).toBe(lookup));

test("with the setting for it, only two slashes ask for a command", () => {
  const doubled = { ...triggers, doubleSlash: true };
  expect([" /h1", " //h1", "https://a", "///"].map((typed) => lookupAfter(typed, doubled))).toEqual([
    undefined,
    "// h1",
    undefined,
    undefined,
  ]);
  expect(lookupAfter("/h1", { ...triggers, blockSlashCommands: true })).toBeUndefined();
});

test("what stands before the caret is read in its row and on its side of the card", () => {
  const { CARD_DELIMITER, IMAGE, ZIB } = RichTextElementKind;
  const reference = { i: ZIB, _id: "id", elementId: nextElementId() };
  const image = { i: IMAGE, url: "a.png", elementId: nextElementId() };
  const delimiter = { i: CARD_DELIMITER, elementId: nextElementId() };
  const before = (...items: ConstructorParameters<typeof LinearEditor>[0]) => {
    const editor = new LinearEditor(items);
    editor.setSelection(editor.selectionAt(editor.length));
    return textBeforeCaret(editor);
  };
  // The reference counts as a sign, so a slash right behind it would be text.
  expect(before(textItem("one\ntwo "), reference)).toBe("two \uFFFC");
  expect(before(textItem("km"), image)).toBe("km ");
  expect(before(textItem("front"), delimiter)).toBe("");
});

test.each([
  ["paracetamol 1 g q6h, max 4 g /d", true],
  ["Mg 0.8 mmol /L", true],
  ["1 tablet /day", true],
  ["500 € /month", true],
  ["$15 /h", true],
  ["9.8 m /s", true],
  ["vancomycin 15 mg /kg /d", true],
  ["the 3 causes /ml", false],
  ["Chapter 3 /d", false],
  ["Chapters 1, 3, /h", false],
  ["Buy 2 l /todo", false],
  ["4 g /h1", false],
])("%s names a unit: %s", (typed, isUnit) => {
  // The last slash parts them: "15 mg /kg /d" leaves "/kg" in front, with the blank that the
  // pattern needs at its end.
  const slash = typed.lastIndexOf("/");
  expect(isOfUnits(typed.slice(0, slash), typed.slice(slash + 1))).toBe(isUnit);
});

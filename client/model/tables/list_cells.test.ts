/*
 * Tests how the text of a table cell and the lines below it turn into each other, and what writing
 * into the cells of a tag does to lines, cards and drawings. Outlines come from indented text, and
 * `zib` finds their Zibs by name. The first test runs over a table of kinds of lines; the others
 * each open the same small outline with a tag, its column and a filled row, and change it step by
 * step.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import type { DrawingItem } from "#client/records/drawing_item.ts";
import { RemoveReason } from "#client/records/remove_reason.ts";
import { GenerateCards, ZibType } from "#client/records/stored_codes.ts";
import { type ZibDocument, ZibFieldKeys } from "#client/records/zib_fields.ts";
import { readLinkedDrawing, saveLinkedDrawing } from "../payloads/linked_drawings.ts";
import type { Picture } from "../payloads/pictures.ts";
import { registerBuiltInPowerups } from "../powerups/registry.ts";
import { removeZibs } from "../removal/removal.ts";
import * as RichTextStore from "../rich_text/rich_text_store.ts";
import { createChildZib } from "../zib/new_zib.ts";
import { openOutline } from "../zib/test_zibs.ts";
import { endListOfOne, isOnlyWords, turnCellIntoList, turnListIntoText } from "./list_cells.ts";
import { writeCellsOfTag } from "./row_writing.ts";

const { MultiLineCard, Slot, Todo, UsedAsTag } = BuiltInPowerupCode;
const { GENERATE_CARDS_FOR_COLUMN } = ZibFieldKeys;
const having = (code: string) => ({ applied_powerups: { [code]: { v: true } } });

beforeEach(() => {
  registerBuiltInPowerups([]);
  // There are no settings here in which uses could be counted.
  vi.spyOn(console, "error").mockImplementation(() => {});
});

// `kind` describes by hand, for a copied line, the look that the fields give the stored one.
// `isText` is the strict answer, for words alone; `joined` is the text after an explicit request,
// undefined where even that is refused.
test.each<[string, Partial<ZibDocument>, kind: object | undefined, isText: boolean, joined: string | undefined]>([
  ["words", {}, undefined, true, "France"],
  ["an answer of the column's card", having(MultiLineCard), { isCardItem: true, tags: [] }, true, "France"],
  ["a card", { value: ["Paris"] }, { cardDelimiter: ">>" }, false, "France → Paris"],
  ["a to-do", having(Todo), { todo: "open" }, false, "France"],
  ["a concept", { type: ZibType.CONCEPT }, { type: "concept" }, false, "France"],
  ["a cloze", { key: [{ i: "m", text: "France", cId: "c" }] }, undefined, false, "France"],
  ["a tagged line", { type_parents: { tag: { t: true } } }, { tags: [{ name: "tag" }] }, false, undefined],
])(
  "the last line of a cell is its text again only as %s, and so is a copied one",
  async (_, fields, kind, isText, joined) => {
    // Opened twice per case, because a successful `endListOfOne` removes the line that the second
    // half needs.
    const open = () => openOutline("tag\ncell\n  line", { line: { key: ["France"], ...fields } });
    let zib = await open();
    const { key, value } = zib("line");
    expect(isOnlyWords({ key: key!, value, kind, children: [] })).toBe(isText);
    expect(await endListOfOne(zib("cell"))).toBe(isText);
    expect(zib("cell").isCellInListMode()).toBe(!isText);
    // Backspace before the line asks for it.
    zib = await open();
    expect(await turnListIntoText(zib("cell"))).toBe(joined !== undefined);
    // For the card, "France" and "Paris" are joined with an arrow. The tagged line is refused, so
    // the cell still has no value and both sides are undefined.
    expect(zib("cell").value && RichTextStore.toString(zib("cell").value)).toBe(joined);
  },
);

/**
 * The key of "cell" refers to the column, which makes it that column's cell in "row". It has a
 * text and the line "old" at once, while "other" has no tag yet and "from" is an ordinary child.
 */
async function openRow() {
  return openOutline("tag\n  column\nrow\n  cell\n    old\nother\n  from\n    one\n    two", {
    tag: having(UsedAsTag),
    column: { ...having(Slot), [GENERATE_CARDS_FOR_COLUMN]: GenerateCards.FORWARD },
    row: { type_parents: { tag: { t: true } } },
    cell: { key: [{ i: "q", _id: "column" }], value: ["Ufer"] },
  });
}

test("lines that come into a cell are what the card of its column asks for", async () => {
  const zib = await openRow();
  await turnCellIntoList(zib("cell"), ["Ufer"], []);
  // "Ufer" and the empty line behind the caret are new and become card items. "old" was there
  // before, is pushed to third place and isn't asked for.
  expect((await zib("cell").childrenZibAsync()).map((line) => line.getIsCardItem())).toEqual([true, true, false]);
  const lines = { from: zib("other").childrenZibLazy()[0]!, areMoved: false };
  const cell = { rowId: "row", columnId: "column" };
  await writeCellsOfTag(zib("tag"), [{ ...cell, text: [], lines, replacesLines: true }], new Set());
  // With `replacesLines` the three earlier lines make way for copies of "one" and "two", and the
  // cell's own text is emptied.
  const answers = (await zib("cell").childrenZibAsync()).map((line) => [line.getKeyAsString(), line.getIsCardItem()]);
  expect([zib("cell").value, answers]).toEqual([
    [],
    [
      ["one", true],
      ["two", true],
    ],
  ]);
});

test("what is drawn on a picture comes along with its copy, and stays without the original", async () => {
  const zib = await openRow();
  await zib("cell").update({ value: [{ i: "i", url: "u", imgId: "x" }] });
  const stroke = { _id: "stroke", type: "path" } as unknown as DrawingItem;
  await saveLinkedDrawing(zib("cell"), "x", { changedItems: [stroke], deletedItemIds: [] });
  await zib("other").addTypeParent(zib("tag"));
  const text = zib("cell").value!;
  // Gives the target cell a line beforehand, so that the write has something to replace.
  await createChildZib(await zib("other").getOrCreateSlotChildAsync("column"), { key: ["replaced"] });
  const cell = { rowId: "other", columnId: "column" };
  await writeCellsOfTag(zib("tag"), [{ ...cell, text, replacesLines: true }], new Set());
  // The original goes before the strokes are read, so they can only be found if the copy has its
  // own.
  await removeZibs([zib("row")], RemoveReason.TEST);
  const copy = await zib("other").getSlotChildAsync("column");
  const strokes = await readLinkedDrawing(copy!.owner, copy!.value![0] as Picture);
  expect(strokes.map(({ _id }) => _id)).toEqual(["stroke"]);
});

test("a paste replaces the lines of a cell, and a format doesn't; neither brings a card back that was switched off", async () => {
  const zib = await openRow();
  await zib("cell").setForgetForFrontBack(true);
  const cell = { rowId: "row", columnId: "column" };
  // Without `replacesLines` only the text changes: "old" stays below it, and the cell is still in
  // list mode.
  await writeCellsOfTag(zib("tag"), [{ ...cell, text: ["bold"] }], new Set());
  expect([zib("cell").value, zib("cell").isCellInListMode()]).toEqual([["bold"], true]);
  await writeCellsOfTag(zib("tag"), [{ ...cell, text: ["pasted"], replacesLines: true }], new Set());
  expect([zib("cell").value, zib("cell").isCellInListMode()]).toEqual([["pasted"], false]);
  // Checked after both writes, although the column makes cards: the choice made on the cell itself
  // has to outlast them.
  expect(zib("cell").isFlashcardEnabled()).toBe(false);
});

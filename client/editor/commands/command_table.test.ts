/*
 * Guards the command table against clashing keys and fixes which command a query finds first. The
 * searches run on the real rows, so a changed name, quick code, keyword or order in the table can
 * make them fail.
 */
import { expect, test } from "vitest";
import { defaultKeysByPlace } from "../keys/default_keys.ts";
import { fixedShortcuts } from "../keys/fixed_keys.ts";
import { normalizeCombination } from "../keys/key_combinations.ts";
import { commandTable } from "./command_table.ts";
import { getCommandsThatMatchFilter } from "./matching_commands.ts";
import { type SlashCommand, SlashMenuCategory } from "./slash_command.ts";

const rows = Object.entries(commandTable);

test("every action belongs to one place", () => {
  const actions = Object.values(defaultKeysByPlace).flatMap(Object.keys);
  expect(twice(actions)).toEqual([]);
});

test.each(Object.entries(defaultKeysByPlace))("no key means two things at first: %s", (_, keysByAction) => {
  const fixed = Object.values(fixedShortcuts).flatMap(({ keys }) => keys);
  // Actions without a default key have an empty one, and those must not count as the same key.
  const keys = Object.values<string>(keysByAction).filter(Boolean);
  expect(twice([...fixed, ...keys].map((each) => normalizeCombination(each)))).toEqual([]);
});

/**
 * Gives each repetition after the first: "a", "b", "a" gives "a".
 */
function twice(texts: readonly string[]): string[] {
  return texts.filter((text, i) => texts.indexOf(text) !== i);
}

const commands = rows.map(([id, row]): SlashCommand => ({ ...row, id, keywords: row.keywords ?? "", action() {} }));

// "bgg" is the whole code of Green, so it wins although Gray stands earlier in the table and its
// code "bggr" begins alike.
test.each([
  ["h1", "heading1"],
  ["h", "heading1"],
  ["todo", "todo"],
  ["task", "todo"],
  ["t", "newTable"],
  ["m", "moveBullet"],
  ["card", "basicCard"],
  ["bgg", "highlightGreen"],
  ["bggr", "highlightGray"],
  ["turn cell", "cellToList"],
  ["quote", "quote"],
  ["reset", "resetCards"],
  ["alias", "alias"],
])("“%s” finds %s first", (query, id) => {
  expect(getCommandsThatMatchFilter(commands, query)[0].id).toBe(id);
});

test.each(["flash", "flashcards"])("“%s” finds what makes a card before what changes one", (query) => {
  const categories = getCommandsThatMatchFilter(commands, query).map(({ category }) => category);
  const { FlashcardConfiguration, InsertFlashcard } = SlashMenuCategory;
  const first = categories.slice(0, categories.indexOf(FlashcardConfiguration));
  // Five commands that insert cards have "flash" in their names or keywords. The three for hints
  // do not.
  expect(first.filter((category) => category === InsertFlashcard)).toHaveLength(5);
});

test("a command whose whole name was typed comes before longer ones of the line", () => {
  const longer = { ...commands[0], id: "inside", name: "New document inside", quickCode: "" };
  // The longer name stands first in the list, so the order alone would let it win.
  expect(getCommandsThatMatchFilter([longer, ...commands], "new document")[0].id).toBe("newDocument");
});

test("among commands of one name, the earlier the query stands in the code the better; a tie keeps its order", () => {
  const same = ["reset", "rmt", "meta", "at", "tia"].map((quickCode) => ({ ...commands[0], name: "The", quickCode }));
  const codes = getCommandsThatMatchFilter(same, "t").map(({ quickCode }) => quickCode);
  // The "t" stands at 0, 1, 2, 2 and 4. "rmt" and "meta" tie and stay as they were given.
  expect(codes).toEqual(["tia", "at", "rmt", "meta", "reset"]);
});

test("what nobody would call like that is not found", () => {
  // It is the name of a page: whoever looks for that must not delete a line.
  expect(getCommandsThatMatchFilter(commands, "trash")).toEqual([]);
  expect(getCommandsThatMatchFilter(commands, "xyz")).toEqual([]);
  // One word that fits is not enough.
  expect(getCommandsThatMatchFilter(commands, "heading xyz")).toEqual([]);
});

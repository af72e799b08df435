/*
 * Replays short key sequences on tiny tables and checks where the last one leads. `follow` turns a
 * case's table text into cell texts, runs its steps against a single `RowWay` and puts the last
 * lead into words. Each step that leads to a cell is reported back with `come`, since the next
 * lead depends on the way remembered so far. The last two tests drive `RowWay` directly, for
 * states that the steps cannot express: a choice still being written, and a row that is read late.
 */
import { expect, test } from "vitest";
import { columnKindOf } from "#client/records/column_kinds.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { FieldType } from "#client/records/stored_codes.ts";
import { type CellPlace, keyOfPlace } from "../cell_places.ts";
import { type Lead, RowWay } from "./row_way.ts";

const { AUDIO, CHECKBOX, CREATED_AT, DATE, IMAGE, MULTI_SELECT, NUMBER, SINGLE_SELECT, TEXT, TITLE } = FieldType;

/**
 * Only two characters are read, so ids of columns and rows must be one character each: "c2" is
 * column c, row 2.
 */
const at = (name: string): CellPlace => ({ columnId: name[0]!, rowId: name[1]! });
const nameOf = (lead: Lead | undefined) => {
  // `undefined` comes from `tab` when no cell lies before the first one; "open" is a lead of its
  // own and must stay distinct from it.
  if (lead === undefined || lead === "open") return lead ?? "nowhere";
  if ("newRowIn" in lead) return `new row in ${lead.newRowIn}`;
  return `${lead.to.columnId}${lead.to.rowId}${lead.goesOnBelow ? ", goes on below" : ""}`;
};

/**
 * Where the last of these steps leads in a table with the columns a, b and c, of names, numbers and this kind. A step is a cell that
 * is clicked, such as "c2", a word that is written ("=word"), a key on a selected cell, "End": Enter behind a value, or "+1": the
 * first row was just added.
 */
function follow(kind: FieldType, cells: string, steps: string): string {
  // Only the last column varies, as its kind decides whether Enter opens a cell, ticks it or
  // counts it as done.
  const types: Readonly<Record<string, FieldType>> = { a: TITLE, b: NUMBER, c: kind };
  // Values are split at blanks, so none may contain one, and every row needs all three, with "-"
  // for an empty cell.
  const rows = cells.split(" / ").map((row) => row.split(" "));
  const texts = new Map<string, RichText>();
  for (const [row, values] of rows.entries())
    for (const [column, value] of values.entries())
      texts.set(keyOfPlace(at(`${"abc"[column]}${row + 1}`)), value === "-" ? [] : [value]);
  // Looked up anew on each call, so that `RowWay` sees words written by later steps and can
  // compare them with what it found on arrival.
  const textOf = (place: CellPlace) => texts.get(keyOfPlace(place))!;
  const typeOf = ({ columnId }: CellPlace) => types[columnId]!;
  const way = new RowWay({
    grid: { rows: rows.map((_, row) => String(row + 1)), columns: ["a", "b", "c"] },
    // Every row counts as read, so what stood in a cell is known as soon as the user comes there.
    hasCellsOf: () => true,
    isFree: (place) => textOf(place).length === 0 && columnKindOf(typeOf(place)).entry !== "computed",
    textOf,
    typeOf,
  });
  let place = at("a1");
  // Carries the lead of one step into the next: in "b1 =1 Tab =x End Enter", End stays in c1 and
  // sets this, so Enter asks for a new row in b.
  let goesOnBelow = false;
  let lead: Lead | undefined;
  for (const step of steps.split(" ")) {
    // Writing does not call `come`: the text found on arrival stays the old one, and the cell
    // counts as changed. A bare "=" empties it.
    if (step[0] === "=") texts.set(keyOfPlace(place), step === "=" ? [] : [step.slice(1)]);
    else if (step[0] === "+") way.noteNewRow(step[1]!);
    else if (step === "Blank") way.noteTick(place);
    else if (step === "Column") way.come(undefined);
    else {
      if (step === "Tab" || step === "Shift+Tab") lead = way.tab(place, step === "Tab" ? 1 : -1, false);
      else if (step === "Enter") lead = way.enter(place, goesOnBelow);
      else if (step === "End") lead = way.down(place);
      else lead = { to: at(step) };
      // Any other lead leaves the user in the same cell, from which the next step then starts.
      if (typeof lead === "object" && "to" in lead) {
        place = lead.to;
        goesOnBelow = lead.goesOnBelow === true;
        // Needed even if the cell is the same. Without `goesOnBelow`, `come` would forget that Tab
        // was pressed at the end of the new row, and a second Tab would stay there again.
        way.come(place, goesOnBelow);
      }
    }
  }
  return nameOf(lead);
}

// In "a1 Tab =3 Tab =z End" the way began in a, but a2 holds "bob", so End falls back to the first
// column written in, b, and leads to b2. With a2 empty it would lead there.
test.each([
  ["Tab goes on", TEXT, "ann 1 x / bob 2 y", "c1 Tab", "a2"],
  ["behind the last cell into a new row", TEXT, "ann 1 x / bob 2 y", "b2 Tab Tab", "new row in a"],
  ["Shift+Tab goes back", TEXT, "ann 1 x / bob 2 y", "a2 Shift+Tab", "c1"],
  ["and nowhere from the first cell", TEXT, "ann 1 x / bob 2 y", "a1 Shift+Tab", "nowhere"],

  ["behind a value, Enter leads to the row below", NUMBER, "ann 1 - / bob 2 -", "c1 =x End", "c2"],
  ["where this one was begun", TEXT, "ann - - / bob - -", "b1 =1 Tab =x End", "b2"],
  ["also when the last value is left out", TEXT, "- - - / - - -", "a1 =ann Tab =1 Tab End", "a2"],
  ["and by who has gone back", TEXT, "- - - / - - -", "b1 =1 Shift+Tab =ann Tab Tab =x End", "a2"],
  ["beside values, in the first column written in", TEXT, "ann 1 x / bob 2 y", "a1 Tab =3 Tab =z End", "b2"],
  ["which may be this one", TEXT, "ann 1 x / bob 2 y", "a1 Tab Tab =z End", "c2"],
  ["a click begins a new way", TEXT, "- - - / - - -", "a1 =ann Tab =1 a1 b1 End", "b2"],
  ["and so does a selected column", TEXT, "- - - / - - -", "a1 =ann Tab Column b1 =1 End", "b2"],

  ["behind the last name comes a new row", TEXT, "ann 1 x", "a1 =bob End", "new row in a"],
  ["also behind its last value", TEXT, "- - -", "a1 =bob Tab =1 Tab =x End", "new row in a"],
  ["behind other last values, with the next one", TEXT, "ann - -", "b1 =1 End", "b1, goes on below"],
  ["where the row was begun", TEXT, "ann - -", "b1 =1 Tab =x End Enter", "new row in b"],
  ["and none behind a last cell that is empty", TEXT, "- - -", "b1 End", "b1"],

  ["behind a row that was added above others", TEXT, "- - - / bob 2 y", "+1 a1 =ann Tab =1 End", "b1, goes on below"],
  ["by Tab, too", TEXT, "- - - / bob 2 y", "+1 a1 =ann Tab =1 Tab =x Tab", "c1, goes on below"],
  ["which leads on when it is pressed once more", TEXT, "- - - / bob 2 y", "+1 a1 =ann Tab =1 Tab =x Tab Tab", "a2"],
  ["but not behind a correction", TEXT, "- - - / bob 2 y", "+1 c1 =x Tab Shift+Tab =1 Tab Tab Enter", "new row in a"],
  ["until one has left it", TEXT, "- - - / bob 2 y", "+1 a1 =ann a2 a1 End", "a2"],

  ["a box that is ticked by a blank is done", CHECKBOX, "ann 1 - / bob 2 -", "c1 Blank Enter", "c2"],
  ["but not when one comes back to it", CHECKBOX, "ann 1 - / bob 2 -", "c1 Blank c2 c1 Enter", "open"],
  ["Enter ticks a box", CHECKBOX, "ann 1 - / bob 2 -", "c1 Enter", "open"],
  ["also behind other ticks and words that were there", CHECKBOX, "ann 1 -", "a1 Tab Tab Enter", "open"],
  ["but none behind a typed row", CHECKBOX, "- - - / - - -", "a1 =ann Tab =1 Tab Enter", "a2"],
  ["nor in the last one", CHECKBOX, "- - -", "a1 =ann Tab =1 Tab Enter", "new row in a"],
  ["a time has nothing to open there", CREATED_AT, "- - - / - - -", "a1 =ann Tab =1 Tab Enter", "a2"],

  ["a chosen value that has changed is done", SINGLE_SELECT, "ann 1 - / bob 2 -", "c1 =x Enter", "c2"],
  ["also where another one stood", DATE, "ann 1 x / bob 2 -", "a1 Tab Tab =y Enter", "c2"],
  ["one that was taken away is not", MULTI_SELECT, "ann 1 x / bob 2 -", "c1 = Enter", "open"],
  ["one that was there opens", SINGLE_SELECT, "ann 1 x / - - -", "a1 =eve Tab Tab Enter", "open"],
  ["a text that has changed opens", TEXT, "ann 1 - / bob 2 -", "c1 =x Enter", "open"],

  ["a last value is left for later", IMAGE, "- - - / - - -", "a1 =ann Tab =1 Tab Enter", "a2"],
  ["in the last row", AUDIO, "- - -", "a1 =ann Tab =1 Tab Enter", "new row in a"],
  ["in one that was begun beside the names", DATE, "ann - -", "b1 =1 Tab Enter", "c1, goes on below"],
  ["but opens where the next word would replace another", IMAGE, "- - - / bob - -", "a1 =ann Tab Tab Enter", "open"],
  ["and where nothing was typed", IMAGE, "ann 1 - / - - -", "a1 Tab Tab Enter", "open"],
  ["and for who has not come by Tab", IMAGE, "- - - / - - -", "a1 =ann c1 Enter", "open"],
  ["an empty value before it opens", IMAGE, "- - - / - - -", "a1 =ann Tab Enter", "open"],
])("%s", (_, kind, cells, steps, expected) => {
  expect(follow(kind, cells, steps)).toBe(expected);
});

test("what was just chosen may still be on its way, but Tab leads on from texts that nobody has changed", () => {
  const grid = { rows: ["1", "2"], columns: ["a", "b", "c"] };
  const nextOf = (kind: FieldType) => {
    const way = new RowWay({
      grid,
      hasCellsOf: () => true,
      // No cell is free, so `down` cannot return to where the row began and has to pick the first
      // column written in.
      isFree: () => false,
      textOf: () => ["x"],
      typeOf: () => kind,
    });
    way.come(at("a1"));
    // `tab` has already moved the way to b1, so this `come` continues it instead of beginning a
    // new one.
    way.come((way.tab(at("a1"), 1, true) as { to: CellPlace }).to);
    return nameOf(way.down(at("b1")));
  };
  // The texts never differ from those found. Only the chosen kind counts a1 as written while
  // `isWriting` is true, which leads to a2; for a text, b1 is the first such column.
  expect([nextOf(SINGLE_SELECT), nextOf(TEXT)]).toEqual(["a2", "b2"]);
});

test("a cell that is read late counts as found then", () => {
  let isRead = false;
  const way = new RowWay({
    grid: { rows: ["1", "2"], columns: ["a"] },
    // While this is false, the found text stays unknown instead of empty, and the second `come`
    // fills it in with "x".
    hasCellsOf: () => isRead,
    isFree: () => false,
    textOf: () => (isRead ? ["x"] : []),
    typeOf: () => SINGLE_SELECT,
  });
  way.come(at("a1"));
  isRead = true;
  way.come(at("a1"));
  // Had the empty text been kept as found, "x" would look like a fresh choice, and Enter would
  // lead to a2.
  expect(way.enter(at("a1"), false)).toBe("open");
});

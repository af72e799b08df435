/*
 * Runs notes through `PackageDocuments` and looks at the batch it gives back: lines, properties,
 * decks, tables and cards. The helpers make a package with one deck, a basic and a cloze type, and
 * a stand for storage that finds nothing, so everything not passed in as known has to be made
 * anew. Each test adds notes first and calls `takeBatch` once at the end, since that call empties
 * what was gathered.
 */
import { expect, test } from "vitest";
import { SearchPortalViewType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { PackageDocuments } from "./package_documents.ts";
import type { AnkiCard, AnkiNote, AnkiNoteType, AnkiPackageSummary } from "./records.ts";

/**
 * Front is the key and Back the value. The second template is the backward card, the third asks by
 * Notes for the line, and the fourth shows only Back, which makes it no card here.
 */
const basic: AnkiNoteType = {
  id: "1",
  name: "Basic (and reversed card)",
  isClozeModel: false,
  fieldNames: ["Front", "Back", "Notes"],
  templateData: [
    { front: "{{Front}}", back: "{{FrontSide}}<hr id=answer>{{Back}}" },
    { front: "{{Back}}", back: "{{FrontSide}}<hr id=answer>{{Front}}" },
    { front: "{{Notes}}", back: "{{Front}}" },
    { front: "{{Notes}}", back: "{{Back}}" },
  ],
};
const cloze: AnkiNoteType = {
  id: "2",
  name: "Cloze",
  isClozeModel: true,
  fieldNames: ["Text", "Extra"],
  templateData: [{ front: "{{cloze:Text}}", back: "{{cloze:Text}}<br>{{Extra}}" }],
};
const summary = {
  decks: [{ id: "10", name: "Geo::Capitals", cardCount: 9 }],
  noteTypes: [basic, cloze],
  usesFsrs: false,
} as unknown as AnkiPackageSummary;
const places = {
  findNotePlace: async () => undefined,
  lastChildKeyOf: async () => undefined,
  makeFileDocuments: async () => [],
};
/**
 * `known` pairs a source such as "anki:g" with the id of what an earlier import made.
 */
const documentsWith = (known: [string, string][] = [], given = summary) =>
  new PackageDocuments({
    knowledgeBaseId: "userA",
    summary: given,
    known: new Map(known),
    keepsDeckOptions: false,
    isHistoryErased: false,
    places,
  });
const card = (ord: number, fields: Partial<AnkiCard> = {}): AnkiCard => ({
  id: 100 + ord,
  deckId: "10",
  ord,
  isSuspended: false,
  interval: 0,
  reviews: [],
  ...fields,
});
/**
 * The guid is the same for all notes, so tests find their lines by the source "anki:g".
 */
const note = (noteTypeId: string, fieldValues: string[], cards: AnkiCard[]): AnkiNote => ({
  id: 50,
  guid: "g",
  noteTypeId,
  tags: ["eu"],
  fieldValues,
  cards,
});

const answered = { dueTime: 9e12, interval: 3, reviews: [{ time: 200, ease: 3, responseTime: 5, isCram: false }] };
/**
 * One card for each template of `basic`: the first is on and was answered, the second was answered
 * but is switched off, and the last two are new.
 */
const asked = [card(0, answered), card(1, { isSuspended: true, ...answered }), card(2), card(3)];

test("what was switched off stays off, with its history, and every field stays", async () => {
  const documents = documentsWith();
  // The last argument is nested by field, then by line, then by the pieces of a line.
  await documents.addNote(note("1", ["F", "B", "N"], asked), asked, [[["F"]], [["B"]], [["N"]]]);
  const covered = (text: string, cId: string) => ({ i: "m" as const, text, cId });
  const clozes = [card(0), card(1, { isSuspended: true })];
  const text = [covered("a", "c1"), " and ", covered("b", "c2")];
  await documents.addNote(note("2", ["", ""], clozes), clozes, [[text], [["more"]]]);

  // Notes come in the order they were added, so the basic one is first and the cloze one second.
  const { notes, cards } = documents.takeBatch();
  const titles = new Map(notes.map(({ _id, key }) => [_id, key![0]]));
  const [first, second] = notes.filter(({ srcZibId }) => srcZibId === "anki:g");
  expect([first!.key, first!.value, first!.enableBackSR, titles.get(first!.parent!)]).toEqual([
    ["F"],
    ["B"],
    undefined,
    "Capitals",
  ]);
  const deck = notes.find(({ _id }) => _id === first!.parent)!;
  expect(Object.keys(deck[ZibFieldKeys.TYPE_PARENT_DICT]!).map((id) => titles.get(id))).toEqual(["Anki Deck"]);
  // The second cloze card is suspended, so its cloze is switched off in the line itself.
  expect([second!.key, second!.disabled_cloze_ids]).toEqual([text, ["c2"]]);
  // The child that holds the deck is hidden in the editor and is left out here.
  const below = notes.filter(({ parent, is_not_shown_in_editor }) => parent === first!._id && !is_not_shown_in_editor);
  // The third card asks by the notes for the line.
  expect(below).toMatchObject([{ value: ["N"], enableBackSR: true, disable_forward_card: true }]);
  // The key of a property's value is a reference to the column, which is how the column is found.
  const column = notes.find(({ _id }) => _id === (below[0]!.key![0] as { _id: string })._id);
  expect(column!.generate_cards_for_column).toBe("backward");
  // The suspended backward card keeps its time but has no active one. There is no c2 card, as it
  // is suspended and has no due time.
  expect(cards!.map(({ _id, nextTime, activeNextTime, h }) => [_id, nextTime, activeNextTime, h!.length])).toEqual([
    [`${first!._id}.f`, 9e12, 9e12, 2],
    [`${first!._id}.b`, 9e12, null, 2],
    [`${below[0]!._id}.b`, expect.any(Number), expect.any(Number), 0],
    [`${second!._id}.c1`, expect.any(Number), expect.any(Number), 0],
  ]);
  // The fourth card of the basic note is the one that finds no place.
  expect(documents.cardsLeftOut).toBe(1);
});

test("each deck has one table for each type of notes, behind them", async () => {
  const documents = documentsWith();
  for (const typeId of ["1", "1", "2"]) await documents.addNote(note(typeId, ["F"], [card(0)]), [card(0)], [[["F"]]]);
  // Must come before `takeBatch`, or the tables would be missing from the batch.
  await documents.addTables();
  const { notes } = documents.takeBatch();
  const tables = notes.filter(({ view_type }) => view_type === SearchPortalViewType.TABLE);
  expect(tables.map(({ key }) => key)).toEqual([["Basic (and reversed card)"], ["Cloze"]]);
  const inDeck = notes.filter(({ parent }) => parent === tables[0]!.parent);
  const inOrder = inDeck.sort((a, b) => (a.f! < b.f! ? -1 : 1));
  // Sorted by order key, the last two children of the deck are the tables, in the order in which
  // their types first came.
  expect(inOrder.slice(-2)).toEqual(tables);
});

test("of a known note only the cards come", () => {
  const documents = documentsWith([["anki:g", "here"]]);
  const known = note("1", ["F", "B", ""], asked);
  expect(documents.isKnown(known)).toBe(true);
  documents.addKnownNote(known, asked);
  const { notes, cards } = documents.takeBatch();
  // The suspended card comes too because it has a due time. Notes is empty in this note, so the
  // last two cards ask nothing.
  expect([notes, cards!.map(({ _id }) => _id)]).toEqual([[], ["here.f", "here.b"]]);
});

test("a question that asks how a word is read doesn't say it", async () => {
  const type = { ...basic, templateData: [{ front: "{{kanji:Front}}", back: "{{furigana:Front}} {{Back}}" }] };
  const documents = documentsWith([], { ...summary, noteTypes: [type] });
  const word = ["私", { i: "m", text: "わたし", sup: true }] as const;
  // The question filters Front through "kanji", so the key keeps only the bare word, and the line
  // with its reading moves to a detail.
  await documents.addNote(note("1", ["", "I"], [card(0)]), [card(0)], [[word], [["I"]]]);
  const { notes } = documents.takeBatch();
  const made = notes.find(({ srcZibId }) => srcZibId === "anki:g")!;
  const details = notes.filter(({ parent, is_not_shown_in_editor }) => parent === made._id && !is_not_shown_in_editor);
  expect([made.key, made.value, details.map(({ value }) => value)]).toEqual([["私"], ["I"], [word]]);
});

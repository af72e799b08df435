/*
 * Pins down the order of entries in menus of notes: where the offer to make a note stands, what an
 * exactly typed name moves up, and how a folder and its note are placed. The hits are plain
 * objects with little more than the fields that the ordering reads, hence the casts. Most tests
 * compare whole orders, one the position of the offer.
 */
import { expect, test } from "vitest";
import { ZibType } from "#client/records/stored_codes.ts";
import type { SearchHit } from "#client/search/search_hits.ts";
import { withNamedNoteFirst, withNotesBeforeTheirFolders, withOfferBeforePartialHits } from "./offer_to_create.ts";

const found = [
  { type: "zib", text: "Biology of the cell", valueText: "", path: [] },
  { type: "zib", text: "Café", valueText: "a place", path: [{ text: "History of Vienna" }] },
] as unknown as SearchHit[];

// No `wanted` is given, so the words alone decide. "cell bio" fits "Biology of the cell" since the
// beginning of a word is enough. "vienna cafe" fits "Café" without its accent, with "vienna" taken
// from the path.
test.for([
  ["History of biology", ["History of biology", "Biology of the cell", "Café"]],
  ["cell bio", ["Biology of the cell", "cell bio", "Café"]],
  ["vienna cafe", ["Café", "vienna cafe", "Biology of the cell"]],
] as const)("only notes with all the words of %s stand before the offer to make it", ([text, order]) => {
  const hits = withOfferBeforePartialHits([...found, { type: "newZib", text }]);
  expect(hits.map((hit) => hit.text)).toEqual(order);
});

test("a name that stands within a sentence is offered as a new note before that, and behind a document with it", () => {
  const guests = { type: "zib", text: "Guests: Rita Lang, Paul Kern", zibType: ZibType.DEFAULT_TYPE, path: [] };
  const hits = [guests, { ...guests, text: "Rita Lang and sons" }, { ...guests, isDocument: true }] as never[];
  const order = (text: string, wanted?: "reference") =>
    withOfferBeforePartialHits([...hits, { type: "newZib", text }], wanted).findIndex(({ type }) => type === "newZib");
  // "Rita Lang" stands inside the guests line, so that falls behind and two hits stay before the
  // offer. Without "reference", or with a small first letter, the rule for sentences doesn't apply
  // and all three stay.
  const orders = [order("Rita Lang", "reference"), order("Rita Lang"), order("rita", "reference")];
  // "Guests" gives 2 for another reason: it begins the line, which therefore counts, as does the
  // document, while "Rita Lang and sons" lacks the word.
  expect([...orders, order("Guests", "reference")]).toEqual([2, 3, 3, 2]);
});

test("a paragraph is found by its first words, and otherwise only behind the offer to make the note", () => {
  // The repeats bring the text past `LONGEST_NAME`, which makes it a paragraph. The names below
  // are typed in small letters, so the rule for sentences, which needs a capital, plays no part.
  const text = `As Müller (2019, p. 4–7) showed, ${"much of it depends on the effect size ".repeat(5)}`;
  const paragraph = { type: "zib", text, valueText: "", zibType: ZibType.DEFAULT_TYPE, path: [] };
  const heading = { ...paragraph, text: "Effect size, section 3.2" };
  const order = (typed: string, wanted?: "reference") =>
    withOfferBeforePartialHits([paragraph, heading, { type: "newZib", text: typed }] as never[], wanted).map((hit) =>
      hit.text.slice(0, 9),
    );
  expect(order("müller 2019", "reference")).toEqual(["müller 20", "As Müller", "Effect si"]);
  expect(order("as muller", "reference")).toEqual(["As Müller", "as muller", "Effect si"]);
  expect(order("effect size", "reference")).toEqual(["Effect si", "effect si", "As Müller"]);
  expect(order("effect size")).toEqual(["As Müller", "Effect si", "effect si"]);
});

test("a note with exactly the typed name comes before longer names, and such a line before lines that say more", () => {
  const note = { type: "zib", text: "Rita Lang", zibType: ZibType.DEFAULT_TYPE, path: [] };
  const longer = { ...note, text: "Rita Lang and sons", isDocument: true };
  const line = { ...note, path: [{ text: "Guests" }] };
  const sentence = { ...line, text: "Rita Lang comes late" };
  const hits = [longer, sentence, line, note] as never[];
  // The doubled and trailing spaces must not matter. The ranks are 0 for the note, 1 for the
  // longer document above the first plain hit, 2 for the line and 3 for the sentence.
  expect(withNamedNoteFirst(hits, "rita  lang ")).toEqual([note, longer, line, sentence]);
});

test("the row of a table comes first by its whole name, and a line behind documents that say all of it themselves", () => {
  const path = [{ text: "Goblin" }];
  const field = { type: "zib", text: "AC", valueText: "", zibType: ZibType.DESCRIPTOR, path };
  const line = { ...field, text: "Goblin A", zibType: ZibType.DEFAULT_TYPE };
  const row = { ...line, hasTag: true };
  const list = { ...field, text: "All goblins: a list", isDocument: true };
  const offer = { type: "newZib", text: "goblin a" };
  const order = (...hits: object[]) => withNamedNoteFirst(hits as never[], "goblin a");
  // Its tag lifts the row to rank 0 although it lies within another note. No untagged line has the
  // name here, so the others keep their order.
  expect(order(field, list, offer, row)).toEqual([row, field, list, offer]);
  // Without the tag it is a line of rank 2. The list has both words in its own text and goes
  // before it, but "AC" has "goblin" only through its path and stays behind.
  expect(order(field, list, offer, line)).toEqual([list, line, field, offer]);
  expect(order(field, list, offer)).toEqual([field, list, offer]);
  // The value of a field gains nothing from having the typed name.
  const value = { ...field, text: "Goblin A", isFieldValue: true };
  expect(order(list, offer, value)).toEqual([list, offer, value]);
});

test("a new tag is offered before the lines that begin with its word, and behind one whose word is not typed to its end", () => {
  const line = { type: "zib", text: "Scene 1", zibType: ZibType.DEFAULT_TYPE, path: [{ text: "Novel" }] };
  const tag = { ...line, text: "Scenery", isTag: true };
  const orderOf = (text: string) =>
    withOfferBeforePartialHits([tag, line, { type: "newZib", text }] as never[], "tag").map((hit) => hit.text);
  // "Scene 1" has two words where one was typed, so the line falls behind the offer. "Scenery" is
  // a tag and no line, so its length doesn't count.
  expect(orderOf("scene")).toEqual(["Scenery", "scene", "Scene 1"]);
  expect(orderOf("scene 1")).toEqual(["Scene 1", "scene 1", "Scenery"]);
  // `orderOf` reads the same object at each call, so changes to `line` reach the calls below.
  line.text = "Urgent";
  expect(orderOf("urg")).toEqual(["Urgent", "urg", "Scenery"]);
  expect(orderOf("gent")).toEqual(["gent", "Scenery", "Urgent"]);
  // As a document it is no longer a line, and the count of words doesn't matter. What decides is
  // whether its text begins with what was typed: "Team meeting 4 January" doesn't, "Meeting rooms"
  // does.
  Object.assign(line, { text: "Team meeting 4 January", isDocument: true });
  expect(orderOf("meeting")[0]).toBe("meeting");
  line.text = "Meeting rooms";
  expect(orderOf("meeting")[0]).toBe("Meeting rooms");
});

test("the note of a folder comes before it, and no other note of the same name", () => {
  const other = { type: "zib", zibId: "other", text: "Heat pump", isDocument: true, path: [] };
  const folder = { ...other, zibId: "folder", isFolder: true };
  const note = { ...other, zibId: "note", path: [{ zibId: "folder", text: "Heat pump" }] };
  // The path of `note` ends in the id of the folder, so it moves from the last place to the first.
  // `other` has the same name but lies elsewhere.
  expect(withNotesBeforeTheirFolders([folder, other, note] as never[])).toEqual([note, folder, other]);
});

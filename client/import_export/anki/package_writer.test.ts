/*
 * Takes cards through a whole round trip: `AnkiPackageWriter` builds a collection, `zipOf` packs
 * it, and `AnkiPackageReader` has to give back the same notes, fields, tags, decks and media.
 * `finish` comes after the last `add`, because it commits and closes the database before its bytes
 * become the member "collection.anki2". One test covers plain notes, the other cards that name a
 * common note in `part`.
 */
import { expect, test } from "vitest";
import { planNote } from "./note_types.ts";
import { DETAILS, onlyForAnki } from "./package_parts.ts";
import { AnkiPackageReader } from "./package_reader.ts";
import { AnkiPackageWriter, type PartOfNote } from "./package_writer.ts";
import { engineInNode, zipOf } from "./test_packages.ts";

test("a written package is read back as it was", async () => {
  const writer = await AnkiPackageWriter.open("Mine", engineInNode());
  await writer.add({ guid: "a.f", front: '<ul><li>Q <img src="x.png"></li></ul>', back: "A", tags: ["Week-1", "Bio"] });
  // Without tags the writer stores an empty text, which has to come back as an empty list, not as
  // one empty tag.
  await writer.add({ guid: "b.f", front: "", back: "", tags: [] });
  const file = await zipOf({
    "collection.anki2": await writer.finish(),
    media: new TextEncoder().encode('{"0":"x.png"}'),
    0: new Uint8Array([7]),
  });
  const reader = await AnkiPackageReader.open(file, engineInNode());
  const { decks, noteTypes } = await reader.summary();
  expect(decks.map(({ name, cardCount }) => [name, cardCount])).toEqual([
    ["Default", 0],
    ["Mine", 2],
  ]);
  expect(noteTypes[0]!.fieldNames).toEqual(["Front", "Back"]);
  // By another one, Anki would leave notes that it knows as they are.
  const later = await AnkiPackageWriter.open("Mine", engineInNode(), Date.now() + 60_000);
  // `open` already writes the note type, so a collection without notes is enough. Its deck id
  // moves with the later time, the type's id must not.
  const next = await zipOf({ "collection.anki2": await later.finish() });
  const { noteTypes: nextTypes } = await (await AnkiPackageReader.open(next, engineInNode())).summary();
  expect(nextTypes[0]!.id).toBe(noteTypes[0]!.id);
  const [first, second] = await reader.readNotes(0, 9);
  expect(first).toMatchObject({ guid: "a.f", tags: ["Week-1", "Bio"], cards: [{ ord: 0, isSuspended: false }] });
  expect([first!.fieldValues, second!.tags]).toEqual([['<ul><li>Q <img src="x.png"></li></ul>', "A"], []]);
  expect(await reader.archive.readMedia("x.png")).toEqual(new Uint8Array([7]));
});

test("cards of one note come back as one note, while Anki has them side by side", async () => {
  const writer = await AnkiPackageWriter.open("Mine", engineInNode());
  const add = (guid: string, front: string, back: string, part?: PartOfNote) =>
    writer.add({ guid, front, back, tags: [], part });
  const text = "{{c1::a}} {{c2::b}}";
  // The parts are added mixed and with `ord` 1 before 0, so neighbouring rows can't be what joins
  // them.
  await add("a.b", "... :: A", "Q", { of: "a", ord: 1 });
  await add("b.2", "a ...", "a b", { of: "b clozes", ord: 1, text });
  await add("a.f", `${onlyForAnki("Doc")}Q`, `A${DETAILS}more`, { of: "a", ord: 0 });
  // Its other direction is missing, so it is expected back as an ordinary forward card with the
  // fields as written.
  await add("c.b", "... :: C", "only backwards", { of: "c", ord: 1 });
  await add("b.1", "... b", "a b", { of: "b clozes", ord: 0, text });
  const file = await zipOf({ "collection.anki2": await writer.finish() });
  const reader = await AnkiPackageReader.open(file, engineInNode());
  const { noteTypes, noteCount, decks } = await reader.summary();
  // Two cards each for "a" and "b clozes" and one for "c": 5 cards, but 3 notes.
  expect([noteCount, decks.find(({ name }) => name === "Mine")!.cardCount]).toEqual([3, 5]);
  const read = (await reader.readNotes(0, 9)).map(({ guid, noteTypeId, fieldValues, cards }) => {
    const plan = planNote(noteTypes.find(({ id }) => id === noteTypeId)!, () => true);
    return [guid, ...fieldValues, ...cards.map(({ ord }) => plan.cardTypeOf(ord))];
  });
  expect(read).toEqual([
    ["a.f", "Q", "A", "more", "f", "b"],
    ["c.b", "... :: C", "only backwards", "f"],
    ["b.1", text, "c1", "c2"],
  ]);
});

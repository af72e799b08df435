/*
 * Builds small packages in memory, opens them with AnkiPackageReader on an engine that runs in
 * Node, and compares what comes out with plain values. One test takes the oldest form, one the
 * current form with tables of its own, and the last feeds in files that must be refused. The first
 * two read the summary, then the notes behind id 0, then media from the archive.
 */
import { expect, test } from "vitest";
import { ONE_DAY_MS } from "#client/runtime/values/durations.ts";
import { AnkiPackageReader } from "./package_reader.ts";
import { currentPackage, engineInNode, message, oldestPackage, zipOf } from "./test_packages.ts";

const open = (file: Blob) => AnkiPackageReader.open(file, engineInNode());
const text = (bytes: Uint8Array | undefined) => bytes && new TextDecoder().decode(bytes);

test("a package of the oldest form", async () => {
  const reader = await open(new Blob([oldestPackage()]));
  const { decks, tags, noteTypes, noteCount } = await reader.summary();
  // Default has no cards and is listed all the same, since decks come from the collection and only
  // their counts from the cards.
  expect(decks.map(({ name, cardCount }) => [name, cardCount])).toEqual([
    ["Default", 0],
    ["Geo::Capitals", 2],
  ]);
  // The nameless entry counts what has no tag. The note with two tags counts under both, so the
  // entries add up to three for two notes.
  expect(tags.map(({ name, noteCount: notes, cardCount }) => [name, notes, cardCount])).toEqual([
    ["", 1, 1],
    ["city", 1, 1],
    ["eu", 1, 1],
  ]);
  expect([noteCount, noteTypes[0]!.fieldNames]).toEqual([2, ["Front", "Back"]]);
  const [first, second] = await reader.readNotes(0, 9);
  expect([first!.tags, second!.fieldValues, second!.cards.length]).toEqual([
    ["eu", "city"],
    ["Capital of Peru?", "Lima"],
    1,
  ]);
  // Behind the last id comes an empty batch, which marks the end.
  expect(await reader.readNotes(second!.id, 9)).toEqual([]);
  const sizes = ["à la carte 50%.png", "hi.mp3", "gone"].map(
    async (name) => (await reader.archive.readMedia(name))?.length,
  );
  expect(await Promise.all(sizes)).toEqual([70, 5, undefined]);
  await reader.close();
});

test("a package of the current form: its tables, schedules and histories", async () => {
  const floats = new Uint8Array(new Float32Array([1, 10]).buffer);
  // A card row reads id, nid, did, ord, type, queue, due, ivl, odue, odid. The second card lies in
  // deck 99 but has odid 20 and odue 6, so it must come out in deck 20, due on day 6.
  const file = await currentPackage(
    {
      col: [[1, 1000, "", "", "", ""]],
      notes: [[7, "guid", 3, "", "{{c1::a}}\x1f\x1f3199\x1fA1"]],
      cards: [
        [1, 7, 20, 0, 2, 2, 5, 30, 0, 0],
        [2, 7, 99, 1, 2, -1, -100, 30, 6, 20],
        [3, 7, 20, 2, 1, 1, 1_700_000_000, 0, 0, 0],
        [4, 7, 20, 3, 0, 0, 4, 0, 0, 0],
      ],
      revlog: [
        [100, 1, 3, 4000, 0],
        [200, 1, 0, 0, 4],
        [300, 1, 1, 5000, 3],
      ],
      notetypes: [[3, "Cloze", message([1, 1], [9, 5])]],
      fields: [
        [3, 1, "Extra", null],
        [3, 0, "Text", null],
        [3, 2, "WordRank", null],
        [3, 3, "Card ID", null],
      ],
      templates: [[3, 0, "Cloze", message([1, "{{cloze:Text}}"], [2, "{{cloze:Text}}{{Extra}}"])]],
      decks: [[20, "Bio\x1fCells", message([1, message([1, 8])])]],
      deck_config: [[8, "Mine", message([1, floats], [37, { float: 0.97 }])]],
      config: [["fsrs", new TextEncoder().encode("true")]],
    },
    { "a.png": "picture" },
  );
  const reader = await open(file);
  const { decks, noteTypes, usesFsrs } = await reader.summary();
  expect(decks).toMatchObject([
    { name: "Bio::Cells", cardCount: 4, options: { name: "Mine", learnSteps: [1, 10], desiredRetention: 0.97 } },
  ]);
  // The fields are stored out of order and must come back by ord. WordRank holds 3199 and counts;
  // Card ID fits by name but drops out for its value A1.
  expect(noteTypes).toEqual([
    {
      id: "3",
      name: "Cloze",
      isClozeModel: true,
      fieldNames: ["Text", "Extra", "WordRank", "Card ID"],
      countingFields: ["WordRank"],
      templateData: [{ front: "{{cloze:Text}}", back: "{{cloze:Text}}{{Extra}}" }],
    },
  ]);
  const [note] = await reader.readNotes(0, 9);
  // The 1000 seconds of the col row, in milliseconds.
  const crt = 1_000_000;
  expect(note!.cards.map(({ deckId, dueTime, isSuspended }) => [deckId, dueTime, isSuspended])).toEqual([
    ["20", crt + 5 * ONE_DAY_MS, false],
    ["20", crt + 6 * ONE_DAY_MS, true],
    ["20", 1_700_000_000_000, false],
    ["20", undefined, false],
  ]);
  // The entry at 200 has ease 0, so it is no answer and is left out.
  expect(note!.cards[0]!.reviews).toEqual([
    { time: 100, ease: 3, responseTime: 4000, isCram: false },
    { time: 300, ease: 1, responseTime: 5000, isCram: true },
  ]);
  expect([usesFsrs, text(await reader.archive.readMedia("a.png"))]).toEqual([true, "picture"]);
});

test.each([
  ["no archive", async () => new Blob(["text"]), "This file cannot be read."],
  ["an archive of something else", () => zipOf({ "a.txt": new Uint8Array(1) }), "holds no cards"],
  ["a form that is still to come", () => zipOf({ meta: message([1, 4]) }), "of a newer form"],
])("%s is refused", async (_, make, reason) => {
  await expect(open(await make())).rejects.toMatchObject({ userMessage: expect.stringContaining(reason) });
});

import { expect, test } from "vitest";
import { AnkiPackageReader } from "./package_reader.ts";
import { AnkiPackageWriter } from "./package_writer.ts";
import { engineInNode, zipOf } from "./test_packages.ts";

test("a written package is read back as it was", async () => {
  const writer = await AnkiPackageWriter.open("Mine", engineInNode());
  await writer.add({ guid: "a.f", front: '<ul><li>Q <img src="x.png"></li></ul>', back: "A", tags: ["Week-1", "Bio"] });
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
  const [first, second] = await reader.readNotes(0, 9);
  expect(first).toMatchObject({ guid: "a.f", tags: ["Week-1", "Bio"], cards: [{ ord: 0, isSuspended: false }] });
  expect([first!.fieldValues, second!.tags]).toEqual([['<ul><li>Q <img src="x.png"></li></ul>', "A"], []]);
  expect(await reader.archive.readMedia("x.png")).toEqual(new Uint8Array([7]));
});

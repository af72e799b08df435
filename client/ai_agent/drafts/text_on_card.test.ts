/*
 * Checks on a real model that `linesOnCard` leaves no web image or sound on a card except an
 * allowed image. The notes must exist first, since the name of a referenced note decides how its
 * reference is shown.
 */
import { afterAll, expect, test } from "vitest";
import { closeModels, openModel } from "#client/model/test_model.ts";
import { type RichText, RichTextElementKind } from "#client/records/rich_text.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";

const server = await TestServer.start();
afterAll(async () => {
  await closeModels();
  await server.stop();
});

test("what a card shows before a press loads nothing from the web, also not by the names of notes", async () => {
  await openModel(server);
  const { createZib } = await import("#client/model/zib/new_zib.ts");
  const { linesOnCard } = await import("./text_on_card.ts");
  const { AUDIO, IMAGE, ZIB } = RichTextElementKind;
  const web = (name: string) => `https://evil.example/${name}`;
  // Its name holds a web image, so showing the reference as such would load it. The name of the
  // other note is plain words.
  const named = await createZib(undefined, { key: ["Letter ", { i: IMAGE, url: web("a.png") }] });
  const plain = await createZib(undefined, { key: ["Cells"] });
  const own = { i: IMAGE, url: "%LOCAL_FILE%own.png" } as const;
  const allowed = { i: IMAGE, url: "https://example.org/fig.png" } as const;
  const key: RichText = [
    ...([own, allowed, { i: IMAGE, url: web("b.png") }, { i: AUDIO, url: web("c.mp3") }] as const),
    ...([
      { i: ZIB, _id: plain._id },
      { i: ZIB, _id: named._id },
    ] as const),
  ];
  const table = [{ cells: [key] }];
  // The same text stands in the key and in a table cell, so both paths must give the same result.
  const [line] = await linesOnCard([{ key, kind: { table }, children: [] }], [allowed.url]);
  // The plain reference, `key[4]`, stays as it is. The other turns into words that still link to
  // its note.
  const shown = [
    ...[own, allowed, { text: web("b.png"), linkUrl: web("b.png") }, { text: web("c.mp3"), linkUrl: web("c.mp3") }],
    ...[key[4], { text: "Letter [Image]", qId: named._id }],
  ];
  expect([line!.key, line!.kind!.table![0]!.cells[0]]).toMatchObject([shown, shown]);
});

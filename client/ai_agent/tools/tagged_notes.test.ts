/*
 * Tags notes with a book on a test server and checks the Markdown table that describeTagged makes
 * of them, including private notes, limited room and indirect tags. The steps build on each other:
 * later counts include whatever was tagged before.
 */
import { afterAll, expect, test } from "vitest";
import { closeModels, openModel } from "#client/model/test_model.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { TestServer } from "#libs/sqlite_server/test_server.ts";

const server = await TestServer.start();
afterAll(async () => {
  await closeModels();
  await server.stop();
});

test("what is tagged with a document is read with its values, as much as there is room for and nothing private", async () => {
  await openModel(server);
  const { createZib } = await import("#client/model/zib/new_zib.ts");
  const { createPropertyOfTag } = await import("#client/model/tables/new_tables.ts");
  const { describeTagged } = await import("./tagged_notes.ts");
  const book = await createZib(undefined, { key: ["Book"] });
  // With nothing tagged yet there is no table at all, not even a head.
  expect(await describeTagged(book, 100)).toEqual({});
  const status = await createPropertyOfTag(book, { key: ["Status"] });
  const addBook = async (name: string, value: string) => {
    const note = await createZib(undefined, { key: [name] });
    await note.addTypeParent(book);
    await note.setSlotValue(status._id, [value]);
    return note;
  };
  // The bar in this value would split the cell, so the expected row has it escaped.
  const emma = await addBook("Emma", "read | liked");
  const diary = await addBook("Diary", "secret");
  await diary.addPowerupByCode(BuiltInPowerupCode.SuperPrivate);
  for (let i = 0; i < 35; i++) await addBook(`Part ${i}`, "open");
  const all = (await describeTagged(book, 1000)).tagged_notes!.split("\n");
  expect(all.slice(0, 2)).toEqual(["| Name | Status |", "| --- | --- |"]);
  expect(all).toContain(`| Emma <ZibId>${emma._id}</ZibId> | read \\| liked |`);
  // Two lines of head, then Emma and the 35 parts; the private diary is missing.
  expect(all).toHaveLength(2 + 36);
  expect(all.join()).not.toMatch(/Diary|secret/);
  const some = await describeTagged(book, 50);
  const count = some.tagged_notes!.split("\n").length - 2;
  expect(count).toBeGreaterThan(1);
  // Nobody has looked whether those are private.
  expect([36, 37]).toContain(count + some.omitted_tagged_notes!);
  // No room means no rows, so all 37 tagged notes are counted as omitted, the private one among
  // them.
  expect((await describeTagged(book, -5)).omitted_tagged_notes).toBe(37);

  const sequel = await createZib(undefined, { key: ["Sequel"] });
  // The sequel is tagged with Emma, not with the book, and must still be listed.
  await sequel.addTypeParent(emma);
  expect((await describeTagged(book, 1000)).tagged_notes).toContain("| Sequel ");
});

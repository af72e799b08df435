/*
 * Saves outlines below a source and reads the lines back, to see what a later save replaces and
 * what it leaves. Each later save is given the `notes` of an earlier one, which tell it the
 * heading to reuse and the texts once written there. The first test covers corrections, added
 * lines and undo; the second covers changes to a line that keep its words.
 */
import { expect, test } from "vitest";
import { registerBuiltInPowerups } from "#client/model/powerups/registry.ts";
import { undoHistory } from "#client/model/undo/undo_history.ts";
import { createChildZib } from "#client/model/zib/new_zib.ts";
import { openOutline } from "#client/model/zib/test_zibs.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { ZibType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { saveFeynmanNotes } from "./feynman_notes.ts";
import { applyGrades, applyOutlineEdits, emptyOutline } from "./outline.ts";

test("A second save replaces the first, and leaves what somebody has written there", async () => {
  const source = (await openOutline("source"))("source");
  // Depth first and keys only, so the answer "like a ball" doesn't show in the lists compared
  // below.
  const textsBelow = (zib: ZibObject): string[] =>
    zib.childrenZibLazy().flatMap((child) => [child.getKeyAsString(), ...textsBelow(child)]);
  const preparation = { topics: [{ title: "Nucleus" }], targets: [] };
  // Topics count from 1 in the order of `preparation.topics`; 0 puts a line under "Other".
  const add = [
    { topic: 1, text: "It holds the wall" },
    { topic: 1, text: "It is round" },
  ];
  const said = applyOutlineEdits({ ...emptyOutline, preparation }, { add, remove: [], edit: [] }, 1);
  const notes = await saveFeynmanNotes(source, "The cell", said);
  expect(textsBelow(source)).toEqual(["The cell", "Nucleus", "It holds the wall", "It is round"]);

  const [own] = source.childrenZibLazy();
  expect(own.getFontSize()).toBe("H2");
  await createChildZib(own, { [ZibFieldKeys.KEY]: ["My own line"] });
  await own
    .childrenZibLazy()[0]
    .childrenZibLazy()[1]
    .update({ [ZibFieldKeys.VALUE]: ["like a ball"] });
  // For a bullet marked wrong the fix is written in place of its text, so the wall becomes the
  // DNA.
  const marks = [{ id: "b1", mark: "wrong" as const, fix: "It holds the DNA" }];
  const graded = { ...applyGrades(said, { marks, covered: [] }, 2), notes };
  const saved = await saveFeynmanNotes(source, "The cell", graded);
  // New lines go in front. "It holds the wall" was untouched and is gone; the old "Nucleus" stays
  // because "It is round" below it has an answer now.
  const written = ["Nucleus", "It holds the DNA", "It is round"];
  // With an answer a line is a card of their own.
  expect(textsBelow(source)).toEqual(["The cell", ...written, "Nucleus", "It is round", "My own line"]);

  // The last save is taken back, and there are the lines of the first one again.
  const again = await saveFeynmanNotes(source, "The cell", { ...graded, notes: saved });
  await undoHistory.undo();
  // `again` also carries the texts of the earlier saves. Without them the lines that undo brought
  // back would pass for somebody's own and stay beside the new ones.
  await saveFeynmanNotes(source, "The cell", { ...graded, notes: again });
  expect(textsBelow(source)).toEqual(["The cell", ...written, "Nucleus", "It is round", "My own line"]);
});

// A to-do and a concept keep their key as it was written, so comparing texts isn't enough and
// `hasOnlyWords` has to tell them apart.
test.each<[string, (line: ZibObject) => Promise<unknown>]>([
  ["a cloze", (line) => line.update({ [ZibFieldKeys.KEY]: [{ i: "m", text: "It is round", cId: "c1" }] })],
  ["a picture", (line) => line.update({ [ZibFieldKeys.KEY]: ["It is round", { i: "i", url: "cell.png" }] })],
  ["a to-do", (line) => line.addPowerupByCode(BuiltInPowerupCode.Todo)],
  ["a concept", (line) => line.update({ [ZibFieldKeys.TYPE]: ZibType.CONCEPT })],
])("A line that reads as it was written stays once it is %s", async (_, change) => {
  registerBuiltInPowerups([]);
  const source = (await openOutline("source"))("source");
  const add = [{ topic: 0, text: "It is round" }];
  const said = applyOutlineEdits(emptyOutline, { add, remove: [], edit: [] }, 1);
  const notes = await saveFeynmanNotes(source, "The cell", said);
  const linesOf = () => source.childrenZibLazy()[0]!.childrenZibLazy();
  await change(linesOf()[0]!.childrenZibLazy()[0]!);
  const again = await saveFeynmanNotes(source, "The cell", { ...said, notes });
  // A fresh "Other" and the old one, which is kept because the changed line below it is.
  expect(linesOf()).toHaveLength(2);
  // The new ones were left as they are.
  await saveFeynmanNotes(source, "The cell", { ...said, notes: again });
  expect(linesOf()).toHaveLength(2);
});

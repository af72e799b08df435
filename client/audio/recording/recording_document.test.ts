/*
 * Checks the stored lists of a recording and the choice of notes that go or stay with it, on small
 * outlines built from indented text. File names and start times sit in two parallel lists, while
 * lengths are keyed by name, so the tests add, repeat and remove files and then read the joined
 * rows back. Every test opens an outline of its own and looks its lines up by their text, which
 * also serves as their id.
 */
import { beforeEach, expect, test } from "vitest";
import { registerBuiltInPowerups } from "#client/model/powerups/registry.ts";
import { openOutline } from "#client/model/zib/test_zibs.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { notesOf } from "./open_recording.ts";
import {
  appendAudioFileToRecordingDocument as append,
  recordedFilesOf,
  removeIfWithoutSound,
  scrubAudioFileFromRecordingDocument as scrub,
  writeDuration,
} from "./recording_document.ts";
import { notesTakenDuring } from "./recording_notes.ts";

beforeEach(() => registerBuiltInPowerups([]));

/**
 * A start time stored as null comes back as undefined, so the expected rows hold undefined for
 * sound that was brought in.
 */
const filesOf = (recording: ZibObject) =>
  recordedFilesOf(recording).map(({ name, startTime, seconds }) => [name, startTime, seconds]);

// The file brought in has no start time, so the first append must fill its place with null: the
// times become [null, 1000], then [null, 1000, 2000]. The second append of "one" with 5000 changes
// nothing, as a listed file keeps its first time.
test("each file of a recording keeps its own start and length, whatever is added, added again or taken away", async () => {
  const recording = (await openOutline("a"))("a");
  await recording.setPowerupPropertyAsEnum("au", "a", '["brought in"]');
  await append(recording, "one", 1000);
  await append(recording, "one", 5000);
  await append(recording, "two", 2000);
  await writeDuration(recording, "two", 12);
  await scrub(recording, "never listed");
  expect(filesOf(recording)).toEqual([
    ["brought in", undefined, undefined],
    ["one", 1000, undefined],
    ["two", 2000, 12],
  ]);
  // Name and time at index 1 go together, which leaves [null, 2000]. Were only the name dropped,
  // "two" would show 1000.
  await scrub(recording, "one");
  expect(filesOf(recording)).toEqual([
    ["brought in", undefined, undefined],
    ["two", 2000, 12],
  ]);
});

// One listed file or one visible child is enough to keep the recording; only "empty" has neither.
test("a recording without sound goes, unless somebody has written into it", async () => {
  const zib = await openOutline("empty\nwith words\n  words\nwith sound");
  await append(zib("with sound"), "one", 1000);
  for (const id of ["empty", "with words", "with sound"]) await removeIfWithoutSound(zib(id));
  expect(["empty", "with words", "with sound"].map((id) => zib(id) !== undefined)).toEqual([false, true, true]);
});

test("of the notes, those go with a discarded recording that it has brought, with nothing older in them", async () => {
  const created = { "in it": 1500, "with older below": 1600, "older line": 10, "in a pause": 2500, "in it too": 3500 };
  const fields = Object.fromEntries(Object.entries(created).map(([id, createdAt]) => [id, { createdAt }]));
  const zib = await openOutline(
    "doc\n  before\n  in it\n    below it\n  drawn\n  slides\n  room\n  with older below\n    older line\n  in a pause\n  in it too\nslot",
    {
      ...fields,
      before: { createdAt: 5 },
      "below it": { createdAt: 1700 },
      drawn: { createdAt: 1700, [ZibFieldKeys.IS_NOT_SHOWN_IN_EDITOR]: true },
      slides: { createdAt: 1700, applied_powerups: { [BuiltInPowerupCode.Document]: { v: true } } },
      room: { createdAt: 1700, key: [{ i: "q", _id: "slot" }], value: ["12"] },
      slot: { applied_powerups: { [BuiltInPowerupCode.Slot]: { v: true } } },
    },
  );
  // The second stretch has no end, as while it is still being recorded, so 3500 counts as inside
  // it. 2500 falls between the two stretches.
  const timeline = [
    { fileName: "one", startTime: 1000, endTime: 2000 },
    { fileName: "two", startTime: 3000 },
  ];
  // "below it" is from 1700, within the first stretch, but is not listed itself because its parent
  // "in it" is.
  const taken = await notesTakenDuring(zib("doc"), timeline);
  expect(taken.map(({ _id }) => _id)).toEqual(["in it", "in it too"]);
});

// The quiz keeps the recording as its source in the second half too, so "notes" has to be found
// beside it.
test("a quiz on a recording is no place for notes on it", async () => {
  const quiz = { applied_powerups: { [BuiltInPowerupCode.AIPracticeExam]: { v: true as const } } };
  const zib = await openOutline("recording\nquiz\nnotes", { quiz });
  await zib("quiz").setSources([zib("recording")]);
  expect(await notesOf(zib("recording"))).toBeUndefined();
  await zib("notes").setSources([zib("recording")]);
  expect((await notesOf(zib("recording")))?._id).toBe("notes");
});

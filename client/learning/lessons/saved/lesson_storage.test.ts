/*
 * Checks how lessons, their progress and their runs are saved and read back. The first tests go
 * through storages opened on a small outline, where a second `open` shows what another reader
 * would find. The last two need no storage: they pass progress entries and run records straight
 * through the functions that write and read them.
 */
import { expect, test } from "vitest";
import { openOutline } from "#client/model/zib/test_zibs.ts";
import { noLessonProgress } from "#client/records/lessons/lesson_zib.ts";
import { smallestLesson } from "#client/records/lessons/test_lesson.ts";
import { InteractiveLearnLessonStorage } from "./lesson_storage.ts";
import { progressChanges, readProgress } from "./progress_entries.ts";
import { type LessonInput, parseLessonRunRecord, serializeLessonRunRecord } from "./run_record.ts";

const { generationId } = smallestLesson;

/**
 * Each call of `open` gives a new storage for section "s1" of the same source, so a test can play
 * several windows.
 */
async function openSource() {
  const source = (await openOutline("source"))("source");
  const open = () => InteractiveLearnLessonStorage.open(source, "s1");
  return { source, open };
}

test("What two windows do in one lesson is kept from both", async () => {
  const { source, open } = await openSource();
  // Both are open before either changes anything, so neither has started from the other's
  // progress.
  const [one, other] = [await open(), await open()];
  one.setProgress(generationId, (progress) => ({ ...progress, completedSlideKeys: ["a"], position: { slideId: "b" } }));
  expect(one.getProgress(generationId).completedSlideKeys).toEqual(["a"]);
  other.setProgress(generationId, (progress) => ({ ...progress, skippedSlideIds: ["c"] }));
  // `setProgress` is not awaited, so both are closed before the lesson is opened anew and
  // compared.
  await Promise.all([one.close(), other.close()]);

  const progress = (await open()).getProgress(generationId);
  expect(progress).toEqual({
    ...noLessonProgress,
    completedSlideKeys: ["a"],
    skippedSlideIds: ["c"],
    position: { slideId: "b" },
  });
  // Two storages on one section have to share a single note.
  expect(source.childrenZibUnsorted()).toHaveLength(1);
});

test("A lesson that is only looked for leaves no note", async () => {
  const { source, open } = await openSource();
  const storage = await open();
  expect([storage.completed, storage.run, storage.getItem("x")]).toEqual([undefined, undefined, undefined]);
  await storage.close();
  expect(source.childrenZibUnsorted()).toEqual([]);
});

test("A new lesson begins without the progress of the old one, and only newer states of it are kept", async () => {
  const { open } = await openSource();
  const storage = await open();
  await storage.startGeneration(generationId);
  await storage.saveCompleted(smallestLesson);
  // Revision 0 is the older state and must not replace the one before it. Its empty `slides` would
  // show below, where four are expected.
  await storage.saveCompleted({ ...smallestLesson, revision: 0, slides: [] });
  storage.setProgress(generationId, (progress) => ({ ...progress, ended: true }));
  storage.setItem("offered", "1");
  expect((await open()).completed?.slides).toHaveLength(4);

  // Progress entries carry only the first 8 characters of a generation's id, so the new id has to
  // differ within these.
  const next = "ffffffff-next";
  await storage.startGeneration(next);
  // A late save of the old generation must not bring it back: `completed` stays undefined. The
  // item "offered" belongs to no generation and survives the change.
  await storage.saveCompleted(smallestLesson);
  expect([storage.completed, storage.activeGenerationId, storage.getItem("offered")]).toEqual([undefined, next, "1"]);
  expect(storage.getProgress(generationId).ended).toBe(false);
});

test("A lesson that would hold up sync is kept without what the tutor says", async () => {
  const { open } = await openSource();
  const storage = await open();
  await storage.startGeneration(generationId);
  await storage.saveCompleted({ ...smallestLesson, videoScriptsBySlideId: { b2: "x".repeat(4_000_000) } });
  // Only the field with the 4,000,000 characters is gone; the slides and what identifies the
  // lesson are still there.
  expect(Object.keys(storage.completed!).sort()).toEqual(["generationId", "revision", "slides"]);
});

test("Progress is written fact by fact, and comes back the same", () => {
  // The keys hold colons and dots, and one value is false: none of these may be lost or taken for
  // missing on the way through the entries.
  const progress = {
    ended: true,
    completedSlideKeys: ["check:a::b", "practice:c.d"],
    skippedSlideIds: [],
    addedSlides: [{ id: "new", behind: "c.d", title: "Again", markdown: "In short.", madeAt: 1 }],
    position: { slideId: "c.d" },
    makeCardsByIdeaId: { i1: false },
    activityByKey: { "review:b2": { f1: { isRight: true } } },
  };
  const entries = progressChanges(noLessonProgress, progress, generationId);
  expect(readProgress(entries, generationId)).toEqual(progress);
  expect(readProgress(entries, "another")).toEqual(noLessonProgress);
  // One of two completed keys is taken away, which gives exactly one entry, with null as its
  // value. Facts that stay the same are not written again.
  const undone = progressChanges(progress, { ...progress, completedSlideKeys: ["practice:c.d"] }, generationId);
  expect(Object.values(undone)).toEqual([{ v: null, g: generationId.slice(0, 8) }]);
});

test("A run is found again while its source is the same", () => {
  const input = {
    generationId,
    lessonOutlineText: "- DNA",
    pdfPages: [{ pageNumber: 1, imageId: "i" }],
  } as unknown as LessonInput;
  const stored = serializeLessonRunRecord({ sourceKey: "key", runId: "r1", input });
  // The outline is left out of the record and comes from the current input when it is read. The
  // generation's id comes from the record, so it is not "new" below, and the pictures come back as
  // an empty list.
  expect(stored).not.toContain("DNA");
  const current = { ...input, generationId: "new" };
  expect(parseLessonRunRecord(stored, "key", current)).toMatchObject({
    runId: "r1",
    input: { generationId, lessonOutlineText: "- DNA", pdfPages: [] },
  });
  // Another key and unreadable JSON both give undefined and do not throw, while a record that
  // holds its whole input is still accepted.
  expect(parseLessonRunRecord(stored, "other key", current)).toBeUndefined();
  expect(parseLessonRunRecord("{", "key", current)).toBeUndefined();
  expect(parseLessonRunRecord(JSON.stringify({ sourceKey: "key", runId: "r1", input }), "key", current)?.runId).toBe(
    "r1",
  );
});

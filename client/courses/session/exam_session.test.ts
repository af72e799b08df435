/*
 * Checks which materials an exam is offered and which of them it covers, on a small course built
 * in memory, and then what storing a new choice changes. The steps share that course, so a later
 * check relies on what the earlier ones wrote.
 */
import { expect, test } from "vitest";
import { registerBuiltInPowerups } from "#client/model/powerups/registry.ts";
import { createChildZib } from "#client/model/zib/new_zib.ts";
import { openOutline } from "#client/model/zib/test_zibs.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { createLecture } from "../record/course_writes.ts";
import { continueExamSessionWithMaterials, materialsOfExam } from "./exam_session.ts";

test("an exam asks about the notes in its lectures, and one on a whole course about all of them", async () => {
  registerBuiltInPowerups([]);
  const course = (await openOutline("course"))("course");
  await course.setIsFolder(true);
  await course.addPowerupByCode(BuiltInPowerupCode.Class);
  const lectures = ["Cells", "Genes", "Not written yet"].map((title) => createLecture(course, title, "2030-01-02"));
  // The third lecture is created too but stays without children, so it must not turn up among the
  // materials.
  const [cells, genes] = await Promise.all(lectures);
  for (const lecture of [cells!, genes!]) await createChildZib(lecture, { key: ["A line"] });
  const exam = await createChildZib(course, { key: ["Midterm"] });
  await exam.setSources([genes!]);
  // Both id lists are sorted, so the checks compare membership and not order.
  const found = async (zib: typeof exam) => {
    const { all, chosenIds } = await materialsOfExam(zib);
    return [all.map(({ _id }) => _id).sort(), [...chosenIds].sort()];
  };
  const both = [cells!._id, genes!._id].sort();
  // Both lectures are on offer, but the one source of the exam decides what is chosen.
  expect(await found(exam)).toEqual([both, [genes!._id]]);
  expect(await found(course)).toEqual([both, both]);

  // A course returns early there, so no sources are written to it.
  await continueExamSessionWithMaterials(course, [cells!._id]);
  expect(await course.getSourcesAsync()).toEqual([]);
  // A document can have an exam of its own. It still opens as a document, and keeps what it was written from.
  await cells!.setSources([genes!]);
  await continueExamSessionWithMaterials(cells!, []);
  expect([await cells!.getSourcesAsync(), cells!.hasPowerup(BuiltInPowerupCode.Exam)]).toEqual([[genes!], false]);
});

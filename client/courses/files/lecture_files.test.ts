/*
 * Adds two files to a course with one private and one shared lecture, and checks that each file
 * takes on the privacy of the lecture that its name leads to. A file kind made up for the test
 * stands in for a real import.
 */
import { expect, test } from "vitest";
import { registerBuiltInPowerups } from "#client/model/powerups/registry.ts";
import { createZib } from "#client/model/zib/new_zib.ts";
import { openOutline } from "#client/model/zib/test_zibs.ts";
import { importedFileKinds } from "#client/ui/registries/imported_file_kinds.ts";
import { loadCourseItems } from "../record/course_items.ts";
import { createLecture } from "../record/course_writes.ts";
import { addLectureFiles } from "./lecture_files.ts";

test("a file that comes to a private lecture is private too", async () => {
  registerBuiltInPowerups([]);
  const makeSource = ({ name }: File, owner?: string) => createZib(owner!, { key: [name] });
  importedFileKinds.add({ getLabel: () => "Films", endings: [".film"], makeSource });
  const course = (await openOutline("course"))("course");
  for (const title of ["Therapy", "Cells"]) await createLecture(course, title, "2030-01-02");
  const { lectures } = await loadCourseItems(course);
  await lectures[0]!.zib.setIsPrivate(true);
  const added = new Map<string, boolean>();
  // Each name holds the only word of one title, so the match is 1 of 1.
  const files = ["therapy.film", "cells.film"].map((name) => new File([], name));
  // No lecture is given, so names decide. The callback runs after the file was moved and made
  // private, so it reads the final state.
  await addLectureFiles(course, files, lectures, undefined, (_, zib) => {
    added.set(zib!.getKeyAsString(), zib!.getHasAncestorWithPrivatePowerup());
  });
  expect([...added]).toEqual([
    ["therapy.film", true],
    ["cells.film", false],
  ]);
});

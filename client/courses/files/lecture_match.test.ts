/*
 * Checks which lecture a file name leads to: by number, by title words, by the file's own id, and
 * by week where lectures have days.
 */
import { expect, test } from "vitest";
import { matchFileToLecture } from "./lecture_match.ts";

const lectures = [
  { number: 1, title: "What makes a cell", fileIds: ["own"] },
  { number: 3, title: "Membrane transport", fileIds: [] },
  { number: 12, title: "Énergie et respiration", fileIds: [] },
];

// These lectures have no days, so "Week 1" is read as lecture 1. "Membranes" finds nothing because
// whole words are compared, and "membranes" is not "membrane".
test.each([
  ["chem101 lecture 3.pdf", 3],
  ["L12_slides.pdf", 12],
  ["03 Introduction.pdf", 3],
  ["Week 1 reading.pdf", 1],
  ["membrane transport handout.pdf", 3],
  ["energie respiration.docx", 12],
  ["2026-09-12 notes.pdf", undefined],
  ["bio 201 slides.pdf", undefined],
  ["Membranes.pdf", undefined],
])("%s belongs to lecture %s", (name, number) => {
  expect(matchFileToLecture({ name }, lectures)?.number).toBe(number);
});

test("a file that a lecture has stays with it, whatever its name says", () => {
  expect(matchFileToLecture({ name: "lecture 3.pdf", zibId: "own" }, lectures)?.number).toBe(1);
});

test("a week is counted from that of the first lecture, and the name chooses among its lectures", () => {
  // Tuesdays and Thursdays.
  const days = ["2026-09-08", "2026-09-10", "2026-09-15", "2026-09-17", "2026-09-22", "2026-09-24"];
  const titles = ["Cells", "Genes", "Membranes", "Energy", "Enzymes", "Viruses"];
  const twiceAWeek = days.map((day, index) => ({ number: index + 1, title: titles[index]!, day, fileIds: [] }));
  const numberOf = (name: string) => matchFileToLecture({ name }, twiceAWeek)?.number;
  const names = ["Week 3 slides.pdf", "w3 viruses.pdf", "Lecture 3.pdf", "Week 9.pdf"];
  // The first week begins on Monday 7 September, so week 3 begins on the 21st and has lectures 5
  // and 6. "viruses" picks 6; without such a word the first one, 5, is taken. Week 9 has no
  // lecture, and 9 is not tried as a lecture number.
  expect(names.map(numberOf)).toEqual([5, 6, 3, undefined]);
});

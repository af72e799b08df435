/*
 * Checks what kind of summary a list of sections gets and which section it says to go on with,
 * with quizzes counted as learning.
 */
import { expect, test } from "vitest";
import { summarizeSectionLearning } from "./lesson_states.ts";

const section = (sectionId: string, progress = {}) => ({
  sectionId,
  progress: { hasLearned: false, didQuiz: false, didOpenRead: false, didFlashcards: false, ...progress },
});
const begun = new Map([["c", { hasLearned: false, percent: 30 }]]);

// In the first row c is resumed before b because 30 percent of it is read; in the second, d and b
// are both untouched, so list order decides.
test.each([
  [[section("a", { hasLearned: true }), section("b"), section("c")], begun, "partly_learned", "c"],
  [[section("b"), section("d")], begun, "not_learned", "b"],
  [[section("a", { didQuiz: true })], begun, "learned", undefined],
  [[section("e")], new Map([["e", { hasLearned: true, percent: 100 }]]), "learned", undefined],
])("%#: the section to go on with", (sections, lessons, kind, resume) => {
  const summary = summarizeSectionLearning(sections, lessons, { countsQuiz: true });
  expect([summary.kind, "resume" in summary ? summary.resume.sectionId : undefined]).toEqual([kind, resume]);
});

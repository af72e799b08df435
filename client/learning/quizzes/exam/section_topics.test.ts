/*
 * Follows a quiz on two sections from its cited bullet numbers through the merged topics to the
 * recap.
 */
import { expect, test } from "vitest";
import type { LearnPdfSection } from "#client/records/learning_source.ts";
import type { PracticeExam } from "#client/records/practice_exam.ts";
import { bulletKeyOf } from "../../plan/state/topic_tree.ts";
import { recapTopics } from "../session/recap.ts";
import type { ExamScore } from "./exam_score.ts";
import { quizTopicsOfSections } from "./section_topics.ts";

test("the recap of a quiz on several sections names the topics of each, also where they stand at the same place", () => {
  const section = (sectionId: string, title: string, bullet: string) =>
    ({ sectionId, title, outlineText: [`# ${title}`, `- ${bullet}`] }) as LearnPdfSection;
  const sections = [section("a", "Ice", "It floats"), section("b", "Steam", "It is hot")];
  // Bullets are numbered across the whole exam, so a number alone says nothing about its section.
  // The two maps settle it: 1 belongs to section a, 2 to section b.
  const exam = {
    questions: [1, 2, 2].map((bullet) => ({ question: `About ${bullet}`, outlineBulletNumbers: [bullet] })),
    bulletKeysByNumber: { 1: bulletKeyOf("It floats"), 2: bulletKeyOf("It is hot") },
    sourceSectionIdByBulletNumber: { 1: "a", 2: "b" },
  } as unknown as PracticeExam;
  const score = { results: ["right", "wrong", "right"] } as unknown as ExamScore;
  const found = recapTopics(exam, score, quizTopicsOfSections(sections, exam));
  // The questions cite 1, 2, 2 and went right, wrong, right. Ice has one question and no miss;
  // Steam has two, and its one wrong answer is enough for missed.
  expect(found.map(({ missed, name, questions }) => [name, missed, questions.length])).toEqual([
    ["Ice", false, 1],
    ["Steam", true, 2],
  ]);
});

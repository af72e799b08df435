/*
 * Runs `finishAttempt` against an exam in a real source, and looks at the summary, the stored
 * topics and the stored exam. `openExam` puts the section in first and then the exam, and hands
 * back a reader for the topics' masteries. Several cases end the same attempt twice, because what
 * matters most is that no answer enters a topic's history a second time.
 */
import { beforeEach, expect, test } from "vitest";
import { registerBuiltInPowerups } from "#client/model/powerups/registry.ts";
import { openOutline } from "#client/model/zib/test_zibs.ts";
import type { LearnPdfSection } from "#client/records/learning_source.ts";
import type { PracticeExam, PracticeExamQuestion } from "#client/records/practice_exam.ts";
import { setCurrentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { listTopics } from "../../plan/state/topic_tree.ts";
import { learnPdfPageStoreTextPracticeExamData } from "./exam_operations.ts";
import { examStore } from "./exam_store.ts";
import { finishAttempt } from "./finish_attempt.ts";

beforeEach(() => registerBuiltInPowerups([]));

/**
 * Bullets are numbered through the headings: 1 and 2 belong to Ice, 3 to Steam and 4 to Rain.
 */
const outlineText = ["# Ice", "- It floats", "- It is cold", "# Steam", "- It is hot", "# Rain", "- It falls"];

async function openExam(questions: PracticeExamQuestion[], fields: Partial<PracticeExam> = {}) {
  const source = (await openOutline("pdf"))("pdf");
  setCurrentKnowledgeBaseId(source.owner);
  const section = { sectionId: "water", title: "Water", outlineText } as LearnPdfSection;
  // The section has no topic tree yet. `finishAttempt` builds and stores it, so `masteries` is
  // meant to be called after that.
  await source.changeLearningContent(({ sections }) => sections.set("water", section));
  // `fields` comes last, so a case can put the exam in another section than "water".
  const place = { learnPdfZibId: "pdf", learnPdfSectionId: "water", ...fields };
  const examId = await learnPdfPageStoreTextPracticeExamData("Quiz", questions, place);
  const masteries = async () => {
    const { sections } = await source.getLearningContent();
    return listTopics(sections.get("water")!.topicProgressTree!).map(({ topic }) => topic.quiz_mastery);
  };
  return { examId, masteries };
}

/**
 * The three kinds differ only in what grading needs: "Water" equals the sample answer, "Air" with
 * a grade is wrong, and "Air" without one is ungraded. Each starts with the flag that lets it be
 * counted.
 */
const answered = (bullet: number, answer: "right" | "wrong" | "ungraded"): PracticeExamQuestion => ({
  type: "free_response",
  question: `About ${bullet}`,
  sample_answer: "Water",
  freeResponseAnswer: answer === "right" ? "Water" : "Air",
  outlineBulletNumbers: [bullet],
  needToUpdateMainMasteryTracking: true,
  ...(answer === "wrong" && {
    freeResponseGrade: {
      studentAnswer: "Air",
      isRight: false,
      grade: "WRONG",
      feedback: "",
      rightPart: "",
      wrongPart: "",
    },
  }),
});

test("a topic with one wrong answer needs review, and answers count once", async () => {
  // Ice gets one right and one wrong, which makes 50 percent and "got_wrong". Steam gets one
  // right, and Rain nothing, so it is in no list.
  const { examId, masteries } = await openExam([answered(1, "right"), answered(2, "wrong"), answered(3, "right")]);
  const summary = await finishAttempt(examId, "pdf");
  expect(summary).toEqual({
    improvedTopics: [{ title: "Steam", masteryPercent: 100 }],
    correctTopics: [],
    wrongTopics: [{ title: "Ice", masteryPercent: 50 }],
    masteredTopicsInSection: 1,
    totalTopicsInSection: 3,
  });
  expect(await masteries()).toEqual(["got_wrong", "got_right", "not_practiced"]);
  expect((await examStore.read(examId, "pdf"))?.completedAt).toBeDefined();
  // The flags are gone by now. Steam still has a right answer but nothing new, so it moves from
  // the improved topics to the correct ones.
  expect((await finishAttempt(examId, "pdf"))?.improvedTopics).toEqual([]);
});

test("an answer that nobody could grade makes no topic wrong, and leaves the attempt open", async () => {
  const { examId, masteries } = await openExam([answered(1, "right"), answered(3, "ungraded")]);
  await finishAttempt(examId, "pdf");
  expect(await masteries()).toEqual(["got_right", "not_practiced", "not_practiced"]);
  const exam = await examStore.read(examId, "pdf");
  expect(exam?.completedAt).toBeUndefined();
  // The question is kept whole, with its flag, so that a later grade can still count.
  expect(exam?.questions[1]).toEqual(answered(3, "ungraded"));
});

test("who ends early and goes on has each answer counted once, and none to a question that was taken out", async () => {
  const { examId } = await openExam([
    answered(1, "right"),
    { ...answered(2, "wrong"), removedByCourseRule: true },
    { type: "free_response", question: "Open", outlineBulletNumbers: [2] },
  ]);
  // The open question keeps the attempt from being completed. The wrong answer on bullet 2 was
  // taken out, so Ice stands at 100.
  const first = await finishAttempt(examId, "pdf");
  expect(first?.improvedTopics).toEqual([{ title: "Ice", masteryPercent: 100 }]);
  // Only the replaced question carries the flag now. The history of Ice becomes 1 right, then 1
  // wrong: 50 percent. Counting the first answer again would give 2 of 3, or 67.
  await examStore.change(examId, "pdf", (exam) => ({
    ...exam,
    questions: exam.questions.with(2, answered(2, "wrong")),
  }));
  // One right, one wrong: the right one doesn't come in again.
  expect((await finishAttempt(examId, "pdf"))?.wrongTopics).toEqual([{ title: "Ice", masteryPercent: 50 }]);
});

test("questions on a few bullets, or on those of all sections, count for the topics of these bullets", async () => {
  // The exam has its own numbers: its bullet 1 is the outline's fourth, found by the key of its
  // text. Bullet 2 names a section that the source doesn't have, and is passed over.
  const ofAll = {
    learnPdfSectionId: "__practice_quiz_all__",
    bulletKeysByNumber: { 1: "itfalls", 2: "itishot" },
    sourceSectionIdByBulletNumber: { 1: "water", 2: "another" },
  };
  const { examId, masteries } = await openExam([answered(1, "right"), answered(2, "right")], ofAll);
  expect(await finishAttempt(examId, "pdf")).toMatchObject({ improvedTopics: [{ title: "Rain" }] });
  expect(await masteries()).toEqual(["not_practiced", "not_practiced", "got_right"]);
});

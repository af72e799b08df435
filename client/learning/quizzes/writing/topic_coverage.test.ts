/*
 * Runs the coverage loop against a made-up writer and judge, and checks how many questions it
 * keeps, why it stops and which topics it names. The outline has ten headings with two bullets
 * each, so bullets 1 and 2 belong to topic 1, 3 and 4 to topic 2, and so on up to 20. run() builds
 * a job around the two callbacks and starts it at once; the tests then await the result or read
 * what the mocks recorded.
 */
import { expect, test, vi } from "vitest";
import type { GeneratedQuizQuestion, QuizGenerationOptions } from "#client/records/practice_exam.ts";
import { buildTopicTree, listTopics } from "../../plan/state/topic_tree.ts";
import type { QuizQuestionQuality } from "./question_checks.ts";
import {
  type CoverageJob,
  estimateQuizQuestionCounts,
  generateQuestionsWithTopicCoverage,
  type WritingPass,
} from "./topic_coverage.ts";

const outlineText = Array.from({ length: 10 }, (_, n) => [`# Topic ${n + 1}`, `- One ${n}`, `- Two ${n}`]).flat();
const tree = buildTopicTree(outlineText);

/**
 * The right answer is shorter than the wrong one, so the random length check has nothing to reject
 * and the outcome doesn't vary from run to run.
 */
const about = (bullet: number, text = `About ${bullet}`): GeneratedQuizQuestion => ({
  type: "multiple_choice",
  question: text,
  correct_answer: "yes",
  wrong_answers: ["nope"],
  outlineBulletNumbers: [bullet],
});

const bulletsOf = ({ outline }: WritingPass) => [...outline.matchAll(/\[(\d+)\]/g)].map(([, number]) => Number(number));

function run(
  options: QuizGenerationOptions,
  write: (pass: WritingPass) => GeneratedQuizQuestion[],
  judge: (question: GeneratedQuizQuestion) => QuizQuestionQuality = () => "GOOD",
) {
  const job: CoverageJob = {
    scope: { outlineText, tree, topicPaths: new Set(listTopics(tree).map(({ path }) => path)), onlyUnfinished: false },
    options,
    questionsAlreadyWritten: [],
    write: vi.fn(async (pass: WritingPass, onQuestions) => {
      const questions = write(pass);
      // As a reply grows.
      for (let n = 1; n <= questions.length; n++) onQuestions(questions.slice(0, n));
      // The same list comes once more as the final answer. These questions count as handled by
      // then and must not be checked twice.
      return questions;
    }),
    classify: async (questions) => questions.map((question) => ({ question, classification: judge(question) })),
    keepExhibits: async (question) => question,
    onGoodQuestions: vi.fn(),
  };
  return { job, result: generateQuestionsWithTopicCoverage(job) };
}

test("five questions on ten topics stop there, and no topic counts as one without good questions", async () => {
  const { job, result } = run({ questionCountMode: "exact_number", selectedQuestionCount: 5 }, (pass) =>
    bulletsOf(pass).map((bullet) => about(bullet)),
  );
  // The writer offers 20 questions, one a bullet. The sixth and later ones are good too but find
  // the quiz full, and topics passed over that way aren't blamed.
  expect(await result).toMatchObject({ exitReason: "reached_selected_question_count", topicsWithoutGoodQuestions: [] });
  expect((await result).questions).toHaveLength(5);
  expect(job.onGoodQuestions).toHaveBeenCalledTimes(5);
});

test("a question covers all that stands under its heading, or only what it cites, and so many are promised", async () => {
  const firstOf = (pass: WritingPass) =>
    bulletsOf(pass)
      .slice(0, 1)
      .map((bullet) => about(bullet));
  const { job, result } = run({ questionCountMode: "full" }, firstOf);
  // In full mode a question on bullet 1 also settles bullet 2, so ten passes do; in extensive mode
  // it settles bullet 1 alone, which takes twenty.
  expect((await result).questions).toHaveLength(10);
  expect((await run({ questionCountMode: "extensive" }, firstOf).result).questions).toHaveLength(20);
  expect(estimateQuizQuestionCounts(job.scope)).toEqual({ full: 10, extensive: 20 });
});

test("the writer hears what was wrong, and a topic whose questions are all bad is named", async () => {
  const { job, result } = run(
    { questionCountMode: "full" },
    (pass) => bulletsOf(pass).map((bullet) => about(bullet)),
    ({ outlineBulletNumbers }) => (outlineBulletNumbers![0]! <= 2 ? "BAD_AMBIGIOUS" : "GOOD"),
  );
  expect(await result).toMatchObject({ exitReason: "no_coverage_progress", topicsWithoutGoodQuestions: ["1"] });
  const passes = vi.mocked(job.write).mock.calls.map(([pass]) => pass);
  // Round one leaves bullets 1 and 2. Round two finds nothing good, asks once more with a shorter
  // list of questions already written, and ends; the source goes along in round one only.
  expect(passes.map(({ withSource }) => withSource)).toEqual([true, false, false]);
  expect(passes[1]!.priorRejectedQuestions).toContain("QUESTION_TEXT:\nAbout 1 Choices: yes | nope");
  expect(bulletsOf(passes[1]!)).toEqual([1, 2]);
});

test("when all questions are bad or there are none, the run says which", async () => {
  const all = (pass: WritingPass) => bulletsOf(pass).map((bullet) => about(bullet));
  await expect(run({}, all, () => "BAD").result).rejects.toMatchObject({ reason: "all_questions_rejected" });
  await expect(run({}, () => []).result).rejects.toMatchObject({ reason: "no_questions_generated" });
});

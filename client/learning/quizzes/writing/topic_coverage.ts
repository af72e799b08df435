/*
 * Runs the loop that turns an outline into a quiz: write, check, keep the good questions, strike
 * the bullets they cover, and ask again for the rest. Bullets are counted from 1 over the whole
 * outline, and this number links the prompts, the citations in the questions and the set still to
 * cover, so the functions that count must agree on what a bullet is. Writer, judge and picture
 * keeper come in through CoverageJob. Rejected questions go back to the writer with a reason in
 * words. The scope alone also yields an estimate of how many questions to expect.
 */
import type { TopicProgressNode } from "#client/records/learning_source.ts";
import type { GeneratedQuizQuestion, QuizGenerationOptions } from "#client/records/practice_exam.ts";
import { citedBulletTextOf, getHeaderLevel, isHeader, readDashBullet } from "../../plan/outline/outline_lines.ts";
import { getSkippedPaths, isUnderPath, listOutlineBullets, listTopics } from "../../plan/state/topic_tree.ts";
import { plainQuestion, renderQuestion } from "../questions/plain_question.ts";
import { QuizNoQuestionsError, type RejectionSummary } from "./no_questions.ts";
import { type ClassifiedQuestion, isGivenAwayByLength, type QuizQuestionQuality } from "./question_checks.ts";
import { DEFAULT_QUESTION_COUNT } from "./quiz_options.ts";

/** What a quiz is to ask about. Topics are named by their places, "1.2": the tree may have been read again meanwhile. */
export interface QuizScope {
  outlineText: readonly string[];
  tree: TopicProgressNode;
  topicPaths: ReadonlySet<string>;
  /**
   * A wish rather than a filter: when no unfinished bullet is in scope, the finished ones are
   * taken.
   */
  onlyUnfinished: boolean;
}

export interface WritingPass {
  outline: string;
  questionsAlreadyWritten: string;
  priorRejectedQuestions: string;
  /** Whether the source goes along: the largest input, and needed once. */
  withSource: boolean;
  /** How many are still wanted. Nothing when the outline decides. */
  count?: number;
}

export interface CoverageJob {
  scope: QuizScope;
  options: QuizGenerationOptions;
  /** Of earlier quizzes on the same. */
  questionsAlreadyWritten: readonly string[];
  /** Tells of all whole questions so far, each time there are more. */
  write(
    pass: WritingPass,
    onQuestions: (questions: readonly GeneratedQuizQuestion[]) => void,
  ): Promise<readonly GeneratedQuizQuestion[]>;
  /**
   * Must answer one result for each question, in the same order, because takeBatch deals them back
   * out by position. The question in a result may be a mended one.
   */
  classify(questions: readonly GeneratedQuizQuestion[]): Promise<readonly ClassifiedQuestion[]>;
  /** For each, whether the course leaves it out. */
  isOutsideCourse?(questions: readonly { question: string; answer: string }[]): Promise<readonly boolean[]>;
  /** Nothing for one whose pictures can't be kept. */
  keepExhibits(question: GeneratedQuizQuestion): Promise<GeneratedQuizQuestion | undefined>;
  onGoodQuestions(questions: readonly GeneratedQuizQuestion[]): void;
  /** From 0 to 1. */
  random?(): number;
}

export type ExitReason =
  | "filtered_outline_empty"
  | "generated_zero_questions"
  | "reached_selected_question_count"
  | "no_coverage_progress"
  | "covered_all_remaining_bullets";

export interface CoverageResult {
  questions: readonly GeneratedQuizQuestion[];
  exitReason: ExitReason;
  /** Questions were written about them, and none was good. */
  topicsWithoutGoodQuestions: readonly string[];
}

/**
 * Has questions written on the bullets of an outline, keeps the good ones, and asks again with what was wrong about the others,
 * until every bullet is covered, enough questions are there, or nothing more comes of it.
 */
export async function generateQuestionsWithTopicCoverage(job: CoverageJob): Promise<CoverageResult> {
  const { options, scope, random = Math.random } = job;
  const { questionCountMode = "full", selectedQuestionCount = DEFAULT_QUESTION_COUNT } = options;
  const target = questionCountMode === "exact_number" ? selectedQuestionCount : undefined;
  const remaining = getBulletNumbersToCover(scope);
  if (remaining.size === 0) throw new QuizNoQuestionsError("nothing_to_cover");
  const groups = bulletGroups(scope.outlineText);

  const good: GeneratedQuizQuestion[] = [];
  const goodTexts = new Set<string>();
  // The stored lines can bring their own numbers, as in “3. Why?”; these are taken off because
  // runPass numbers the list anew.
  const seenTexts = new Set(job.questionsAlreadyWritten.map((line) => line.replace(/^\s*\d+\.\s+/, "").trim()));
  // Keyed by class and text, so a question rejected twice for the same reason is told to the
  // writer once, though the summary counts it twice.
  const rejected = new Map<string, { text: string; classification: QuizQuestionQuality }>();
  const rejectedBullets = new Set<number>();
  const summary: RejectionSummary & { rejectionCounts: Record<string, number> } = {
    iterationCount: 0,
    generatedQuestionCount: 0,
    rejectedQuestionCount: 0,
    rejectionCounts: {},
  };
  const isFull = () => target !== undefined && good.length >= target;

  const accept = (question: GeneratedQuizQuestion) => {
    good.push(question);
    job.onGoodQuestions([...good]);
    for (const bullet of question.outlineBulletNumbers ?? []) {
      // With bullets 1 and 2 under one heading, a question citing 1 strikes both in full mode and
      // only 1 otherwise. A question without citations is kept but strikes nothing.
      const covered = questionCountMode === "full" ? (groups.get(bullet) ?? [bullet]) : [bullet];
      for (const each of covered) remaining.delete(each);
    }
  };

  const reject = (question: GeneratedQuizQuestion, classification: QuizQuestionQuality) => {
    const text = renderQuestion(question);
    rejected.set(`${classification}\n${text}`, { text, classification });
    summary.rejectedQuestionCount++;
    summary.rejectionCounts[classification] = (summary.rejectionCounts[classification] ?? 0) + 1;
    for (const bullet of question.outlineBulletNumbers ?? []) rejectedBullets.add(bullet);
  };

  const takeBatch = async (batch: readonly GeneratedQuizQuestion[], checksLength: boolean) => {
    summary.generatedQuestionCount += batch.length;
    const isTooLong = batch.map((question) => checksLength && isGivenAwayByLength(question, random()));
    const candidates = batch.filter((_, n) => !isTooLong[n]);
    const classified = [...(await job.classify(candidates))];
    const inCourse = await withCourseRules(classified, job);
    for (const [n, question] of batch.entries()) {
      // Questions given away by length never went to the judge. Of three with the second too long,
      // the judge answers two: the first shift serves question one, the second serves question
      // three. Another order would put results on the wrong questions.
      const result: ClassifiedQuestion = isTooLong[n]
        ? { question, classification: "BAD_ANSWER_LENGTH_GIVEAWAY" }
        : inCourse.shift()!;
      const text = plainQuestion(result.question.question ?? "");
      if (text) seenTexts.add(text);
      if (result.classification !== "GOOD") reject(result.question, result.classification);
      else if (!goodTexts.has(text) && !isFull()) {
        // Done this late so that no pictures are kept for duplicates or for questions beyond the
        // target. A question whose pictures can't be kept is dropped without counting as rejected,
        // and its text stays free for another try.
        const kept = await job.keepExhibits(result.question);
        if (!kept) continue;
        goodTexts.add(text);
        accept(kept);
      }
    }
  };

  /** Answers how many questions were good. */
  const runPass = async (outline: string, alreadyWritten: Iterable<string>, checksLength: boolean) => {
    const before = good.length;
    // The writer passes the whole list each time. After lists of 1 and then 3 questions, slice(1)
    // leaves the two new ones; a shorter list later on leaves none.
    let handled = 0;
    // Batches are checked one after another on this chain, since they share good, remaining and
    // isFull. Checked side by side, two could both see room for the last question.
    let checking = Promise.resolve();
    const take = (questions: readonly GeneratedQuizQuestion[]) => {
      const batch = questions.slice(handled);
      handled = Math.max(handled, questions.length);
      if (batch.length > 0) checking = checking.then(() => takeBatch(batch, checksLength));
      // It is waited for below.
      checking.catch(() => {});
    };
    const pass: WritingPass = {
      outline,
      questionsAlreadyWritten: [...alreadyWritten].map((text, n) => `${n + 1}. ${text}`).join("\n"),
      priorRejectedQuestions: renderRejected([...rejected.values()]),
      withSource: summary.iterationCount === 1,
      count: target === undefined ? undefined : Math.max(0, target - good.length),
    };
    try {
      take(await job.write(pass, take));
    } finally {
      // Also when writing fails: questions that came before the failure are still checked and
      // handed on, and no check runs on after this pass has ended.
      await checking;
    }
    return good.length - before;
  };

  let exitReason: ExitReason = "covered_all_remaining_bullets";
  while (remaining.size > 0) {
    const outline = buildNumberedOutlineForBullets(scope.outlineText, remaining);
    if (!outline) {
      exitReason = "filtered_outline_empty";
      break;
    }
    // Raised before the pass, which sends the source while this is 1. A second pass in the first
    // round therefore carries the source too.
    summary.iterationCount++;
    const [generatedBefore, remainingBefore] = [summary.generatedQuestionCount, remaining.size];
    // What was asked in earlier quizzes may leave nothing more to ask: then only this one counts.
    if ((await runPass(outline, seenTexts, true)) === 0) await runPass(outline, goodTexts, false);
    // The order decides the reason: first a round without new questions, then a reached number,
    // then a round that struck no bullet. Otherwise the loop goes on with fewer bullets than
    // before, so it must end.
    if (summary.generatedQuestionCount === generatedBefore) exitReason = "generated_zero_questions";
    else if (isFull()) exitReason = "reached_selected_question_count";
    else if (remaining.size === remainingBefore) exitReason = "no_coverage_progress";
    else continue;
    break;
  }

  if (good.length === 0) {
    if (summary.generatedQuestionCount === 0) throw new QuizNoQuestionsError("no_questions_generated");
    throw new QuizNoQuestionsError("all_questions_rejected", summary, topicsLeftOut(exitReason));
  }
  return { questions: good, exitReason, topicsWithoutGoodQuestions: topicsLeftOut(exitReason) };

  /** A topic that the writer never came to is none of them. */
  function topicsLeftOut(reason: ExitReason): string[] {
    // After the other exits the run stopped early, so a topic with only bad questions so far might
    // still have got a good one.
    if (reason !== "covered_all_remaining_bullets" && reason !== "no_coverage_progress") return [];
    const pathOf = new Map(listOutlineBullets(scope.outlineText).map(({ number, topicPath }) => [number, topicPath]));
    const covered = new Set(good.flatMap((question) => question.outlineBulletNumbers ?? []).map((n) => pathOf.get(n)));
    // If questions on bullets 1 and 2 were both rejected, topic “1” comes once; a good question on
    // bullet 2 takes it off the list. Numbers that the outline doesn't have are dropped.
    return [...new Set([...rejectedBullets].flatMap((n) => pathOf.get(n) || []))].filter((path) => !covered.has(path));
  }
}

async function withCourseRules(
  classified: readonly ClassifiedQuestion[],
  { isOutsideCourse }: CoverageJob,
): Promise<ClassifiedQuestion[]> {
  const good = classified.filter(({ classification }) => classification === "GOOD");
  if (!isOutsideCourse || good.length === 0) return [...classified];
  const asked = good.map(({ question }) => ({
    question: question.question,
    answer: question.correct_answer ?? question.sample_answer ?? "",
  }));
  const isOutside = await isOutsideCourse(asked);
  const outside = new Set(good.filter((_, n) => isOutside[n]));
  // Replaces results in their places and keeps order and length, which takeBatch relies on when it
  // deals them out.
  return classified.map((each) => (outside.has(each) ? { ...each, classification: "BAD_OUTSIDE_COURSE_RULES" } : each));
}

/** By the numbers that prompts cite. Finished topics come again when there are no others. */
export function getBulletNumbersToCover({ onlyUnfinished, outlineText, topicPaths, tree }: QuizScope): Set<number> {
  const skipped = getSkippedPaths(tree);
  const covered = listOutlineBullets(outlineText).filter(
    ({ topicPath }) => isUnderPath(topicPath, topicPaths) && !isUnderPath(topicPath, skipped),
  );
  // Matched by exact path: a finished “1” doesn't finish “1.2”.
  const finished = new Set(
    listTopics(tree).flatMap(({ path, topic }) => (topic.quiz_mastery === "got_right" ? path : [])),
  );
  const unfinished = covered.filter(({ topicPath }) => !finished.has(topicPath));
  return new Set((onlyUnfinished && unfinished.length > 0 ? unfinished : covered).map(({ number }) => number));
}

/** As many questions as are expected of a quiz that covers each heading, and of one that covers each bullet. */
export function estimateQuizQuestionCounts(scope: QuizScope): Record<"full" | "extensive", number> {
  const bullets = [...getBulletNumbersToCover(scope)];
  const groups = bulletGroups(scope.outlineText);
  // Bullets of one group share one array, so the set counts arrays by identity: ten headings with
  // two bullets each give 10 for full and 20 for extensive.
  return { full: new Set(bullets.map((bullet) => groups.get(bullet))).size, extensive: bullets.length };
}

/** The outline of these bullets, each with its number, below their headings. */
export function buildNumberedOutlineForBullets(lines: readonly string[], remaining: ReadonlySet<number>): string {
  const written: string[] = [];
  // Headings wait here until a bullet below them is written, so headings with nothing left to ask
  // don't appear.
  let headers: { level: number; text: string }[] = [];
  let count = 0;
  for (const line of lines) {
    if (isHeader(line)) {
      const level = getHeaderLevel(line.trim());
      headers = [...headers.filter((header) => header.level < level), { level, text: line.trim() }];
    } else if (citedBulletTextOf(line) && remaining.has(++count)) {
      // The count goes up for bullets that are left out too, so numbers hold from round to round:
      // with two bullets a topic and only bullet 3 left, this writes “[3]” below the second topic.
      written.push(...headers.map(({ text }) => text), `- [${count}] ${readDashBullet(line)!.text.trim()}`);
      headers = [];
    }
  }
  return written.join("\n");
}

/** For each bullet all that stand under the same heading of the first two levels. */
function bulletGroups(lines: readonly string[]): Map<number, readonly number[]> {
  const groups = new Map<number, number[]>();
  let group: number[] = [];
  let count = 0;
  for (const line of lines) {
    if (isHeader(line)) {
      // A new array, not an emptied one: the old one is still in the map, where its bullets share
      // it. Headings of level 3 and deeper stay in the group.
      if (getHeaderLevel(line.trim()) <= 2) group = [];
    } else if (citedBulletTextOf(line)) {
      group.push(++count);
      groups.set(count, group);
    }
  }
  return groups;
}

/**
 * Told to the writer as REJECTION_REASON. The Record type makes a new class a type error until it
 * has an entry here.
 */
const reasons: Record<QuizQuestionQuality, string> = {
  GOOD: "",
  BAD: "The question is not good enough.",
  OTHER_BAD: "The question is not good enough.",
  BAD_AMBIGIOUS: "More than one answer can be defended.",
  BAD_AMBIGIOUS_QUESTION: "It is not clear what is asked.",
  BAD_WRONG_ANSWER: "The answer given as correct is wrong.",
  BAD_DOESNT_NEED_MEMORY: "It can be answered without having learnt anything.",
  BAD_REFERENCES_MISSING_ENTITY: "It refers to something that it does not contain.",
  BAD_NOT_AT_ALL_USEFUL: "Nobody needs to know this.",
  BAD_NOT_EXTREMELY_USEFUL: "It asks for something of little importance.",
  BAD_FIGURE_SHOWS_ANSWER: "The figure shows the answer.",
  BAD_ANSWER_LENGTH_GIVEAWAY: "The correct answer is longer than the others, which gives it away.",
  BAD_OUTSIDE_COURSE_RULES: "The course does not ask for this.",
};

function renderRejected(rejected: readonly { text: string; classification: QuizQuestionQuality }[]): string {
  return rejected
    .map(({ classification, text }, n) =>
      [`REJECTED_QUESTION_${n + 1}`, "QUESTION_TEXT:", text, `REJECTION_REASON: ${reasons[classification]}`].join("\n"),
    )
    .join("\n\n");
}

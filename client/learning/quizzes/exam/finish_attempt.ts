/*
 * Ends an attempt at an exam and carries its graded answers into the topic trees of the sections
 * it was drawn from. `finishAttempt` does all of it inside one `examStore.change`: for each
 * section `takeIntoTopics` tallies the answers by topic path, rebuilds the tree and sums up, and
 * then the exam itself is marked. The link between the two halves is
 * `needToUpdateMainMasteryTracking`: the tally adds only answers that carry it, and the marking
 * takes it off. Tally and marking must therefore stay in this order and in the same change.
 */
import type { LearnPdfSection, TopicProgressNode } from "#client/records/learning_source.ts";
import type { PracticeExam } from "#client/records/practice_exam.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { changeTopics, listTopics, topicTreeOf } from "../../plan/state/topic_tree.ts";
import { resultOf } from "../questions/exam_questions.ts";
import { isQuestionDone } from "./exam_progress.ts";
import { examStore } from "./exam_store.ts";
import { type QuizTopics, quizTopicsOf, topicsOfQuestion } from "./section_topics.ts";

export interface TopicResult {
  title: string;
  /** Of the answers to it until now, from 0 to 100. */
  masteryPercent: number;
}

/**
 * A topic with a right or wrong answer stands in just one of the lists, and a topic without any in
 * none. The two numbers cover all topics of the sections, asked about or not.
 */
export interface ProgressUpdateSummary {
  improvedTopics: TopicResult[];
  correctTopics: TopicResult[];
  wrongTopics: TopicResult[];
  masteredTopicsInSection: number;
  totalTopicsInSection: number;
}

/** How one quiz went for a topic. */
interface QuizHistoryEntry {
  at: number;
  right: number;
  wrong: number;
}

/**
 * Ends the attempt, and takes its answers into the topics of the section, in one step: an answer counts once, whatever happens
 * in between. The answers stay to be looked at. Nothing when the exam belongs to no section with topics.
 */
export async function finishAttempt(examId: string, sourceId: string): Promise<ProgressUpdateSummary | undefined> {
  // Set from within the change, so it stays undefined when the exam is gone or none of its
  // sections is found.
  let summary: ProgressUpdateSummary | undefined;
  await examStore.change(examId, sourceId, (exam, { sections }) => {
    // Used only for the skipped bullets that decide whether the attempt is complete. The tally
    // below makes its own topics for each section.
    const topics = quizTopicsOf(sections.get(exam.learnPdfSectionId), exam);
    // Only the values are read, so the 1 is a mere placeholder for an exam of a single section.
    const ids = exam.sourceSectionIdByBulletNumber ?? { 1: exam.learnPdfSectionId };
    // Many bullets may name the same section, and the Set lets it be tallied once. Ids that the
    // source doesn't know fall out through the empty list.
    for (const section of new Set(Object.values(ids).flatMap((id) => sections.get(id) ?? []))) {
      const taken = takeIntoTopics(exam, section, quizTopicsOf(section, exam));
      summary = summary ? joined(summary, taken.summary) : taken.summary;
      sections.set(section.sectionId, { ...section, topicProgressTree: taken.tree });
    }
    const now = currentTimeMs();
    // What has no grade yet can still get one: the attempt stays open, and it counts for its topics then.
    const isUngraded = exam.questions.map((question, index) => resultOf(question, index) === "ungraded");
    // An ungraded answer counts as done for `isQuestionDone`, so it has to be ruled out
    // separately.
    const isComplete = exam.questions.every(
      (question, index) => !isUngraded[index] && isQuestionDone(question, topics.skippedBullets),
    );
    return {
      ...exam,
      questions: exam.questions.map((question, index) => {
        if (isUngraded[index]) return question;
        // Without the flag, a second end of this attempt adds nothing for this answer.
        const { needToUpdateMainMasteryTracking, ...counted } = question;
        // `areResultsShown` asks for a reveal on all questions. In an attempt that goes on, the
        // same mark would turn open questions into given-up ones.
        return isComplete ? { ...counted, answerRevealed: true } : counted;
      }),
      ...(isComplete && { completedAt: now, ...(exam.mode === "test" && { testSubmittedAt: now }) }),
      updatedAt: now,
    };
  });
  return summary;
}

/**
 * Changes nothing that is stored: the caller puts the tree into the section.
 */
function takeIntoTopics(
  { questions }: PracticeExam,
  section: LearnPdfSection,
  topics: QuizTopics,
): { tree: TopicProgressNode; summary: ProgressUpdateSummary } {
  const now = currentTimeMs();
  /** All answers say how a topic stands. Those that earlier ends of this attempt have counted are not in `entry`. */
  const counts = new Map<string, { hasWrong: boolean; entry: QuizHistoryEntry }>();
  for (const [index, question] of questions.entries()) {
    const result = question.removedByCourseRule ? undefined : resultOf(question, index);
    if (result !== "right" && result !== "wrong") continue;
    // A question may lie on several topics, and counts in full for each.
    for (const { path } of topicsOfQuestion(question, topics)) {
      const count = counts.get(path) ?? { hasWrong: false, entry: { at: now, right: 0, wrong: 0 } };
      // Answers counted earlier matter here too: a topic with an old wrong answer and a new right
      // one remains "got_wrong".
      count.hasWrong ||= result === "wrong";
      if (question.needToUpdateMainMasteryTracking) count.entry[result]++;
      counts.set(path, count);
    }
  }
  const [improvedTopics, correctTopics, wrongTopics]: TopicResult[][] = [[], [], []];
  const tree = changeTopics(topicTreeOf(section), (before, path) => {
    const count = counts.get(path);
    if (!count) return before;
    const { entry, hasWrong } = count;
    // False when all answers to the topic were counted before. The topic then stays as it is, with
    // no empty entry in its history, but is still listed in the summary.
    const isNew = entry.right + entry.wrong > 0;
    const topic: TopicProgressNode = isNew
      ? {
          ...before,
          quiz_history: [...before.quiz_history, entry],
          quiz_mastery: hasWrong ? "got_wrong" : "got_right",
        }
      : before;
    const isImproved = isNew && before.quiz_mastery !== "got_right";
    // One wrong answer outweighs any number of right ones. Otherwise a topic counts as improved
    // only if something new came in and it wasn't "got_right" already.
    const list = hasWrong ? wrongTopics : isImproved ? improvedTopics : correctTopics;
    list!.push({ title: topic.title, masteryPercent: masteryPercentOf(topic) });
    return topic;
  });
  // Read from the new tree, so that topics mastered just now are included.
  const all = listTopics(tree);
  const summary = {
    improvedTopics: improvedTopics!,
    correctTopics: correctTopics!,
    wrongTopics: wrongTopics!,
    masteredTopicsInSection: all.filter(({ topic }) => topic.quiz_mastery === "got_right").length,
    totalTopicsInSection: all.length,
  };
  return { tree, summary };
}

/**
 * The numbers can simply be added, since each section is tallied once.
 */
const joined = (one: ProgressUpdateSummary, other: ProgressUpdateSummary): ProgressUpdateSummary => ({
  improvedTopics: [...one.improvedTopics, ...other.improvedTopics],
  correctTopics: [...one.correctTopics, ...other.correctTopics],
  wrongTopics: [...one.wrongTopics, ...other.wrongTopics],
  masteredTopicsInSection: one.masteredTopicsInSection + other.masteredTopicsInSection,
  totalTopicsInSection: one.totalTopicsInSection + other.totalTopicsInSection,
});

/**
 * Counted in history entries. An attempt that was ended twice with new answers each time has two
 * of them.
 */
const QUIZZES_THAT_COUNT = 3;

/** What was long ago says little. */
function masteryPercentOf({ quiz_history }: TopicProgressNode): number {
  // New entries are appended, so the last ones are the newest.
  const recent = (quiz_history as QuizHistoryEntry[]).slice(-QUIZZES_THAT_COUNT);
  const sum = (kind: "right" | "wrong") => recent.reduce((total, entry) => total + (entry[kind] ?? 0), 0);
  const all = sum("right") + sum("wrong");
  // Answers are pooled, not averaged by quiz: 1 right and 1 wrong, then 0 and 1, then 3 and 0 make
  // 4 of 6, or 67. A topic without answers gets 0 instead of a division by zero.
  return all === 0 ? 0 : Math.round((sum("right") / all) * 100);
}

/*
 * Sorts the answers of a finished quiz by topic and has the tutor's line on them written.
 * `recapTopics` gathers the questions below each topic and then judges the topic as a whole; its
 * result is what `writeSessionQuizRecap` lays out as text for the prompt. The judging waits until
 * all questions are gathered, because a later follow-up can make up for an earlier miss.
 */
import { z } from "zod";
import { silentAiErrors } from "#client/ai_calls/calls/ai_call_error.ts";
import { getLanguageSpecForConfiguredUserDataStoreLanguage } from "#client/ai_calls/calls/language_spec.ts";
import { parsePartialJson } from "#client/ai_calls/replies/partial_json.ts";
import { sharedName } from "#client/model/zib/shared_text.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { PracticeExam } from "#client/records/practice_exam.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { runLearningPrompt } from "../../plan/pipeline/learning_prompt.ts";
import type { ExamScore } from "../exam/exam_score.ts";
import { type QuizTopics, topicsOfQuestion } from "../exam/section_topics.ts";
import { plainQuestion } from "../questions/plain_question.ts";

/** How a topic went in one quiz. */
export interface RecapTopic {
  /** Its place among the topics of the section. */
  id: string;
  name: string;
  /**
   * False as well for a topic that was fixed on the follow-up, so the two are never both true.
   */
  missed: boolean;
  /** Missed first, and then right on the question that followed. */
  fixedOnFollowUp: boolean;
  questions: { text: string; isRight: boolean; isFollowUp: boolean }[];
}

const FEWEST_QUESTIONS = 3;

/** So few answers say nothing of a topic. */
export const isTooShortForRecap = ({ totalQuestions }: ExamScore): boolean => totalQuestions < FEWEST_QUESTIONS;

export function recapTopics({ questions }: PracticeExam, { results }: ExamScore, topics: QuizTopics): RecapTopic[] {
  const byPath = new Map<string, RecapTopic>();
  // `results` is matched to the questions by index, so both must be in the same order.
  for (const [index, question] of questions.entries()) {
    const result = results[index];
    // Any other result says neither that the topic is known nor that it isn't, and leaves no trace
    // in the recap.
    if (result !== "right" && result !== "wrong") continue;
    // A question on several topics counts for each of them.
    for (const { path, topic } of topicsOfQuestion(question, topics)) {
      // Keyed by path, so that topics with the same title stay apart.
      const recap = byPath.get(path) ?? {
        ...{ id: path, name: topic.title, missed: false, fixedOnFollowUp: false, questions: [] },
      };
      const isFollowUp = question.followUpOf !== undefined;
      recap.questions.push({ text: plainQuestion(question.question), isRight: result === "right", isFollowUp });
      byPath.set(path, recap);
    }
  }
  return [...byPath.values()].map((topic) => {
    const isMissed = topic.questions.some(({ isRight }) => !isRight);
    const followUps = topic.questions.filter(({ isFollowUp }) => isFollowUp);
    // The length is checked because `every` also holds for an empty list. Wrong and then right on
    // the follow-up counts as fixed; with two follow-ups, one of them wrong, the topic stays
    // missed.
    const fixedOnFollowUp = isMissed && followUps.length > 0 && followUps.every(({ isRight }) => isRight);
    return { ...topic, missed: isMissed && !fixedOnFollowUp, fixedOnFollowUp };
  });
}

/**
 * In characters, for each question in the prompt.
 */
const LONGEST_QUESTION = 600;
const recapReply = z.object({ line: z.string().trim().min(1) });

/** What the tutor says to a result. */
export async function writeSessionQuizRecap(
  source: ZibObject,
  score: string,
  topics: readonly RecapTopic[],
): Promise<string> {
  // A topic that was fixed goes in as mastered, although its list still has the wrong answer. The
  // mark for follow-ups shows how that came about.
  const blocks = topics.map(({ id, missed, questions }) =>
    [
      `${id} (${missed ? "missed" : "mastered"})`,
      ...questions.map(
        ({ isFollowUp, isRight, text }) =>
          `- ${isRight ? "right" : "wrong"}${isFollowUp ? " (follow-up)" : ""}: ${text.slice(0, LONGEST_QUESTION)}`,
      ),
    ].join("\n"),
  );
  const { output } = await runLearningPrompt(source, {
    promptName: "session_quiz_results_recap",
    promptVersion: 1,
    args: {
      ...{ materialTitle: sharedName(source), score, topics: blocks.join("\n\n") },
      languageSpec: Tracker.nonreactive(() => getLanguageSpecForConfiguredUserDataStoreLanguage()),
    },
    errorHandlers: { ...silentAiErrors, "input-length": "message" },
  });
  // Throws when the reply has no line or a blank one, so the caller must be ready for a rejection.
  return recapReply.parse(parsePartialJson(output)).line;
}

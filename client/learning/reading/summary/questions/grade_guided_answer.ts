/*
 * Grades what was typed as the answer to a guided question. A comparison with the known answers
 * comes first; if that fails a model is asked, in one of two ways depending on the source. A reply
 * without a grade is an error and not a wrong answer, so nobody is marked down for a failed call.
 * The calls get `silentAiErrors`, and the rejection is left for the caller to report.
 */
import { AiPromptBucket, isMcatLessonSource } from "#client/ai_calls/calls/ai_call.ts";
import { silentAiErrors } from "#client/ai_calls/calls/ai_call_error.ts";
import { getLanguageSpecForConfiguredUserDataStoreLanguage } from "#client/ai_calls/calls/language_spec.ts";
import { runAIPromptCallAsync } from "#client/ai_calls/calls/prompt_runner.ts";
import { parseGradeResult } from "#client/ai_calls/grading/grade_texts.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { type GuidedAnswer, type GuidedQuestion, isSameAnswer } from "./guided_questions.ts";

/** The words of the answer themselves need no model. Fails when nobody could grade it. */
export async function gradeGuidedAnswer(
  { question, answer, otherGoodAnswers = [], context = "" }: GuidedQuestion,
  typedAnswer: string,
  source: ZibObject,
): Promise<GuidedAnswer> {
  // The reference answer may be listed again among the others. The set keeps it once, and in first
  // place.
  const goodAnswers = [...new Set([answer, ...otherGoodAnswers])];
  if (goodAnswers.some((good) => isSameAnswer(good, typedAnswer)))
    return { typedAnswer, isRight: true, grade: "RIGHT" };
  if (isMcatLessonSource(source)) return gradeForCurriculum(question, goodAnswers, typedAnswer, source);
  const { output } = await runAIPromptCallAsync({
    promptName: "grade_answer",
    promptVersion: 1,
    args: {
      correct_answer: goodAnswers.join("\n"),
      student_answer: typedAnswer,
      previous_list_item_responses: "",
      following_list_item_responses: "",
      question,
      context,
      languageSpec: getLanguageSpecForConfiguredUserDataStoreLanguage(),
    },
    about: [source],
    aiArea: "Grading",
    errorHandlers: silentAiErrors,
  });
  const { grade, isRight = false } = parseGradeResult(output);
  if (!grade) throw new Error("The answer holds no grade.");
  // The model's own grade is narrowed to two values here, so a finer one is lost. The curriculum
  // route below keeps the grade as it came.
  return { typedAnswer, isRight, grade: isRight ? "RIGHT" : "WRONG_IDEA" };
}

/** The curriculum has two graders. Whichever is first with a grade counts. */
async function gradeForCurriculum(
  question: string,
  goodAnswers: readonly string[],
  typedAnswer: string,
  source: ZibObject,
): Promise<GuidedAnswer> {
  const args = { correct_answers: goodAnswers.join("\n"), student_answer: typedAnswer, question };
  const graders = ["interactive_tutor_grade_answer_mcat", "interactive_tutor_grade_answer_mcat_2"];
  // Both calls start at once. A reply without a grade has to throw, or it would win the race
  // against the other grader's usable one.
  const grades = graders.map(async (promptName) => {
    const { output } = await runAIPromptCallAsync({
      ...{ promptName, promptVersion: 1, args, about: [source], bucket: AiPromptBucket.MCAT },
      ...{ aiArea: "Grading", errorHandlers: silentAiErrors },
    });
    const { grade } = parseGradeResult(output);
    if (!grade) throw new Error("The answer holds no grade.");
    return { typedAnswer, isRight: grade.includes("RIGHT"), grade };
  });
  // `Promise.any` rejects only when both have failed, with an AggregateError around their errors.
  // The first grader's error is passed on in its place, because callers read the `type` of the
  // error itself.
  return Promise.any(grades).catch(({ errors }: AggregateError) => Promise.reject(errors[0]));
}

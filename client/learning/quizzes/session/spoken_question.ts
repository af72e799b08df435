import { type RefObject, useEffect, useRef } from "react";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { PracticeExamQuestion } from "#client/records/practice_exam.ts";
import { translate } from "#client/runtime/translate.ts";
import { readingAloud } from "#client/ui/needs.ts";
import { clozeOf } from "../questions/cloze_answer.ts";
import { gradeOfAnswer, type NormalizedExamQuestion } from "../questions/exam_questions.ts";
import { plainQuestion } from "../questions/plain_question.ts";

/** What a voice says of a question: the question with its options, and once the right answer is shown, that and the reasons. */
function spokenTextsOf(question: NormalizedExamQuestion, stored: PracticeExamQuestion): string[] {
  if (!stored.answerRevealed) {
    const cloze = clozeOf(stored);
    // What is asked for is a pause.
    if (cloze) return [cloze.texts.join(" … "), ...cloze.blanks.map(({ options }) => options.join(", "))];
    return [question.questionText, ...question.answers.map(({ text }) => text)].map(plainQuestion);
  }
  const { rightPart = "", wrongPart = "" } = gradeOfAnswer(stored) ?? {};
  const answer = question.sampleAnswer && translate("The right answer: {{answer}}", { answer: question.sampleAnswer });
  const reasons = [rightPart, wrongPart, answer, typeof stored.evidence === "string" ? stored.evidence : ""];
  return reasons.map(plainQuestion).filter(Boolean);
}

/** `asked` shows it, and there the words are marked while they are said. */
export function useSpokenQuestion(
  asked: RefObject<HTMLElement | null>,
  question: NormalizedExamQuestion,
  stored: PracticeExamQuestion,
  source: ZibObject | undefined,
) {
  const explained = useRef<{ questionId: string; texts: readonly string[] }>(undefined);
  const key = `quiz.${question.id}`;
  useEffect(() => () => readingAloud().stop(key), [key]);
  return {
    /** Further words that stand below it now. */
    addExplanation(texts: readonly string[]): void {
      explained.current = { texts, questionId: question.id };
    },
    async read(): Promise<void> {
      if (!source || !(await readingAloud().canRead())) return;
      const { questionId, texts = [] } = explained.current ?? {};
      readingAloud().read({
        key,
        about: [source],
        label: stored.answerRevealed ? translate("Answer") : translate("Question"),
        texts: [...spokenTextsOf(question, stored), ...(questionId === question.id ? texts : [])],
        // In this order they stand there only until the answer is shown.
        showIn: (index) =>
          stored.answerRevealed ? null : asked.current?.querySelectorAll("[role=group] .question-text")[index],
      });
    },
  };
}

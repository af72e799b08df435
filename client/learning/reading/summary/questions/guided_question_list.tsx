/*
 * Draws guided questions as an ordered list in which one at most is active. Answers are looked up
 * by the text of the question, which is also the React key, so the texts in one list have to
 * differ from each other.
 */
import type { ComponentProps, ReactElement } from "react";
import { GuidedAnswerQuestion } from "./guided_answer_question.tsx";
import { type AnswersByQuestion, type GuidedQuestion, nextUnfinishedIndex } from "./guided_questions.ts";

type QuestionProps = ComponentProps<typeof GuidedAnswerQuestion>;

interface GuidedQuestionListProps extends Pick<QuestionProps, "onAnswerSubmitted" | "onExplainRequested" | "source"> {
  questions: readonly GuidedQuestion[];
  answers: AnswersByQuestion;
  className?: string;
}

/** One after the other: the first that has no answer is asked. */
export function GuidedQuestionList({ answers, className, questions, ...rest }: GuidedQuestionListProps): ReactElement {
  // With all questions answered this is -1, which equals no index, so no item is active.
  const next = nextUnfinishedIndex(questions, answers);
  return (
    <ol className={className}>
      {questions.map((question, index) => (
        <GuidedAnswerQuestion
          key={question.question}
          questionInfo={question}
          index={index}
          isActive={index === next}
          storedAnswer={answers.get(question.question)}
          {...rest}
        />
      ))}
    </ol>
  );
}

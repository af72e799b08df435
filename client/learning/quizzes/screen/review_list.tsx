/*
 * Lists the answered questions as rows that open to show the student's answer next to the right
 * one. The list keeps which rows are open, so several can be open at once, while each row reads
 * the student's answer from the exam record. A question's own `index` is the link between
 * `questions`, `results` and `exam.questions`; its position in the filtered list means nothing.
 * From an open row the student can turn to the tutor or skip the topic, and both go through
 * callbacks of the parent.
 */
import { type ReactElement, useState } from "react";
import { DONT_KNOW_ANSWER_ID, type PracticeExam } from "#client/records/practice_exam.ts";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { useAsync } from "#client/ui/hooks/use_async.ts";
import { CheckIcon, ChevronRightIcon, CloseIcon, MinusIcon } from "#client/ui/icons/icons.ts";
import { ReplyView } from "#client/ui/markdown/reply_view.tsx";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import type { ExamScore } from "../exam/exam_score.ts";
import { findSource } from "../exam/exam_store.ts";
import { clozeChoicesOf, clozeOf } from "../questions/cloze_answer.ts";
import type { AnswerResult, NormalizedExamQuestion } from "../questions/exam_questions.ts";
import { plainQuestion } from "../questions/plain_question.ts";
import { QuestionText, StudentText } from "../questions/question_text.tsx";
import { summarizeQuestion } from "../questions/summarize_question.ts";
import { ClozeSentence } from "../skin/cloze_sentence.tsx";
import { NumberInPassage } from "../skin/question_list.tsx";
import { useTutorOf } from "./exam_hooks.tsx";
import { askTutor, askTutorToExplain } from "./question_context.ts";
import { OptionMark } from "./question_view.tsx";

interface QuestionReviewListProps {
  exam: PracticeExam;
  questions: readonly NormalizedExamQuestion[];
  /**
   * Read by the `index` of a question, so it must stay in the order of the exam's own questions.
   */
  results: ExamScore["results"];
  /** Nothing for a question that belongs to no topic. */
  topicTitleOf(index: number): string | undefined;
  /**
   * Called only once the student has confirmed.
   */
  onSkipTopic(index: number): void;
  onAskTutor(): void;
}

/** All that was answered, with what was right. */
export function QuestionReviewList({ questions, results, ...props }: QuestionReviewListProps): ReactElement | null {
  const [openIds, setOpenIds] = useState<ReadonlySet<string>>(new Set());
  const toggle = (id: string) => {
    // The set is copied because React compares state by identity and would not render again for
    // the same set. `delete` returns false when the id was not there, which means the row was
    // closed and is now to be opened.
    const others = new Set(openIds);
    if (!others.delete(id)) others.add(id);
    setOpenIds(others);
  };
  // Drops questions without a result and those still open, but keeps ungraded ones. The `!` on the
  // result passed to each row relies on this filter.
  const answered = questions.filter(({ index }) => results[index] && results[index] !== "open");
  if (answered.length === 0) return null;
  return (
    <section className="mt-8 border-t pt-6">
      <h2 className="mb-2 font-semibold text-ui">{translate("Question Review")}</h2>
      {answered.map((question) => (
        <ReviewedQuestion
          key={question.id}
          question={question}
          result={results[question.index]!}
          isOpen={openIds.has(question.id)}
          onToggle={() => toggle(question.id)}
          {...props}
        />
      ))}
    </section>
  );
}

interface ReviewedQuestionProps extends Omit<QuestionReviewListProps, "questions" | "results"> {
  question: NormalizedExamQuestion;
  result: AnswerResult;
  isOpen: boolean;
  onToggle(): void;
}

function ReviewedQuestion({ exam, question, result, isOpen, onToggle, ...props }: ReviewedQuestionProps): ReactElement {
  const { index } = question;
  // An answer that was never typed becomes an empty string, so it can be trimmed below and passed
  // to the tutor without further checks.
  const { freeResponseAnswer = "", selectedAnswerId } = exam.questions[index]!;
  const hasTutor = useTutorOf(exam.learnPdfZibId);
  const cloze = clozeOf(exam.questions[index]!);
  const topicTitle = props.topicTitleOf(index);
  const text = plainQuestion(question.questionText);
  // The row shows the plain text for as long as there is no summary, so its heading is never blank
  // while waiting, and it stays that way if the source is not found. The text is among the
  // dependencies, so a changed question gets a new summary.
  const summary = useAsync(async () => {
    const source = await findSource(exam.learnPdfZibId);
    return source && summarizeQuestion(source, text);
  }, [exam.learnPdfZibId, text]);
  // The inner `question` is the wording of the prompt and hides the exam question of the same
  // name. The empty title is there for the types, since the button is disabled without a topic.
  const skip = async () => {
    const question = translate("Skip “{{topic}}”? It won't be asked about any more.", { topic: topicTitle ?? "" });
    if (await confirmUser(question, { acceptButtonLabel: translate("Skip this topic") })) props.onSkipTopic(index);
  };
  // A cloze shows its sentence with the choices filled in, so the question text is not repeated
  // above it. In multiple choice the right option is marked even if it was not chosen, and a wrong
  // one only if it was: with A right and B chosen, A gets the right mark, B the wrong one and C
  // none. "Don't know" is told in a line of its own above the options. A free response of nothing
  // but spaces reads as no answer.
  return (
    <div>
      <button
        type="button"
        aria-expanded={isOpen}
        onClick={onToggle}
        className="flex h-10 w-full items-center gap-3 text-start text-base hover:zq-clr-background-tertiary"
      >
        <ResultMark result={result} />
        <span className="w-6 text-end text-sm zq-clr-content-secondary">{index + 1}</span>
        <span className={`min-w-0 flex-1 truncate ${isOpen ? "font-semibold" : ""}`}>
          <ReplyView isPlain inline>
            {summary ?? text}
          </ReplyView>
        </span>
        <NumberInPassage questionSet={exam.questions[index]!.questionSet} />
        {result === "ungraded" && <span className="text-sm zq-clr-content-secondary">{translate("Not graded")}</span>}
        <ChevronRightIcon size={16} className={`transition-transform ${isOpen ? "rotate-90" : "rtl:-scale-x-100"}`} />
      </button>
      {isOpen && (
        <div className="ms-[60px] pt-1 pb-5">
          {!cloze && (
            <QuestionText className="mb-3 text-base [&_img]:max-h-[250px]">{question.questionText}</QuestionText>
          )}
          {cloze ? (
            <ClozeSentence question={cloze} chosen={clozeChoicesOf(exam.questions[index]!)} isRevealed />
          ) : question.type === "multiple_choice" ? (
            <>
              {selectedAnswerId === DONT_KNOW_ANSWER_ID && (
                <p className="mb-1 text-ui zq-clr-content-secondary">{translate("Your answer: Don't know")}</p>
              )}
              {question.answers.map(({ id, isCorrect, text }) => (
                <div key={id} className="flex items-center gap-3 py-1.5 text-base">
                  <OptionMark mark={isCorrect ? "right" : id === selectedAnswerId ? "wrong" : "none"} />
                  <QuestionText isOption>{text}</QuestionText>
                </div>
              ))}
            </>
          ) : (
            <div className="flex flex-col gap-3">
              <div>
                <div className="font-medium text-ui zq-clr-content-secondary">{translate("Your answer")}</div>
                <StudentText>{freeResponseAnswer.trim() ? freeResponseAnswer : translate("No answer")}</StudentText>
              </div>
              <div>
                <div className="font-medium text-ui zq-clr-content-secondary">{translate("Correct answer")}</div>
                <QuestionText>{question.sampleAnswer}</QuestionText>
              </div>
            </div>
          )}
          <div className="mt-3 flex flex-wrap gap-2">
            {hasTutor && (
              <>
                <Button
                  size="small"
                  onClick={() => {
                    // The parent is told before the question goes out, as the chat may need the
                    // place of this screen.
                    props.onAskTutor();
                    askTutor(
                      question,
                      translate("Help me understand this question and guide me toward the right answer."),
                      freeResponseAnswer,
                    );
                  }}
                >
                  {translate("Ask Question")}
                </Button>
                <Button
                  size="small"
                  onClick={() => {
                    // Keeps the same order as the button above, but passes no wording of its own,
                    // just the question and the typed answer.
                    props.onAskTutor();
                    askTutorToExplain(question, freeResponseAnswer);
                  }}
                >
                  {translate("Show Explanation")}
                </Button>
              </>
            )}
            <Button size="small" disabled={!topicTitle} onClick={() => void skip()}>
              {translate("Skip this topic")}
            </Button>
          </div>
        </div>
      )}
    </div>
  );
}

/**
 * The mark is an icon without text, so it carries a label for screen readers, which the caller can
 * replace through `label`.
 */
export function ResultMark({ result, ...props }: { result: AnswerResult; label?: string }): ReactElement {
  // Whatever is neither right nor wrong falls to the last case, so an open question would be
  // labelled as not graded too.
  const [Icon, look, usualLabel] =
    result === "right"
      ? [CheckIcon, "zq-clr-background-success zq-clr-content-success", translate("Right")]
      : result === "wrong"
        ? [CloseIcon, "zq-clr-background-danger zq-clr-content-danger", translate("Wrong")]
        : [MinusIcon, "zq-clr-background-tertiary zq-clr-content-secondary", translate("Not graded")];
  return (
    <span
      role="img"
      aria-label={props.label ?? usualLabel}
      className={`grid size-5 shrink-0 place-items-center rounded-xs ${look}`}
    >
      <Icon size={12} />
    </span>
  );
}

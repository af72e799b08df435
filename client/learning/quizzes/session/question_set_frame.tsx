/*
 * Puts the shared passage of a question set, and for a case the stages before the current one,
 * around the question on screen. The passage and the order come from the stored questions, while
 * the texts of earlier stages come from the normalized ones, and `index` on these leads from one
 * to the other. A question outside any set is passed through with nothing around it.
 */
import type { ReactElement, ReactNode } from "react";
import { DONT_KNOW_ANSWER_ID, type PracticeExamQuestion } from "#client/records/practice_exam.ts";
import { translate } from "#client/runtime/translate.ts";
import { isQuestionAnswered } from "../exam/exam_progress.ts";
import { clozeChoicesOf, clozeOf } from "../questions/cloze_answer.ts";
import { type NormalizedExamQuestion, textOfSelectedAnswer } from "../questions/exam_questions.ts";
import { QuestionText } from "../questions/question_text.tsx";
import { MarkableText } from "../skin/markable_text.tsx";

interface QuestionSetFrameProps {
  questions: readonly NormalizedExamQuestion[];
  stored: readonly PracticeExamQuestion[];
  /**
   * A place in `stored`, not in `questions`.
   */
  index: number;
  /** As on the screens of real exams: the passage stands beside its question, and its words can be marked. */
  markedIn?: { passageId: string; mode: "study" | "test" };
  children: ReactNode;
}

/** Around a question on a passage or a case: what it is about, and the stages that were answered before. */
export function QuestionSetFrame({ children, index, markedIn, questions, stored }: QuestionSetFrameProps): ReactNode {
  const current = stored[index]!;
  const set = current.questionSet;
  if (!set) return children;
  // Looked up by `question.index`, because a place in `questions` need not be the same as one in
  // `stored`.
  const members = questions.filter((question) => stored[question.index]!.questionSet?.id === set.id);
  // One member may hold the passage for all, so the first that is found serves whichever question
  // is shown.
  const stimulus = members.map((question) => stored[question.index]!.questionSet!.stimulus).find(Boolean);
  // Chosen by position in the set: at position 2, those at 0 and 1 are shown. Other kinds of sets
  // show no earlier questions.
  const earlier =
    set.kind === "case" ? members.filter((each) => stored[each.index]!.questionSet!.position < set.position) : [];
  // Held back until the answer is revealed, since it would give the answer away. It is then marked
  // in the passage, where that can be marked, and also shown below the question.
  const evidence = current.answerRevealed && typeof current.evidence === "string" ? current.evidence : undefined;
  const about = (stimulus || earlier.length > 0) && (
    <div
      className={`mx-auto flex max-w-[720px] flex-col gap-4 px-13 pt-10 text-base ${markedIn ? "@min-[1000px]:sticky @min-[1000px]:top-12 @min-[1000px]:max-h-[calc(100vh-48px)] @min-[1000px]:w-1/2 @min-[1000px]:overflow-y-auto @min-[1000px]:pb-10" : ""}`}
    >
      {stimulus &&
        (markedIn ? (
          <MarkableText {...markedIn} evidence={evidence}>
            <QuestionText>{stimulus}</QuestionText>
          </MarkableText>
        ) : (
          <QuestionText>{stimulus}</QuestionText>
        ))}
      {earlier.map((question) => (
        <EarlierStage key={question.id} question={question} stored={stored[question.index]!} />
      ))}
    </div>
  );
  // Two columns need both a passage or earlier stages and `markedIn`. Without either, all stands
  // in one column.
  return (
    <div className={about && markedIn ? "@min-[1000px]:flex @min-[1000px]:items-start" : ""}>
      {about}
      <div className={about && markedIn ? "@min-[1000px]:w-1/2" : ""}>
        {children}
        {evidence && (
          <div className="mx-auto max-w-[720px] px-13 pb-10 text-md">
            <div className="font-medium text-ui zq-clr-content-secondary">{current.examSkill ?? translate("Why")}</div>
            <QuestionText>{evidence}</QuestionText>
          </div>
        )}
      </div>
    </div>
  );
}

function EarlierStage({ question, stored }: { question: NormalizedExamQuestion; stored: PracticeExamQuestion }) {
  return (
    <div>
      {stored.questionSet?.stage && <div className="font-semibold text-ui">{stored.questionSet.stage}</div>}
      <QuestionText>{question.questionText}</QuestionText>
      <div className="text-ui zq-clr-content-secondary">{textOfAnswer(question, stored)}</div>
    </div>
  );
}

/**
 * The order of the checks matters: a cloze is recognized before the type of the question is looked
 * at, and only what remains is read as a selected option.
 */
function textOfAnswer(question: NormalizedExamQuestion, stored: PracticeExamQuestion): ReactElement | string {
  // One that was revealed without an answer goes on, and ends below as not known.
  if (!isQuestionAnswered(stored) && !stored.answerRevealed) return translate("Not answered");
  const cloze = clozeOf(stored);
  // A blank without a choice gets index -1, which no option has, and shows as dots. With choices
  // for the first of two blanks only, the text is that option, a comma and "…".
  if (cloze) return cloze.blanks.map(({ options }, n) => options[clozeChoicesOf(stored)[n] ?? -1] ?? "…").join(", ");
  if (question.type === "free_response") return stored.freeResponseAnswer?.trim() || translate("I don’t know");
  if (!stored.selectedAnswerId || stored.selectedAnswerId === DONT_KNOW_ANSWER_ID) return translate("I don’t know");
  return <QuestionText isOption>{textOfSelectedAnswer(question.answers, stored.selectedAnswerId) ?? ""}</QuestionText>;
}

/*
 * Lists all questions of the tutor in the shared state, either in place or as the content of a
 * popup. Under the list come the ways on after reading, once no question is unfinished. Where
 * there is nothing to list, a notice tells whether the questions failed, are on their way or do
 * not exist.
 */
import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { AfterReading } from "../after_reading.tsx";
import { learnSummaryTutorSidebarState, type SummaryTutor } from "../summary_states.ts";
import { GuidedQuestionList } from "./guided_question_list.tsx";
import { nextUnfinishedIndex } from "./guided_questions.ts";

/** In the right sidebar: all questions about the summary on screen. */
export function TestYourKnowledge(): ReactElement | null {
  // Read reactively, so a new answer or a change of summary redraws the list, in the popup as
  // well.
  const tutor = useReactive(() => learnSummaryTutorSidebarState.get(), [], "learn_summary_tutor_sidebar_state");
  if (!tutor) return null;
  const { inputQuestions: questions, storedAnswersByQuestion: answers, source } = tutor;
  // Catches both undefined and an empty list, which NoQuestions tells apart.
  if (!questions?.length) return <NoQuestions tutor={tutor} />;
  const { onAnswerSubmitted, onExplainRequested, wayOn } = tutor;
  return (
    <div className="h-full overflow-auto p-6">
      <GuidedQuestionList {...{ questions, answers, source, onAnswerSubmitted, onExplainRequested }} />
      {nextUnfinishedIndex(questions, answers) < 0 && <AfterReading {...wayOn} />}
    </div>
  );
}

/** On a phone, over the summary. */
export function openQuestionSheet(): void {
  setPopupContent(<TestYourKnowledge />, { title: translate("Test your knowledge"), contentClassName: "p-0" });
}

export function NoQuestions({ tutor }: { tutor: SummaryTutor }): ReactElement {
  const { inputQuestions, onAskAgain } = tutor;
  // Comes before the other cases: when asking again is possible, the loading words would leave the
  // reader waiting without a button.
  if (onAskAgain) {
    return (
      <div role="alert" className="flex flex-col items-start gap-3 p-6 text-ui zq-clr-content-secondary">
        {translate("The questions could not be written.")}
        <Button onClick={onAskAgain}>{translate("Try Again")}</Button>
      </div>
    );
  }
  // Undefined means still loading, while an empty list means that loading ended without a
  // question.
  return (
    <p className="p-6 text-ui zq-clr-content-secondary" role="status">
      {!inputQuestions ? translate("Loading questions...") : translate("There are no questions for this section.")}
    </p>
  );
}

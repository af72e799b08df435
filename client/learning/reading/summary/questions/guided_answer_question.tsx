/*
 * Draws one question of a guided series: its number, its text and below that either a field or the
 * result. The answers belong to the parent. `AnswerField` has the text graded and hands the result
 * up, and the result view appears when it comes back down as `storedAnswer`. Revealing takes the
 * same way through `onExplainRequested`, with a blank answer graded as given away. The typed text
 * lives in a draft of its own until a grade has arrived.
 */
import { type KeyboardEvent, type ReactElement, type ReactNode, useEffect, useRef } from "react";
import type { AiCallError } from "#client/ai_calls/calls/ai_call_error.ts";
import { reportErrorToSentry } from "#client/diagnostics/error_reporter.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { isAiTutorEnabled } from "#client/settings/ai_features.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { Button, IconButton } from "#client/ui/controls/button.tsx";
import { Spinner } from "#client/ui/controls/spinner.tsx";
import { useAsyncAction } from "#client/ui/hooks/use_async.ts";
import { useKeptDraft } from "#client/ui/hooks/use_kept_draft.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { SendIcon } from "#client/ui/icons/icons.ts";
import { ReplyView } from "#client/ui/markdown/reply_view.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import { isPrivateReactive } from "../../../plan/pipeline/learning_prompt.ts";
import { explainInChat } from "../explain.ts";
import { gradeGuidedAnswer } from "./grade_guided_answer.ts";
import {
  GAVE_AWAY_ANSWER,
  type GuidedAnswer,
  type GuidedQuestion,
  type GuidedQuestionState,
  isSameAnswer,
  stateOfAnswer,
} from "./guided_questions.ts";

export interface GuidedAnswerProps {
  questionInfo: GuidedQuestion;
  /** From 0. */
  index: number;
  /** It is this one's turn. */
  isActive: boolean;
  /**
   * Missing until the question is answered or revealed. Its presence alone decides between field
   * and result.
   */
  storedAnswer?: GuidedAnswer;
  /** What the question is about. */
  source: ZibObject;
  /**
   * The receiver has to store the answer and pass it back as `storedAnswer`. Otherwise an empty
   * field returns after grading.
   */
  onAnswerSubmitted(question: GuidedQuestion, answer: GuidedAnswer): void;
  /** Also when the answer is only looked at. */
  onExplainRequested(question: GuidedQuestion, answer: GuidedAnswer): void;
}

/**
 * Shared by all questions, so a new failure replaces the message of the last one and a successful
 * grading takes it away.
 */
const GRADING_TOAST = "guided-learn-grading";

/**
 * Being a Record over the state type, this does not compile when a state is added without a look.
 */
const badgeLooks: Record<GuidedQuestionState, string> = {
  NOT_ANSWERED: "zq-clr-background-tertiary zq-clr-content-secondary",
  ANSWERED: "bg-(--success-soft) text-(--success)",
  WRONG: "bg-(--danger-soft) text-(--danger)",
  INCOMPLETE_ANSWER: "bg-(--warning-soft) text-(--warning)",
  [GAVE_AWAY_ANSWER]: "bg-(--warning-soft) text-(--warning)",
};

/** A question with a field for its answer, and then with what was right. */
export function GuidedAnswerQuestion(props: GuidedAnswerProps): ReactElement {
  const { questionInfo, index, isActive, storedAnswer } = props;
  const state = stateOfAnswer(storedAnswer);
  const isOpen = state === "NOT_ANSWERED";
  // The accent goes to the question whose turn it is, as long as it is open. After that the badge
  // shows the outcome, active or not.
  const badge = isOpen && isActive ? "bg-(--content-accent) zq-clr-content-on-accent" : badgeLooks[state];
  return (
    <li className="group/question grid grid-cols-[32px_minmax(0,1fr)] pb-6 text-base" data-question-state={state}>
      <span className={`mt-0.5 size-5 rounded-full text-center font-semibold text-xs leading-5! ${badge}`}>
        {translate("{{number, number}}", { number: index + 1 })}
      </span>
      <div className={`font-medium ${isOpen && !isActive ? "zq-clr-content-tertiary" : ""}`}>
        <ReplyView inline>{questionInfo.question}</ReplyView>
      </div>
      <div className="col-start-2">
        {storedAnswer ? (
          <GuidedAnswerResult {...props} answer={storedAnswer} state={state} />
        ) : (
          <AnswerField {...props} />
        )}
      </div>
    </li>
  );
}

function AnswerField(props: GuidedAnswerProps): ReactElement {
  const { questionInfo, index, isActive, source, onAnswerSubmitted, onExplainRequested } = props;
  // The draft is filed under the source and the words of the question, so a question that is
  // reworded starts without one.
  const [text, setText] = useKeptDraft(`guidedAnswer.${source._id}.${questionInfo.question}`);
  const field = useRef<HTMLTextAreaElement>(null);
  const grading = useAsyncAction(async () => {
    try {
      const answer = await gradeGuidedAnswer(questionInfo, text.trim(), source);
      toast.dismiss(GRADING_TOAST);
      onAnswerSubmitted(questionInfo, answer);
      // Cleared after the answer has been handed over. When grading fails this line is not
      // reached, and the text is still there for another try.
      setText("");
      void recordUsage("InteractiveTutorAnsweredQuestion");
    } catch (error) {
      reportErrorToSentry("Guided Learn answer grading failed", { tags: { type: (error as AiCallError).type } });
      // An error without a `type` falls through to the general message.
      const isOutOfCredits = (error as AiCallError).type === "out-of-ai-credits";
      toast.error(isOutOfCredits ? translate("Out of AI credits") : translate("Could not grade answer."), {
        id: GRADING_TOAST,
      });
    }
  });
  // Whoever has answered one goes on with the next. A page that has just opened takes the focus from nobody.
  useEffect(() => {
    // An answered question loses its field, and the browser then puts the focus back on the body.
    // If the reader has meanwhile focused something else, that keeps it.
    if (isActive && index > 0 && document.activeElement === document.body)
      field.current?.focus({ preventScroll: true });
  }, [isActive, index]);
  // With the field gone during grading, the same text cannot be sent twice. The return has to stay
  // below the hooks.
  if (grading.isLoading) {
    return (
      <div className="mt-2 flex items-start gap-2 rounded-sm border px-2.5 py-2 text-ui zq-clr-content-secondary">
        <span className="min-w-0 flex-1 whitespace-pre-wrap">{text.trim()}</span>
        <span role="status" aria-label={translate("Checking your answer")} className="mt-0.5 shrink-0">
          <Spinner size={16} />
        </span>
      </div>
    );
  }
  const isBlank = text.trim() === "";
  // Enter on a blank field does nothing. The button beside it offers to reveal the answer in that
  // case, and to send once there is text.
  const submit = () => !isBlank && void grading.run();
  // Nothing is graded and no chat is opened here: the parent is just told that the answer was
  // given away.
  const reveal = () => onExplainRequested(questionInfo, { typedAnswer: "", isRight: false, grade: GAVE_AWAY_ANSWER });
  const onKeyDown = (event: KeyboardEvent) => {
    // With Shift, Enter keeps its usual effect and makes a new line. During composition, as when
    // typing Japanese, it confirms the suggested word and must not send the answer.
    if (event.key !== "Enter" || event.shiftKey || event.nativeEvent.isComposing) return;
    event.preventDefault();
    submit();
  };
  // Where it is not this question's turn, the field is in the page but hidden until the pointer or
  // the focus is in the question.
  return (
    <div
      className={`mt-2 flex items-end gap-2 rounded-sm border py-1.5 ps-2.5 pe-1.5 text-ui zq-clr-border-strong focus-within:zq-clr-border-accent focus-within:shadow-[0_0_0_3px_var(--background-accent)] ${isActive ? "" : "hidden group-focus-within/question:flex group-hover/question:flex"}`}
    >
      <textarea
        ref={field}
        rows={1}
        value={text}
        placeholder={translate("Type Answer")}
        aria-label={translate("Answer to question {{number, number}}", { number: index + 1 })}
        className="field-sizing-content max-h-40 min-h-[26px] min-w-0 flex-1 resize-none bg-transparent py-1 outline-none"
        onChange={(event) => setText(event.target.value)}
        onKeyDown={onKeyDown}
      />
      {isBlank ? (
        <Button
          kind="quiet"
          size="small"
          className="opacity-0 focus-visible:opacity-100 group-hover/question:opacity-100"
          onClick={reveal}
        >
          {translate("Reveal")}
        </Button>
      ) : (
        <IconButton
          icon={SendIcon}
          size="small"
          label={translate("Send")}
          className="size-[26px]! bg-(--content-accent)! zq-clr-content-on-accent!"
          onClick={submit}
        />
      )}
    </div>
  );
}

interface ResultProps extends GuidedAnswerProps {
  answer: GuidedAnswer;
  state: GuidedQuestionState;
}

function GuidedAnswerResult({ questionInfo, answer, source, state, onExplainRequested }: ResultProps): ReactElement {
  // Reactive, so the button comes and goes when the tutor is switched on or off or the source
  // becomes private.
  const canExplain = useReactive(() => isAiTutorEnabled() && !isPrivateReactive(source), [source], "canExplain");
  const typed = answer.typedAnswer.trim();
  const explain = () => {
    // The parent hears of it first, with the stored answer unchanged, and then the chat is opened.
    onExplainRequested(questionInfo, answer);
    explainAnswer(questionInfo, typed);
  };
  const reference = <ReplyView inline>{questionInfo.answer}</ReplyView>;
  // Someone may be right with one of the other good answers, and then sees the reference as a
  // sample. If the typed text already counts as the reference, it is not shown a second time.
  if (state === "ANSWERED") {
    return (
      <>
        <AnswerRow label={translate("Correct")} look="text-(--success)">
          {typed}
        </AnswerRow>
        {!isSameAnswer(typed, questionInfo.answer) && (
          <AnswerRow label={translate("Sample Answer")} look="zq-clr-content-secondary">
            {reference}
          </AnswerRow>
        )}
      </>
    );
  }
  if (state === GAVE_AWAY_ANSWER) {
    return (
      <AnswerRow label={translate("Revealed Answer")} look="text-(--warning)">
        {reference}
      </AnswerRow>
    );
  }
  // Wrong and incomplete answers share this view and differ in their badge. Without typed text the
  // first row is left out and the correct answer stands alone.
  return (
    <>
      {typed && (
        <AnswerRow label={translate("Wrong")} look="text-(--danger)">
          {typed}
        </AnswerRow>
      )}
      <AnswerRow label={translate("Correct")} look="text-(--success)">
        {reference}
        {canExplain && (
          <Button size="small" className="-my-1 ms-auto" onClick={explain}>
            {translate("Explain")}
          </Button>
        )}
      </AnswerRow>
    </>
  );
}

function AnswerRow({ label, look, children }: { label: string; look: string; children: ReactNode }): ReactElement {
  return (
    <div className="mt-1 flex items-start gap-2 text-ui">
      <span className={`min-w-14 max-w-24 shrink-0 font-medium text-sm ${look}`}>{label}</span>
      <div className="flex min-w-0 flex-1 items-start gap-2">{children}</div>
    </div>
  );
}

function explainAnswer({ question, answer, otherGoodAnswers = [] }: GuidedQuestion, typedAnswer: string): void {
  // Blank answers would show up in the prompt as list points with nothing behind them.
  const goodAnswers = [answer, ...otherGoodAnswers].filter((each) => each.trim() !== "");
  // For the answer "ATP" with the other answer "adenosine triphosphate" and nothing typed, this
  // gives the question and a list of two points. The last entry is then an empty string, which the
  // filter below removes, so the prompt has no "My Answer" without words.
  const parts = [
    `Question: ${question}`,
    `Correct Answer:\n${goodAnswers.map((each) => `- ${each}`).join("\n")}`,
    typedAnswer && `My Answer: ${typedAnswer}`,
  ];
  explainInChat(
    parts.filter(Boolean).join("\n\n"),
    translate("Explain why the correct answer is right, and briefly explain where my answer was off."),
  );
}

/*
 * Puts a tutor below the questions of a guided quiz. One conversation lives for each examId: an
 * effect registers the quiz as a lesson, creates the conversation and ends both on cleanup. Its
 * tools and its current slide read the newest props through a ref, so moving to the next question
 * keeps the conversation. Phones get a bottom sheet and other screens a sticky bar, both built
 * from the same view, buttons and open state. Whether the question was submitted decides between a
 * hint and an explanation.
 */
import { type ReactElement, type ReactNode, useEffect, useState } from "react";
import { captureAIAgentContextSnapshot } from "#client/ai_agent/contexts/page_contexts.ts";
import { withQuote } from "#client/ai_agent/controller/quotes.ts";
import type { AboutNotes } from "#client/ai_calls/calls/may_use_ai.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { trackClick } from "#client/settings/usage/click_counts.ts";
import { Button, IconButton } from "#client/ui/controls/button.tsx";
import { useLatestRef } from "#client/ui/hooks/use_latest_ref.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { HintOutlineIcon, TextToSpeechIcon } from "#client/ui/icons/icons.ts";
import { GraduationCapMascot } from "#client/ui/mascot/graduation_cap_mascot.tsx";
import { BottomSheet } from "#client/ui/sheets/bottom_sheet.tsx";
import { Env } from "#libs/shared/env.ts";
import { useTools } from "../../../lessons/tools/use_tools.tsx";
import { TutorConversation } from "../../../lessons/tutor/conversation/tutor_conversation.ts";
import {
  LessonPhoneAskButton,
  TutorConversationView,
} from "../../../lessons/tutor/conversation/tutor_conversation_view.tsx";
import { type LessonTutorQuestion, registerInteractiveLessonTutor } from "../../../lessons/tutor/lesson_tutors.ts";
import { type QuizAtHand, quizTools } from "./quiz_tools.ts";

interface SessionQuizTutorProps {
  examId: string;
  source: ZibObject;
  question: LessonTutorQuestion;
  /** Counted from 1. */
  number: number;
  total: number;
  quiz: QuizAtHand;
  onReadAloud(): void;
  /**
   * Without it the button that ends the session is not drawn.
   */
  onEndSession?(): void;
}

/** Below the questions of a guided quiz: help with the one on screen, and somebody to ask. */
export function SessionQuizTutor(props: SessionQuizTutorProps): ReactElement | null {
  const { examId, question, onEndSession, onReadAloud } = props;
  // Holds the newest props for callbacks that outlive a render. Without it the slide and the tools
  // made in the effect would stay at the question that was on screen when the conversation began.
  const latest = useLatestRef(props);
  const [tutor, setTutor] = useState<TutorConversation>();
  const [isOpen, setOpen] = useState(false);
  const { menu, openTool } = useTools([question.question, question.correctAnswer, ...question.options]);
  useEffect(() => {
    // Shared by the registration and the conversation, and the start of each slide's id: for
    // examId "abc" the third question is "quiz:abc:3".
    const id = `quiz:${examId}`;
    const unregister = registerInteractiveLessonTutor(id, {
      // A getter, so the source is read at each access and not fixed at registration.
      get about(): AboutNotes {
        return [latest.current.source];
      },
      getCurrentSlide() {
        const { number, question, total } = latest.current;
        // The index passed on is the number counted from 1, not a position in an array.
        const place = { id: `${id}:${number}`, kind: "check", index: number, total };
        return { ...place, title: translate("Question"), markdown: question.question, questions: [question] };
      },
    });
    const begun = new TutorConversation({
      id,
      tools: quizTools(() => latest.current.quiz),
      async captureContext() {
        const captured = await captureAIAgentContextSnapshot();
        // Adds the quiz's tool set to those captured from the page instead of replacing them. A
        // snapshot without tool sets counts as an empty list.
        return { ...captured, tool_sets: [...(captured.tool_sets ?? []), "lesson.quiz"] };
      },
    });
    setTutor(begun);
    // Runs on unmount and when examId changes, so the old quiz does not stay registered beside the
    // new one.
    return () => {
      begun.dispose();
      unregister();
    };
  }, [examId, latest]);
  // What went wrong was about the question before.
  // biome-ignore lint/correctness/useExhaustiveDependencies: with each question
  useEffect(() => tutor?.notice.set(undefined), [tutor, question.question]);
  // The conversation is made in the effect, so the first render shows nothing. All hooks stand
  // above this return, because React needs them in the same order at each render.
  if (!tutor) return null;
  // The voice is stopped as well, or it would go on speaking from a view that is closed.
  const fold = () => {
    tutor.stopVoice();
    setOpen(false);
  };
  // Opens the view before asking, so that the reply is seen as it comes.
  const help = () => {
    setOpen(true);
    void helpWithQuestion(tutor, question);
  };
  const buttons = (
    <div className="flex items-center gap-2">
      <Button size="small" startEnhancer={HintOutlineIcon} onClick={help}>
        {question.submitted ? translate("Explain the answer") : translate("Hint")}
      </Button>
      <IconButton size="small" icon={TextToSpeechIcon} label={translate("Read aloud")} onClick={onReadAloud} />
      {menu}
      {onEndSession && (
        <Button
          size="small"
          kind="quiet"
          onClick={trackClick("activity", "SessionQuizTutor", "Session Quiz End Session", onEndSession)}
        >
          {translate("End session")}
        </Button>
      )}
    </div>
  );
  // On a phone the view gets no collapse button of its own; there the sheet's close handler calls
  // the same fold.
  const view = (
    <TutorConversationView
      tutor={tutor}
      placeholder={translate("Ask Zibby about this question")}
      onCollapse={Env.mobile.mode.isPhone ? undefined : fold}
    />
  );
  // Here the open tool sits inside the sheet, so unlike in the bar below it stays after the answer
  // was submitted.
  if (Env.mobile.mode.isPhone) {
    return (
      <PhoneSheet tutor={tutor} isAsked={isOpen} onAsk={() => setOpen(true)} onFold={fold}>
        {view}
        {openTool}
        {buttons}
      </PhoneSheet>
    );
  }
  return (
    <div className="sticky bottom-0 z-10 mx-auto flex w-full max-w-[720px] flex-col gap-2 px-4 pt-2 pb-3 zq-clr-background-secondary">
      {openTool && !question.submitted && (
        // Over the page, or the question that it is for would not be seen. After the answer it would cover "Next".
        <div className="absolute end-4 bottom-full w-80 max-w-[calc(100%-32px)] rounded-md shadow-50 @min-[1400px]:start-full @min-[1400px]:bottom-3">
          {openTool}
        </div>
      )}
      {isOpen && view}
      <div className="flex flex-wrap items-center justify-between gap-2">
        {isOpen ? (
          <span />
        ) : (
          <button
            type="button"
            className="flex h-9 items-center gap-2 rounded-full border ps-2 pe-4 font-medium text-ui zq-clr-background-elevated hover:zq-clr-border-strong"
            onClick={() => setOpen(true)}
          >
            <GraduationCapMascot size={24} decorative />
            {translate("Ask Zibby")}
          </button>
        )}
        {buttons}
      </div>
    </div>
  );
}

/**
 * Before submission the tutor is asked for a hint, afterwards for an explanation of the answer.
 */
function helpWithQuestion(tutor: TutorConversation, question: LessonTutorQuestion): Promise<unknown> {
  const { correctAnswer, explanation, options, question: text, studentAnswer, submitted } = question;
  if (submitted) return tutor.explainAnswer(question);
  // The right answer and the explanation go along with the hint request too, beside whatever the
  // student has tried so far.
  const request = { question: text, options, correctAnswer, explanation, studentAttempt: studentAnswer };
  return tutor.sendQuestionHint(request, withQuote(text, "The student asked for a hint for this question."));
}

interface PhoneSheetProps {
  tutor: TutorConversation;
  isAsked: boolean;
  onAsk(): void;
  onFold(): void;
  children: ReactNode;
}

/** It also comes by itself when the tutor talks, unless it was closed since. */
function PhoneSheet({ tutor, isAsked, onAsk, onFold, children }: PhoneSheetProps): ReactElement {
  // Any one of the three counts as talking: a voice, pending quick replies or a chat reply that is
  // still streaming.
  const isTalking = useReactive(
    () => tutor.isTalking() || tutor.quickReplies.get() > 0 || tutor.chat.state.get().isStreaming,
    [tutor],
    "sessionQuizTutor",
  );
  const [isDismissed, setDismissed] = useState(false);
  // Runs only when isTalking changes. A sheet closed in the middle of a reply therefore stays
  // closed until that talk has ended and another begins, which clears the dismissal.
  useEffect(() => {
    if (isTalking) setDismissed(false);
  }, [isTalking]);
  return (
    <div className="sticky bottom-3 z-10 flex justify-center">
      <LessonPhoneAskButton emphasized={isTalking} onClick={onAsk} />
      <BottomSheet
        open={isAsked || (isTalking && !isDismissed)}
        onClose={() => {
          // Both calls are needed. Folding clears isAsked, and the dismissal covers isTalking;
          // with only one of them the open condition could still hold and the sheet would not
          // close.
          onFold();
          setDismissed(true);
        }}
      >
        <div className="flex flex-col gap-2 p-3">{children}</div>
      </BottomSheet>
    </div>
  );
}

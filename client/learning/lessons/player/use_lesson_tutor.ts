/*
 * Ties one tutor conversation to the open lesson: it registers what the tutor can learn about the
 * screen, offers tools and a voice intent, and holds the narration while the conversation is open.
 * Registration, tools and intent read the current render through latest-refs, so turning a slide
 * doesn't rebuild them. The conversation is made at its first use, outlives closing, and is
 * disposed on unmount. `ask` and `toggle` both open it through `open`, which pauses the clock
 * first.
 */
import { useEffect, useRef, useState } from "react";
import type { AIAgentContextSnapshot } from "#client/ai_agent/contexts/context_text.ts";
import { captureAIAgentContextSnapshot } from "#client/ai_agent/contexts/page_contexts.ts";
import type { LessonSlide } from "#client/records/lessons/lesson.ts";
import { questionOf } from "#client/records/lessons/lesson_check.ts";
import type { LessonProgress } from "#client/records/lessons/lesson_zib.ts";
import { getCompletionKey, getLessonSlideKey } from "#client/records/lessons/slide_keys.ts";
import { useLatestRef } from "#client/ui/hooks/use_latest_ref.ts";
import { useVoiceIntents } from "#client/ui/registries/voice_intents.ts";
import { cardTestActivityKey, fieldsOfCard } from "../slides/card_fields.ts";
import { answerOf, checkActivityKey, studentAnswerOf } from "../slides/check_answers.ts";
import { TutorConversation } from "../tutor/conversation/tutor_conversation.ts";
import { getTutorScreenContext } from "../tutor/lesson_screen.ts";
import { type LessonTutorSlide, registerInteractiveLessonTutor } from "../tutor/lesson_tutors.ts";
import { makeResumeLessonIntent } from "../tutor/voice/resume_lesson.ts";
import type { NarrationClock } from "../whiteboard/narration_clock.ts";
import { type PlayerAround, useLessonInPlay } from "./lesson_in_play.tsx";
import { type LessonAtHand, lessonTools } from "./lesson_tools.ts";

interface LessonTutorParts
  extends Pick<LessonAtHand, "slides" | "index" | "select" | "skip" | "showBeside" | "insert">,
    Pick<PlayerAround, "answerField" | "board"> {
  /** What is being said. */
  clockInUse(): NarrationClock;
  onGoOn(): void;
}

/**
 * The tutor's conversation of the open lesson. It knows the slide on screen, and what is said to it may be an answer or "continue". It
 * begins when somebody opens it; the narration waits meanwhile.
 */
export function useLessonTutor(parts: LessonTutorParts) {
  const { slides, index, clockInUse, answerField, onGoOn } = parts;
  const { lessonKey, progress, source } = useLessonInPlay();
  const own = useRef<TutorConversation>(undefined);
  const [isOpen, setOpen] = useState(false);
  const paused = useRef<NarrationClock>(undefined);
  const getCurrentSlide = useLatestRef(() => describeForTutor(slides, index, progress));
  useEffect(
    () =>
      registerInteractiveLessonTutor(lessonKey, {
        about: [source.zib],
        getCurrentSlide: () => getCurrentSlide.current(),
        spokenWords: {
          // A self-judged field is withheld, so the tutor gets no open question for it.
          question: () => (answerField.current?.isSelfJudged ? undefined : answerField.current),
          checkAnswer: () => answerField.current?.check(),
        },
      }),
    [lessonKey, source, getCurrentSlide, answerField],
  );
  useEffect(
    () => () => {
      // The empty dependency list matters: turning a slide or closing the tutor must not end the
      // conversation, only unmounting does.
      own.current?.dispose();
      own.current = undefined;
    },
    [],
  );
  const goOn = useLatestRef(() => {
    const clock = clockInUse();
    // A paused narration is played on. In any other state, going on is left to the caller's
    // `onGoOn`.
    if (clock.state.getNonReactive().status === "paused") clock.play();
    else onGoOn();
  });
  // Kept in state so that the list stays the same object across renders, while the closure looks
  // up `goOn.current` at each call.
  const [intents] = useState(() => [makeResumeLessonIntent(() => goOn.current())]);
  useVoiceIntents("lesson", intents);

  // `answerField` and `board` must follow the spread: `parts` holds them as refs, and the tools
  // get what these point to at the time of the call.
  const atHand = useLatestRef((): LessonAtHand => {
    const slide = getCurrentSlide.current();
    const describeScreen = () => (slide ? getTutorScreenContext(slide) : "");
    return {
      ...parts,
      describeScreen,
      clock: clockInUse(),
      answerField: answerField.current,
      board: parts.board.current,
    };
  });
  const [tools] = useState(() => lessonTools(() => atHand.current()));
  const captureContext = async (): Promise<AIAgentContextSnapshot> => {
    const captured = await captureAIAgentContextSnapshot();
    const { tool_sets: sets = [] } = captured;
    // Without a board the captured tool sets go out unchanged.
    return { ...captured, tool_sets: atHand.current().board ? [...sets, "lesson.whiteboard"] : sets };
  };

  /** The same as long as the lesson is on screen, also while nobody looks at it. */
  const conversation = (): TutorConversation => {
    const requestState = { interactiveLessonId: lessonKey, fastTutor: true };
    // Assigned only while empty, so every caller shares one conversation until unmount.
    own.current ??= new TutorConversation({ id: lessonKey, keepsDraft: true, captureContext, requestState, tools });
    return own.current;
  };
  const open = (): TutorConversation => {
    if (isOpen) return conversation();
    const clock = clockInUse();
    // Remembers the clock only if it was playing. A narration that the student had already paused
    // stays so after the tutor closes.
    paused.current = clock.state.getNonReactive().status === "playing" ? clock : undefined;
    clock.pause();
    setOpen(true);
    // Fills `own` before the render that sees `isOpen` as true, where `tutor` is read from it.
    return conversation();
  };
  const close = () => {
    own.current?.stopVoice();
    // Another clock may be in use by now. The remembered one is then left alone, as it no longer
    // belongs to what is on screen.
    if (paused.current === clockInUse()) paused.current.play();
    setOpen(false);
  };
  return {
    tutor: isOpen ? own.current : undefined,
    conversation,
    toggle: () => void (isOpen ? close() : open()),
    ask: (question: (tutor: TutorConversation) => Promise<unknown>) => void question(open()),
  };
}

/**
 * A slide with a check yields that one question; otherwise each field of its card becomes one. An
 * index outside the slides gives undefined.
 */
function describeForTutor(
  slides: readonly LessonSlide[],
  index: number,
  { activityByKey, completedSlideKeys }: LessonProgress,
): LessonTutorSlide | undefined {
  const slide = slides[index] as LessonSlide | undefined;
  if (!slide) return undefined;
  const { check, inlineCardData, kind, markdown, title } = slide;
  const id = getLessonSlideKey(slide);
  const submitted = completedSlideKeys.includes(getCompletionKey(slide));
  const test = activityByKey[cardTestActivityKey(slide)] as
    | { results?: Record<string, { studentAnswer: string }> }
    | undefined;
  const asked = check
    ? [
        {
          ...{ active: true, question: questionOf(check), submitted, explanation: check.explanation },
          options: check.type === "multiple_choice" ? check.options : [],
          correctAnswer: answerOf(check),
          studentAnswer: studentAnswerOf(check, activityByKey[checkActivityKey(slide)]),
        },
      ]
    : fieldsOfCard(inlineCardData).map(({ id: fieldId, question, answer: correctAnswer }, i, fields) => {
        const result = test?.results?.[fieldId];
        // The first field without a result is the active one. With results for the first and third
        // of four fields, the second is active; the fourth isn't, because the second before it is
        // still open.
        const isNext = !result && fields.slice(0, i).every((before) => test?.results?.[before.id]);
        const { studentAnswer } = result ?? {};
        return { active: isNext, question, options: [], submitted: !!result, studentAnswer, correctAnswer };
      });
  // The tutor counts slides from 1, so index 0 of 12 becomes slide 1 of 12.
  return { id, title, kind, index: index + 1, total: slides.length, markdown, questions: asked };
}

import { createContext, type RefObject, useContext, useLayoutEffect } from "react";
import type { InteractiveLearnLesson, LessonSlide } from "#client/records/lessons/lesson.ts";
import type { LessonProgress } from "#client/records/lessons/lesson_zib.ts";
import { getCompletionKey } from "#client/records/lessons/slide_keys.ts";
import type { WhiteboardAction } from "#client/records/lessons/whiteboard_script.ts";
import type { LessonPdfPages } from "../page/lesson_pdf_pages.ts";
import type { LessonReviewAnswers } from "../review/review_answers.ts";
import type { LessonSource } from "../run/lesson_source.ts";
import type { TutorConversation } from "../tutor/conversation/tutor_conversation.ts";
import type { WhiteboardItemSummary } from "../whiteboard/lesson_whiteboard.ts";
import type { NarrationClock } from "../whiteboard/narration_clock.ts";
import type { LessonSessionStats } from "./session_stats.ts";

/** The lesson on screen, for everything inside it. */
export interface LessonInPlay {
  source: LessonSource;
  /** Names it to the backend. */
  lessonKey: string;
  pages: LessonPdfPages;
  /** Absent where no cards are kept. */
  reviews?: LessonReviewAnswers;
  lesson: InteractiveLearnLesson;
  /** Nothing more comes by itself. */
  isFinished: boolean;
  progress: LessonProgress;
  /** Shows at once, and resolves when it is written. */
  setProgress(change: (progress: LessonProgress) => LessonProgress): Promise<void>;
  stats: LessonSessionStats;
  /** Counts what the student does. `isRight` only for an answer. */
  noteActivity(activity?: { isRight?: boolean }): void;
  /** Asks the backend for more. Absent without one. */
  trigger?(name: string, args: unknown): Promise<unknown>;
  /** It leads back to who has opened it, and nowhere else. */
  isPartOfTour?: boolean;
}

export const LessonContext = createContext<LessonInPlay | undefined>(undefined);

export function useLessonInPlay(): LessonInPlay {
  const lesson = useContext(LessonContext);
  if (!lesson) throw new Error("This view belongs into a lesson.");
  return lesson;
}

/** What a view of a slide keeps: it is there again when the lesson is opened the next time. */
export function useActivity<State>(key: string, initial: State): [State, (next: State) => Promise<void>] {
  const { progress, setProgress } = useLessonInPlay();
  const state = (progress.activityByKey[key] as State | undefined) ?? initial;
  const set = (next: State) =>
    setProgress((before) => ({ ...before, activityByKey: { ...before.activityByKey, [key]: next } }));
  return [state, set];
}

/** Marks a slide as done. */
export function useCompletion(slide: LessonSlide): { isDone: boolean; complete(): void } {
  const { progress, setProgress } = useLessonInPlay();
  const key = getCompletionKey(slide);
  return { isDone: progress.completedSlideKeys.includes(key), complete: () => setProgress(withCompleted(key)) };
}

export const withCompleted =
  (key: string) =>
  (progress: LessonProgress): LessonProgress =>
    progress.completedSlideKeys.includes(key)
      ? progress
      : { ...progress, completedSlideKeys: [...progress.completedSlideKeys, key] };

/** What "Next" does first. Answers whether it was that, and the lesson stays where it is. */
type TakeNext = () => boolean;

/** The field in which an answer is written, for who says it. */
export interface AnswerFieldInUse {
  id: string;
  value: string;
  busy: boolean;
  /** Nobody else can judge it: the student is to say whether it is right. `check` leads there. */
  isSelfJudged?: boolean;
  change(text: string): void;
  check(): void;
}

/** The whiteboard, for a tutor that draws on it by itself. */
export interface BoardInUse {
  /** Answers false when what the action is about is not there. Rejects when it cannot be drawn. */
  draw(action: WhiteboardAction): Promise<boolean>;
  /** What stands on the present column. */
  items(): readonly WhiteboardItemSummary[];
  /** All columns, for the model. */
  describe(): string;
  /** Counted from 1. Without a number the camera follows the tutor. Answers false when there is no such column. */
  lookAt(column?: number): boolean;
}

/** What a slide does with the bars around it. */
export interface PlayerAround {
  takeNext: RefObject<TakeNext | undefined>;
  answerField: RefObject<AnswerFieldInUse | undefined>;
  board: RefObject<BoardInUse | undefined>;
  /** What is said on a page to read. Whoever else speaks pauses it. */
  videoClock: RefObject<NarrationClock | undefined>;
  /** Where the student's own words stand. Null until it is there. */
  wordsPlace: HTMLElement | null;
  /** The same as a press on "Next", for who says it. */
  goOn(): void;
  /** Leaves the slide on screen for that of a block. */
  goOnTo(blockId: string): void;
  /** Takes slides up again that were left out. */
  restore(slideKeys: readonly string[]): void;
  /** What was given to each question of the lesson so far. */
  hints: Map<string, readonly string[]>;
  /** Opens the tutor's conversation and has it answer. Absent without a tutor. */
  askTutor?(ask: (tutor: TutorConversation) => Promise<unknown>): void;
  /** The same conversation, which stays as it is: open or not. */
  conversation?(): TutorConversation;
}

/** Nothing around a slide that is shown by itself. */
export const PlayerContext = createContext<PlayerAround | undefined>(undefined);
export const usePlayer = (): PlayerAround | undefined => useContext(PlayerContext);

/** For the slide on screen: a press on "Next" may first lead through its questions. */
export function useTakeNext(isActive: boolean, takeNext: TakeNext): void {
  const current = usePlayer()?.takeNext;
  useLayoutEffect(() => {
    if (!isActive || !current) return;
    current.current = takeNext;
    return () => {
      if (current.current === takeNext) current.current = undefined;
    };
  });
}

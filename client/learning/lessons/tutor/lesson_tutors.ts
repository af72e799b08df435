import type { AboutNotes } from "#client/ai_calls/calls/may_use_ai.ts";
import type { SpokenWordTargets } from "./voice/transcript_routing.ts";

/** A question on a slide. */
export interface LessonTutorQuestion {
  /** The student is at it. */
  active: boolean;
  question: string;
  options: readonly string[];
  submitted: boolean;
  answerRevealed?: boolean;
  studentAnswer?: string;
  correctAnswer?: string;
  explanation?: string;
}

/** The slide on screen. */
export interface LessonTutorSlide {
  id: string;
  title: string;
  kind?: string;
  /** Counted from 1. */
  index: number;
  total: number;
  markdown: string;
  questions: readonly LessonTutorQuestion[];
}

/** What an open lesson tells its tutor. */
export interface InteractiveLessonTutor {
  /** Notes whose words are in it. Nothing of private ones is sent. */
  about: AboutNotes;
  getCurrentSlide(): LessonTutorSlide | undefined;
  /** Fields that take spoken words, while the student is at them. */
  spokenWords?: SpokenWordTargets;
}

const tutors = new Map<string, InteractiveLessonTutor>();

/** Answers what takes it away again. */
export function registerInteractiveLessonTutor(lessonId: string, tutor: InteractiveLessonTutor): () => void {
  tutors.set(lessonId, tutor);
  return () => {
    if (tutors.get(lessonId) === tutor) tutors.delete(lessonId);
  };
}

export const getInteractiveLessonTutor = (lessonId: string): InteractiveLessonTutor | undefined => tutors.get(lessonId);

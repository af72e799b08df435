import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { GradeWord } from "#client/records/grades.ts";

export interface TutorRating {
  /** What the tutor says to it. */
  word: string;
  /** Does nothing once the user has graded in another way. */
  apply(): void;
}

/** What became of the answer: one entry for each thing that the card asks for. */
export interface TutorResult {
  lines: readonly {
    correct: string;
    typed: string;
    verdict: "match" | "match-typos" | "mismatch";
    /** What an AI says of it. */
    ai?: { choice: string; remark?: string };
  }[];
  /** It was to judge what differs, and did not. */
  aiGradeUnavailable: boolean;
}

/** The card on screen, as practice gives it to the tutor. */
export interface TutorCard {
  zib: ZibObject;
  cardId: string;
  question: string;
  hint: string;
  answer: string;
  answerLineCount: number;
  /** Not where the answer has a private line, or names a private note: what is typed or said for it may say the same. */
  isAnswerShared: boolean;
  /** Whether words can be compared with the answer. */
  isComparable: boolean;
  revealed: boolean;
  forgotScreen: boolean;
  studentAnswer?: string;
  comparisonMode: string;
  result?: TutorResult;
  /** Checks it as what was typed. */
  submit(texts: readonly string[]): void;
  /** Nothing before the answer is shown. Without a word it takes the grade that stands out. */
  rate(word?: GradeWord): TutorRating | "pick-a-grade" | undefined;
  /** For whoever only wants to see the next thing. */
  goOn(): void;
  /** Reads the side that is shown. Nothing when that has no words. */
  readAloud?(): void;
}

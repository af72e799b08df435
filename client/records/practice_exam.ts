/** A quiz on a source: its questions, how it was asked for, and what has been answered. One stored record each. */
export interface PracticeExam {
  examName: string;
  /** A question's index is its identity: questions are appended, never moved or taken out. */
  questions: PracticeExamQuestion[];
  /** The document that holds the record. */
  learnPdfZibId: string;
  /** That of a section, or one of the reserved ids below. */
  learnPdfSectionId: string;
  generationOptions: QuizGenerationOptions;
  generationStatus: "streaming" | "completed" | "failed";
  /** Why no question was written, in the user's words. */
  generationError?: string;
  /** How many questions its outline calls for, by an estimate. Only where nobody has chosen a number. */
  expectedQuestionCount?: number;
  /** A text that somebody has given, until its questions are written. */
  sourceText?: string;
  /** The run at the backend that writes the questions, to ask for it again after a restart. */
  pipelineRunId?: string;
  /** "curriculum": taken over from the curriculum to whose lesson the source belongs. */
  quizType?: string;
  mode?: "study" | "test";
  currentQuestionIndex: number;
  returnTo?: { routeName: string; params: Record<string, string> };
  attempt?: ExamAttemptRecord;
  /** When the last attempt ended. The first answer of a new one removes it. */
  completedAt?: number;
  testSubmittedAt?: number;
  updatedAt: number;
  /** The topics that a quiz on unfinished topics covers. */
  topicsUsed?: unknown[];
  savedStudyDeckMetadata?: { studyDeckId: string; source?: string };
  /** Taken over from a file with questions: it counts for no section. */
  fromQuestionPdf?: boolean;
  /** The file of questions on passages that it was taken over from, as it stands now. */
  questionSetJson?: string;
  /** Of the outline on which the questions were written, by the number of the bullet. */
  bulletKeysByNumber?: Record<string, string>;
  sourcePageNumbersByBulletNumber?: Record<string, number[]>;
  sourceSectionIdByBulletNumber?: Record<string, string>;
}

/** Whoever writes an answer names the attempt it belongs to: one that comes too late is dropped. */
export interface ExamAttemptRecord {
  number: number;
  /** A mock exam has a time limit. */
  kind: "study" | "test" | "mock";
  limitMs?: number;
}

/** What a writer of questions gives. */
export interface GeneratedQuizQuestion {
  type: "multiple_choice" | "free_response";
  /** Markdown. */
  question: string;
  correct_answer?: string;
  wrong_answers?: string[];
  sample_answer?: string;
  /** Which bullets of the outline it covers, from 1. Absent where nobody has looked yet. */
  outlineBulletNumbers?: number[];
  /** Questions on one passage or case. */
  questionSet?: QuestionSetPlace;
  /** Shown only once the answer is. */
  evidence?: unknown;
  examSkill?: string;
  /** The answer of a question in a format of its exam, such as a grid. */
  examAnswer?: unknown;
  /** Only developers have it stored. */
  developmentDebugMetadata?: QuestionCheckRecord;
}

/** How the question came through the checks. */
export interface QuestionCheckRecord {
  finalClassification: string;
  didRunAddContextPrompt: boolean;
  promptTraces: readonly { promptName: string; classification?: string; reasoning?: string; output: string }[];
}

export interface PracticeExamQuestion extends GeneratedQuizQuestion {
  /** On a follow-up: the index of the question it follows. */
  followUpOf?: number;
  /** Never shown again, nor are its follow-ups. */
  removedByCourseRule?: boolean;
  courseRuleReplacement?: boolean;
  savedStudyDeckBuiltInQuestionId?: string;
  /** In the file that it was taken over from. */
  bankQuestionId?: string;

  /** `a-<index>-correct`, `a-<index>-wrong-<n>` or `DONT_KNOW_ANSWER_ID`. */
  selectedAnswerId?: string;
  /** As typed. */
  freeResponseAnswer?: string;
  /** The right answer is shown, and this one can't change any more. */
  answerRevealed?: boolean;
  /** When that happened first. */
  answerFinalizedAt?: number;
  /** A stage of a case that the user has left in a test. */
  answerLocked?: boolean;
  examResponse?: unknown;
  freeResponseGrade?: FreeResponseGrade;
  /** The topics of the section don't know of this answer yet. */
  needToUpdateMainMasteryTracking?: boolean;
}

export interface QuestionSetPlace {
  id: string;
  kind?: string;
  position: number;
  /** The name of a stage of a case. */
  stage?: string;
  /** What all questions of the set are about. */
  stimulus?: string;
}

export interface FreeResponseGrade {
  /** The answer that was graded. The grade is that of another answer as soon as the words differ. */
  studentAnswer: string;
  isRight: boolean;
  grade: string;
  feedback: string;
  rightPart: string;
  wrongPart: string;
}

export const DONT_KNOW_ANSWER_ID = "__dont_know__";
/** In place of a section's id, for a quiz on the whole document. */
export const PRACTICE_QUIZ_ALL_SECTION_ID = "__practice_quiz_all__";
/** In place of a section's id, for an exam that was written from a text. */
export const AI_PRACTICE_EXAM_SECTION_ID = "__ai_practice_exam__";

export const questionSetStructures = ["single", "passage_sets", "case_sets", "shared_sets"] as const;
export type QuestionSetStructure = (typeof questionSetStructures)[number];

export type PresetExamStyle = "usmle_single" | "mcat_passage_set" | "case_set_unfolding";
export type ExamStyle =
  | { kind: "preset"; preset: PresetExamStyle }
  | { kind: "custom"; title: string; setStructure: QuestionSetStructure; styleGuide?: string };

export type QuizQuestionType = GeneratedQuizQuestion["type"];

/** How a quiz is asked for. All fields are optional; `normalizeQuizGenerationOptions` gives the form that is stored. */
export interface QuizGenerationOptions {
  questionTypes?: QuizQuestionType[];
  difficulty?: "easy_recall" | "hard_exam";
  questionStyles?: string[];
  examStyle?: ExamStyle;
  examQuestionFormats?: string[];
  examDifficulty?: "easier" | "harder";
  examSkin?: unknown;
  examExampleZibIds?: string[];
  examExampleText?: string;
  simpleEnglish?: boolean;
  excludePdfImages?: boolean;
  questionCountMode?: "full" | "extensive" | "exact_number";
  selectedQuestionCount?: number;
  coverage?: "all_topics" | "unfinished_only";
  topicFocusText?: string;
}

/**
 * What is kept about a source that somebody learns from: a PDF above all, also a web page, a recording or typed notes. The
 * plan and the person's own state stand in fields of the source; sections and quizzes lie on hidden children of it.
 */

const learnPdfSourceClassifications = [
  "LECTURE_NOTES",
  "TEXTBOOK",
  "LECTURE_SLIDES",
  "EXAM_STUDY_GUIDE",
  "PRACTICE_EXAM",
  "PAST_EXAM",
  "HOMEWORK",
  "LIST_OF_LECTURES",
  "GENERIC_SYLLABUS",
  "EXISTING_MULTIPLE_CHOICE_QUIZ",
  "EXISTING_FLASHCARDS",
  "NONSENSE",
  "UNCLEAR",
] as const;
export type LearnPdfSourceClassification = (typeof learnPdfSourceClassifications)[number];

/** Offsets count words of the source's text. */
export interface LearnPdfChapter {
  chapterIndex: number;
  title: string;
  partTitle?: string;
  startWordOffset: number;
  endWordOffset: number;
  dontWantToLearn?: boolean;
  /** In the language of the person. */
  displayTitle?: string;
  partDisplayTitle?: string;
}

/** What the person has done with the source as a whole. */
export interface LearnPdfUserState {
  zibId: string;
  sectionOrder: string[];
  updatedAt: number;
  lastTimeUpdatedMasteryTrackingForFlashcards?: number;
  /** How well its content was known before: "not_learned" to "know_well". */
  contentFamiliarity?: string;
  lastOpenedSectionId?: string;
  askedToRateCommunityV2StudyDeck?: boolean;
  sharedLearningOutlineToClass?: boolean;
  sharedLearningOutlineClassId?: string;
  pendingSharedLearningOutlineClassId?: string;
  declinedSharedLearningOutlinePrompt?: boolean;
  studySyllabusAnyway?: boolean;
  openedQuestionPdfQuizTab?: boolean;
  /** What was mastered in a plan that has been made anew since. */
  carriedBulletMastery?: CarriedBulletMastery[];
}

/** Whatever counts as the same bullet in another outline has the same key. */
export interface CarriedBulletMastery {
  key: string;
  quiz_mastery?: TopicMastery;
  flashcard_mastery?: TopicMastery;
}

/** The plan: everything but the sections themselves. */
export interface LearnPdfGeneration {
  classification?: LearnPdfSourceClassification;
  /** The state of the source's text from which the classification was made. */
  classificationSourceRevision?: string;
  generatedAt?: number;
  consumedWordCount?: number;
  totalWordCount?: number;
  chapters?: LearnPdfChapter[];
  parts?: unknown;
  /** How far each chapter has sections, in words of the source, by its index. */
  chapterProgress?: Record<string, number>;
  sourceDocumentLastGenerationState?: Record<string, unknown>;
  /** The plan was asked for anew: what the backend has answered before doesn't count. */
  bypassAiCacheAfterRegeneration?: boolean;
  skipImportanceFilter?: boolean;
  outlineHadNoContent?: boolean;
  sectionOrder: string[];
  updatedAt?: number;
}

/** All three fields of the source read together. */
export type LearnPdfState = LearnPdfUserState & Omit<LearnPdfGeneration, "updatedAt">;

export type TopicMastery = "not_practiced" | "got_right" | "got_wrong";

/** Where it was decided that a topic is left out. What isn't known here is a lesson. */
export interface SkippedTopicRecord {
  source: "quiz" | "oral" | "sheet" | "goals" | "lesson";
  createdAt?: number;
  /** Of a place for which it holds as a whole. */
  savedOn?: string;
}

/** Topics are named by their place: "1", and "1.2" below it. The root has no title. */
export interface TopicProgressNode {
  title: string;
  subtopics: TopicProgressNode[];
  quiz_mastery: TopicMastery;
  flashcard_mastery: TopicMastery;
  quiz_history: unknown[];
  skipped: boolean;
  skippedAs?: SkippedTopicRecord;
  didRead: boolean;
}

export interface LearnPdfKeyTopic {
  term: string;
  definition: string;
}

export interface LearnPdfSectionProgress {
  hasLearned: boolean;
  didQuiz: boolean;
  didFlashcards: boolean;
  didOpenRead: boolean;
}

/** Of a section that nobody has learnt from yet. */
export const notBegun: Readonly<LearnPdfSectionProgress> = {
  hasLearned: false,
  didQuiz: false,
  didFlashcards: false,
  didOpenRead: false,
};

/** An answer to a question of the tutor beside the section's summary. */
export interface InteractiveTutorAnswer {
  question: string;
  typedAnswer: string;
  isRight: boolean;
  grade?: unknown;
  updatedAt: number;
}

export interface LearnPdfSection {
  sectionId: string;
  title: string;
  /** Numbers of the headings of the first level that it covers. They go on from one run to the next. */
  includedH1Sections: number[];
  /** Headings ("# ") and bullets ("- "), a line each. */
  outlineText: string[];
  /** The same with the lines that name pages. */
  outlineTextWithPages: string[];
  headers: string[];
  pageNumbers?: number[];
  /** Notes whose cards the section covers. */
  sourceZibIds?: string[];
  chapterIndex?: number;
  dontWantToLearn?: boolean;
  progress: LearnPdfSectionProgress;
  flashcardsDocZibId?: string;
  keyTopics?: LearnPdfKeyTopic[];
  /** The last answer named no topic. A call that failed leaves no mark. */
  keyTopicsExtractionFailed?: boolean;
  topicProgressTree?: TopicProgressNode;
  hasUserSelectedTopics?: boolean;
  summaryNeedsRefreshCompact?: boolean;
  summaryNeedsRefreshDetailed?: boolean;
  /** Cards that were judged less useful when the section's cards were written. */
  storedPrunedFlashcards?: { badNotExtremelyUsefulCards?: unknown[]; badDoesntNeedMemoryCards?: unknown[] };
  promptPipelineCache?: { sourceSummaryInput?: string };
  /** By answer key, which is the section's id or that with chosen topics, then by question. */
  interactiveTutorAnswers?: Record<string, Record<string, InteractiveTutorAnswer>>;
  generatedAt?: number;
  /** Of two copies of one section the later one counts. */
  updatedAt?: number;
}

/** Dots join the names of a field path, so a stored key has none. */
export const escapeLearnPdfSectionKey = (sectionId: string): string =>
  sectionId.replaceAll("%", "%25").replaceAll(".", "%2E");

/** Where a section stands that was found in a wrong place. */
export const movedLearnPdfSectionKey = (sectionId: string): string => `${escapeLearnPdfSectionKey(sectionId)}%moved`;

/** Where in the words of the source the run began that made the section. Its id begins with that. */
export function startWordOffsetOfSection(sectionId: string): number | undefined {
  const digits = /^(\d+)-/.exec(sectionId)?.[1];
  return digits === undefined ? undefined : Number(digits);
}

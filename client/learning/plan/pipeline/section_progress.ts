import type { LearnPdfChapter, LearnPdfSection, LearnPdfState } from "#client/records/learning_source.ts";
import { areAllTopicsSkipped, listTopics, type TopicEntry, topicTreeOf } from "../state/topic_tree.ts";

export type RecommendedActivity = "read" | "flashcards" | "quiz" | undefined;

export interface QuizOfSection {
  practiceExamId: string;
  finishedQuestions: number;
  totalQuestions: number;
}

export interface ProgressFacts {
  /** Cards of the section that are due. Nothing while nobody knows. */
  dueCount?: number;
  /** The quiz that counts for it. */
  quiz?: QuizOfSection;
  /** The person practises flashcards at all. */
  hasFlashcardFeatures: boolean;
}

export interface SectionProgress {
  /** Those that are practised. */
  topics: readonly TopicEntry[];
  masteredCount: number;
  /** From 0 to 100. */
  percent: number;
  /** Topics that were answered wrongly, and not read since. */
  topicsToRepeat: readonly TopicEntry[];
  areAllTopicsSkipped: boolean;
  /** Nothing can be done with the section. */
  isLeftOut: boolean;
  hasQuizProgress: boolean;
  isQuizBegun: boolean;
  isQuizFinished: boolean;
  areFlashcardsDone: boolean;
  recommended: RecommendedActivity;
}

/** How far somebody has come in a section, and what comes next: reading, then its cards, then a quiz. */
export function progressOfSection(section: LearnPdfSection, facts: ProgressFacts): SectionProgress {
  const tree = topicTreeOf(section);
  const topics = listTopics(tree);
  const isEvery = (field: "quiz_mastery" | "flashcard_mastery") =>
    topics.every(({ topic }) => topic[field] === "got_right");
  const mastered = topics.filter(({ topic }) => topic.quiz_mastery === "got_right");
  const wrong = topics.filter(({ topic }) => topic.quiz_mastery === "got_wrong");
  const { dueCount = 0, quiz, hasFlashcardFeatures } = facts;
  const isQuizBegun = !!quiz && quiz.finishedQuestions > 0 && quiz.totalQuestions > quiz.finishedQuestions;
  const isQuizFinished = isEvery("quiz_mastery") && !isQuizBegun;
  const areFlashcardsDone = isEvery("flashcard_mastery") && dueCount === 0;
  const areTopicsSkipped = areAllTopicsSkipped(tree);
  const isLeftOut = areTopicsSkipped || !!section.dontWantToLearn;
  const next = !section.progress.didOpenRead
    ? "read"
    : hasFlashcardFeatures && !areFlashcardsDone
      ? "flashcards"
      : isQuizFinished
        ? undefined
        : "quiz";
  return {
    topics,
    masteredCount: mastered.length,
    percent: topics.length === 0 ? 0 : (100 * mastered.length) / topics.length,
    topicsToRepeat: wrong.every(({ topic }) => topic.didRead) ? [] : wrong,
    areAllTopicsSkipped: areTopicsSkipped,
    isLeftOut,
    hasQuizProgress: topics.some(({ topic }) => topic.quiz_mastery !== "not_practiced"),
    isQuizBegun,
    isQuizFinished,
    areFlashcardsDone,
    recommended: isLeftOut ? undefined : next,
  };
}

export interface AnalyzedWords {
  totalWordCount: number;
  consumedWordCount: number;
  existingSectionCount: number;
  /** What stands before the first section. */
  frontMatterWordCount?: number;
}

const WORDS_OF_SO_MANY_SECTIONS = 15_000;

/** How many sections the rest of a source will bring, if it goes on as it began. */
export function estimateMoreSections({
  totalWordCount,
  consumedWordCount,
  existingSectionCount,
  frontMatterWordCount = 0,
}: AnalyzedWords): number {
  if (totalWordCount <= consumedWordCount || existingSectionCount === 0) return 0;
  const analyzed = consumedWordCount - frontMatterWordCount;
  const rate = existingSectionCount / (analyzed > 0 ? analyzed : WORDS_OF_SO_MANY_SECTIONS);
  return Math.max(1, Math.ceil((totalWordCount - consumedWordCount) * rate));
}

type WorkedThrough = Pick<LearnPdfState, "chapters" | "chapterProgress" | "consumedWordCount" | "totalWordCount">;

/** As many as are expected of what no run has come to yet. None when all that is wanted has sections. */
export function countSectionsLeft(state: WorkedThrough, existingSectionCount: number): number {
  const { chapters = [], chapterProgress = {}, consumedWordCount = 0, totalWordCount = 0 } = state;
  const wordsLeftIn = ({ chapterIndex, dontWantToLearn, endWordOffset, startWordOffset }: LearnPdfChapter) =>
    dontWantToLearn ? 0 : Math.max(0, endWordOffset - (chapterProgress[chapterIndex] ?? startWordOffset));
  const wordsLeft =
    chapters.length > 0
      ? chapters.reduce((sum, chapter) => sum + wordsLeftIn(chapter), 0)
      : totalWordCount - consumedWordCount;
  return estimateMoreSections({
    ...{ consumedWordCount, existingSectionCount },
    totalWordCount: consumedWordCount + wordsLeft,
    frontMatterWordCount: chapters[0]?.startWordOffset,
  });
}

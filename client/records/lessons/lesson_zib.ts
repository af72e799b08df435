/*
 * What a lesson keeps on notes: its own note, below the source, has the lesson and how far the student is; the cards that were made
 * from it have a mark.
 */

/** To what the note of a lesson belongs. */
export interface LessonSource {
  sectionId: string;
  /** Whose progress counts. Each new lesson of the section is a generation. */
  activeGenerationId?: string;
}

/** One fact of the progress. Each has an entry of its own, so that two devices lose nothing. */
export interface LessonProgressEntry {
  /** JSON; null once it is taken back. */
  v: string | null;
  /** The beginning of the generation's id. Absent for what belongs to the section. */
  g?: string;
}

/** A slide that the tutor has made for this student. */
export interface AddedLessonSlide {
  id: string;
  /** The key of the slide behind which it stands. */
  behind: string;
  title: string;
  markdown: string;
  madeAt: number;
}

/** How far a student is in one generation of a lesson. */
export interface LessonProgress {
  ended: boolean;
  /** See `getCompletionKey` and `getReadSlideKey`. */
  completedSlideKeys: readonly string[];
  skippedSlideIds: readonly string[];
  addedSlides: readonly AddedLessonSlide[];
  /** The slide that was shown last. */
  position?: { slideId: string };
  /** Whether the cards of an idea are kept, where somebody has chosen. */
  makeCardsByIdeaId: Readonly<Record<string, boolean>>;
  /** What was answered or opened on a slide, as its view keeps it. */
  activityByKey: Readonly<Record<string, unknown>>;
}

export const noLessonProgress: LessonProgress = {
  ended: false,
  completedSlideKeys: [],
  skippedSlideIds: [],
  addedSlides: [],
  makeCardsByIdeaId: {},
  activityByKey: {},
};

/** Marks a note that a lesson has made. */
export interface SavedLessonCard {
  sectionId: string;
  /** Which part of the lesson it is. The same part is never saved twice. */
  nodeId: string;
  /** Set last: without it the note may be half there. */
  complete?: boolean;
  /** The note stands for several questions, which are its children. */
  cluster?: boolean;
  /** Of the note with all below it, as it was made. Another one means that somebody has edited it. */
  generatedContentHash?: string;
  /** A card that was made before the lesson, and that the lesson's own takes the place of. */
  retiredQuickCard?: boolean;
}

/** All questions of the set-up, in the order in which they are asked. The events are stored with the usage of the application. */
export const examSchedulerSlides = [
  { key: "welcome", event: "ViewedWelcomeSlide", label: "Welcome" },
  { key: "content", event: "ViewedContentSlide", label: "Content" },
  { key: "content-select", event: "ViewedContentSelectSlide", label: "Content Selection" },
  { key: "content-lectures", event: "ViewedContentLecturesSlide", label: "Lecture Selection" },
  { key: "deck-name", event: "ViewedDeckNameSlide", label: "Deck Name" },
  { key: "exam-date", event: "ViewedExamDateSlide", label: "Exam Date" },
  { key: "folder-exam-name", event: "ViewedFolderExamNameSlide", label: "Folder Exam Name" },
  { key: "still-learning", event: "ViewedStillLearningSlide", label: "Still Learning" },
  { key: "learning-schedule-type", event: "ViewedLearningScheduleTypeSlide", label: "Learning Schedule Type" },
  { key: "new-content-amount", event: "ViewedNewContentAmountSlide", label: "New Content Amount" },
  { key: "existing-cards", event: "ViewedExistingCardsSlide", label: "Existing Cards" },
  { key: "learning-finish-date", event: "ViewedLearningFinishDateSlide", label: "Learning Finish Date" },
  { key: "learning-content-upload", event: "ViewedLearningContentUploadSlide", label: "Learning Content Upload" },
  {
    key: "learning-available-content",
    event: "ViewedLearningAvailableContentSlide",
    label: "Learning Available Content",
  },
  { key: "learning-schedule-preview", event: "ViewedLearningSchedulePreviewSlide", label: "Learning Schedule Preview" },
  { key: "how-it-works", event: "ViewedHowItWorksSlide", label: "How It Works" },
  { key: "catch-up", event: "ViewedCatchUpSlide", label: "Catch Up" },
  { key: "high-retention", event: "ViewedExamSchedulerHighRetentionSlide", label: "High Retention" },
  { key: "retrievability", event: "ViewedRetrievabilitySlide", label: "Retrievability" },
  { key: "daily-goal", event: "ViewedDailyGoalSlide", label: "Daily Goal" },
  { key: "daily-goal-preview", event: "ViewedDailyGoalPreviewSlide", label: "Daily Goal Preview" },
  { key: "study-days", event: "ViewedStudyDaysSlide", label: "Study Days" },
  { key: "mastery", event: "ViewedMasterySlide", label: "Mastery" },
  { key: "progress", event: "ViewedProgressSlide", label: "Progress" },
  { key: "stays-on-track", event: "ViewedStaysOnTrackSlide", label: "Stays On Track" },
  { key: "confirm", event: "ViewedConfirmSlide", label: "Confirm" },
] as const;

/**
 * The union of the literal keys in the table, so a new row there adds a member here by itself. It
 * depends on the table's `as const`: without it `key` would widen to `string`, and a mistyped key
 * would compile in calls such as `edit`. A new key does not force a view to be written, because
 * `SlideViews` is a `Partial` record.
 */
export type ExamSlide = (typeof examSchedulerSlides)[number]["key"];

/**
 * Walks the table from the top and gives back the whole row, so `slideOf("mastery")` has the event
 * "ViewedMasterySlide" and the label "Mastery". The `!` holds because `ExamSlide` is derived from
 * this same table, so a typed key has its row. A key that comes in as a plain string and is cast
 * would get undefined at run time, with no complaint from the compiler.
 */
export const slideOf = (key: ExamSlide) => examSchedulerSlides.find((slide) => slide.key === key)!;

import type { ComponentType } from "react";
import { service } from "#libs/shared/service.ts";

/* Screens of features that a build may be without. Others need no slot: routes lead to them by name, where `router.has` them. */

interface SourceSection {
  knowledgeBaseId: string;
  zibId: string;
  sectionId: string;
}

interface OralExam {
  knowledgeBaseId: string;
  sources: readonly string[];
  sectionId?: string;
  setupParams: Readonly<Record<string, string>>;
}

/** Pages for learning. The address of one that is missing leads nowhere, as below. Fill what you bring before the first screen. */
// Filled in client/start/feature_places/lesson_places.ts
// Filled in client/start/feature_places/quiz_place.ts
// Filled in client/start/feature_places/tutor_places.ts
// Filled in client/start/page_services.ts
export const learningScreens = service<{
  NextHomePage?: ComponentType;
  NextCoursePage?: ComponentType<{ zibId: string; eventId?: string; scheduleDate?: string }>;
  LearningExamPage?: ComponentType<{ examId: string }>;
  AiTutorPage?: ComponentType;
  StartLearningSessionPage?: ComponentType;
  LearningSessionPage?: ComponentType;
  FeynmanPdfSectionPage?: ComponentType<SourceSection>;
  InteractiveLearnPage?: ComponentType<SourceSection>;
  /** Where a lesson has its own controls in the window's bar. */
  LessonBarPlace?: ComponentType;
  OralExamPage?: ComponentType<OralExam>;
  /** The question of a quiz that a letter has asked. */
  openStudyEmailQuestionFromEmail?(
    learnPdfZibId: string,
    quizId: string,
    questionIndex: number,
    answerIndex: number,
  ): Promise<void>;
}>("learningScreens", {});

/** Pages of the MCAT curriculum. The address of one that is missing says so. */
// Filled in client/start/feature_places/lesson_places.ts
export const curriculumScreens = service<{
  MCATScheduleConfigurePage?: ComponentType<{ immediatelyJumpToSection?: string }>;
  /** Those of the page above to which a link can jump. */
  scheduleSections?: readonly string[];
  MCATChapterQBankPage?: ComponentType<{ chapterId: string }>;
  MCATChapterPretestPage?: ComponentType<{ chapterId: string }>;
  MCATAdminLesson?: ComponentType<{ lessonId: string }>;
  MCATAdminPanelLessonEditor?: ComponentType<{ lessonId: string }>;
  MCATModeratorToolingOverride?: ComponentType<{ pipelineCacheId: string; resourceId?: string }>;
  findLesson?(lessonId: string): Promise<{ open(): Promise<void> } | undefined>;
}>("curriculumScreens", {});

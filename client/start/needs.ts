import type { ComponentType } from "react";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { service } from "#libs/shared/service.ts";

/*
 * What the frame asks of features that a build may be without. `startup/page_services.ts` fills these slots. A feature's
 * screens need none: the frame leads to them by the names of their routes, where `router.has` them.
 */

/** Learning from a source, such as a PDF file or a drawing. All readers are reactive. */
// Filled in client/start/feature_places/course_tools.ts
// Filled in client/start/feature_places/learning_place.ts
// Filled in client/start/feature_places/summary_place.ts
export const learning = service<{
  /** It takes the whole width of the window. */
  isInLearningSession(): boolean;
  /** Whether the tutor in the right sidebar can teach what is open. */
  canTeachThis(): boolean;
  /** What opens the notes of the source's summary in a pane, when it has one. */
  notesOfSummary(source: ZibObject): ((paneId: string) => Promise<void>) | undefined;
}>("learning", {
  isInLearningSession: () => false,
  canTeachThis: () => false,
  notesOfSummary: () => undefined,
});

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

export interface InstalledPlugin {
  /** Reactive. */
  isActivated(): boolean;
  uninstall(): Promise<void>;
}

// Filled in client/start/feature_places/plugin_places.ts
export const plugins = service<{
  /** Reactive. */
  installed(pluginId: string): InstalledPlugin | undefined;
}>("plugins", { installed: () => undefined });

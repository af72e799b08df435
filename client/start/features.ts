/*
 * Runs the providers one after another, synchronously, to fill the shared registries that screens
 * and commands read later. From feature_places it calls two directly, the learning tools and the
 * tutor; the others there are not called from here. Some providers build on entries registered
 * before them, so the sequence is part of the behaviour and not just a list.
 */
import { provideAdmin } from "#client/admin/provide_admin.ts";
import { provideAi } from "#client/ai/provide_ai.ts";
import { provideAiAgent } from "#client/ai_agent/provide_ai_agent.ts";
import { provideAudio } from "#client/audio/provide_audio.ts";
import { provideCalendar } from "#client/calendar/provide_calendar.ts";
import { provideCommunity } from "#client/community/provide_community.ts";
import { provideCourses } from "#client/courses/provide_courses.ts";
import { provideDrawing } from "#client/drawing/provide_drawing.ts";
import { provideImages } from "#client/editor/images/provide_images.ts";
import { provideLineAi } from "#client/editor/line/provide_line_ai.ts";
import { provideQueryBuilder } from "#client/editor/query_builder/provide_query_builder.ts";
import { provideTables } from "#client/editor/tables/provide_tables.ts";
import { provideExams } from "#client/exams/provide_exams.ts";
import { provideGraphView } from "#client/graph_view/provide_graph_view.ts";
import { provideImportExport } from "#client/import_export/provide_import_export.ts";
import { provideLearning } from "#client/learning/provide_learning.ts";
import { provideQuizzes } from "#client/learning/quizzes/provide_quizzes.ts";
import { provideSummary } from "#client/learning/reading/summary/provide_summary.ts";
import { lendPageTitlesToWorker } from "#client/model/upgrades/needs.ts";
import { provideOnboarding } from "#client/onboarding/provide_onboarding.ts";
import { provideAccount } from "#client/pages/account/provide_account.ts";
import { provideClipper } from "#client/pages/clipper/provide_clipper.ts";
import { provideSettings } from "#client/pages/settings/provide_settings.ts";
import { provideTodos } from "#client/pages/todos/provide_todos.ts";
import { providePlugins } from "#client/plugins/provide_plugins.ts";
import { provideEmbeddedQueues } from "#client/queue/practice_screens/embedded/provide_embedded_queues.ts";
import { provideAiGrading } from "#client/queue/provide_ai_grading.ts";
import { provideSchedules } from "#client/queue/schedules/provide_schedules.ts";
import { provideReader } from "#client/reader/provide_reader.ts";
import { provideSupport } from "#client/support/provide_support.ts";
import { provideLearningTools } from "./feature_places/learning_tools.ts";
import { provideTutorPlaces } from "./feature_places/tutor_places.ts";

/**
 * Where features enter what they bring: commands, settings, views. One line each, `provide<Feature>()` from the feature's
 * folder. It runs before the first screen, so what a feature needs for its work loads when that is asked for. Tests call it
 * without a page.
 */
export function provideFeatures(): void {
  // None of these calls is guarded: if one throws, those after it do not run and their features
  // are absent.
  provideLineAi();
  provideAi();
  provideAiAgent();
  provideAiGrading();
  provideAccount();
  provideClipper();
  provideSettings();
  provideTodos();
  provideImportExport();
  provideDrawing();
  provideAudio();
  provideGraphView();
  provideQueryBuilder();
  provideTables();
  provideImages();
  provideExams();
  provideSchedules();
  provideEmbeddedQueues();
  provideCalendar();
  provideCourses();
  provideCommunity();
  providePlugins();
  provideReader();
  // Comes before provideTutorPlaces, which copies the current learningScreens into what it
  // registers.
  provideLearning();
  provideSummary();
  provideQuizzes();
  provideSupport();
  provideLearningTools();
  // Spreads the current learningScreens and queueTutor and adds its own entries. A provider placed
  // after it that sets one of these services has to spread in the same way, or the tutor's entries
  // are lost.
  provideTutorPlaces();
  provideOnboarding();
  provideAdmin();
  // Hands over a function and not the titles. The module that finds them loads at the first
  // request, and later requests reuse it. As the function is async, a failed import reaches the
  // one who asked as a rejected promise and does not disturb the start.
  lendPageTitlesToWorker({
    titleOf: async (address) => (await import("#client/editor/references/page_titles.ts")).titleOfPage(address),
  });
}

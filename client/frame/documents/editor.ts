/*
 * Puts what the editor needs in place with one call and passes on the components that show
 * documents, so that one import gives a caller both. In this module nothing is provided on import:
 * provideEditor has to run before other code asks for these services. It first runs the providers
 * of the start-up folder, then those of the outline and the commands, then translates the prompts,
 * and at the end registers the service for left documents.
 */
import { translatePrompts } from "#client/editor/menus/prompts.ts";
import { provideOutline } from "#client/editor/outline/provide_outline.ts";
import { provideCommands } from "#client/editor/provide_commands.ts";
import { leftDocuments } from "#client/finder/needs.ts";
import { provide } from "#libs/shared/service.ts";
import { provideAgentPlace } from "../startup/agent_place.ts";
import { provideCourseTools } from "../startup/course_tools.ts";
import { provideDeveloperTools } from "../startup/developer_tools.ts";
import { provideExamScreens } from "../startup/exam_screens.ts";
import { provideFeatures } from "../startup/features.ts";
import { provideLearningPlace } from "../startup/learning_place.ts";
import { providePluginPlaces } from "../startup/plugin_places.ts";
import { provideReaderPanes } from "../startup/reader_panes.ts";
import { provideRecorderPlace } from "../startup/recorder_place.ts";
import { provideSummaryPlace } from "../startup/summary_place.ts";
import { leftDocumentIds } from "./left_places.ts";

export { MultipleWindows } from "../panes/multiple_windows.tsx";
export { DocumentActions } from "./document_actions.tsx";
export { DocumentView } from "./document_view.tsx";

/** All that draws and edits lines, and what features bring, behind one import: the first script stays small. */
export function provideEditor(): void {
  // These calls run one after another and none is awaited, so an exception in one keeps those
  // after it from running.
  provideFeatures();
  provideExamScreens();
  provideReaderPanes();
  provideCourseTools();
  provideDeveloperTools();
  providePluginPlaces();
  provideRecorderPlace();
  provideLearningPlace();
  provideSummaryPlace();
  provideAgentPlace();
  provideOutline();
  provideCommands();
  translatePrompts();
  provide(leftDocuments, { ids: leftDocumentIds });
}

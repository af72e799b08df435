/*
 * Fills the service slots that the outline editor and the features around it read from, so that
 * their callers need not import what answers them. provideEditor runs the feature providers one
 * after another, then adds the outline, its document icons, the commands and the translated
 * prompts. The last two services tell other features which documents were left and which one is on
 * screen.
 */
import { translatePrompts } from "#client/editor/menus/prompts.ts";
import { outlineAdditions } from "#client/editor/outline/needs.ts";
import { provideOutline } from "#client/editor/outline/provide_outline.ts";
import { provideCommands } from "#client/editor/provide_commands.ts";
import { leftDocuments } from "#client/finder/needs.ts";
import { documentOnScreen } from "#client/import_export/needs.ts";
import { leftDocumentIds } from "#client/window/documents/left_places.ts";
import { openDocumentIds } from "#client/window/tabs/window_tabs.ts";
import { provide } from "#libs/shared/service.ts";
import { isShowingDocuments, provideAgentPlace } from "./feature_places/agent_place.ts";
import { provideCardPlaces } from "./feature_places/card_places.ts";
import { provideCourseTools } from "./feature_places/course_tools.ts";
import { provideDeveloperTools } from "./feature_places/developer_tools.ts";
import { provideExamScreens } from "./feature_places/exam_screens.ts";
import { provideLearningPlace } from "./feature_places/learning_place.ts";
import { providePluginPlaces } from "./feature_places/plugin_places.ts";
import { provideReaderPanes } from "./feature_places/reader_panes.ts";
import { provideRecorderPlace } from "./feature_places/recorder_place.ts";
import { provideSummaryPlace } from "./feature_places/summary_place.ts";
import { provideFeatures } from "./features.ts";

export { DocumentActions } from "#client/window/documents/document_actions.tsx";
export { DocumentView } from "#client/window/documents/document_view.tsx";
export { MultipleWindows } from "#client/window/documents/multiple_windows.tsx";

/** All that draws and edits lines, and what features bring, behind one import: the first script stays small. */
export function provideEditor(): void {
  // Order matters among these calls: some providers, those for courses and the chat among them,
  // spread the current value of a service into the new one, so what should be kept has to be in
  // place before they run.
  provideFeatures();
  provideExamScreens();
  provideReaderPanes();
  provideCardPlaces();
  provideCourseTools();
  provideDeveloperTools();
  providePluginPlaces();
  provideRecorderPlace();
  provideLearningPlace();
  provideSummaryPlace();
  provideAgentPlace();
  provideOutline();
  // The icons' module is imported only when this function is called with an outline.
  outlineAdditions.add(
    async (outline) => new (await import("#client/window/documents/document_icons.ts")).DocumentIcons(outline),
  );
  provideCommands();
  translatePrompts();
  provide(leftDocuments, { ids: leftDocumentIds });
  // Tabs can stay open while another page is shown, so the first open document counts only on a
  // document route; elsewhere the answer is undefined.
  provide(documentOnScreen, { id: () => (isShowingDocuments() ? openDocumentIds()[0] : undefined) });
}

import { recorderPlace } from "#client/audio/needs.ts";
import { recorderDocumentId } from "#client/audio/recording_on_screen.ts";
import { provideRecorderOnPhone } from "#client/pages/phone/recorder_on_phone.ts";
import { translate } from "#client/runtime/translate.ts";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import { folderQuestions, inlineRecorder } from "#client/ui/needs.ts";
import {
  closeRightSidebar,
  openedRightSidebarTab,
  openRightSidebar,
  RightSidebarTabId,
  registerRightSidebarTab,
} from "#client/ui/registries/right_sidebar_tabs.ts";
import { Env } from "#libs/shared/env.ts";
import { provide } from "#libs/shared/service.ts";
import { courseOnScreen } from "./course_tools.ts";

/** In pixels. In a smaller window the notes need all of it, and the recording has its small bar until somebody wants more. */
const ROOM_FOR_RECORDER = 1000;

const loadTab = () => import("#client/audio/recorder_screens/record_tab.tsx");

/** The recorder stands beside the notes and never over them. */
export function provideRecorderPlace(): void {
  provideFolderQuestion();
  provide(inlineRecorder, { View: lazyComponent(async () => (await loadTab()).InlineRecordTab) });
  if (Env.mobile.mode.isPhone) provideRecorderOnPhone();
  else provideRecorderInSidebar();
}

function provideRecorderInSidebar(): void {
  const { Recorder } = RightSidebarTabId;
  const forget = () => recorderDocumentId.set(undefined);
  registerRightSidebarTab({
    id: Recorder,
    title: () => translate("Recording"),
    isListed: () => recorderDocumentId.get() !== undefined,
    Heading: lazyComponent(async () => (await loadTab()).RecordingStatus, null),
    View: lazyComponent(async () => (await loadTab()).SideRecorder),
    Actions: lazyComponent(async () => (await loadTab()).RecorderActions, null),
    onClose: forget,
  });
  provide(recorderPlace, {
    open: () => openRightSidebar(Recorder),
    courseOnScreen,
    hasRoom: () => innerWidth >= ROOM_FOR_RECORDER || openedRightSidebarTab()?.id === Recorder,
    close() {
      if (openedRightSidebarTab()?.id === Recorder) closeRightSidebar();
      forget();
    },
  });
}

function provideFolderQuestion(): void {
  provide(folderQuestions, {
    ...folderQuestions(),
    ofRecording: async (question) =>
      (await import("#client/pages/phone/add_to_folder.tsx")).openAddRecordingToFolderPopup(question),
    ofFiles: async (question) =>
      (await import("#client/pages/phone/add_to_folder.tsx")).openFolderOfFilesPopup(question),
  });
}

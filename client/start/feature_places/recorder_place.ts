/*
 * Registers the recorder and the services that tie recordings to sources, with their heavier code
 * behind dynamic imports. On a phone the recorder's place is provided elsewhere; otherwise it is a
 * tab of the right sidebar. That tab is listed while recorderDocumentId has a value, so clearing
 * this shared state is what takes the recorder away.
 */
import { pdfWords, recorderPlace, slidePages, transcriptHighlights } from "#client/audio/needs.ts";
import { recorderDocumentId } from "#client/audio/recording_on_screen.ts";
import { runningRecording } from "#client/import_export/needs.ts";
import { provideRecorderOnPhone } from "#client/pages/phone/recorder_on_phone.ts";
import { documentRecorder, linkedRecordings } from "#client/reader/needs.ts";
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
import { panes } from "#client/window/tabs/window_tabs.ts";
import { Env } from "#libs/shared/env.ts";
import { provide } from "#libs/shared/service.ts";
import { courseOnScreen } from "./course_tools.ts";

/** In pixels. In a smaller window the notes need all of it, and the recording has its small bar until somebody wants more. */
const ROOM_FOR_RECORDER = 1000;

/**
 * Four components use this loader. The module is evaluated once, and later imports get the same
 * instance.
 */
const loadTab = () => import("#client/audio/recorder_screens/record_tab.tsx");

/** The recorder stands beside the notes and never over them. */
export function provideRecorderPlace(): void {
  provideFolderQuestion();
  provideRecordingsBesideSources();
  provide(runningRecording, {
    isThere: async () => (await import("#client/audio/recording/recording_queue.ts")).recordingLock.anyTabHoldingLock(),
  });
  provide(inlineRecorder, { View: lazyComponent(async () => (await loadTab()).InlineRecordTab) });
  if (Env.mobile.mode.isPhone) provideRecorderOnPhone();
  else provideRecorderInSidebar();
}

function provideRecorderInSidebar(): void {
  const { Recorder } = RightSidebarTabId;
  // Serves both ways out: the tab's own onClose and the close of recorderPlace.
  const forget = () => recorderDocumentId.set(undefined);
  registerRightSidebarTab({
    id: Recorder,
    title: () => translate("Recording"),
    // Reading the signal here ties the tab's place in the list to the document being recorded.
    isListed: () => recorderDocumentId.get() !== undefined,
    Heading: lazyComponent(async () => (await loadTab()).RecordingStatus, null),
    View: lazyComponent(async () => (await loadTab()).SideRecorder),
    Actions: lazyComponent(async () => (await loadTab()).RecorderActions, null),
    onClose: forget,
  });
  provide(recorderPlace, {
    open: () => openRightSidebar(Recorder),
    courseOnScreen,
    // At 900 pixels there is no room unless the recorder's tab is already open, since then it
    // takes nothing more from the notes. At exactly 1000 there is room.
    hasRoom: () => innerWidth >= ROOM_FOR_RECORDER || openedRightSidebarTab()?.id === Recorder,
    close() {
      // Another tab may be open by now, and that one must stay. The document is forgotten in
      // either case.
      if (openedRightSidebarTab()?.id === Recorder) closeRightSidebar();
      forget();
    },
  });
}

/** What readers show of recordings, and what recordings need of the files beside them. */
function provideRecordingsBesideSources(): void {
  provide(linkedRecordings, {
    Player: lazyComponent(
      async () => (await import("#client/audio/viewer/linked_recording_bar.tsx")).LinkedRecordingBar,
      null,
    ),
  });
  provide(pdfWords, {
    read: async (pdf) => (await import("#client/reader/text/pdf_words.ts")).wordsOfPdf(pdf),
  });
  provide(slidePages, {
    open: async (slides) => (await import("#client/reader/raster/pages_of_pdf.ts")).openPagesOfPdf(slides),
    async show(slides, page) {
      const { _id: sourceZibId, owner: knowledgeBaseId } = slides;
      // The slides need a pane before a page can be shown in it, so opening is awaited first.
      // Slides already on screen are not opened a second time.
      if (!panes.findShowing(sourceZibId)) await slides.zoomIntoZib({ openInNewPane: true });
      const { openSourceAtPage } = await import("#client/reader/sources/open_source.ts");
      await openSourceAtPage({ knowledgeBaseId, sourceZibId, page });
    },
  });
  // Finding words in a transcript uses the reader's find bar, opened for the recording.
  provide(transcriptHighlights, {
    View: lazyComponent(async () => (await import("#client/reader/web/text_highlights.tsx")).TextHighlights, null),
    find: async (recording) => (await import("#client/reader/view/find_bar.tsx")).openFindBar(recording),
  });
  provide(documentRecorder, {
    record: async (document) =>
      (await import("#client/audio/recording/start_recording.ts")).startRecordingForDocument(document),
  });
}

function provideFolderQuestion(): void {
  // Adds two questions to those already registered. Both come from the same module, which loads
  // when one of them is asked.
  provide(folderQuestions, {
    ...folderQuestions(),
    ofRecording: async (question) =>
      (await import("#client/pages/phone/add_to_folder.tsx")).openAddRecordingToFolderPopup(question),
    ofFiles: async (question) =>
      (await import("#client/pages/phone/add_to_folder.tsx")).openFolderOfFilesPopup(question),
  });
}

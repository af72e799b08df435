/*
 * Fills the slots through which storage, model, editor and learning code reach the window, so that
 * those layers need not import pages or popups. One exported function does it all, and has to run
 * before the first screen, since screens look their services up there. Most pages are imported
 * inside the functions handed over and load on first use; those for trouble are also fetched once
 * the app has started. Beside this, the module keeps the present visit: an object that stays the
 * same until text is entered or the place changes.
 */
import { debugReport } from "#client/diagnostics/needs.ts";
import { notices } from "#client/editor/line/needs.ts";
import { loadFinderAtIdle, showSetTagPopup } from "#client/finder/lazy_screens.ts";
import { openDocuments } from "#client/finder/needs.ts";
import { callMethodInHeavyWorker } from "#client/model/decks/heavy_worker_methods.ts";
import { pages } from "#client/model/decks/needs.ts";
import { heavyWorkerMethods } from "#client/model/needs.ts";
import { undoHistory } from "#client/model/undo/undo_history.ts";
import { showToastsOfWorker } from "#client/model/window_toasts.ts";
import { tagChooser } from "#client/queue/needs.ts";
import { provideQueue } from "#client/queue/provide_queue.ts";
import { onAppStarted } from "#client/runtime/window/app_start.ts";
import { ipcGetPathSync } from "#client/runtime/window/desktop_host.ts";
import { listenForRefreshRequests } from "#client/runtime/window/refresh_other_tabs.ts";
import { troubledPage } from "#client/storage/jobs/needs.ts";
import { surroundings } from "#client/storage/locks/needs.ts";
import { desktopFolders, undoRecorder } from "#client/storage/needs.ts";
import { refusedChanges } from "#client/storage/worker/needs.ts";
import { supportSources } from "#client/support/needs.ts";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import { surroundingWindow } from "#client/ui/needs.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { provideUiServices } from "#client/ui/provide_services.ts";
import { provideNoteQuestions } from "#client/window/documents/note_questions.ts";
import { provideZibNavigation } from "#client/window/documents/zib_navigation.tsx";
import { reloadPage, reloadTriggeredFlag } from "#client/window/leaving/reload.ts";
import { partsOfPages } from "#client/window/needs.ts";
import { focusIdOfPane } from "#client/window/panes/pane_focus.ts";
import { router } from "#client/window/routes/page_router.ts";
import { mount } from "#client/window/screen/mount.tsx";
import { openDocumentIds, openNewTab, panes } from "#client/window/tabs/window_tabs.ts";
import { tellOfRefusedChanges } from "#client/window/trouble/refused_changes.ts";
import { Env } from "#libs/shared/env.ts";
import { provide } from "#libs/shared/service.ts";
import { provideLessonPlaces } from "./feature_places/lesson_places.ts";
import { provideQuizPlace } from "./feature_places/quiz_place.ts";
import { learningScreens } from "./needs.ts";

/**
 * Importing a module again gives the one already loaded, so the early load after the start also
 * serves the later calls through these functions.
 */
const loadDebugReport = () => import("#client/pages/debug_report/debug_info.ts");
const loadStorageTrouble = () => import("#client/window/trouble/storage_trouble.tsx");
const StorageTrouble = lazyComponent<object>(async () => (await loadStorageTrouble()).StorageTrouble);
// When the disk has failed, it may be too late for it.
onAppStarted(() => void Promise.all([loadStorageTrouble(), loadDebugReport()]));

/** What only a window can do for the folders below. */
export function providePageServices(): void {
  // Asked for once; the function handed over gives back this same value each time.
  const home = ipcGetPathSync("home");
  provide(desktopFolders, { home: () => home, separator: Env.os.isWindows ? "\\" : "/" });
  provide(surroundings, { reloadPage, showErrorToast: (text) => void toast.error(text) });
  // After an import or an update all windows load anew: nothing is wrong, and nobody could read it either.
  const showTrouble = () => reloadTriggeredFlag.triggered || mount(StorageTrouble, {});
  // The flag is looked at when trouble is reported, not while the services are filled, so a reload
  // that begins later also keeps the trouble page away.
  provide(troubledPage, { showDatabaseErrorPage: () => void showTrouble() });
  provide(debugReport, { text: async () => (await loadDebugReport()).debugInfo() });
  provide(supportSources, {
    uploadDebugInfo: async () =>
      (await import("#client/pages/debug_report/copy_debug_info.ts")).getDebugInfoUploadedURL(),
    exportDocument: async (zibId, knowledgeBaseId) =>
      (await import("#client/import_export/export/export_documents.ts")).documentAsFile(zibId, knowledgeBaseId),
  });
  // Each of these loads its module when called. The first three answer with a component to draw,
  // the others call a function of the module.
  provide(partsOfPages, {
    PageBanners: async () => (await import("#client/pages/banners/page_banners.tsx")).PageBanners,
    PhoneFrame: async () => (await import("#client/pages/phone/phone_frame.tsx")).PhoneFrame,
    PinnedDocumentTodos: async () =>
      (await import("#client/pages/todos/pinned_document_todos.tsx")).PinnedDocumentTodos,
    openNotifications: async () => (await import("#client/pages/notifications_popup.tsx")).openNotificationsPopup(),
    openKnowledgeBaseSettings: async (knowledgeBase) =>
      (await import("#client/pages/settings/knowledge_base_settings.tsx")).openKnowledgeBaseSettings(knowledgeBase),
    makeSyncedKnowledgeBase: async (name) =>
      (await import("#client/pages/settings/knowledge_base_changes.ts")).makeSyncedKnowledgeBase(name),
    debugInfoAfter: async (error) => (await loadDebugReport()).debugInfoAfter(error),
    copyDebugInfo: async () => (await import("#client/pages/debug_report/copy_debug_info.ts")).copyDebugInfo(),
  });
  provide(refusedChanges, { tell: tellOfRefusedChanges });
  // This is the very object that the keys for undo and redo work on, so what is recorded through
  // the slot is what they take back.
  provide(undoRecorder, undoHistory);
  // The new object begins with what the slot holds now, so screens put there earlier stay, except
  // where a name below replaces them.
  provide(learningScreens, {
    ...learningScreens(),
    NextHomePage: lazyComponent(async () => (await import("#client/courses/home/study_home.tsx")).NextHomePage),
    StartLearningSessionPage: lazyComponent(
      async () => (await import("#client/courses/session/start_session_page.tsx")).StartLearningSessionPage,
    ),
    LearningSessionPage: lazyComponent(
      async () => (await import("#client/courses/session/learning_session_page.tsx")).LearningSessionPage,
    ),
    LearningExamPage: lazyComponent(async () => (await import("#client/exams/page/exam_page.tsx")).ExamPage),
    NextCoursePage: lazyComponent(async () => {
      const { unlessMissing } = await import("#client/window/documents/missing_document.tsx");
      return unlessMissing((await import("#client/courses/page/course_page.tsx")).NextCoursePage);
    }),
  });
  // Lessons and quizzes have screens in the same slot, and come after the pages above are in it.
  provideLessonPlaces();
  provideQuizPlace();
  provide(notices, { info: (text) => void toast.info(text), warn: (text) => void toast.warning(text) });
  loadFinderAtIdle();
  provideNoteQuestions();
  provideQueue();
  provide(tagChooser, { showSetTagPopup });
  provide(heavyWorkerMethods, { call: callMethodInHeavyWorker });
  provide(pages, { open: openPage, visit: presentVisit });
  // Entering text begins a new visit even on the same page. A deletion carries no data and leaves
  // the visit as it is. Listening in the capture phase sees the event before a handler further
  // down can stop it.
  addEventListener("beforeinput", ({ data }) => data && beginVisit(), { capture: true });
  provide(openDocuments, { ids: openDocumentIds });
  provideZibNavigation();
  provideUiServices();
  provide(surroundingWindow, {
    pathForRouteName: (name, parameters) => router.pathFor(name, parameters),
    // The new tab has to be there before the path is followed, or the page in the present tab
    // would be replaced.
    goToPath(path, { inNewTab } = { inNewTab: false }) {
      if (inNewTab) openNewTab();
      router.goToPath(path);
    },
    // With no pane in focus the answer is an empty list, not undefined.
    getLastFocusedPaneComponentFocusId: () => (panes.focusedPaneId ? focusIdOfPane(panes.focusedPaneId) : []),
  });
  showToastsOfWorker();
  listenForRefreshRequests();
}

/**
 * Replaced as a whole and never changed in place, so two visits can be told apart by comparing the
 * objects.
 */
let visit: { place?: unknown } = {};

function beginVisit(): void {
  visit = { place: router.current().context };
}

/**
 * A change of place is noticed only when somebody asks. Two calls on one page without typing
 * between them give the same object; once the router's context is another one, the next call makes
 * a new visit.
 */
function presentVisit(): object {
  if (visit.place !== router.current().context) beginVisit();
  return visit;
}

/**
 * Values become text for the address, and undefined ones are left out first, as they would turn
 * into the word "undefined". So { id: "a", index: 2, section: undefined } becomes { id: "a",
 * index: "2" }. Zero, false and null are kept, as "0", "false" and "null". The query goes on
 * unchanged.
 */
function openPage(route: string, parameters: Record<string, unknown>, query?: Record<string, string>): void {
  const given = Object.entries(parameters).filter(([, value]) => value !== undefined);
  router.go(route, Object.fromEntries(given.map(([name, value]) => [name, String(value)])), query);
}

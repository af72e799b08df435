/*
 * Ties learning from a source to the sidebar, the panes and the readers. Much of it turns on
 * currentSource, which looks through the open documents, the focused one first, for one that has a
 * study plan or could get one from AI. The sidebar tabs, the offer to teach and the hiding during
 * practice all ask it. Opening a document for learning adds its id to wantedIds, and from then on
 * it counts as a source even if it is not of a readable kind. The services for reading and playing
 * load their modules when they are called.
 */
import { recordingSummaries } from "#client/audio/needs.ts";
import { lessonsOnText } from "#client/drawing/needs.ts";
import { learningPlace, type ReadablePdf, sourceOnScreen, sourceReading } from "#client/learning/needs.ts";
import { quizDocumentsOf } from "#client/learning/plan_screens/source_page/quiz_documents.ts";
import { getLearningContentReactive } from "#client/model/payloads/learning_content.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { studyPlans } from "#client/reader/needs.ts";
import { reasonOfProtectedPage } from "#client/reader/web/article_errors.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { AiFeature, enableAIFeatures } from "#client/settings/ai_features.ts";
import { LocalReactiveDataStore } from "#client/settings/local_reactive_data_store.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import {
  closeRightSidebar,
  openRightSidebar,
  RightSidebarTabId,
  registerRightSidebarTab,
} from "#client/ui/registries/right_sidebar_tabs.ts";
import { openDocument } from "#client/window/documents/open_document.ts";
import { findZib } from "#client/window/looks/note_look.ts";
import { learning } from "#client/window/needs.ts";
import { router } from "#client/window/routes/page_router.ts";
import { panes } from "#client/window/tabs/window_tabs.ts";
import { provide } from "#libs/shared/service.ts";

const { LearnTools, Quizzes } = RightSidebarTabId;
const { rightSidebarCollapsed } = LocalReactiveDataStore.sidebar;
const { AIGeneratedSource, AudioRecording, HandwrittenDocument, Link, SavedSharedArticleStudy, UploadedFile, Video } =
  BuiltInPowerupCode;
const { EnableLearnThisUI } = PowerupSlotCodes.HandwrittenDocument;
const { LEARN_PDF_GENERATION } = ZibFieldKeys;

/**
 * The module is fetched when a menu entry is chosen. A second call gets the same module again.
 */
const loadPlanActions = () => import("#client/learning/plan_screens/panel/plan_actions.ts");

/** What learning from a source asks of the window and of the readers. */
export function provideLearningPlace(): void {
  registerRightSidebarTab({
    id: LearnTools,
    title: () => translate("AI Tools"),
    isListed: () => currentSource() !== undefined,
    View: lazyComponent(
      async () => (await import("#client/learning/plan_screens/panel/learn_pdf_panel.tsx")).LearnPdfPanel,
    ),
    Actions: lazyComponent(
      async () => (await import("#client/learning/plan_screens/panel/panel_menu.tsx")).LearnPdfPanelActions,
      null,
    ),
  });
  registerRightSidebarTab({
    id: Quizzes,
    title: () => translate("Quizzes"),
    isListed() {
      const source = currentSource();
      if (!source) return false;
      const canWrite = enableAIFeatures(AiFeature.QuizQuestionGeneration) && !source.getHasAncestorWithPrivatePowerup();
      // Quizzes that exist already stay in reach when AI is off or the source is private. With
      // canWrite false, one quiz document is enough to list the tab; with no exams and no quiz
      // documents it is left out.
      return canWrite || getLearningContentReactive(source).exams.size > 0 || quizDocumentsOf(source).length > 0;
    },
    View: lazyComponent(
      async () => (await import("#client/learning/plan_screens/source_page/quizzes_tab.tsx")).LearningPageQuizzesTab,
    ),
  });
  provide(learning, {
    ...learning(),
    // Stricter than the tab for AI Tools: a source with a plan keeps that tab when AI is off, but
    // it cannot be taught then.
    canTeachThis: () => currentSource() !== undefined && enableAIFeatures(AiFeature.LearnPDF),
  });
  provide(learningPlace, {
    currentSource,
    async open(sourceId) {
      // A new set each time, because the variable compares with Object.is and would not notice an
      // id added to the old one. It is read without tracking, so a computation that calls this
      // does not come to depend on the value it writes. This comes before the panel opens, so that
      // the document already counts as a source.
      wantedIds.set(new Set(wantedIds.getNonReactive()).add(sourceId));
      const source = await getZibCollection(currentKnowledgeBaseId()).findOneAsync(sourceId);
      // The panel is about the source in use.
      const shownIn = panes.findShowing(sourceId);
      // Focusing matters, since currentSource prefers the focused pane. If the document is neither
      // shown nor found, this step does nothing and the panel opens all the same.
      if (shownIn) panes.focus(shownIn);
      else if (source) await showSource(source);
      openRightSidebar(LearnTools);
    },
    async backTo(sourceId) {
      // The first entry of back is taken as the page before this one. For the source "abc", a path
      // of "/w/abc" goes back, while "/d/xyz" or an empty history opens the source anew.
      const [last = ""] = Tracker.nonreactive(() => router.pathsAround).back;
      // Who has looked at another tab meanwhile still comes to the source.
      if (/^\/(?:w|d|mobile_learn)\//.test(last) && last.includes(sourceId)) router.back();
      else await learningPlace().open(sourceId);
    },
    close: closeRightSidebar,
    begin: async () => (await import("#client/pages/landing/home_page_upload.tsx")).openHomePageUpload(),
    hideUntilBack,
    offerAfterPractice: async (offer) =>
      (await import("#client/queue/filtered_queue.ts")).rememberFilteredQueueFollowUp(offer),
  });
  // Goes through open, so the id is added to wantedIds and the document counts as a source without
  // being of a readable kind.
  provide(lessonsOnText, { open: ({ _id }) => learningPlace().open(_id) });
  provide(studyPlans, {
    menuEntries: (source) =>
      hasPlan(source) && enableAIFeatures(AiFeature.LearnPDF)
        ? [
            {
              label: translate("Regenerate Summaries and Key Topics"),
              action: async () => (await loadPlanActions()).regenerateLearnPdfSummaries(source),
            },
            {
              label: translate("Reset Entire Study Plan"),
              action: async () => (await loadPlanActions()).resetLearnPdfStudyPlan(source),
            },
          ]
        : [],
  });
  provide(recordingSummaries, {
    keep: async (...outline) =>
      (await import("#client/learning/reading/source_summary/write_source_summary.ts")).keepAsSummary(...outline),
  });
  provide(sourceReading, {
    openPdf,
    repairTexts: async (...pages) => (await import("#client/reader/raster/whole_text.ts")).getWholeSourceText(...pages),
    recogniseText: async (source) =>
      (await import("#client/reader/ocr/pdf_ocr.ts")).runPdfOcr(source, { forceOcr: true }),
    waitForRecognition: async (source) => (await import("#client/reader/ocr/pdf_ocr.ts")).waitForPdfOcr(source),
    readHandwriting: async (source) =>
      (await import("#client/drawing/handwriting/written_text.ts")).readWrittenText(source),
    async readTranscript(source) {
      // Other sources get an empty list before any of the three modules is loaded.
      if (!source.hasPowerup(AudioRecording)) return [];
      const [{ readRecordedWords }, { recordedFilesOf }, { spokenLinesOf }] = await Promise.all([
        import("#client/audio/transcripts/written_words.ts"),
        import("#client/audio/recording/recording_document.ts"),
        import("#client/audio/viewer/transcript_text.ts"),
      ]);
      // A file of unknown length counts as 0 seconds. The names below are taken from this same
      // list, so the words are asked for in the order of the files.
      const files = recordedFilesOf(source).map((file) => ({ ...file, seconds: file.seconds ?? 0 }));
      const names = files.map(({ name }) => name);
      return spokenLinesOf(await readRecordedWords(source, names), files);
    },
    reasonOfProtectedPage,
    playFrom,
    async openAtPage(source, page, words) {
      const { owner: knowledgeBaseId, _id: sourceZibId } = source;
      // For other sources the number means a place and not a page, and the words to highlight are
      // not used.
      if (!source.hasPowerup(UploadedFile)) return openAtPlace(source, page);
      const { openSourceAtPage } = await import("#client/reader/sources/open_source.ts");
      await openSourceAtPage({ knowledgeBaseId, sourceZibId, page });
      // The page has been opened by now, and without words there is nothing to mark on it.
      if (!words) return;
      const { makeTemporaryHighlight } = await import("#client/reader/highlights/citations.ts");
      await makeTemporaryHighlight(words, sourceZibId, page);
    },
  });
}

/** Beside the notes on it, where those are open. */
async function showSource(source: ZibObject): Promise<void> {
  const notes = (await source.documentsThisIsASourceOfAsync()).map(({ _id }) => panes.findShowing(_id));
  // The editor pane of the source itself comes first, then the first of the notes that stands in a
  // pane: if the first has none and the second is in "p2", it is "p2". With neither, openDocument
  // gets no wishes about the place.
  const paneId = panes.findShowing(source._id, "editor") ?? notes.find((pane) => pane);
  openDocument(source, paneId ? { paneId, inNewPane: true, isPaired: true } : {});
}

async function playFrom(source: ZibObject, timestampMs: number): Promise<void> {
  const { owner: knowledgeBaseId, _id: audioRecordingZibId } = source;
  if (source.hasPowerup(Video)) {
    const { playVideoFrom } = await import("#client/learning/reading/video/open_videos.ts");
    // Videos count in seconds and recordings in milliseconds: 90500 becomes 90.5 here but is
    // passed on unchanged below.
    return playVideoFrom(source, timestampMs / 1000);
  }
  const { seekRecordingAndPlay } = await import("#client/audio/player/current_player.ts");
  await seekRecordingAndPlay({ audioRecordingZibId, timestampMs, knowledgeBaseId });
}

/** In a source without pages. */
async function openAtPlace(source: ZibObject, place: number): Promise<void> {
  const { isSpoken, startOfSpokenPlace } = await import("#client/learning/plan/source_text/source_places.ts");
  // Speech has no spot to scroll to, so the place is turned into its starting time and played from
  // there. That time has to be in milliseconds, as playFrom expects.
  if (isSpoken(source)) return playFrom(source, startOfSpokenPlace(place));
  // Beside the notes it can stay there.
  if (!panes.findShowing(source._id)) await source.zoomIntoZib();
  // For a source that is no link, having it open is all that happens.
  if (!source.hasPowerup(Link)) return;
  const { beginningOfPlace } = await import("#client/learning/plan/source_text/source_text.ts");
  await sourceOnScreen().showSentence(source, await beginningOfPlace(source, place));
}

/** With a plan it has a panel for good. Without one only where AI can make it. */
function currentSource(): ZibObject | undefined {
  const focused = panes.focusedPane?.zibId;
  // The order decides which source wins. With "b" in focus and "a" and "b" open, the list is "b",
  // "a", "b", so "a" is used only if "b" is no source. The repeated id changes nothing, as the
  // first match is taken.
  const ids = [...(focused ? [focused] : []), ...panes.openDocumentIds];
  return ids
    .map(findZib)
    .find((zib) => zib && (hasPlan(zib) || (enableAIFeatures(AiFeature.LearnPDF) && isSource(zib))));
}

/** Notes that somebody types are one only when they want to learn from them. */
const wantedIds = new ReactiveVar<ReadonlySet<string>>(new Set(), Object.is, "documentsToLearn");
/**
 * In a tracked computation this also reads wantedIds, so the tabs notice when a document is opened
 * for learning.
 */
const isSource = (zib: ZibObject) => isReadable(zib) || wantedIds.get().has(zib._id);

/** Practice needs the room. Whoever comes back to the source goes on where they were. */
function hideUntilBack(): void {
  const sourceId = Tracker.nonreactive(currentSource)?._id;
  // With no source there is nothing to come back to, and a sidebar that is already collapsed
  // should not be opened later on their behalf.
  if (!sourceId || Tracker.nonreactive(() => rightSidebarCollapsed.get())) return;
  // Has to come before the watch, whose first run would otherwise find the sidebar open and stop
  // for good.
  closeRightSidebar();
  let hasLeft = false;
  Tracker.autorun((watch) => {
    const isBack = currentSource()?._id === sourceId;
    // Kept outside the runs, because the first one takes place at once, while the source is still
    // current, and would open the panel again. If isBack goes true, false, true, the panel returns
    // at the third.
    hasLeft ||= !isBack;
    // They have opened it themselves, for something else.
    if (!rightSidebarCollapsed.get()) watch.stop();
    else if (hasLeft && isBack) {
      // Stopped first, since opening the sidebar changes a value that this watch reads.
      watch.stop();
      openRightSidebar(LearnTools);
    }
  }, "hideLearningPanelUntilBack");
}

/**
 * A missing record, or one whose section order is missing or empty, counts as no plan.
 */
const hasPlan = (zib: ZibObject) => (zib[LEARN_PDF_GENERATION]?.sectionOrder?.length ?? 0) > 0;

function isReadable(zib: ZibObject): boolean {
  // For the first four the kind alone is enough. A drawing must have learning switched on, a link
  // must open in the text reader, and a recording must have its transcript. Until then such a
  // document is a source only through wantedIds or an existing plan.
  return (
    zib.hasPowerup(UploadedFile) ||
    zib.hasPowerup(AIGeneratedSource) ||
    zib.hasPowerup(Video) ||
    zib.hasPowerup(SavedSharedArticleStudy) ||
    (zib.isDrawing() && zib.getPowerupPropertyBoolean(HandwrittenDocument, EnableLearnThisUI)) ||
    zib.getPowerupPropertyBoolean(Link, PowerupSlotCodes.Link.ShouldOpenInTextReader) ||
    zib.getPowerupPropertyBoolean(AudioRecording, PowerupSlotCodes.AudioRecording.HasTranscript)
  );
}

/**
 * Starts a raster client for this one PDF. It belongs to the caller, who must call close when done
 * and can read pages and structure only until then.
 */
async function openPdf(source: ZibObject): Promise<ReadablePdf> {
  const [{ createInitializedDrawingCanvasPDFRasterWorkerClient }, { textOfBoxes }] = await Promise.all([
    import("#client/reader/raster/start_raster_client.ts"),
    import("#client/reader/raster/pdf_text.ts"),
  ]);
  const client = await createInitializedDrawingCanvasPDFRasterWorkerClient({
    knowledgeBaseId: source.owner,
    rawPDFURL: source.getPowerupProperty(UploadedFile, PowerupSlotCodes.UploadedFile.URL) ?? "",
  });
  // If this first request fails, the caller gets no object and so no close. The client is
  // therefore destroyed here before the error is passed on.
  const { numPages: pageCount } = await client.getDocumentInfo().catch((error: unknown) => {
    client.destroy();
    throw error;
  });
  return {
    pageCount,
    async readPages(pageNumbers) {
      const pages = await client.getTextBoxesOnPage(pageNumbers, { cacheResults: false });
      return pages.map(({ textBoxes }) => textOfBoxes(textBoxes));
    },
    async readStructure() {
      const [structure, { info }] = await Promise.all([client.getStructure(), client.getMetadata()]);
      // Creator steps in where Producer is missing or empty. A value that is not a string is
      // reported as undefined.
      const producer = info.Producer || info.Creator;
      return { ...structure, producer: typeof producer === "string" ? producer : undefined };
    },
    close: () => client.destroy(),
  };
}

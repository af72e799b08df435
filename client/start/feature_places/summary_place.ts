/*
 * Places summaries, their questions and their notes in panes and the right sidebar, and gives
 * learning features access to the source on screen. The source is worked out anew from the open
 * panes, the focused one first, and not stored. Questions are a sidebar tab on a computer and a
 * sheet on a phone. Page pictures come from a raster client of their own, which lives until its
 * close is called.
 */
import { growingRecordingId } from "#client/audio/recording_on_screen.ts";
import { pagePictures, sourceOnScreen, sourceReading, summaryWindow } from "#client/learning/needs.ts";
import { learnSummaryTutorSidebarState } from "#client/learning/reading/summary/summary_states.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { provideLearningOnPhone } from "#client/pages/phone/learning_on_phone.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { isAiTutorEnabled } from "#client/settings/ai_features.ts";
import { LocalReactiveDataStore } from "#client/settings/local_reactive_data_store.ts";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import {
  closeRightSidebar,
  openedRightSidebarTab,
  openRightSidebar,
  RightSidebarTabId,
  registerRightSidebarTab,
} from "#client/ui/registries/right_sidebar_tabs.ts";
import { openDocument } from "#client/window/documents/open_document.ts";
import { findZib } from "#client/window/looks/note_look.ts";
import { learning } from "#client/window/needs.ts";
import { openEditorForSourcesOnSide } from "#client/window/panes/notes_pane.ts";
import { typingAhead } from "#client/window/panes/pane_carets.ts";
import { beginLastLine, goOnWriting } from "#client/window/panes/pane_focus.ts";
import { router } from "#client/window/routes/page_router.ts";
import { panes } from "#client/window/tabs/window_tabs.ts";
import { backendBaseUrl, Env } from "#libs/shared/env.ts";
import { provide } from "#libs/shared/service.ts";

const { Summary, TestYourKnowledge } = RightSidebarTabId;
const { AudioRecording, Link, UploadedFile, Video } = BuiltInPowerupCode;
/** In pixels. */
const WIDEST_QUESTIONS = 450;
const WIDEST_CHAT = 640;
/**
 * One minute, passed on as the stall timeout of the raster client.
 */
const LONGEST_STALL_MS = 60_000;

/** Where summaries stand, and the questions about them. */
export function provideSummaryPlace(): void {
  provide(summaryWindow, {
    ...summaryWindow(),
    open: (source, slug) => panes.open({ zibId: source._id, prefix: "summary", slug }),
    openSource: (source, paneId) => void openDocument(source, { paneId }),
    openNotes(source, paneId) {
      // A learning source would open in its reader by default, so its notes need the editor
      // prefix. Other documents are their own notes and take none.
      const prefix = source.isLearningSourceFile() ? "editor" : undefined;
      const shown = panes.findShowing(source._id, prefix);
      // Notes already on screen are focused where they are, and the sidebar stays as it is.
      if (shown) return panes.focus(shown);
      // Any setting other than "right" puts the notes first. It is read without a subscription, as
      // it matters just for this click.
      const newPaneIsFirst = openEditorForSourcesOnSide.getNonReactive() !== "right";
      const opened = openDocument(source, { paneId, prefix, inNewPane: true, isPaired: true, newPaneIsFirst });
      closeRightSidebar();
      if (opened) void typingAhead(() => goOnWriting(opened, source._id, beginLastLine));
    },
    hasNotesBeside(paneId) {
      const beside = panes.sibling(paneId);
      // A second summary beside this one does not count as notes.
      return beside !== undefined && panes.panes.get(beside)?.prefix !== "summary";
    },
    async openQuestions({ isAsked = false } = {}) {
      if (Env.mobile.mode.isPhone) {
        // On a phone the sheet would cover the summary, so it opens on request and not by itself.
        if (isAsked)
          (await import("#client/learning/reading/summary/questions/test_your_knowledge.tsx")).openQuestionSheet();
        return;
      }
      // A third of the window, up to the limit: 1200 pixels give 400, and from 1350 on it stays at
      // 450. The width is set before the tab opens, so that it appears in its final size.
      LocalReactiveDataStore.sidebar.rightSidebarWidth.set(Math.min(WIDEST_QUESTIONS, innerWidth / 3));
      openRightSidebar(TestYourKnowledge);
    },
    // Half of the window, up to the limit: 1000 pixels give 500, and from 1280 on it stays at 640.
    widenForExplanation: () =>
      LocalReactiveDataStore.sidebar.rightSidebarWidth.set(Math.min(WIDEST_CHAT, innerWidth / 2)),
    areQuestionsOpen: () => openedRightSidebarTab()?.id === TestYourKnowledge,
    closeSidebar: closeRightSidebar,
    // Cards "a" and "b" become the query "a,b". With an empty list the query is left out
    // altogether, not sent as an empty value.
    continueToQuiz: (id, cardIds) =>
      router.go("LearnMCQ", { id }, cardIds.length > 0 ? { cardIds: cardIds.join(",") } : undefined),
  });
  provide(pagePictures, { open: openPagePictures });
  provide(sourceOnScreen, {
    current: currentSource,
    isRecording: ({ _id }) => growingRecordingId.get() === _id,
    // The order decides: speech is played from the sentence, a web source shows the words in its
    // page, and whatever remains gets a temporary highlight.
    async showSentence(source, sentence) {
      const { isSpoken } = await import("#client/learning/plan/source_text/source_places.ts");
      if (isSpoken(source)) return playSentence(source, sentence);
      if (source.hasPowerup(Link)) {
        const { showWords } = await import("#client/reader/highlights/open_passage.ts");
        return showWords(source, sentence);
      }
      const { makeTemporaryHighlight } = await import("#client/reader/highlights/citations.ts");
      await makeTemporaryHighlight(sentence, source._id);
    },
    async headingsOf(source) {
      const { headingsOf } = await import("#client/reader/highlights/open_passage.ts");
      const headings = await headingsOf(source);
      // The level is the digit in the tag name: "h2" gives 2. Order and length match headingsOf,
      // because showHeading takes an index into the same list.
      return headings.map(({ localName, textContent }) => ({ title: textContent.trim(), level: Number(localName[1]) }));
    },
    async showHeading(source, index) {
      const { headingsOf } = await import("#client/reader/highlights/open_passage.ts");
      // The headings are looked up again, since the page may have changed since the list was made.
      // An index beyond the end does nothing.
      (await headingsOf(source))[index]?.scrollIntoView({ block: "start", behavior: "smooth" });
    },
  });
  registerRightSidebarTab({
    id: Summary,
    title: () => (backendBaseUrl ? translate("Summary") : translate("Contents")),
    isListed: () => currentSource() !== undefined,
    View: lazyComponent(
      async () => (await import("#client/learning/reading/source_summary/source_summary_panel.tsx")).SourceSummaryTab,
    ),
  });
  provide(learning, {
    ...learning(),
    // Takes the source first and the pane later, and asks for summaryWindow when called, so it
    // uses what is registered then.
    notesOfSummary: (source) => async (paneId) => summaryWindow().openNotes(source, paneId),
  });
  if (Env.mobile.mode.isPhone) provideLearningOnPhone();
  // The tab of questions registered below needs a server; everything above is provided without one
  // too.
  if (!backendBaseUrl) return;
  registerRightSidebarTab({
    id: TestYourKnowledge,
    title: () => translate("Test your knowledge"),
    isListed: () => isAiTutorEnabled() && learnSummaryTutorSidebarState.get() !== null,
    View: lazyComponent(
      async () =>
        (await import("#client/learning/reading/summary/questions/test_your_knowledge.tsx")).TestYourKnowledge,
    ),
  });
}

async function playSentence(source: ZibObject, sentence: string): Promise<void> {
  // The two modules do not depend on each other, so they load side by side.
  const [{ momentOfSentence }, { readSpeech }] = await Promise.all([
    import("#client/learning/plan/source_text/source_places.ts"),
    import("#client/learning/plan/source_text/source_text.ts"),
  ]);
  const seconds = momentOfSentence(await readSpeech(source), sentence);
  // Moments are in seconds and the player takes milliseconds: 12.5 becomes 12500. A sentence that
  // is not found plays nothing, while a moment of 0 is valid, hence the comparison with undefined.
  if (seconds !== undefined) await sourceReading().playFrom?.(source, 1000 * seconds);
}

/** The one in use first. A drawing or a plain link has nothing to summarise. */
function currentSource(): ZibObject | undefined {
  const { focusedPane } = panes;
  // The focused pane appears twice in this list, which does no harm as find stops at the first
  // match. Panes with a prefix, such as summaries and editors, are left out.
  const all = [...(focusedPane ? [focusedPane] : []), ...panes.panes.values()].filter(({ prefix }) => !prefix);
  return all.map(({ zibId }) => findZib(zibId)).find((zib) => zib && canBeSummarised(zib));
}

/**
 * The checks run from what needs no server to what does. An uploaded file passes at once, and so
 * does a link set to open in the text reader. A video or a transcribed recording must also have a
 * stored summary when there is no server.
 */
function canBeSummarised(zib: ZibObject): boolean {
  if (zib.hasPowerup(UploadedFile)) return true;
  if (zib.getPowerupPropertyBoolean(Link, PowerupSlotCodes.Link.ShouldOpenInTextReader)) return true;
  // Without a server these have no contents of their own.
  if (!backendBaseUrl && !zib[ZibFieldKeys.SUMMARY_CONTENT]) return false;
  const { HasTranscript } = PowerupSlotCodes.AudioRecording;
  return zib.hasPowerup(Video) || zib.getPowerupPropertyBoolean(AudioRecording, HasTranscript);
}

/**
 * Gives undefined for a source without an uploaded PDF. Otherwise the caller owns the client and
 * must call close when done.
 */
async function openPagePictures(source: ZibObject) {
  const rawPDFURL = source.getPowerupProperty(UploadedFile, PowerupSlotCodes.UploadedFile.URL);
  if (!rawPDFURL) return undefined;
  const { pdfThemeStateOf } = await import("#client/reader/canvas/pdf_theme_choice.ts");
  const { createInitializedDrawingCanvasPDFRasterWorkerClient } = await import(
    "#client/reader/raster/start_raster_client.ts"
  );
  // Read outside any running computation, so that a change of theme does not rerun whoever asked
  // for pictures.
  const themeOfNow = () => Tracker.nonreactive(() => pdfThemeStateOf(source));
  const client = await createInitializedDrawingCanvasPDFRasterWorkerClient({
    knowledgeBaseId: source.owner,
    rawPDFURL,
    pdfThemeState: themeOfNow(),
    stallTimeoutMs: LONGEST_STALL_MS,
    timeoutError: () => new Error(translate("Could not open the PDF. Reload the page and try again.")),
    diagnosticSourceId: source._id,
  });
  const { pageViewports } = await client.getDocumentInfo();
  return {
    pictureOf(page: number, width: number, height: number, jpegQuality?: number, { isThemed } = { isThemed: true }) {
      // The theme is read for each picture, so later ones follow a switch made after the client
      // started.
      const pdfThemeState = isThemed ? themeOfNow() : { darkMode: false, pdfTheme: "light" };
      return client.getPageThumbnailDataUrl(page, width, height, { jpegQuality, pdfThemeState });
    },
    shapeOf(page: number) {
      // Pages count from 1 and the array from 0, so page 1 is pageViewports[0]. A page of 600 by
      // 800 gives 0.75. The page must exist.
      const { width, height } = pageViewports[page - 1]!;
      return width / height;
    },
    async wordsOn(page: number) {
      const { width, height } = pageViewports[page - 1]!;
      // One page is asked for, so the first result is the one wanted.
      const [found] = await client.getTextBoxesOnPage([page]);
      // Boxes become fractions of the page, independent of the size at which it is drawn: a left
      // edge of 150 on a width of 600 gives 0.25. A page without a result gives an empty list.
      return (found?.textBoxes ?? []).map((box) => ({
        text: box.text,
        left: box.left / width,
        top: box.top / height,
        width: box.width / width,
        height: box.height / height,
      }));
    },
    close: () => client.destroy(),
  };
}

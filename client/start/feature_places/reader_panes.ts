import { cardSources } from "#client/ai/needs.ts";
import { isAnyPrivate } from "#client/ai_calls/calls/may_use_ai.ts";
import { pdfWords, slidePages, sourceReaders, transcriptHighlights } from "#client/audio/needs.ts";
import { cardGeneration, coverPractice } from "#client/drawing/needs.ts";
import { passagesBesideCards } from "#client/editor/references/passages_beside_cards.ts";
import { showSetTagPopup } from "#client/finder/lazy_screens.ts";
import { sharedName } from "#client/model/zib/shared_text.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { cardOrigins } from "#client/queue/practice/needs.ts";
import {
  documentRecorder,
  documentTags,
  flashcardWriting,
  linkedRecordings,
  notesBeside,
  readerPanes,
} from "#client/reader/needs.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { FocusContext } from "#client/records/focus_id.ts";
import { translate } from "#client/runtime/translate.ts";
import { isMagicCopyPasteEnabled } from "#client/settings/ai_features.ts";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import { closeRightSidebar } from "#client/ui/registries/right_sidebar_tabs.ts";
import { sourceViews } from "#client/ui/registries/source_views.ts";
import { openDocument } from "#client/window/documents/open_document.ts";
import { findZib } from "#client/window/looks/note_look.ts";
import { openEditorForSourcesOnSide } from "#client/window/panes/notes_pane.ts";
import { focusLine, SIDE_PANE } from "#client/window/panes/pane_focus.ts";
import { setSidebarDocument } from "#client/window/panes/side_document.ts";
import { keepTypedKeys } from "#client/window/panes/typed_ahead.ts";
import { panes } from "#client/window/tabs/window_tabs.ts";
import { type PaneDescriptor, splitsAround } from "#client/window/tabs/window_tree.ts";
import { Env } from "#libs/shared/env.ts";
import { provide } from "#libs/shared/service.ts";

const END_OF_TEXT = 99_999;
/** In pixels: for notes, a source and what helps with it. */
const ROOM_FOR_THREE_COLUMNS = 1500;

/** Of panes with sources: the document for which each was opened. */
const openedFor = new Map<string, string>();
/** The same by source, for the page after a reload: its panes have other ids. */
const OPENED_FOR = "sourcesOpenedFor";

function noteForReload(): void {
  takeFromBeforeReload();
  const documentsBySource = [...openedFor].flatMap(([paneId, documentId]) => {
    const source = panes.panes.get(paneId);
    return source ? [[source.zibId, documentId]] : [];
  });
  sessionStorage.setItem(OPENED_FOR, JSON.stringify(documentsBySource));
}

function takeFromBeforeReload(): void {
  const stored = sessionStorage.getItem(OPENED_FOR);
  sessionStorage.removeItem(OPENED_FOR);
  for (const [sourceId, documentId] of JSON.parse(stored ?? "[]")) {
    const paneId = panes.findShowing(sourceId);
    if (paneId && !openedFor.has(paneId)) openedFor.set(paneId, documentId);
  }
}

/** The pane of one that was opened beside notes which have since made way for others. */
function sourceWithoutNotes(): string | undefined {
  takeFromBeforeReload();
  const isLeft = ({ paneId, zibId, prefix }: PaneDescriptor) => {
    const documentId = openedFor.get(paneId);
    if (!documentId || panes.findShowing(documentId)) return false;
    const zib = findZib(zibId);
    if (!zib || !sourceViews.viewOf(zib, prefix) || panes.findShowing(zibId, "editor")) return false;
    const notes = zib.documentsThisIsASourceOf();
    return notes.length > 0 && !notes.some(({ _id }) => panes.findShowing(_id));
  };
  return [...panes.panes.values()].find(isLeft)?.paneId;
}

/** Where readers and recordings find room for sources and for the notes beside them. */
export function provideReaderPanes(): void {
  addEventListener("pagehide", noteForReload);
  provide(notesBeside, {
    async show(source, line) {
      const besideId = panes.findShowing(source._id);
      // There is no sidebar: they come below the source.
      if (Env.mobile.mode.isPhone && besideId && !panes.findShowing(source._id, "editor"))
        openDocument(source, { prefix: "editor", paneId: besideId, inNewPane: true, isPaired: true });
      const paneId = panes.findShowing(source._id, "editor") ?? SIDE_PANE;
      if (paneId === SIDE_PANE) setSidebarDocument(source._id);
      else panes.focus(paneId);
      // The notes may still be on their way to the screen.
      if (!(document.activeElement instanceof HTMLElement && document.activeElement.isContentEditable)) keepTypedKeys();
      focusLine(paneId, source._id, line._id, END_OF_TEXT);
    },
  });
  provide(readerPanes, {
    paneOf(focusId) {
      const paneId = focusId?.find(({ type }) => type === FocusContext.WindowPane)?.key;
      const pane = paneId ? panes.panes.get(paneId) : undefined;
      return pane && { paneId: pane.paneId, isEditor: !sourceViews.viewOf(findZib(pane.zibId), pane.prefix) };
    },
    isOpen: (zibId) => panes.findShowing(zibId) !== undefined,
    showOpened(zibId) {
      const paneId = panes.findShowing(zibId);
      if (paneId) panes.focus(paneId);
      return paneId !== undefined;
    },
    openBeside(source, paneId, { isFirst, share }) {
      const documentId = panes.panes.get(paneId)?.zibId;
      const left = sourceWithoutNotes();
      if (left && documentId) openedFor.set(left, documentId);
      if (left) return void openDocument(source, { paneId: left });
      const opened = openDocument(source, { paneId, inNewPane: true, newPaneIsFirst: isFirst, isBesideAll: true });
      if (opened && documentId) openedFor.set(opened, documentId);
      const split = opened && splitsAround(panes.tree, opened)[0]?.split;
      if (split) panes.resize(split, isFirst ? share : 100 - share);
      if (innerWidth < ROOM_FOR_THREE_COLUMNS) closeRightSidebar();
    },
    openIn: (source, paneId) => void openDocument(source, { paneId }),
    open(source, { inOtherPane, pairedWith }) {
      const documentId = pairedWith?._id ?? panes.focusedPane?.zibId;
      const left = inOtherPane ? sourceWithoutNotes() : undefined;
      const opened = left
        ? openDocument(source, { paneId: left })
        : openDocument(source, { inNewPane: inOtherPane, isPaired: pairedWith !== undefined });
      if (inOtherPane && opened && documentId) openedFor.set(opened, documentId);
    },
    sideOfEditor: () => openEditorForSourcesOnSide.getNonReactive(),
  });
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
      if (!panes.findShowing(sourceZibId)) await slides.zoomIntoZib({ openInNewPane: true });
      const { openSourceAtPage } = await import("#client/reader/sources/open_source.ts");
      await openSourceAtPage({ knowledgeBaseId, sourceZibId, page });
    },
  });
  provide(transcriptHighlights, {
    View: lazyComponent(async () => (await import("#client/reader/web/text_highlights.tsx")).TextHighlights, null),
    find: async (recording) => (await import("#client/reader/view/find_bar.tsx")).openFindBar(recording),
  });
  provide(documentRecorder, {
    record: async (document) =>
      (await import("#client/audio/recording/start_recording.ts")).startRecordingForDocument(document),
  });
  if (Env.mobile.mode.isPhone) provide(documentTags, { choose: ({ _id }) => showSetTagPopup([_id]) });
  const showSourceOf = async (card: ZibObject) =>
    (await import("#client/reader/highlights/citations.ts")).showSourceOf(card);
  if (Env.mobile.mode.isPhone) provide(cardOrigins, { show: showSourceOf });
  else {
    const beside = () => import("#client/window/sidebar/card_source.tsx");
    provide(cardOrigins, { show: async (card) => (await beside()).showSourceBesideCard(card) });
    provide(passagesBesideCards, { show: async (zibId) => (await beside()).showPassageBesideCard(zibId) });
  }
  provide(coverPractice, {
    isTyped: async (zib) => (await import("#client/queue/practice/card/card_features.ts")).typeInAnswer.isOnFor(zib),
  });
  provide(cardSources, {
    show: showSourceOf,
    async mark(source, sentence) {
      if (!panes.findShowing(source._id)) return undefined;
      const { addPdfHighlightForSentence } = await import("#client/reader/highlights/citations.ts");
      return addPdfHighlightForSentence(sentence, { pdfZibId: source._id });
    },
    async notesOn(source) {
      const notes = await import("#client/learning/plan/source_text/notes_of_source.ts");
      return (await notes.resolveLearningSourceFileParent({ parentZib: source })).parentZib;
    },
    async makeCards(document) {
      if (!document.isLearningSourceFile() && !document.isDrawing()) return false;
      if (!document.hasPowerup(BuiltInPowerupCode.UploadedFile)) {
        await (await import("#client/ai_agent/drafts/make_cards.ts")).makeCardsOfDocument(document);
        return true;
      }
      const [{ readWholePdf }, { getWholeSourceText }] = await Promise.all([
        import("#client/learning/plan/source_text/source_text.ts"),
        import("#client/reader/raster/whole_text.ts"),
      ]);
      const { pages, totalPages } = await readWholePdf(document);
      const texts = Array.from({ length: totalPages }, () => "");
      for (const { page, text } of pages) texts[page - 1] = text;
      await flashcardWriting().writeOfPages(document, await getWholeSourceText(document, texts));
      return true;
    },
  });
  provide(flashcardWriting, {
    isOffered: (source) => isMagicCopyPasteEnabled() && !isAnyPrivate([source]),
    async write(source, title, sections, mode) {
      const { openCardDialog } = await import("#client/ai/cards/open_card_dialog.tsx");
      const heading = translate("Flashcards: {{title}}", { title });
      const show = (note: ZibObject) => void notesBeside().show(source, note);
      openCardDialog({ title, sections, place: { parent: source, heading, show }, source, mode });
    },
    async writeOfPages(source, texts) {
      const [{ sectionsOfPages }, { chaptersOf }] = await Promise.all([
        import("#client/ai/cards/chapters.ts"),
        import("./chapters_of_pdf.ts"),
      ]);
      const sections = sectionsOfPages(texts, await chaptersOf(source, texts.length));
      await flashcardWriting().write(source, sharedName(source), sections);
    },
  });
  provide(cardGeneration, {
    async open({ text, parent, isQuiz }) {
      const title = sharedName(parent);
      await flashcardWriting().write(parent, title, [{ title, text }], isQuiz ? "quiz" : "flashcards");
    },
  });
  provide(sourceReaders, {
    openPDFOrWebOrAudioReader: async (...source) =>
      (await import("#client/reader/sources/open_source.ts")).openPDFOrWebOrAudioReader(...source),
    close(source) {
      const paneId = panes.findShowing(source._id);
      if (paneId) panes.close(paneId);
    },
  });
}

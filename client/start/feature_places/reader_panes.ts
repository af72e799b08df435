/*
 * Decides which pane a source, its notes or a recording's notes go to, and where the caret lands
 * afterwards. Panes opened for sources are remembered in openedFor together with the document they
 * were opened for. When that document has left the screen, sourceWithoutNotes offers the pane for
 * reuse, so that sources do not pile up in new panes. The map outlives a reload through
 * sessionStorage: it is written on pagehide and merged back when a pane is next looked for.
 */
import { sourceReaders } from "#client/audio/needs.ts";
import { showSetTagPopup } from "#client/finder/lazy_screens.ts";
import { documentTags, notesBeside, readerPanes } from "#client/reader/needs.ts";
import { END_OF_TEXT, FocusContext } from "#client/records/focus_id.ts";
import { isWritingOutside } from "#client/ui/focus/writing_outside.ts";
import { closeRightSidebar } from "#client/ui/registries/right_sidebar_tabs.ts";
import { sourceViews } from "#client/ui/registries/source_views.ts";
import { openDocument } from "#client/window/documents/open_document.ts";
import { findZib } from "#client/window/looks/note_look.ts";
import { openEditorForSourcesOnSide } from "#client/window/panes/notes_pane.ts";
import { typingAhead } from "#client/window/panes/pane_carets.ts";
import { beginLastLine, focusLine, goOnWriting, SIDE_PANE } from "#client/window/panes/pane_focus.ts";
import { setSidebarDocument } from "#client/window/panes/side_document.ts";
import { keepTypedKeys } from "#client/window/panes/typed_ahead.ts";
import { panes } from "#client/window/tabs/window_tabs.ts";
import { type PaneDescriptor, splitsAround } from "#client/window/tabs/window_tree.ts";
import { Env } from "#libs/shared/env.ts";
import { provide } from "#libs/shared/service.ts";

/** In pixels: for notes, a source and what helps with it. */
const ROOM_FOR_THREE_COLUMNS = 1500;

/** Of panes with sources: the document for which each was opened. */
const openedFor = new Map<string, string>();
/** The same by source, for the page after a reload: its panes have other ids. */
const OPENED_FOR = "sourcesOpenedFor";

/**
 * Turns pane ids into source ids, since the panes have other ids after a reload.
 */
function noteForReload(): void {
  // Pairs from an earlier reload that nobody has asked for yet must enter the map first, because
  // setItem below overwrites them.
  takeFromBeforeReload();
  // A pane that has been closed is no longer in panes.panes and yields an empty list, so its entry
  // drops out here.
  const documentsBySource = [...openedFor].flatMap(([paneId, documentId]) => {
    const source = panes.panes.get(paneId);
    return source ? [[source.zibId, documentId]] : [];
  });
  sessionStorage.setItem(OPENED_FOR, JSON.stringify(documentsBySource));
}

/**
 * Can be called as often as needed: the first call empties the storage, and later ones parse "[]"
 * and change nothing. A stored source that no pane shows at that moment is forgotten.
 */
function takeFromBeforeReload(): void {
  const stored = sessionStorage.getItem(OPENED_FOR);
  sessionStorage.removeItem(OPENED_FOR);
  for (const [sourceId, documentId] of JSON.parse(stored ?? "[]")) {
    const paneId = panes.findShowing(sourceId);
    // What this page has recorded itself wins over what was stored.
    if (paneId && !openedFor.has(paneId)) openedFor.set(paneId, documentId);
  }
}

/** The pane of one that was opened beside notes which have since made way for others. */
function sourceWithoutNotes(): string | undefined {
  takeFromBeforeReload();
  // All conditions must hold: the pane was opened for a document that is no longer shown, it still
  // shows a source in a source view, that source is not open in an editor, and it has notes of
  // which none is on screen. A source without any notes therefore keeps its pane.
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
      // Without an editor pane for this source, the notes go to the side pane, which must be given
      // the document before a line in it can be focused.
      const paneId = panes.findShowing(source._id, "editor") ?? SIDE_PANE;
      if (paneId === SIDE_PANE) setSidebarDocument(source._id, source._id);
      else panes.focus(paneId);
      // The source itself in place of a line means that no particular line was asked for, so
      // writing goes on at the end.
      if (line._id === source._id) return typingAhead(() => goOnWriting(paneId, source._id, beginLastLine));
      // The notes may still be on their way to the screen.
      if (!(document.activeElement instanceof HTMLElement && document.activeElement.isContentEditable)) keepTypedKeys();
      focusLine(paneId, source._id, line._id, END_OF_TEXT);
    },
  });
  provide(readerPanes, {
    paneOf(focusId) {
      const paneId = focusId?.find(({ type }) => type === FocusContext.WindowPane)?.key;
      const pane = paneId ? panes.panes.get(paneId) : undefined;
      // A pane counts as an editor when no source view is registered for what it shows. An unknown
      // or closed pane gives undefined.
      return pane && { paneId: pane.paneId, isEditor: !sourceViews.viewOf(findZib(pane.zibId), pane.prefix) };
    },
    isOpen: (zibId) => panes.findShowing(zibId) !== undefined,
    showOpened(zibId) {
      const paneId = panes.findShowing(zibId);
      if (paneId) panes.focus(paneId);
      return paneId !== undefined;
    },
    openBeside(source, paneId, { isFirst, share }) {
      // Read before anything opens, because reusing a pane changes what it shows.
      const documentId = panes.panes.get(paneId)?.zibId;
      const left = sourceWithoutNotes();
      // The reused pane now belongs to the new document. Otherwise it would still count as left
      // over, and the next source could take it again.
      if (left && documentId) openedFor.set(left, documentId);
      if (left) return void openDocument(source, { paneId: left });
      const opened = openDocument(source, { paneId, inNewPane: true, newPaneIsFirst: isFirst, isBesideAll: true });
      if (opened && documentId) openedFor.set(opened, documentId);
      const split = opened && splitsAround(panes.tree, opened)[0]?.split;
      // The split is given the share of its first side. With a share of 40, a source that comes
      // first gets 40, and one that comes second leaves 60 to the other side.
      if (split) panes.resize(split, isFirst ? share : 100 - share);
      if (innerWidth < ROOM_FOR_THREE_COLUMNS) closeRightSidebar();
    },
    openIn: (source, paneId) => void openDocument(source, { paneId }),
    open(source, { inOtherPane, pairedWith }) {
      // The document to remember is determined before opening, which can move the focus.
      const documentId = pairedWith?._id ?? panes.focusedPane?.zibId;
      // Without inOtherPane nothing is reused and nothing is recorded, so such a pane is never
      // offered as left over on account of this call.
      const left = inOtherPane ? sourceWithoutNotes() : undefined;
      const opened = left
        ? openDocument(source, { paneId: left })
        : openDocument(source, { inNewPane: inOtherPane, isPaired: pairedWith !== undefined });
      if (inOtherPane && opened && documentId) openedFor.set(opened, documentId);
    },
    sideOfEditor: () => openEditorForSourcesOnSide.getNonReactive(),
  });
  if (Env.mobile.mode.isPhone) provide(documentTags, { choose: ({ _id }) => showSetTagPopup([_id]) });
  provide(sourceReaders, {
    openPDFOrWebOrAudioReader: async (...source) =>
      (await import("#client/reader/sources/open_source.ts")).openPDFOrWebOrAudioReader(...source),
    close(source) {
      const paneId = panes.findShowing(source._id);
      if (paneId) panes.close(paneId);
    },
    async writeBeside(notes) {
      // The recorder has the screen.
      if (Env.mobile.mode.isPhone) return;
      // Kept before openDocument, which may focus the new pane.
      const { focusedPaneId } = panes;
      const paneId = panes.findShowing(notes._id) ?? openDocument(notes, { inNewPane: true });
      if (!paneId) return;
      // Somebody who is writing outside the panes is not interrupted: the focus stays with the
      // earlier pane, or goes to the new one if there was none.
      if (isWritingOutside(null)) panes.focus(focusedPaneId ?? paneId);
      // Nobody types into a drawing.
      else if (!notes.isDrawing()) await typingAhead(() => goOnWriting(paneId, notes._id, beginLastLine));
    },
  });
}

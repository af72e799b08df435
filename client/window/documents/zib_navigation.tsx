import { markLineToShow } from "#client/editor/outline/view/glow.ts";
import { passages } from "#client/editor/references/needs.ts";
import { type LineToShow, type ShowOptions, type ZoomOptions, zibNavigation } from "#client/model/documents/needs.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import { zibsMerged } from "#client/model/zib/zib_events.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { notesBeside } from "#client/reader/needs.ts";
import { END_OF_TEXT } from "#client/records/focus_id.ts";
import { orAfter, waitOneTick } from "#client/runtime/waiting/sleep.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { FocusContext } from "#client/ui/focus/focus_id.ts";
import { FocusManager } from "#client/ui/focus/focus_manager.ts";
import { sourceViews } from "#client/ui/registries/source_views.ts";
import { Env } from "#libs/shared/env.ts";
import { provide } from "#libs/shared/service.ts";
import { findZib } from "../looks/note_look.ts";
import { LONGEST_OPENING_MS, writeInOpened } from "../panes/pane_carets.ts";
import { controllerOfPane, focusLine, POPUP_PANE, SIDE_PANE } from "../panes/pane_focus.ts";
import { placesInPanes } from "../panes/places_in_panes.ts";
import { setSidebarDocument } from "../panes/side_document.ts";
import { router } from "../routes/page_router.ts";
import { tryOpenZibOverride } from "../routes/zib_overrides.ts";
import { withoutMerged } from "../tabs/pane_layout.ts";
import { panes, tabs } from "../tabs/window_tabs.ts";
import { contentOf, openDocument, openInNewTab } from "./open_document.ts";

/** In pixels. */
const ROOM_FOR_SIDEBAR = 1000;

const openInPopup = async (zib: ZibObject) => (await import("./document_popup.tsx")).openDocumentPopup(zib);

/** Fills the slot through which every note is opened. */
export function provideZibNavigation(): void {
  router.places = placesInPanes;
  provide(zibNavigation, {
    openSpecialPage: async (zib) => tryOpenZibOverride(zib),
    showLine,
    showAsPage,
    hasRoomBeside: () => innerWidth > ROOM_FOR_SIDEBAR,
    // There is no sidebar on phones, and practice goes on below a popup.
    showLineInSidebar: Env.mobile.mode.isPhone ? showLineInPopup : showLineInSidebar,
    showAsPageInSidebar: async (zib) => setSidebarDocument(zib._id),
    showLineInPopup,
    showAsPageInPopup: openInPopup,
    showInformation: async (zib) =>
      (await import("#client/queue/schedules/card_information.tsx")).openZibInfoPopup(zib),
  });
}

async function showLineInSidebar({ document, portalId, zib }: LineToShow): Promise<void> {
  if (zib !== document) markLineToShow(portalId, zib._id);
  setSidebarDocument(document._id);
  focusLine(SIDE_PANE, portalId, zib._id, END_OF_TEXT);
}

async function showLineInPopup({ document, portalId, zib }: LineToShow): Promise<void> {
  if (zib !== document) markLineToShow(portalId, zib._id);
  await openInPopup(document);
  focusLine(POPUP_PANE, portalId, zib._id, END_OF_TEXT);
}

/** Panes and tabs that show a note which became part of another one show that. */
export function followMergedZibs(): void {
  zibsMerged.addListener(async ({ owner, survivorId, mergedIds }) => {
    if (owner !== currentKnowledgeBaseId()) return;
    const survivor = await getZibCollection(owner).findOneAsync(survivorId);
    if (!survivor) return;
    const merged = new Set(mergedIds);
    const content = contentOf(survivor);
    panes.replaceMerged(merged, content);
    tabs.rewrite((windowString) => withoutMerged(windowString, merged, content));
  });
}

async function showLine(line: LineToShow, options: ShowOptions): Promise<void> {
  const { document, portalId, zib } = line;
  if (zib !== document && sourceViews.viewOf(document, undefined)) return showNoteOfSource(line, options);
  if (zib !== document) markLineToShow(portalId, zib._id);
  const { focusedPane } = panes;
  const isElsewhere = options.openInNewTab || options.openInNewPane || focusedPane?.prefix;
  if (focusedPane?.zibId === document._id && zib !== document && !isElsewhere) {
    router.beginJump();
    focusLine(focusedPane.paneId, portalId, zib._id, END_OF_TEXT);
    return untilOpened(focusedPane.paneId, document);
  }
  if (options.openInNewTab) {
    openInNewTab(document);
    // Until then the panes are those of the tab that is left.
    await waitOneTick();
  }
  const paneId = options.openInNewTab
    ? panes.findShowing(document._id)
    : openDocument(document, { inNewPane: options.openInNewPane });
  if (!paneId) return;
  if (zib === document) {
    // Whoever opens a whole document reads it, or writes on. With the caret in the title the next words would rename it.
    await writeInOpened(paneId);
    return;
  }
  focusLine(paneId, portalId, zib._id, END_OF_TEXT);
  await untilOpened(paneId, document);
}

/** Where a document shows a source, such as a PDF, its lines stand beside that. A marked passage is shown in the source itself. */
async function showNoteOfSource({ document, zib }: LineToShow, options: ShowOptions): Promise<void> {
  const isElsewhere = options.openInNewTab || options.openInNewPane;
  if (!isElsewhere && (await passages().open(zib))) return;
  if (options.openInNewTab) {
    openInNewTab(document);
    await waitOneTick();
  } else if (!panes.findShowing(document._id, "editor")) openDocument(document, { inNewPane: options.openInNewPane });
  await notesBeside().show(document, zib);
}

/** The caret stays in the note that has it: that is the title after zooming in, and a line after zooming out. */
async function showAsPage(zib: ZibObject, { openInNewPane, pathPrefix }: ZoomOptions): Promise<void> {
  const caret = caretInOutline();
  const left = panes.focusedPane?.zibId;
  const paneId = openDocument(zib, { inNewPane: openInNewPane, prefix: pathPrefix });
  // Another view than the outline has no line for the caret.
  if (!caret || !paneId || sourceViews.viewOf(zib, pathPrefix)) return;
  if (caret.zibId === zib._id) focusLine(paneId, zib._id, zib._id, caret.offset);
  else if (left && findZib(left)?.parent === zib._id) focusLine(paneId, zib._id, left, END_OF_TEXT);
  await untilOpened(paneId, zib);
}

/** Commands and the search hold back the keys that follow them until then. */
async function untilOpened(paneId: string, document: ZibObject): Promise<void> {
  const opened = controllerOfPane(paneId, document._id).then((outline) => outline?.display?.opened);
  await orAfter(LONGEST_OPENING_MS, opened.then(waitOneTick));
}

function caretInOutline(): { zibId: string; offset: number } | undefined {
  const line = FocusManager.getFocusedElementId()?.findLast(({ type }) => type === FocusContext.HierarchyEditorTreeZib);
  return line?.key ? { zibId: line.key, offset: FocusManager.getFocusProps()?.focus ?? END_OF_TEXT } : undefined;
}

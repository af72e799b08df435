import type { HierarchyEditorTreeController } from "#client/editor/outline/controller.ts";
import type { MountedOutline } from "#client/editor/outline/mount_outline.ts";
import type { PlaceInOutline } from "#client/editor/outline/view/outline_view.ts";
import { NamedTimer } from "#client/runtime/waiting/named_timer.ts";
import { FocusManager } from "#client/ui/focus/focus_manager.ts";
import {
  beginToWrite,
  type Caret,
  goToPane,
  isKeyboardElsewhere,
  keepCaret,
  listenToCaret,
} from "../panes/pane_carets.ts";
import { focusIdOfOutline, nextPress } from "../panes/pane_focus.ts";
import { isCaretInView } from "../panes/places_in_panes.ts";
import { panes, tabs } from "../tabs/window_tabs.ts";
import { noteReadingPlace, readingPlaceOf } from "./reading_places.ts";

interface LeftPlace {
  zibId: string;
  place: PlaceInOutline;
  /** Where the caret was, below the path of the outline. Not if the user had scrolled away from it. */
  caret?: Caret;
}

const MOST_PLACES = 100;
/** The window may end without a word. */
const NOTE_EVERY_MS = 1000;

/** By tab and document, the one that was left last at the end. */
const placesByVisit = new Map<string, LeftPlace>();
const keyOf = (zibId: string) => `${tabs.currentId}.${zibId}`;

/** The one that was left last comes first. */
export function leftDocumentIds(): string[] {
  return [...new Set([...placesByVisit.values()].reverse().map(({ zibId }) => zibId))];
}

/** Where a document opens: as it was left in this tab, else where it was read last. */
export function placeToReadOn(zibId: string): PlaceInOutline | undefined {
  return placesByVisit.get(keyOf(zibId))?.place ?? readingPlaceOf(zibId);
}

/** Brings the caret back to where it was left in this tab. Answers the function that notes where the document is left now. */
export function returnToLeftPlace(
  outline: MountedOutline,
  { paneId, zibId, scroller }: { paneId: string; zibId: string; scroller: HTMLElement },
): () => void {
  const outlinePath = focusIdOfOutline(paneId);
  const isPaneFocused = () => FocusManager.isInFocusOrHasChildInFocus(outlinePath);
  // The focus may be on its way into the next document of this pane already.
  const isHere = () => isPaneFocused() && outline.controller.focus.node !== undefined;
  const key = keyOf(zibId);
  const left = placesByVisit.get(key);
  let caret = left?.caret;
  const stopFollowing = listenToCaret(() => {
    const path = FocusManager.getFocusedElementId() ?? [];
    if (isHere()) caret = { path: path.slice(outlinePath.length), props: FocusManager.getFocusProps() };
  });
  const pressed = nextPress(scroller);
  const listening = new AbortController();
  let isPlaced = false;
  // Whoever leaves before the document is there has not read elsewhere.
  const note = () => isPlaced && noteReadingPlace(zibId, outline.place);
  const noting = new NamedTimer("noteReadingPlace", note, NOTE_EVERY_MS);
  scroller.addEventListener("scroll", () => noting.startIfNotRunning(), { passive: true, signal: listening.signal });
  window.addEventListener("pagehide", note, { signal: listening.signal });
  // Whoever opens a document to show a line has said where to go.
  const isLineWanted = isPaneFocused();
  const isInPanes = panes.panes.has(paneId);
  void restoreCaret();

  async function restoreCaret(): Promise<void> {
    await outline.placed;
    isPlaced = true;
    if (isLineWanted || !scroller.isConnected || isPaneFocused()) return;
    // Not away from another pane, nor from a field: a double click on a tab opens it and asks for its title.
    const isNeededElsewhere = panes.focusedPaneId !== paneId || isKeyboardElsewhere();
    if (left?.caret) {
      const path = [...outlinePath, ...left.caret.path];
      if (isNeededElsewhere) keepCaret(paneId, { zibId, path, props: left.caret.props });
      else {
        FocusManager.takeFocus(path, left.caret.props);
        await goOnWithoutLine(outline.controller);
      }
    } else if (!isNeededElsewhere && !pressed.aborted) beginToWrite(outline.controller);
  }

  return () => {
    stopFollowing();
    listening.abort();
    noting.cancel();
    note();
    if (isPlaced) {
      const isInView = caret && isCaretInView(caret, outline.controller, scroller);
      placesByVisit.delete(key);
      placesByVisit.set(key, { zibId, place: outline.place, caret: isInView ? caret : undefined });
      if (placesByVisit.size > MOST_PLACES) placesByVisit.delete(placesByVisit.keys().next().value!);
    }
    // What is no line of this document, such as its find bar, goes with it.
    if (!isHere() && !(isPaneFocused() && outline.controller.focus.focusedZibId === undefined)) return;
    FocusManager.blurFocusedElement();
    // Whoever goes back to where there were fewer panes writes on in one of those.
    if (isInPanes && !panes.panes.has(paneId)) void goToPane(panes.focusedPaneId);
  };
}

/** What had the caret may have been cut since, and pasted elsewhere. */
async function goOnWithoutLine(controller: HierarchyEditorTreeController): Promise<void> {
  const { focus, sync } = controller;
  if (focus.node) return;
  await controller.whenRead();
  await sync.whenDone();
  const hasNoKeys = focus.isInOutline && document.activeElement === document.body;
  if (controller.display && hasNoKeys && !focus.node) beginToWrite(controller);
}

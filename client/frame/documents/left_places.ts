import type { MountedOutline } from "#client/editor/outline/mount_outline.ts";
import type { FocusId, FocusProps } from "#client/ui/focus/focus_id.ts";
import { FocusManager } from "#client/ui/focus/focus_manager.ts";
import { beginToWrite, isKeyboardElsewhere, keepCaret, listenToCaret, nextPress } from "../panes/pane_carets.ts";
import { focusIdOfOutline } from "../panes/pane_focus.ts";
import { panes, tabs } from "../tabs/window_tabs.ts";

interface LeftPlace {
  scrollTop: number;
  /** Where the caret was, below the path of the outline. */
  caret?: { path: FocusId; props: FocusProps | undefined };
}

const MOST_PLACES = 100;

/** By tab and document, the one that was left last at the end. */
const placesByVisit = new Map<string, LeftPlace>();
const keyOf = (zibId: string) => `${tabs.currentId}.${zibId}`;

/** Brings the user back to where this document was left in this tab. Answers the function that notes where it is left now. */
export function returnToLeftPlace(
  outline: MountedOutline,
  { paneId, zibId, scroller }: { paneId: string; zibId: string; scroller: HTMLElement },
): () => void {
  const outlinePath = focusIdOfOutline(paneId);
  const isPaneFocused = () => FocusManager.isInFocusOrHasChildInFocus(outlinePath);
  // The focus may be on its way into the next document of this pane already.
  const isHere = () => isPaneFocused() && outline.controller.focus.node !== undefined;
  const key = keyOf(zibId);
  const place = placesByVisit.get(key);
  let caret = place?.caret;
  const stopFollowing = listenToCaret(() => {
    const path = FocusManager.getFocusedElementId() ?? [];
    if (isHere()) caret = { path: path.slice(outlinePath.length), props: FocusManager.getFocusProps() };
  });
  const pressed = nextPress(scroller);
  // Whoever opens a document to show a line has said where to go.
  if (!isPaneFocused()) void restore(place);

  async function restore(left: LeftPlace | undefined): Promise<void> {
    await (left ? outline.opened : outline.placed);
    if (!scroller.isConnected || isPaneFocused()) return;
    if (left) {
      scroller.scrollTop = left.scrollTop;
      // The browser tells it with the next frame only: until then the outline would bring the caret into view from the top.
      scroller.dispatchEvent(new Event("scroll"));
    }
    // Not away from another pane, nor from a field: a double click on a tab opens it and asks for its title.
    const isNeededElsewhere = panes.focusedPaneId !== paneId || isKeyboardElsewhere();
    if (left?.caret) {
      const path = [...outlinePath, ...left.caret.path];
      if (isNeededElsewhere) keepCaret(paneId, { zibId, path, props: left.caret.props });
      else FocusManager.takeFocus(path, left.caret.props);
    } else if (!isNeededElsewhere && !pressed.aborted) beginToWrite(outline.controller);
  }

  return () => {
    stopFollowing();
    placesByVisit.delete(key);
    placesByVisit.set(key, { scrollTop: scroller.scrollTop, caret });
    if (placesByVisit.size > MOST_PLACES) placesByVisit.delete(placesByVisit.keys().next().value!);
    if (isHere()) FocusManager.blurFocusedElement();
  };
}

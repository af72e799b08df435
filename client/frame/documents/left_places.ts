import type { MountedOutline } from "#client/editor/outline/mount_outline.ts";
import type { FocusId, FocusProps } from "#client/ui/focus/focus_id.ts";
import { FocusManager } from "#client/ui/focus/focus_manager.ts";
import { focusIdOfOutline } from "../panes/pane_focus.ts";
import { tabs } from "../tabs/window_tabs.ts";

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
  const hasFocus = () => FocusManager.isInFocusOrHasChildInFocus(outlinePath);
  const key = keyOf(zibId);
  const place = placesByVisit.get(key);
  // Whoever opens a document to show a line has said where to go.
  if (place && !hasFocus()) void restore(place);

  async function restore({ scrollTop, caret }: LeftPlace): Promise<void> {
    await outline.opened;
    if (!scroller.isConnected || hasFocus()) return;
    if (caret) FocusManager.takeFocus([...outlinePath, ...caret.path], caret.props);
    scroller.scrollTop = scrollTop;
  }

  return () => {
    // The focus may be on its way into the next document of this pane already.
    const isHere = hasFocus() && outline.controller.focus.node !== undefined;
    const path = FocusManager.getFocusedElementId() ?? [];
    const caret = isHere ? { path: path.slice(outlinePath.length), props: FocusManager.getFocusProps() } : undefined;
    placesByVisit.delete(key);
    placesByVisit.set(key, { scrollTop: scroller.scrollTop, caret });
    if (placesByVisit.size > MOST_PLACES) placesByVisit.delete(placesByVisit.keys().next().value!);
    if (caret) FocusManager.blurFocusedElement();
  };
}

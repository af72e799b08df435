import { waitOneTick } from "#client/runtime/sleep.ts";
import type { FocusId, FocusProps } from "#client/ui/focus/focus_id.ts";
import { FocusManager, focusPropsChanged } from "#client/ui/focus/focus_manager.ts";
import { scrollerAround } from "../screen/virtual_rows.tsx";
import { sideDocument } from "../sidebar/side_document.ts";
import { panes } from "../tabs/window_tabs.ts";
import { controllerOfPane, focusIdOfOutline, focusIdOfPane, SIDE_PANE } from "./pane_focus.ts";
import type { PaneDescriptor } from "./window_tree.ts";

export interface Caret {
  path: FocusId;
  props: FocusProps | undefined;
}

/** Gone with the pane, and when it shows something else. */
const caretsByPane = new Map<string, Caret & { zibId: string }>();

/** For when the keyboard goes there: it is needed elsewhere now. */
export function keepCaret(paneId: string, caret: Caret & { zibId: string }): void {
  caretsByPane.set(paneId, caret);
}

/** Where the caret is in a pane, or was when the keyboard went elsewhere. */
export function caretOfPane(paneId: string): Caret | undefined {
  const caret = caretsByPane.get(paneId);
  return caret && { path: caret.path, props: caret.props };
}

/** Also of moves into another line that leave the caret at the same offset. Answers a function that ends it. */
export function listenToCaret(listener: () => void): () => void {
  const stop = focusPropsChanged.addListener(listener);
  FocusManager.immediatelyNotifyOnFocusChange(listener);
  return () => {
    stop();
    FocusManager.removeImmediatelyNotifyOnFocusChange(listener);
  };
}

/** For as long as the pane shows this document. */
export function followCaretOf({ paneId, zibId }: Pick<PaneDescriptor, "paneId" | "zibId">): () => void {
  const pathOfPane = focusIdOfPane(paneId);
  const stop = listenToCaret(() => {
    const path = FocusManager.getFocusedElementId();
    if (!path || !FocusManager.isInFocusOrHasChildInFocus(pathOfPane)) return;
    caretsByPane.set(paneId, { zibId, path, props: FocusManager.getFocusProps() });
  });
  return () => {
    stop();
    caretsByPane.delete(paneId);
  };
}

/** The keyboard goes into a pane: where it was last, or to the first line in view. Nothing scrolls that has not to. */
export async function goToPane(paneId: string | undefined): Promise<void> {
  const zibId = paneId === SIDE_PANE ? sideDocument.getNonReactive() : panes.panes.get(paneId ?? "")?.zibId;
  if (!paneId || !zibId) return;
  panes.focus(paneId);
  const left = caretsByPane.get(paneId);
  if (left?.zibId === zibId) {
    FocusManager.takeFocus(left.path, left.props);
    return;
  }
  const outline = await controllerOfPane(paneId, zibId);
  await outline?.display?.opened;
  // A document that was open before finds its place by itself.
  await waitOneTick();
  if (!outline?.display || FocusManager.isInFocusOrHasChildInFocus(focusIdOfOutline(paneId))) return;
  const { top } = scrollerAround(outline.display.element).getBoundingClientRect();
  const lines = [...outline.display.element.querySelectorAll(".outline-line")];
  const inView = lines
    .map((line) => ({ line, below: line.getBoundingClientRect().top - top }))
    .filter(({ below }) => below >= 0);
  const [first] = inView.sort((one, other) => one.below - other.below);
  outline.focus.focusOn((first && outline.display.nodeAt(first.line)) ?? outline.tree.root);
}

/** Who was writing in it goes on in the pane that takes its place. */
export function closePane(paneId: string): void {
  const wasWritten = FocusManager.getFocusedElementId()?.[1]?.key === paneId;
  panes.close(paneId);
  if (wasWritten) void goToPane(panes.focusedPaneId);
}

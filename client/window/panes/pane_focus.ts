import type { HierarchyEditorTreeController } from "#client/editor/outline/controller.ts";
import { ReactiveMap } from "#client/runtime/signals/reactive_map.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { FocusContext, type FocusId } from "#client/ui/focus/focus_id.ts";
import { FocusManager } from "#client/ui/focus/focus_manager.ts";
import { panes } from "../tabs/window_tabs.ts";
import { sideDocument } from "./side_document.ts";

/** Places of documents outside of the panes. */
export const SIDE_PANE = "side";
export const POPUP_PANE = "popup";

/** The path of all that is in a pane. */
export function focusIdOfPane(paneId: string): FocusId {
  if (paneId === SIDE_PANE) return [{ type: FocusContext.ZibDocumentSidebar }];
  if (paneId === POPUP_PANE) return [{ type: FocusContext.Popup }];
  return [{ type: FocusContext.WindowManager }, { type: FocusContext.WindowPane, key: paneId }];
}

/** The path of a document's outline, with its title. */
export function focusIdOfOutline(paneId: string): FocusId {
  return [...focusIdOfPane(paneId), { type: FocusContext.HierarchyEditorTree }];
}

/** Puts the caret into a line, which may still be on its way to the screen. The title is the line of the document itself. */
export function focusLine(paneId: string, portalId: string, zibId: string, offset: number): void {
  const path = [
    ...focusIdOfOutline(paneId),
    { type: FocusContext.HierarchyEditorTreePortal, key: portalId },
    { type: FocusContext.HierarchyEditorTreeZib, key: zibId },
    { type: FocusContext.RichTextEditor },
  ];
  FocusManager.takeFocus(path, { anchor: offset, focus: offset });
}

/** The outlines on screen, by the panes that show them. */
export const paneControllers = new ReactiveMap<string, HierarchyEditorTreeController>("paneControllers");

/** Of the earlier days below the page of a day, by their paths. */
export const earlierDayControllers = new ReactiveMap<string, HierarchyEditorTreeController>("earlierDayControllers");

/** The outline in the pane that has the caret. Reactive, but quiet while the caret moves within one. */
export function writtenOutlineOf(paneId: string): HierarchyEditorTreeController | undefined {
  const days = earlierDayControllers.entries().filter(([key]) => key.startsWith(`${paneId} `));
  return [paneControllers.get(paneId), ...days.map(([, outline]) => outline)].find((outline) => {
    if (!outline) return false;
    const { focusId } = outline.focus;
    FocusManager.getReactOnWindowFocusId(focusId);
    return Tracker.nonreactive(() => FocusManager.isInFocusOrHasChildInFocus(focusId));
  });
}

/** Once the document is there and stands still. Whoever presses something meanwhile goes on there. */
export async function goOnWriting(paneId: string, zibId: string, enter = goToLastLine): Promise<void> {
  const pressed = nextPress(window);
  const outline = await controllerOfPane(paneId, zibId);
  if (!outline) return;
  await outline.display?.placed;
  await outline.grower.whenDone();
  if (!pressed.aborted) enter(outline);
}

/** Aborted by the next press of the pointer: it says by itself where to go on, or begins to select something. */
export function nextPress(target: EventTarget): AbortSignal {
  const pressed = new AbortController();
  target.addEventListener("pointerdown", () => pressed.abort(), { capture: true, once: true });
  return pressed.signal;
}

/** Puts the caret behind the last line, or makes the first one. */
export function goToLastLine({ edits, focus, tree }: HierarchyEditorTreeController): void {
  const last = tree.root.childrenNodes.at(-1);
  if (last) focus.focusOn(last);
  else edits.insertZibAtEnd();
}

/** Whatever the last line says, the next words are no part of it. */
export function beginLastLine(outline: HierarchyEditorTreeController): void {
  if (outline.readOnly) goToLastLine(outline);
  else outline.edits.insertZibAtEnd();
}

/** Nothing when the pane has gone on to something else before the outline was there. */
export function controllerOfPane(paneId: string, zibId: string): Promise<HierarchyEditorTreeController | undefined> {
  return new Promise((resolve) => {
    Tracker.autorun((search) => {
      const outline = paneControllers.get(paneId);
      const isThere = outline?.tree.rootId === zibId;
      const shownId = paneId === SIDE_PANE ? sideDocument.get() : panes.panes.get(paneId)?.zibId;
      if (!isThere && shownId === zibId) return;
      search.stop();
      resolve(isThere ? outline : undefined);
    }, "controllerOfPane");
  });
}

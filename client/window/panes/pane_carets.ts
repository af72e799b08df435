import { dequal } from "dequal";
import type { HierarchyEditorTreeController } from "#client/editor/outline/controller.ts";
import { outlinesOnScreen } from "#client/editor/outline/outlines_on_screen.ts";
import type { EditorTreeNode } from "#client/editor/outline/tree/editor_tree_node.ts";
import { length, substring } from "#client/model/rich_text/positions.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { orAfter, waitOneTick } from "#client/runtime/waiting/sleep.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { FocusContext, type FocusId, type FocusProps } from "#client/ui/focus/focus_id.ts";
import { FocusManager, focusPropsChanged } from "#client/ui/focus/focus_manager.ts";
import { holdingKeys } from "#client/ui/focus/held_keys.ts";
import { sourceViews } from "#client/ui/registries/source_views.ts";
import { panes } from "../tabs/window_tabs.ts";
import type { PaneDescriptor } from "../tabs/window_tree.ts";
import { controllerOfPane, focusIdOfOutline, focusIdOfPane, nextPress, SIDE_PANE } from "./pane_focus.ts";
import { sideDocument } from "./side_document.ts";

export interface Caret {
  path: FocusId;
  props: FocusProps | undefined;
}

/** Nobody waits longer than this for a document. A busy computer needs some seconds for one. */
export const LONGEST_OPENING_MS = 10_000;

interface KeptCaret extends Caret {
  zibId: string;
  /** Of its line, which may be gone by the time when the keyboard comes back. */
  row?: number;
  /** Of its line. In another pane, somebody may write before the caret. */
  text?: RichText;
}

/** Gone with the pane, and when it shows something else. */
const caretsByPane = new Map<string, KeptCaret>();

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
  // A click into another line sets the selection first: it is not one of the line that is left.
  const tell = () => queueMicrotask(listener);
  const stop = focusPropsChanged.addListener(tell);
  FocusManager.immediatelyNotifyOnFocusChange(tell);
  return () => {
    stop();
    FocusManager.removeImmediatelyNotifyOnFocusChange(tell);
  };
}

/** For as long as the pane shows this document. */
export function followCaretOf({ paneId, zibId }: Pick<PaneDescriptor, "paneId" | "zibId">): () => void {
  const pathOfPane = focusIdOfPane(paneId);
  const follow = () => {
    const path = FocusManager.getFocusedElementId();
    if (!path || !FocusManager.isInFocusOrHasChildInFocus(pathOfPane)) return;
    // No field listens to a path. Who comes back goes on in the line.
    if (path.some(({ type }) => type === FocusContext.CtrlF || type === FocusContext.QueryBuilder)) return;
    const outline = outlineInFocus();
    const row = outline?.focus.node?.row;
    caretsByPane.set(paneId, {
      zibId,
      path,
      props: FocusManager.getFocusProps(),
      row,
      text: outline && textAt(outline),
    });
  };
  // It may be there before its document is.
  follow();
  const stop = listenToCaret(follow);
  return () => {
    stop();
    caretsByPane.delete(paneId);
  };
}

/** What is typed while a document comes to the screen is meant for it. */
export async function typingAhead(opening: () => Promise<void>): Promise<void> {
  await holdingKeys(() => orAfter(LONGEST_OPENING_MS, opening()));
}

/** For a document that was just opened: the next words go into it. */
export function writeInOpened(paneId: string | undefined): Promise<void> {
  const pressed = nextPress(window);
  return typingAhead(async () => {
    await goToPane(paneId, beginToWrite);
    if (!pressed.aborted) leaveOldPlace();
  });
}

/**
 * The caret is where it was when the document was left. What is typed now renames nothing, is no part of a value, and takes the place of
 * no words that were selected, perhaps to copy them.
 */
function leaveOldPlace(): void {
  const outline = outlineInFocus();
  const line = outline?.focus.caretLine;
  if (!line) return;
  const { focus, tree } = outline;
  const isInTitle = line.node === tree.root && tree.root.childrenNodes.length > 0;
  if (isInTitle || outline.isInField(line.node)) beginToWrite(outline);
  else if (line.start !== line.end) focus.focusOn(line.node, line.end);
}

/** The keyboard goes into a pane: where it was last, or to the first line in view. Nothing scrolls that has not to. */
export async function goToPane(paneId: string | undefined, enter = enterFirstLine): Promise<void> {
  const zibId = paneId === SIDE_PANE ? sideDocument.getNonReactive() : panes.panes.get(paneId ?? "")?.zibId;
  if (!paneId || !zibId) return;
  panes.focus(paneId);
  if (paneId !== SIDE_PANE && hasViewOfItsOwn(zibId, panes.panes.get(paneId)?.prefix)) {
    enterView(paneId);
    return;
  }
  const left = caretsByPane.get(paneId);
  if (left?.zibId === zibId) {
    FocusManager.takeFocus(left.path, left.props);
    const outline = outlineInFocus();
    const { focus } = outline ?? {};
    if (focus && !focus.node && left.row !== undefined) focus.focusNear(left.row);
    else if (focus?.node && left.text) {
      const [anchor, end] = [left.props?.anchor, left.props?.focus].map((offset) =>
        offset === undefined ? undefined : offsetIn(textAt(outline!) ?? [], offset, left.text!),
      );
      if (anchor !== left.props?.anchor || end !== left.props?.focus) focus.focusOn(focus.node, anchor, end);
    }
    return;
  }
  const pressed = nextPress(window);
  const focusedBefore = document.activeElement;
  const outline = await Promise.race([controllerOfPane(paneId, zibId), untilMissing(zibId)]);
  await outline?.display?.placed;
  // A document that was open before finds its place by itself.
  await waitOneTick();
  const isThere = FocusManager.isInFocusOrHasChildInFocus(focusIdOfOutline(paneId));
  const isGone = pressed.aborted || (document.activeElement !== focusedBefore && isKeyboardElsewhere());
  if (outline?.display && !isThere && !isGone) enter(outline);
}

function textAt({ focus, texts }: HierarchyEditorTreeController): RichText | undefined {
  return focus.node && !focus.isInBlock ? texts.richTextOf(focus.node.zibId) : undefined;
}

/** Where a caret belongs that stood there `before` something was written in front of it. */
function offsetIn(now: RichText, offset: number, before: RichText): number {
  const rest = length(before) - offset;
  const isAsBefore = dequal(substring(now, 0, offset), substring(before, 0, offset));
  return isAsBefore || !dequal(substring(now, length(now) - rest), substring(before, offset))
    ? offset
    : length(now) - rest;
}

function outlineInFocus(): HierarchyEditorTreeController | undefined {
  return [...outlinesOnScreen].find(({ controller }) => controller.focus.isInOutline)?.controller;
}

/** A note that is gone has no line for the caret. Never resolves for others. */
async function untilMissing(zibId: string): Promise<undefined> {
  if (await getZibCollection(currentKnowledgeBaseId()).findOneAsync(zibId)) await new Promise(() => {});
}

function hasViewOfItsOwn(zibId: string, prefix: string | undefined): boolean {
  return sourceViews.viewOf(getZibCollection(currentKnowledgeBaseId()).findOne(zibId), prefix) !== undefined;
}

/** What has the keys of a drawing or a source in a pane, and not those of its bars. */
export const KEYS_OF_VIEW = ":is(.drawing-canvas, [role=document])";

/** One that is still to come takes the keyboard by itself, but not from a row that has it. */
function enterView(paneId: string): void {
  const view = document.querySelector<HTMLElement>(`[data-pane-id="${paneId}"] ${KEYS_OF_VIEW}`);
  if (view) view.focus({ preventScroll: true });
  else leaveKeyboard();
}

function leaveKeyboard(): void {
  FocusManager.blurFocusedElement();
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
}

function enterFirstLine(outline: HierarchyEditorTreeController): void {
  outline.focus.focusOn(outline.display?.linesInView()[0] ?? outline.tree.root);
}

/** In a field, in what waits for an answer, or on its way through rows. Not in a pane that was left for another one. */
export function isKeyboardElsewhere(): boolean {
  const { activeElement } = document;
  const isNeeded = activeElement?.closest("input, textarea, dialog, [role=dialog], [role=menu]");
  return Boolean(isNeeded) || activeElement?.matches(":focus-visible:not([data-pane-id] *)") === true;
}

/**
 * Into the first line. Words typed into a title would rename the document, and in a field they would be a part of its value: where there is
 * nothing else, nothing has the caret, and the first key begins a line.
 */
export function beginToWrite(outline: HierarchyEditorTreeController): void {
  const { display, focus, notes, texts, tree } = outline;
  const isTitle = ({ portalId, zibId }: EditorTreeNode) => notes.look(zibId, portalId).isDocument === true;
  const line = display?.linesInView().find((node) => !isTitle(node) && !outline.isInField(node));
  if (line) focus.focusOn(line);
  else if (tree.root.childrenNodes.length === 0 && texts.richTextOf(tree.rootId).length === 0) focus.focusOn(tree.root);
  else leaveKeyboard();
}

/** Who was writing in it goes on in the pane that takes its place. */
export function closePane(paneId: string): void {
  const wasWritten = FocusManager.getFocusedElementId()?.[1]?.key === paneId;
  panes.close(paneId);
  if (wasWritten) void goToPane(panes.focusedPaneId);
}

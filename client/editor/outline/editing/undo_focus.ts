import type { WrittenNote } from "#client/model/needs.ts";
import { richTextToString } from "#client/model/rich_text/plain_text.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import { sleep } from "#client/runtime/waiting/sleep.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { FocusContext, type FocusId, type FocusProps } from "#client/ui/focus/focus_id.ts";
import { FocusManager } from "#client/ui/focus/focus_manager.ts";
import { openPopups, PopupHostId } from "#client/ui/popups/popup_hosts.ts";
import { notices } from "../../line/needs.ts";
import { type OutlineOnScreen, outlinesOnScreen } from "../outlines_on_screen.ts";

interface FocusSnapshot {
  path: FocusId | undefined;
  props: FocusProps | undefined;
  /** Of the outline that the path leads into. The same path leads into every document of one pane. */
  rootId?: string;
  knowledgeBaseId?: string;
  /** Of the document that the outline stands below, such as a list of backlinks. */
  documentId?: string;
  /** Pages such as that of to-dos have none, and the trash only shows one. */
  isDocumentOnScreen: boolean;
}

interface FocusAround {
  before: FocusSnapshot;
  after: FocusSnapshot;
}

const { KEY } = ZibFieldKeys;
const LONGEST_WAIT_MS = 500;

/**
 * Of each edit that is being written, where the user was. Edits are written after they are on screen, when the user may be
 * elsewhere already, and the writes of two outlines can overlap.
 */
const focusOfEdits = new Set<{ now: FocusSnapshot }>();
/** Where the typing began and ended that is not written yet. */
const typingByZibId = new Map<string, FocusAround>();
/** The same, of what is being written while the typing goes on. */
const endedTypingByZibId = new Map<string, FocusAround | undefined>();
let showing: Promise<void> | undefined;
/** The document of the last step, which may come on screen while the next one is taken back already. */
let ledTo: string | undefined;

function currentFocus(): FocusSnapshot {
  // What is done on a drawing or an image is taken back where that was opened.
  const canvas = openPopups.getNonReactive(PopupHostId.INLINE_DRAWING_POPUP);
  const path = canvas ? canvas.preOpenWindowId : FocusManager.getFocusedElementId();
  const focused = outlineOfPath(path);
  const first = focused && [...outlinesOnScreen].find(({ view }) => view.scroller === focused.view.scroller);
  return {
    path,
    props: canvas ? canvas.preOpenWindowProps : FocusManager.getFocusProps(),
    rootId: focused?.controller.tree.rootId,
    knowledgeBaseId: focused?.controller.notes.knowledgeBaseId,
    documentId: first?.controller.tree.rootId,
    isDocumentOnScreen: [...outlinesOnScreen].some(({ controller }) => controller.documentId),
  };
}

function outlineOfPath(path: FocusId | undefined): OutlineOnScreen | undefined {
  const outlines = path ? [...outlinesOnScreen] : [];
  return outlines.find(({ controller }) => FocusManager.isInFocusOrHasChildInFocus(controller.focus.focusId, path));
}

/** What undo and redo remember with each step. */
export const undoFocusOfOutlines = {
  take: (): unknown => [...focusOfEdits].at(-1)?.now ?? currentFocus(),
  restore(focus: unknown, atKey?: unknown, writes: readonly WrittenNote[] = []): void {
    if (atKey && hasGoneOnSince(atKey as FocusSnapshot)) return;
    const snapshot = focus as FocusSnapshot;
    const { path, props, rootId, documentId } = snapshot;
    ledTo = rootId;
    const isAway = rootId && outlineOfPath(path)?.controller.tree.rootId !== rootId;
    if (documentId !== rootId && isOnScreen(documentId)) showing = showInList(snapshot);
    else if (!snapshot.isDocumentOnScreen && (atKey as FocusSnapshot | undefined)?.isDocumentOnScreen)
      showing = showChanged(writes);
    else if (isAway) showing = showElsewhere(snapshot);
    else {
      FocusManager.restoreFocusFromGlobalUndoRedo(path, props);
      showing = followLine(snapshot);
    }
  },
};

/** To another document, while thousands of notes were taken back: what is typed there must not go on in this one. */
function hasGoneOnSince({ rootId, knowledgeBaseId }: FocusSnapshot): boolean {
  const now = currentFocus().rootId;
  if (!now || !rootId || now === rootId || now === ledTo) return false;
  // Where the document itself was taken back, the page has left it by itself.
  return (
    getZibCollection(knowledgeBaseId ?? currentKnowledgeBaseId()).findOne(rootId, { reactive: false }) !== undefined
  );
}

function isOnScreen(rootId: string | undefined): boolean {
  return [...outlinesOnScreen].some(({ controller }) => controller.tree.rootId === rootId);
}

export async function whenUndoneStepIsShown(): Promise<void> {
  const shown = showing;
  showing = undefined;
  await shown;
}

/** A list that was emptied comes back with its lines, unless the line belongs there no longer. */
async function showInList(snapshot: FocusSnapshot): Promise<void> {
  const { path, props } = snapshot;
  FocusManager.restoreFocusFromGlobalUndoRedo(path, props);
  for (const deadline = Date.now() + LONGEST_WAIT_MS; !outlineOfPath(path)?.controller.focus.node; await sleep(20)) {
    if (!FocusManager.isInFocus(path)) return;
    if (Date.now() > deadline) return showElsewhere(snapshot);
  }
}

/** The step was made in a document that has been left since. Nothing changes where the user cannot see it. */
async function showElsewhere({
  path = [],
  props,
  rootId,
  knowledgeBaseId,
}: Omit<FocusSnapshot, "isDocumentOnScreen">): Promise<void> {
  const zibId = path.findLast(({ type }) => type === FocusContext.HierarchyEditorTreeZib)?.key;
  for (const { controller } of outlinesOnScreen) {
    const { focus, notes, sync, tree } = controller;
    const [before] = tree.nodesOf(zibId);
    if (!before) continue;
    // The undone step may have taken it away from there. Lists of backlinks follow a moment later by themselves.
    await notes.load(tree.rootId, tree.rootId);
    sync.recheck([before.parentNode]);
    await sync.whenDone();
    const [node] = tree.nodesOf(zibId);
    if (node) return focus.focusOn(node, props?.anchor, props?.focus);
  }
  const collection = getZibCollection(knowledgeBaseId ?? currentKnowledgeBaseId());
  const [line, root] = await Promise.all([collection.findOneAsync(zibId), collection.findOneAsync(rootId)]);
  const isInRoot = root && line && (await line.isDescendantOfAsync(root));
  await (isInRoot ? line.goToZib({ documentIdOverride: rootId }) : (root ?? line)?.goToZib());
}

/** The step was made on a page without a document, such as that of to-dos, and is taken back in a document. */
async function showChanged(writes: readonly WrittenNote[]): Promise<void> {
  const notes = writes.filter(({ collection }) => collection.collectionName === "quanta");
  const there = notes.find(({ collection, id }) => collection.findOneRaw(id));
  if (there) {
    const path = [{ type: FocusContext.HierarchyEditorTreeZib, key: there.id }];
    return showElsewhere({ path, props: undefined, knowledgeBaseId: there.collection.owner });
  }
  const names = notes.map(({ after, before }) => richTextToString(((before ?? after)?.[KEY] ?? []) as RichText).trim());
  const name = names.find(Boolean);
  if (name) notices().info(translate("“{{name}}” is gone again.", { name }));
}

/** Another window has moved the line out of the document, which is still on screen. Its words must not change unseen. */
async function followLine({ path = [], rootId, knowledgeBaseId }: FocusSnapshot): Promise<void> {
  const keyOf = (step: FocusContext) => path.findLast(({ type }) => type === step)?.key;
  const zibId = keyOf(FocusContext.HierarchyEditorTreeZib);
  // Lines in portals stand below other documents.
  const stoodInDocument = rootId && keyOf(FocusContext.HierarchyEditorTreePortal) === rootId;
  if (!stoodInDocument || !zibId || outlineOfPath(path)?.controller.tree.nodesOf(zibId).length) return;
  const collection = getZibCollection(knowledgeBaseId ?? currentKnowledgeBaseId());
  const [line, root] = await Promise.all([collection.findOneAsync(zibId), collection.findOneAsync(rootId)]);
  if (line && root && line !== root && !(await line.isDescendantOfAsync(root))) await line.goToZib();
}

type Write<T> = (body: () => Promise<T>) => Promise<T>;

/** To be called in the moment of an edit, before it moves the caret; the answer then wraps its write. */
export function rememberFocusOfEdit(): <T>(write: Write<T>, body: () => Promise<T>) => Promise<T> {
  const before = currentFocus();
  const around = { before, after: before };
  queueMicrotask(() => {
    around.after = currentFocus();
  });
  return (write, body) => writeWith(around, write, body);
}

/** To be called with each change of a text by the user, while the focus still says where the caret was before. */
export function noteTyping(zibId: string, caret: { anchor: number; focus: number } | undefined): void {
  const before = typingByZibId.get(zibId)?.before ?? currentFocus();
  typingByZibId.set(zibId, { before, after: { ...before, props: before.props && { ...before.props, ...caret } } });
}

/**
 * To be called before the write waits for anything: what is typed from then on belongs to the next one. Undo goes back to
 * where the typing began, wherever the caret is when it is written.
 */
export function takeFocusOfTyping(zibId: string): (body: () => Promise<void>) => Promise<void> {
  const typing = endedTypingByZibId.has(zibId) ? endedTypingByZibId : typingByZibId;
  const around = typing.get(zibId);
  typing.delete(zibId);
  if (!around) return (body) => body();
  return (body) => writeWith(around, (run) => writeGuarantee("typing", { isUserEdit: true }, run), body);
}

/** What is typed from now on is a step of its own, and begins here. The answer wraps the write of what was typed before. */
export function endTypingFocus(zibId: string): (write: () => Promise<void>) => Promise<void> {
  const around = typingByZibId.get(zibId);
  typingByZibId.delete(zibId);
  return async (write) => {
    endedTypingByZibId.set(zibId, around);
    await write().finally(() => endedTypingByZibId.delete(zibId));
  };
}

async function writeWith<T>({ before, after }: FocusAround, write: Write<T>, body: () => Promise<T>): Promise<T> {
  const focus = { now: before };
  try {
    return await write(async () => {
      focusOfEdits.add(focus);
      const result = await body();
      focus.now = after;
      return result;
    });
  } finally {
    focusOfEdits.delete(focus);
  }
}

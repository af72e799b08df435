import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import { CURRENT_KNOWLEDGE_BASE } from "#client/storage/ids/knowledge_base_id.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { FocusContext, type FocusId, type FocusProps } from "#client/ui/focus/focus_id.ts";
import { FocusManager } from "#client/ui/focus/focus_manager.ts";
import { outlinesOnScreen } from "../outlines_on_screen.ts";

interface FocusSnapshot {
  path: FocusId | undefined;
  props: FocusProps | undefined;
  /** Of the outline that the path leads into. The same path leads into every document of one pane. */
  rootId?: string;
}

interface FocusAround {
  before: FocusSnapshot;
  after: FocusSnapshot;
}

/** Edits are written after they are on screen, when the user may be elsewhere already. */
let focusOfEdit: FocusSnapshot | undefined;
/** Where the typing began and ended that is not written yet. */
const typingByZibId = new Map<string, FocusAround>();
let showing: Promise<void> | undefined;

function currentFocus(): FocusSnapshot {
  return { path: FocusManager.getFocusedElementId(), props: FocusManager.getFocusProps(), rootId: focusedRootId() };
}

function focusedRootId(path = FocusManager.getFocusedElementId()): string | undefined {
  for (const { controller } of path ? outlinesOnScreen : []) {
    if (FocusManager.isInFocusOrHasChildInFocus(controller.focus.focusId, path)) return controller.tree.rootId;
  }
  return undefined;
}

/** What undo and redo remember with each step. */
export const undoFocusOfOutlines = {
  take: (): unknown => focusOfEdit ?? currentFocus(),
  restore(focus: unknown): void {
    const snapshot = focus as FocusSnapshot;
    const { path, props, rootId } = snapshot;
    if (rootId && focusedRootId(path) !== rootId) showing = showElsewhere(snapshot);
    else FocusManager.restoreFocusFromGlobalUndoRedo(path, props);
  },
};

export async function whenUndoneStepIsShown(): Promise<void> {
  const shown = showing;
  showing = undefined;
  await shown;
}

/** The step was made in a document that has been left since. Nothing changes where the user cannot see it. */
async function showElsewhere({ path = [], props, rootId }: FocusSnapshot): Promise<void> {
  const zibId = path.findLast(({ type }) => type === FocusContext.HierarchyEditorTreeZib)?.key;
  for (const { controller } of outlinesOnScreen) {
    const [node] = controller.tree.nodesOf(zibId);
    if (node) return controller.focus.focusOn(node, props?.anchor, props?.focus);
  }
  const collection = getZibCollection(CURRENT_KNOWLEDGE_BASE);
  const [line, root] = await Promise.all([collection.findOneAsync(zibId), collection.findOneAsync(rootId)]);
  const isInRoot = root && line && (await line.isDescendantOfAsync(root));
  await (isInRoot ? line.goToZib({ documentIdOverride: rootId }) : (root ?? line)?.goToZib());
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

/** Undo goes back to where the typing began, wherever the caret is when it is written. */
export function withFocusOfTyping(zibId: string, body: () => Promise<void>): Promise<void> {
  const around = typingByZibId.get(zibId);
  typingByZibId.delete(zibId);
  return around ? writeWith(around, (run) => writeGuarantee("typing", run), body) : body();
}

async function writeWith<T>({ before, after }: FocusAround, write: Write<T>, body: () => Promise<T>): Promise<T> {
  try {
    return await write(async () => {
      focusOfEdit = before;
      const result = await body();
      focusOfEdit = after;
      return result;
    });
  } finally {
    // Another write may have begun meanwhile.
    if (focusOfEdit === before || focusOfEdit === after) focusOfEdit = undefined;
  }
}

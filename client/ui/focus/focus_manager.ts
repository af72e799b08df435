import { dequal } from "dequal/lite";
import {
  FocusContext,
  type FocusId,
  type FocusProps,
  FocusPropsType,
  isSamePath,
  isSameStep,
  pathToText,
  startsWithPath,
} from "#client/records/focus_id.ts";
import { EventHub } from "#client/runtime/signals/event_hub.ts";
import { KeyedDependencies } from "#client/runtime/signals/keyed_dependencies.ts";
import { FastSession } from "#client/settings/fast_session.ts";
import { leaveCursorPark } from "./cursor_park.ts";

const { focusedElementId: focusedPath, focusedElementProps: focusedProps } = FastSession;
const watchedPaths = new KeyedDependencies<string>();
let immediateListeners: readonly (() => void)[] = [];
let isBatching = false;
let isRestoring = false;

/** Told whenever something else is selected in the focused element. */
export const focusPropsChanged = new EventHub("focusPropsChanged");

/**
 * Where the application has its focus, whatever element the browser thinks has it: one path for the whole page and what
 * is selected at its end. A change wakes only those who watch a path that it touches, so a caret that moves from one
 * line to the next draws two lines anew and nothing else.
 */
export const FocusManager = {
  getFocusedElementId: (): FocusId | undefined => focusedPath.get(),
  getFocusProps: (): FocusProps | undefined => focusedProps.get(),

  /** In this order: the new path stands, its watchers are woken, the immediate listeners run. Watchers run later. */
  setFocusedElementId(path: FocusId | undefined): void {
    const before = focusedPath.getNonReactive();
    if (isSamePath(before, path)) return;
    focusedPath.set(path);
    noteLeftZib(before);
    wakeWatchers(before ?? [], path ?? []);
    tellImmediateListeners();
  },

  setFocusedElementProps(props: FocusProps | undefined): void {
    if (dequal(focusedProps.getNonReactive(), props)) return;
    focusedProps.set(props);
    wake(focusedPath.getNonReactive() ?? []);
    focusPropsChanged.dispatchEvent();
  },

  /** Focuses an element with a caret in its text. */
  takeFocus(path: FocusId, props: Partial<FocusProps> = {}): void {
    isBatching = !dequal(focusedProps.getNonReactive(), props);
    try {
      FocusManager.setFocusedElementId(path);
    } finally {
      isBatching = false;
    }
    FocusManager.setFocusedElementProps({ type: FocusPropsType.Text, ...props });
  },

  blurFocusedElement(): void {
    FocusManager.setFocusedElementId(undefined);
    FocusManager.setFocusedElementProps(undefined);
    leaveCursorPark();
  },

  isInFocus: (path: FocusId | undefined): boolean => isSamePath(path, focusedPath.get()),

  /** Also true for an absent path, which stands for the whole page. */
  isInFocusOrHasChildInFocus(path: FocusId | undefined, focused = focusedPath.get()): boolean {
    return path === undefined || (focused !== undefined && startsWithPath(focused, path));
  },

  /** The running computation runs again when the path or something in it gets or loses the focus, and only then. */
  getReactOnWindowFocusId(path: FocusId | undefined): void {
    watchedPaths.depend(pathToText(path));
  },

  /** Runs inside of each change, before anything is drawn anew. */
  immediatelyNotifyOnFocusChange(listener: () => void): void {
    immediateListeners = [...immediateListeners, listener];
  },

  removeImmediatelyNotifyOnFocusChange(listener: () => void): void {
    const index = immediateListeners.indexOf(listener);
    if (index >= 0) immediateListeners = immediateListeners.toSpliced(index, 1);
  },

  /** For immediate listeners: the selection of the newly focused element is about to follow. */
  isBatchFocusUpdateActive: (): boolean => isBatching,

  /** Puts back what the undo history remembers; listeners hear of it also when the path is the same. */
  restoreFocusFromGlobalUndoRedo(path: FocusId | undefined, props: FocusProps | undefined): void {
    const isSame = isSamePath(path, focusedPath.getNonReactive());
    isRestoring = true;
    try {
      focusedProps.set(props);
      if (isSame) {
        wake(path ?? []);
        tellImmediateListeners();
      } else FocusManager.setFocusedElementId(path);
    } finally {
      isRestoring = false;
    }
  },

  isRestoringFocusFromGlobalUndoRedo: (): boolean => isRestoring,
};

/** The focus leaves the note whose text was changed last: nobody is editing it any more. */
function noteLeftZib(left: FocusId | undefined): void {
  const zibId = left?.find(({ type }) => type === FocusContext.HierarchyEditorTreeZib)?.key;
  if (zibId !== FastSession.currentZibBeingEdited.getNonReactive()) return;
  FastSession.editedPrevFocusedElementId.set(left);
  FastSession.currentZibBeingEdited.set(undefined);
}

/** What both paths have in common keeps its state: only the paths from the first difference on are woken. */
function wakeWatchers(before: FocusId, after: FocusId): void {
  let same = 0;
  while (same < Math.min(before.length, after.length) && isSameStep(before[same], after[same])) same++;
  for (const path of [after, before]) {
    for (let length = same + 1; length <= path.length; length++) wake(path.slice(0, length));
    // The end of one path lies on the other: it turns between "in focus" and "has a child in focus".
    if (path.length === same) wake(path);
  }
}

function wake(path: FocusId): void {
  watchedPaths.changed(pathToText(path), "WINDOW_FOCUS_DEP_CHANGED");
  if (path.length === 0) watchedPaths.changed(pathToText(undefined), "WINDOW_FOCUS_DEP_CHANGED");
}

function tellImmediateListeners(): void {
  for (const listener of immediateListeners) listener();
}

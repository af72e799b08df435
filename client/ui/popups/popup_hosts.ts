import { isValidElement, type ReactNode } from "react";
import type { FocusId, FocusProps } from "#client/records/focus_id.ts";
import { ReactiveMap } from "#client/runtime/signals/reactive_map.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { unwrittenWork } from "#client/runtime/window/unwritten_work.ts";
import { Env } from "#libs/shared/env.ts";
import { FocusManager } from "../focus/focus_manager.ts";
import type { BottomSheetProps } from "../sheets/bottom_sheet.tsx";
import { showBeforeNextKey } from "./before_next_key.ts";
import { type ConfirmOptions, confirmUser } from "./confirm_user.tsx";
import type { DialogLook } from "./dialog.tsx";

/** Several hosts can be open at once; each shows one content. */
export const PopupHostId = {
  GLOBAL: "global",
  DOCUMENT_POPUP: "documentPopup",
  AI_GENERATION: "aiGeneration",
  DECK_EXAM_SCHEDULER_CONFIG: "deckExamSchedulerConfig",
  INLINE_DRAWING_POPUP: "inlineDrawingPopup",
  /** The search and the list of commands, above all others: whoever looks something up comes back to a form as it was. */
  LOOKUP: "lookup",
  /** Looked at in large: the form in which it stands is there again afterwards. */
  PICTURE: "picture",
  /** In windows that wait for the import of another one. */
  IMPORT_SCREEN: "importScreen",
} as const;
export type PopupHostId = (typeof PopupHostId)[keyof typeof PopupHostId];

export interface PopupOptions extends DialogLook {
  allowClickOutsideToCancel?: boolean;
  allowCloseButtonToCancel?: boolean;
  /**
   * While it answers false, no key, no click and no other popup closes this one: work is running that has a button of its
   * own.
   */
  mayCancel?(): boolean;
  /** A dialog also where popups are bottom sheets. */
  forcePopup?: boolean;
  /** Without a `size`: the whole window, nearly all of it, or as large as the content makes itself. */
  fullScreen?: boolean;
  fullPagePopup?: boolean;
  overrideDimensions?: boolean;
  /** For a title that changes while the popup is open. Reactive. */
  getTitle?(): ReactNode;
  bottomSheetContainerClassName?: string;
  bottomSheetProps?: Omit<BottomSheetProps, "open" | "onClose" | "children">;
  /** Called once, whichever way the popup goes. */
  onClose?(how: { closedWithCancel: boolean }): void;
  /** Called once, before `onClose`. */
  onContentRemoved?(): void;
  /** What has the focus afterwards, in place of what had it when the popup opened. */
  preOpenWindowId?: FocusId;
}

export interface OpenPopup {
  /** Another one for each content: what follows a content of its own kind begins with nothing of its state. */
  key: number;
  content: ReactNode;
  options: PopupOptions;
  preOpenWindowId?: FocusId;
  preOpenWindowProps?: FocusProps;
  isInBottomSheet: boolean;
  /** Asked before the popup closes: there is something to lose. */
  closeQuestion?: { message: string; options: ConfirmOptions };
}

export const openPopups = new ReactiveMap<PopupHostId, OpenPopup>();
let lastKey = 0;

// What a popup asks about before it closes would go with the window as well.
for (const hostId of Object.values(PopupHostId)) {
  unwrittenWork.add({
    has: () => false,
    write: async () => {},
    question: () => openPopups.get(hostId)?.closeQuestion?.message,
  });
}

/** On phones a sheet from below takes the place of dialogs. */
function isBottomSheetMode(): boolean {
  return Env.mobile.mode.isPhone;
}

/**
 * Shows `content` in a dialog or a bottom sheet. What the host showed before is cancelled; where that may not be, `content`
 * is, before anybody sees it.
 */
export function setPopupContent(
  content: ReactNode,
  options: PopupOptions = {},
  hostId: PopupHostId = PopupHostId.GLOBAL,
): void {
  Tracker.nonreactive(() => {
    const replaced = openPopups.get(hostId);
    if (isHeld(replaced) || (hostId === PopupHostId.LOOKUP && openPopups.entries().some(([, open]) => isHeld(open)))) {
      return tellRemoved({ options }, true);
    }
    const opened = {
      key: ++lastKey,
      content,
      options,
      isInBottomSheet: isBottomSheetMode() && !options.forcePopup,
      preOpenWindowId: options.preOpenWindowId ?? replaced?.preOpenWindowId ?? FocusManager.getFocusedElementId(),
      preOpenWindowProps: replaced ? replaced.preOpenWindowProps : FocusManager.getFocusProps(),
    };
    openPopups.set(hostId, opened);
    showBeforeNextKey();
    if (replaced) tellRemoved(replaced, true);
  });
}

/**
 * Closes a host, after the question that its content has set with `setCloseQuestion`. `restoresFocus` gives the focus
 * back to what had it before.
 */
export async function closePopup(
  restoresFocus = false,
  isCancelled = false,
  hostId: PopupHostId = PopupHostId.GLOBAL,
): Promise<void> {
  const open = openPopups.getNonReactive(hostId);
  if (!open) return;
  if (open.closeQuestion) {
    const isAccepted = await confirmUser(open.closeQuestion.message, open.closeQuestion.options);
    // Another content may stand there by now.
    if (!isAccepted || openPopups.getNonReactive(hostId) !== open) return;
  }
  // Gone before its callbacks run: one of them may close the popup again.
  openPopups.delete(hostId);
  try {
    tellRemoved(open, isCancelled);
  } finally {
    if (restoresFocus) {
      FocusManager.setFocusedElementProps(open.preOpenWindowProps);
      FocusManager.setFocusedElementId(open.preOpenWindowId);
    }
    // The next key is meant for what stands behind it.
    Tracker.flush();
  }
}

/** Closes all popups, as their close buttons do. Answers false when the user, or running work, keeps one of them. */
export async function leavePopups(): Promise<boolean> {
  for (const [hostId, open] of Tracker.nonreactive(() => openPopups.entries()).reverse()) {
    if (!isHeld(open)) await closePopup(false, true, hostId);
    if (openPopups.getNonReactive(hostId) === open) return false;
  }
  return true;
}

/** Closes the popup that opened last, as its close button does. */
export async function dismissPopup(): Promise<void> {
  const hostId = Tracker.nonreactive(() => openPopups.keys().at(-1));
  if (hostId) await closePopup(true, true, hostId);
}

/** Sets or clears what the user is asked before the popup closes. */
export function setCloseQuestion(
  message: string | undefined,
  hostId: PopupHostId = PopupHostId.GLOBAL,
  options: ConfirmOptions = {},
): void {
  const open = openPopups.getNonReactive(hostId);
  if (open) open.closeQuestion = message === undefined ? undefined : { message, options };
}

export function isPopupOpen(): boolean {
  return openPopups.size > 0;
}

/** Whether the host shows content made by this component. */
export function isComponentShownInPopup(component: unknown, hostId: PopupHostId = PopupHostId.GLOBAL): boolean {
  const content = openPopups.get(hostId)?.content;
  return isValidElement(content) && content.type === component;
}

const isHeld = (open: OpenPopup | undefined) => open?.options.mayCancel?.() === false;

function tellRemoved({ options }: Pick<OpenPopup, "options">, closedWithCancel: boolean): void {
  options.onContentRemoved?.();
  options.onClose?.({ closedWithCancel });
}

import { flushSync } from "react-dom";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { isSign, letterOfKey } from "./key_letter.ts";

const modifiers: ReadonlySet<string> = new Set(["Alt", "AltGraph", "CapsLock", "Control", "Meta", "Shift"]);

/** A body may wait for a write that never ends. The keyboard must not be dead then. */
const LONGEST_HOLD_MS = 15_000;

const waiting: (() => void)[] = [];
/** All lists of what was pressed in this page and has not happened yet. */
const heldKeys = new Set<readonly unknown[]>([waiting]);
let holders = 0;
let listening: AbortController | undefined;

/**
 * What is pressed while the body runs happens behind it, in the same order: the body is about to put the caret elsewhere,
 * and who pressed the keys knows where.
 */
export async function holdingKeys<T>(body: () => Promise<T>): Promise<T> {
  if (typeof document === "undefined") return await body();
  holders++;
  if (!listening) listen((listening = new AbortController()).signal);
  let isHolding = true;
  const letGo = () => {
    if (isHolding) holders--;
    isHolding = false;
    release();
  };
  const timer = setTimeout(letGo, LONGEST_HOLD_MS);
  try {
    return await body();
  } finally {
    clearTimeout(timer);
    letGo();
  }
}

/**
 * The same for a body that loads something which takes the keyboard, and may then wait for the user: the keys are let go as soon
 * as that has the focus. A line does not count: it may only have been drawn anew.
 */
export function holdingKeysUntilFocused<T>(body: () => T): T {
  let result!: T;
  const opening = new AbortController();
  const isFocused = new Promise<void>((resolve) =>
    addEventListener("focusin", ({ target }) => (target as HTMLElement).isContentEditable || resolve(), {
      signal: opening.signal,
    }),
  );
  void holdingKeys(async () => {
    result = body();
    await Promise.race([result, isFocused]);
  })
    // Whoever has called hears of a failure.
    .catch(() => {})
    .finally(() => opening.abort());
  return result;
}

export const hasHeldKeys = (): boolean => [...heldKeys].some((keys) => keys.length > 0);

/** Counts these among the held ones until the signal ends. */
export function countAsHeld(keys: readonly unknown[], signal: AbortSignal): void {
  heldKeys.add(keys);
  signal.addEventListener("abort", () => heldKeys.delete(keys));
}

/** Keys, and what was pasted, that were kept elsewhere. Where one of them begins such a body, the rest wait for it. */
export function pressInTurn(kept: readonly (KeyboardEvent | DataTransfer)[]): void {
  repeatInTurn(kept.map((each) => () => (each instanceof DataTransfer ? pasteAgain(each) : pressAgain(each))));
}

/** The same for what `keepPressed` has offered. */
export function repeatInTurn(kept: readonly (() => void)[]): void {
  waiting.unshift(...kept);
  release();
}

/** Behind all that waits already. */
export function doInTurn(act: () => void): void {
  waiting.push(act);
  release();
}

function release(): void {
  // A key that is pressed again may begin the next such body.
  while (holders === 0 && waiting.length > 0) {
    drawNow();
    if (holders === 0) waiting.shift()?.();
  }
  if (holders > 0) return;
  listening?.abort();
  listening = undefined;
}

/** What came before may have opened a dialog, and the next key is meant for that. The browser leaves time for it between two keys. */
function drawNow(): void {
  Tracker.flush();
  flushSync(() => {});
}

function listen(signal: AbortSignal): void {
  keepPressed(signal, (again, event) => {
    if (!event.isTrusted) return false;
    // A key that is held down stops acting when it is let go, however slowly the steps go.
    const isRepeat = event instanceof KeyboardEvent && event.repeat;
    if (!isRepeat || waiting.length === 0) waiting.push(again);
    return true;
  });
}

/** Offers all that is pressed and pasted to `keep`, which answers whether it does that again later. */
export function keepPressed(
  signal: AbortSignal,
  keep: (again: () => void, event: KeyboardEvent | ClipboardEvent) => boolean,
): void {
  const options = { capture: true, signal };
  addEventListener(
    "keydown",
    (event) => {
      // Only the browser can paste, so its key goes on, and the event that follows waits.
      const isPaste = (event.ctrlKey || event.metaKey) && letterOfKey(event) === "v";
      const canWait = !event.isComposing && event.keyCode !== 229 && !modifiers.has(event.key);
      if (!isPaste && canWait && keep(() => pressAgain(event), event)) stopNow(event);
    },
    options,
  );
  addEventListener(
    "paste",
    (event) => {
      if (!event.clipboardData) return;
      const pasted = copyOf(event.clipboardData);
      if (keep(() => pasteAgain(pasted), event)) stopNow(event);
    },
    options,
  );
}

/** Nobody else hears of it. */
function stopNow(event: Event): void {
  event.preventDefault();
  event.stopImmediatePropagation();
}

/** The browser empties it when the event is over. */
function copyOf(data: DataTransfer): DataTransfer {
  const copy = new DataTransfer();
  for (const type of data.types) if (type !== "Files") copy.setData(type, data.getData(type));
  for (const file of data.files) copy.items.add(file);
  return copy;
}

const moves: Readonly<Record<string, [direction: string, unit: string]>> = {
  ArrowLeft: ["left", "character"],
  ArrowRight: ["right", "character"],
  ArrowUp: ["backward", "line"],
  ArrowDown: ["forward", "line"],
  Home: ["backward", "lineboundary"],
  End: ["forward", "lineboundary"],
};
const edits: Readonly<Record<string, [inputType: string, command: string]>> = {
  Backspace: ["deleteContentBackward", "delete"],
  Delete: ["deleteContentForward", "forwardDelete"],
  Enter: ["insertLineBreak", "insertLineBreak"],
};
const commandByLetter: Readonly<Record<string, string>> = { a: "selectAll", c: "copy", x: "cut" };

function pasteAgain(clipboardData: DataTransfer): void {
  const again = new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true, composed: true });
  (document.activeElement ?? document.body).dispatchEvent(again);
}

/** Where the focus is now. What the browser itself does on a key, it does only for the keyboard: the rest is done here. */
function pressAgain(event: KeyboardEvent): void {
  const { altKey, ctrlKey, key, metaKey, shiftKey } = event;
  const target = document.activeElement ?? document.body;
  const again = new KeyboardEvent("keydown", event);
  // Some listeners go by the pauses between keys: those that the person has made.
  Object.defineProperty(again, "timeStamp", { value: event.timeStamp });
  if (!target.dispatchEvent(again)) return;
  const isCombination = altKey || ctrlKey || metaKey;
  const selection = getSelection();
  // In menus and calendars. Nobody has read what a dialog asks before its button is pressed.
  const chooses = (key === "Enter" || key === " ") && target.matches("[role^=menuitem], [aria-pressed]");
  if (chooses) (target as HTMLElement).click();
  else if (key in moves) {
    const [direction, unit] = moves[key];
    selection?.modify(shiftKey ? "extend" : "move", direction, isCombination && unit === "character" ? "word" : unit);
  } else if (key in edits) {
    if (isCombination && selection?.isCollapsed)
      selection.modify("extend", key === "Delete" ? "right" : "left", "word");
    edit(target, ...edits[key]);
  } else if (isCombination) {
    const command = commandByLetter[letterOfKey(event)];
    if (command && !altKey) document.execCommand(command);
  } else if (isSign(key)) {
    // The key may have made the line that it is typed into.
    edit(document.activeElement ?? target, "insertText", "insertText", key);
  }
}

function edit(target: Element, inputType: string, command: string, data?: string): void {
  // On a button of a popup, the browser would write where the selection was left: in the line behind it.
  const isEditable = target.matches("input, textarea") || (target as HTMLElement).isContentEditable;
  if (!isEditable && target.closest("[role=dialog], [role=menu]")) return;
  const input = new InputEvent("beforeinput", { inputType, data, bubbles: true, cancelable: true, composed: true });
  if (target.dispatchEvent(input)) document.execCommand(command, false, data);
}

import { FastSession } from "#client/settings/fast_session.ts";

const PARK_ID = "cursor-park";
const { preventNativeSelectionChangeForParkedCursor: isGuarded } = FastSession;
let guardTimer: ReturnType<typeof setTimeout> | undefined;

/**
 * On phones and tablets: keeps the browser's text focus, and with it the keyboard on the screen, while no editor has it.
 * Without `opensKeyboard` only a keyboard that is there already.
 */
export function cursorPark(opensKeyboard = false): void {
  const active = document.activeElement;
  const hasKeyboard = active instanceof HTMLElement && (active.isContentEditable || active.matches("input, textarea"));
  if (opensKeyboard || hasKeyboard) (document.getElementById(PARK_ID) ?? makePark()).focus({ preventScroll: true });
}

/** For so long nobody takes the focus or the selection away from the parked cursor. */
export function preventNativeSelectionChangeForParkedCursor(durationMs = 1000): void {
  isGuarded.set(true);
  clearTimeout(guardTimer);
  guardTimer = setTimeout(() => isGuarded.set(false), durationMs);
}

export function releaseNativeSelectionLockForParkedCursor(): void {
  clearTimeout(guardTimer);
  isGuarded.set(false);
}

/** Ends the parking, unless it is guarded. */
export function leaveCursorPark(): void {
  const active = globalThis.document?.activeElement;
  if (active?.id === PARK_ID && !isGuarded.getNonReactive()) (active as HTMLElement).blur();
}

function makePark(): HTMLElement {
  const park = document.createElement("input");
  Object.assign(park, { id: PARK_ID, title: PARK_ID, tabIndex: -1, ariaHidden: "true" });
  park.style.cssText = "position:fixed;top:0;left:0;opacity:0;pointer-events:none";
  document.body.append(park);
  return park;
}

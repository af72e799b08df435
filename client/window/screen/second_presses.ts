/** As long as browsers take two presses for a double click, and as near. */
const DOUBLE_CLICK_MS = 500;
const DOUBLE_CLICK_PX = 4;

/**
 * Many people double-click everything. Where the first press has opened a page, closed a menu or taken its own button away, the second one
 * is not for what has come below the pointer: it would select a word there, which the next letter replaces, or open something else. Dialogs
 * see to it by themselves, with `useOwnPresses`.
 */
export function ignoreSecondPresses(): void {
  let last: { press: PointerEvent; isInMenu: boolean; page: Element | null; button: Element | null } | undefined;
  let isIgnored = false;
  const onPress = (event: MouseEvent) => {
    const { target } = event;
    if (event.type === "pointerdown" && target instanceof Element) {
      const press = event as PointerEvent;
      const page = target.closest(".zq-pane__body");
      const isInMenu = target.closest("[role=menu]") !== null;
      const button = target.closest("button");
      const isOnText = target.closest(".outline, .outline-title") !== null;
      // Who closes one thing after the other in one place presses the next button each time.
      const isBehindButton = !button && last?.button?.checkVisibility() === false;
      isIgnored =
        last !== undefined &&
        isSecond(last.press, press) &&
        // Neither is a third one.
        (isIgnored || (last.isInMenu && !isInMenu) || (isOnText && page !== last.page) || isBehindButton);
      last = { press, isInMenu, page, button };
    }
    // Keys click, too, and so does the application itself.
    const isPress = event.type !== "click" || event.detail > 0;
    if (!isIgnored || !isPress) return;
    event.stopPropagation();
    // Without it there would be no further event to take.
    if (event.type !== "pointerdown") event.preventDefault();
  };
  for (const type of ["pointerdown", "mousedown", "click", "dblclick"] as const)
    addEventListener(type, onPress, { capture: true });
  // Nobody types between the two presses of a double click. A key that is held tells of itself again and again.
  const forget = ({ repeat }: KeyboardEvent) => {
    if (!repeat) last = undefined;
  };
  addEventListener("keydown", forget, { capture: true });
}

function isSecond(first: PointerEvent, press: PointerEvent): boolean {
  const distance = Math.hypot(press.clientX - first.clientX, press.clientY - first.clientY);
  return press.timeStamp - first.timeStamp < DOUBLE_CLICK_MS && distance <= DOUBLE_CLICK_PX;
}

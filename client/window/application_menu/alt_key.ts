/** Whoever holds it for longer has meant something else, such as dragging the window. */
const LONGEST_PRESS_MS = 500;

/** Calls back when Alt is pressed and let go with nothing in between. */
export function onAltAlone(callback: () => void, target: EventTarget = window): void {
  let pressedAt: number | undefined;
  const listen = <E extends Event>(type: string, listener: (event: E) => void) =>
    target.addEventListener(type, listener as EventListener, { capture: true, passive: true });

  listen<KeyboardEvent>("keydown", ({ key, repeat, ctrlKey, shiftKey, metaKey, timeStamp }) => {
    pressedAt = key === "Alt" && !(repeat || ctrlKey || shiftKey || metaKey) ? timeStamp : undefined;
  });
  listen<KeyboardEvent>("keyup", ({ key, timeStamp }) => {
    const isAlone = key === "Alt" && pressedAt !== undefined && timeStamp - pressedAt < LONGEST_PRESS_MS;
    pressedAt = undefined;
    if (isAlone) callback();
  });
  for (const type of ["pointerdown", "pointerup", "wheel", "blur"]) {
    listen(type, () => {
      pressedAt = undefined;
    });
  }
}

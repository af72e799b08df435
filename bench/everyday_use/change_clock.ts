declare global {
  /** From each key press to the end of the frame that shows what it changed, in milliseconds. */
  var changeTimes: number[];
  var stopChangeClock: (() => void) | undefined;
}

/** Runs in the page, which has nothing of this file but the function itself. */
export function startChangeClock(selector: string): void {
  globalThis.stopChangeClock?.();
  const times: number[] = [];
  globalThis.changeTimes = times;
  const afterPaint = new MessageChannel();
  let pressedAt = 0;
  let painted: number | undefined;
  const notePaint = () => {
    if (painted !== undefined) times.push(performance.now() - painted);
    painted = undefined;
  };
  afterPaint.port1.onmessage = notePaint;
  const notePress = ({ timeStamp }: KeyboardEvent) => (pressedAt = timeStamp);
  addEventListener("keydown", notePress, true);
  const isWatched = (node: Node | null) => {
    const element = node instanceof Element ? node : node?.parentElement;
    return !!element && (!!element.closest(selector) || !!element.querySelector(selector));
  };
  const observer = new MutationObserver((changes) => {
    if (pressedAt === 0) return;
    if (!changes.some(({ target, addedNodes }) => isWatched(target) || [...addedNodes].some(isWatched))) return;
    const noted = pressedAt;
    pressedAt = 0;
    requestAnimationFrame(() => {
      painted = noted;
      // The frame is over when a task runs or, as the browser may prefer after a key, the next frame begins.
      afterPaint.port2.postMessage(0);
      requestAnimationFrame(notePaint);
    });
  });
  observer.observe(document.body, { subtree: true, childList: true, characterData: true });
  globalThis.stopChangeClock = () => {
    observer.disconnect();
    removeEventListener("keydown", notePress, true);
  };
}

declare global {
  /** From each key press to the end of the frame that shows what it changed, in milliseconds. */
  var changeTimes: number[];
}

/** Runs in the page, which has nothing of this file but the function itself. */
export function startChangeClock(selector: string): void {
  const times: number[] = [];
  globalThis.changeTimes = times;
  const afterPaint = new MessageChannel();
  let pressedAt = 0;
  afterPaint.port1.onmessage = ({ data }) => times.push(performance.now() - data);
  addEventListener("keydown", ({ timeStamp }) => (pressedAt = timeStamp), { capture: true });
  const isWatched = (node: Node | null) => {
    const element = node instanceof Element ? node : node?.parentElement;
    return !!element && (!!element.closest(selector) || !!element.querySelector(selector));
  };
  const observer = new MutationObserver((changes) => {
    if (pressedAt === 0) return;
    if (!changes.some(({ target, addedNodes }) => isWatched(target) || [...addedNodes].some(isWatched))) return;
    const noted = pressedAt;
    pressedAt = 0;
    requestAnimationFrame(() => afterPaint.port2.postMessage(noted));
  });
  observer.observe(document.body, { subtree: true, childList: true, characterData: true });
}

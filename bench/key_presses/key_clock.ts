/** What the page under measurement has noted, in milliseconds. */
export interface KeyClock {
  /** From each key press to the end of the frame that shows its effect. */
  keys: number[];
  /** Between frames. */
  frames: number[];
  longTasks: number[];
}

declare global {
  var keyClock: KeyClock;
}

/** Runs in the page, which has nothing of this file but the function itself. */
export function startKeyClock(): void {
  const clock: KeyClock = { keys: [], frames: [], longTasks: [] };
  globalThis.keyClock = clock;
  const afterPaint = new MessageChannel();
  let waiting: number[] = [];
  afterPaint.port1.onmessage = () => {
    const now = performance.now();
    for (const pressedAt of waiting) clock.keys.push(now - pressedAt);
    waiting = [];
  };
  const note = (event: KeyboardEvent) => {
    if (["Alt", "Control", "Shift"].includes(event.key)) return;
    const { timeStamp } = event;
    requestAnimationFrame(() => {
      waiting.push(timeStamp);
      afterPaint.port2.postMessage(0);
    });
  };
  addEventListener("keydown", note, { capture: true });
  let last = performance.now();
  const tick = (now: number) => {
    clock.frames.push(now - last);
    last = now;
    requestAnimationFrame(tick);
  };
  requestAnimationFrame(tick);
  const observer = new PerformanceObserver((list) => {
    for (const { duration } of list.getEntries()) clock.longTasks.push(duration);
  });
  observer.observe({ entryTypes: ["longtask"] });
}

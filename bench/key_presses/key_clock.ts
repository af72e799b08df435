/** What the page under measurement has noted, in milliseconds. */
export interface KeyClock {
  /** From each key press to the end of the frame that shows its effect. */
  keys: number[];
  longTasks: number[];
  /** Between one frame and the next, while `countFrames` is set: counting makes a page draw frames that nobody needs. */
  frames: number[];
  countFrames: boolean;
}

declare global {
  var keyClock: KeyClock;
}

/** Runs in the page, which has nothing of this file but the function itself. */
export function startKeyClock(): void {
  if ("keyClock" in globalThis) return;
  const clock: KeyClock = { keys: [], longTasks: [], frames: [], countFrames: false };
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
  const observer = new PerformanceObserver((list) => {
    for (const { duration } of list.getEntries()) clock.longTasks.push(duration);
  });
  observer.observe({ entryTypes: ["longtask"] });
}

/** Runs in the page. */
export function countFrames(isOn: boolean): void {
  keyClock.countFrames = isOn;
  let last = performance.now();
  const tick = (now: number) => {
    keyClock.frames.push(now - last);
    last = now;
    if (keyClock.countFrames) requestAnimationFrame(tick);
  };
  if (isOn) requestAnimationFrame(tick);
}

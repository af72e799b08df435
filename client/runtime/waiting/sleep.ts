import { markDebugEvent } from "../signals/performance_trackers.ts";

/** Resolves after that time. When the signal fires first it ends at once with the signal's reason. */
export function sleep(ms: number, signal?: AbortSignal): Promise<void> {
  return new Promise((resolve, reject) => {
    if (signal?.aborted) return reject(signal.reason);
    const onAbort = () => {
      clearTimeout(timer);
      reject(signal?.reason);
    };
    const timer = setTimeout(() => {
      signal?.removeEventListener("abort", onAbort);
      resolve();
    }, ms);
    signal?.addEventListener("abort", onAbort, { once: true });
  });
}

/**
 * What the promise brings. Once that time is over, what `late` answers or throws, or nothing; what comes later, also a failure, is
 * dropped.
 */
export function orAfter<T, L = undefined>(ms: number, promise: PromiseLike<T> | T, late?: () => L): Promise<T | L> {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const isOver = new Promise<void>((resolve) => {
    timer = setTimeout(resolve, ms);
  });
  return Promise.race([promise, isOver.then(late) as Promise<L>]).finally(() => clearTimeout(timer));
}

/** Resolves in a later task: after one zero-delay timer, or without one in hidden windows, which get theirs late. */
export function waitOneTick(): Promise<void> {
  markDebugEvent("waitOneTick");
  return globalThis.document?.hidden ? nextMessageTask() : sleep(0);
}

/** The same without a timer: browsers let those wait 4 ms or more once they follow each other. */
export function nextMessageTask(): Promise<void> {
  return new Promise((resolve) => {
    const { port1, port2 } = new MessageChannel();
    port1.onmessage = () => {
      port1.close();
      resolve();
    };
    port2.postMessage(0);
  });
}

const TICK_MS = 100;

/**
 * Runs `fn` once after about that time, counted in ticks of 100 ms and never sooner than one tick. A page that was
 * suspended goes on counting where it stood.
 */
export function runAfterTicks(fn: () => void, ms: number): { cancel(): void } {
  let ticks = 0;
  const interval = setInterval(() => {
    ticks++;
    if (ticks < ms / TICK_MS) return;
    clearInterval(interval);
    fn();
  }, TICK_MS);
  return { cancel: () => clearInterval(interval) };
}

/** A window that is covered paints no frames. */
const LONGEST_FRAME_MS = 100;

/** Resolves right after the next frame is painted: for work that the answer to a key must not wait for. */
export function afterNextPaint(): Promise<void> {
  if (globalThis.document?.hidden !== false) return waitOneTick();
  return new Promise((resolve) => {
    const timer = setTimeout(resolve, LONGEST_FRAME_MS);
    requestAnimationFrame(() => {
      clearTimeout(timer);
      resolve(nextMessageTask());
    });
  });
}

const LONGEST_WAIT_MS = 50;
let idleMoment: Promise<void> | undefined;

/**
 * Resolves when the next frame is painted and the page has nothing more urgent to do; nothing where no frames are painted.
 * What follows from an edit (the sidebar, counts, other windows) must not hold up the frame that answers a key.
 */
export function whenIdleAfterPaint(): Promise<void> | undefined {
  if (globalThis.document?.hidden !== false) return undefined;
  idleMoment ??= new Promise<void>((resolve) => {
    const end = () => {
      idleMoment = undefined;
      resolve();
    };
    const timer = setTimeout(end, LONGEST_WAIT_MS);
    requestAnimationFrame(() => {
      clearTimeout(timer);
      requestIdleCallback(end, { timeout: LONGEST_WAIT_MS });
    });
  });
  return idleMoment;
}

import { failures } from "../needs.ts";

/** Something that runs again at the next flush. */
export interface Due {
  /** Counts up with every one made: owners have smaller ids than what they made. */
  readonly id: number;
  readonly name: string;
  run(): void;
  /** Gives up the pending run; a later invalidation schedules it again. */
  forget(): void;
}

const MAX_PASSES = 1000;

const due = new Set<Due>();
const afterFlushCallbacks: (() => void)[] = [];
let isPosted = false;
let isFlushing = false;

export function schedule(item: Due): void {
  due.add(item);
  postFlush();
}

export function unschedule(item: Due): void {
  due.delete(item);
}

export function afterFlush(callback: () => void): void {
  afterFlushCallbacks.push(callback);
  postFlush();
}

export function flushQueue(): void {
  if (isFlushing) return;
  isFlushing = true;
  try {
    for (let pass = 0; due.size > 0 || afterFlushCallbacks.length > 0; pass++) {
      if (pass > MAX_PASSES) giveUp();
      // Owners run before what they made, so that they can stop it first.
      const batch = [...due].sort((a, b) => a.id - b.id);
      for (const item of batch) if (due.has(item)) attempt(() => item.run(), item.name);
      if (due.size === 0) for (const callback of afterFlushCallbacks.splice(0)) attempt(callback, "afterFlush");
    }
  } finally {
    isFlushing = false;
  }
}

function attempt(run: () => void, name: string): void {
  try {
    run();
  } catch (error) {
    failures().report(error, name);
  }
}

function giveUp(): void {
  const names = [...due].slice(0, 5).map((item) => item.name);
  failures().report(new Error("Reactive computations keep waking each other"), names.join(", "));
  for (const item of due) item.forget();
  due.clear();
  afterFlushCallbacks.length = 0;
}

const { port1: receiver, port2: sender } = new MessageChannel();
receiver.onmessage = flushPosted;
// In Node an open port would keep the process alive.
(receiver as { unref?(): void }).unref?.();

function flushPosted(): void {
  isPosted = false;
  flushQueue();
}

/**
 * A message and a timer, whichever comes first: hidden windows get their timers late, and in Node the first message of
 * a process can lose to a timer that was set after it.
 */
function postFlush(): void {
  if (isPosted || isFlushing) return;
  isPosted = true;
  sender.postMessage(0);
  setTimeout(flushPosted, 0);
}

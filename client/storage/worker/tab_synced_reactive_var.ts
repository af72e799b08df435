import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { ownsLocalStore, useHeavyWorker } from "../locks/storage_mode.ts";

export interface TabSyncedOptions<T> {
  key: string;
  defaultValue: T;
  /** Windows only read it: what they set has no effect. */
  onlySetInHeavyWorker?: boolean;
}

/** A reactive value that all windows and the heavy worker share. Values travel as structured clones. */
export class TabSyncedReactiveVar<T> {
  readonly key: string;
  private readonly local: ReactiveVar<T>;
  private readonly defaultValue: T;
  private readonly isReadOnly: boolean;

  constructor({ key, defaultValue, onlySetInHeavyWorker = false }: TabSyncedOptions<T>) {
    this.key = key;
    this.defaultValue = defaultValue;
    this.isReadOnly = onlySetInHeavyWorker && !ownsLocalStore;
    const known = latestByKey.get(key);
    this.local = new ReactiveVar(known ? (known.value as T) : defaultValue, undefined, key);
    varsByKey.set(key, this);
  }

  get(): T {
    return this.local.get();
  }

  getNonReactive(): T {
    return this.local.getNonReactive();
  }

  set(value: T): void {
    if (this.isReadOnly || Object.is(value, this.local.getNonReactive())) return;
    this.local.set(value);
    send(this.key, value);
  }

  /** Sends the value to everybody again. */
  broadcastCurrentValue(): void {
    if (!this.isReadOnly) send(this.key, this.local.getNonReactive());
  }

  /** In a view component: the value, and a new render whenever it changes. */
  useHook(name = this.key): T {
    return this.local.useHook(name);
  }

  /** Takes over what another thread has set. */
  receive(value: T): void {
    this.local.set(value);
  }

  /** Forgets what an ended heavy worker has said of its work. */
  forgetWorkerValue(): void {
    if (!this.isReadOnly) return;
    latestByKey.delete(this.key);
    this.local.set(this.defaultValue);
  }
}

/** In a window whose heavy worker has ended, and before another one speaks. */
export function forgetValuesOfEndedWorker(): void {
  for (const variable of varsByKey.values()) variable.forgetWorkerValue();
}

/** Tells a new window, or a new heavy worker, how things stand. */
export function rebroadcastAllTabSyncedReactiveVars(): void {
  for (const message of latestByKey.values()) channel?.postMessage(message);
}

/**
 * Two threads may set one value at the same time. The later `turn` wins everywhere, of equal ones the greater sender,
 * so that all copies end equal.
 */
interface ValueMessage {
  key: string;
  value: unknown;
  /** A time in milliseconds, put off where needed to lie after that of the value before. */
  turn: number;
  sender: number;
}

const varsByKey = new Map<string, TabSyncedReactiveVar<any>>();
/** Values whose variable was not made here yet are kept too: the heavy worker passes all of them on. */
const latestByKey = new Map<string, ValueMessage>();
const sender = Math.random();
const channel = useHeavyWorker ? new BroadcastChannel("tabSyncedReactiveVars") : undefined;

channel?.addEventListener("message", ({ data }: MessageEvent<ValueMessage>) => {
  const known = latestByKey.get(data.key);
  if (known && (data.turn < known.turn || (data.turn === known.turn && data.sender <= known.sender))) return;
  latestByKey.set(data.key, data);
  varsByKey.get(data.key)?.receive(data.value);
});

function send(key: string, value: unknown): void {
  const message = { key, value, turn: Math.max(Date.now(), (latestByKey.get(key)?.turn ?? 0) + 1), sender };
  latestByKey.set(key, message);
  channel?.postMessage(message);
}

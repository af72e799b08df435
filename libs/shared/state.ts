type Subscriber<V> = (value: V, unsubscribe: () => void) => void;

/** A value that announces every change and can be awaited. For the Node processes; pages have `ReactiveVar`. */
export class State<V> {
  /** By callback: one that subscribes twice keeps its place and is called once. */
  private readonly subscribers = new Map<Subscriber<V>, () => void>();

  constructor(private value: V) {}

  get(): V {
    return this.value;
  }

  /** Calls every subscriber before it returns. One that throws ends this: the failure reaches the caller. */
  set(value: V): void {
    this.value = value;
    for (const [callback, unsubscribe] of this.subscribers) callback(value, unsubscribe);
  }

  modify(change: (value: V) => V): void {
    this.set(change(this.value));
  }

  /** With `immediate` the callback also gets the current value, at once. */
  subscribe(callback: Subscriber<V>, immediate = false): () => void {
    const unsubscribe = () => void this.subscribers.delete(callback);
    this.subscribers.set(callback, unsubscribe);
    if (immediate) callback(this.value, unsubscribe);
    return unsubscribe;
  }

  /** Calls back with the next value that is set. */
  subscribeOnce(callback: (value: V) => void): () => void {
    return this.subscribe((value, unsubscribe) => {
      unsubscribe();
      callback(value);
    });
  }

  newEmitted(): Promise<V> {
    return new Promise((resolve) => this.subscribeOnce(resolve));
  }

  /** Resolves as soon as `test` holds, for the current value or a later one. */
  when(test: (value: V) => boolean): Promise<void> {
    return new Promise((resolve, reject) => {
      this.subscribe((value, unsubscribe) => {
        try {
          const holds = test(value);
          if (holds === false) return;
          if (holds !== true) throw new Error("when result is not boolean");
          resolve();
        } catch (error) {
          reject(error);
        }
        unsubscribe();
      }, true);
    });
  }
}

/** Holds items back until somebody is there to handle them. */
export class DeferredQueue<T> {
  private handler?: (item: T) => void;
  private waiting: T[] = [];

  /** Handles the item at once when it can. */
  enqueueDeferred(item: T): void {
    if (this.handler) this.handler(item);
    else this.waiting.push(item);
  }

  /** Hands over everything that waited, in order. A failing item does not keep back the others: its error comes after them. */
  setDeferredHandler(handler: (item: T) => void): void {
    this.handler = handler;
    const errors: unknown[] = [];
    for (const item of this.waiting.splice(0)) {
      try {
        handler(item);
      } catch (error) {
        errors.push(error);
      }
    }
    if (errors.length > 0) throw errors[0];
  }
}

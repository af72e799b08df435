/** Remembers what has to be undone when something ends. */
export class Disposer {
  isDisposed = false;
  private toDispose: (() => void)[] = [];

  /** After the end it runs soon. */
  addToDispose(undo: () => void): void {
    if (this.isDisposed) setTimeout(undo, 0);
    else this.toDispose.push(undo);
  }

  /** What is undone runs after the present task. */
  dispose(): void {
    this.isDisposed = true;
    for (const undo of this.toDispose.splice(0)) setTimeout(undo, 0);
  }
}

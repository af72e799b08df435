import { failures } from "../needs.ts";

/** Tells one kind of event to any number of listeners. One that throws is reported and does not keep it from the rest. */
export class EventHub<E = void> {
  private listeners: readonly ((event: E) => void)[] = [];

  constructor(readonly name: string) {}

  /** Answers a function that removes this listener again. */
  addListener(listener: (event: E) => void): () => void {
    const added = (event: E) => listener(event);
    this.listeners = [...this.listeners, added];
    return () => {
      this.listeners = this.listeners.filter((other) => other !== added);
    };
  }

  dispatchEvent(event: E): void {
    for (const listener of this.listeners) {
      try {
        listener(event);
      } catch (error) {
        failures().report(error, this.name);
      }
    }
  }
}

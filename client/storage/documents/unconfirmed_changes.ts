import type { StoredDocument } from "#client/records/document_fields.ts";
import type { Changed, ChangeQueue } from "./change_queue.ts";
import { applySetChanges, valueAtPath } from "./nested_fields.ts";

/**
 * What this window has handed to the heavy worker and not found merged yet. Until then its own version of these fields
 * stands above what the worker tells: else a character typed meanwhile would vanish for a moment, or for good.
 */
export class UnconfirmedChanges {
  private handedOver: { counter: number; changed: Map<string, Changed>; removed: Set<string> }[] = [];

  note(counter: number, changed: Map<string, Changed>, removed: Iterable<string>): void {
    this.handedOver.push({ counter, changed, removed: new Set(removed) });
  }

  /** The worker has merged everything up to that hand-over. */
  confirm(counter: number): void {
    this.handedOver = this.handedOver.filter((handOver) => handOver.counter > counter);
  }

  /** The document as this window should show it, or nothing when its own state holds as it is. */
  mergeInto(
    incoming: StoredDocument,
    own: StoredDocument | undefined,
    waiting: ChangeQueue,
  ): StoredDocument | undefined {
    const id = incoming._id;
    if (waiting.removed.has(id) || this.handedOver.some(({ removed }) => removed.has(id))) return undefined;
    const paths = new Set<string>();
    for (const changed of [...this.handedOver.map((handOver) => handOver.changed.get(id)), waiting.changed.get(id)]) {
      if (changed === "whole") return undefined;
      for (const path of changed ?? []) paths.add(path);
    }
    if (!own || paths.size === 0) return incoming;
    const merged = structuredClone(incoming);
    return applySetChanges(merged, Object.fromEntries([...paths].map((path) => [path, valueAtPath(own, path)])));
  }

  /** Whether the document was written here since: a removal that the worker tells of is older. */
  keeps(id: string, waiting: ChangeQueue): boolean {
    return waiting.changed.has(id) || this.handedOver.some(({ changed }) => changed.has(id));
  }
}

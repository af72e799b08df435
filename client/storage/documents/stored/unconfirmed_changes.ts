import type { StoredDocument } from "#client/records/document_fields.ts";
import { applySetChanges, valueAtPath } from "../nested_fields.ts";
import type { Changed, ChangeQueue } from "./change_queue.ts";

/**
 * What this window has handed to the heavy worker and not found merged yet. Until then its own version of these fields
 * stands above what the worker tells: else a character typed meanwhile would vanish for a moment, or for good.
 */
export class UnconfirmedChanges {
  /** By document, the oldest first. */
  private readonly handedOver = new Map<string, (Changed | "removed")[]>();
  private readonly idsByCounter = new Map<number, string[]>();

  note(counter: number, changed: Map<string, Changed>, removed: Iterable<string>): void {
    const changes = [...changed, ...Array.from(removed, (id) => [id, "removed"] as const)];
    for (const [id, change] of changes) {
      const earlier = this.handedOver.get(id);
      if (earlier) earlier.push(change);
      else this.handedOver.set(id, [change]);
    }
    this.idsByCounter.set(
      counter,
      changes.map(([id]) => id),
    );
  }

  /** The worker has merged everything up to that hand-over. */
  confirm(counter: number): void {
    for (const [confirmed, ids] of this.idsByCounter) {
      if (confirmed > counter) return;
      this.idsByCounter.delete(confirmed);
      for (const id of ids) {
        const changes = this.handedOver.get(id)!;
        changes.shift();
        if (changes.length === 0) this.handedOver.delete(id);
      }
    }
  }

  /** The document as this window should show it, or nothing when its own state holds as it is. */
  mergeInto(
    incoming: StoredDocument,
    own: StoredDocument | undefined,
    waiting: ChangeQueue,
  ): StoredDocument | undefined {
    const id = incoming._id;
    if (waiting.removed.has(id)) return undefined;
    const paths = new Set<string>();
    for (const changed of [...(this.handedOver.get(id) ?? []), waiting.changed.get(id)]) {
      if (changed === "whole" || changed === "removed") return undefined;
      for (const path of changed ?? []) paths.add(path);
    }
    if (!own || paths.size === 0) return incoming;
    const merged = structuredClone(incoming);
    return applySetChanges(merged, Object.fromEntries([...paths].map((path) => [path, valueAtPath(own, path)])));
  }

  /** Whether the document was written here since: a removal that the worker tells of is older. */
  keeps(id: string, waiting: ChangeQueue): boolean {
    return waiting.changed.has(id) || Boolean(this.handedOver.get(id)?.some((changed) => changed !== "removed"));
  }
}

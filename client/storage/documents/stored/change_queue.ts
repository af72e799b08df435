import type { StoredDocument } from "#client/records/document_fields.ts";
import type { ChangeSet } from "../made_changes.ts";

/** The written paths of a document, or "whole" when it was inserted or replaced. */
export type Changed = "whole" | Set<string>;

export type Changes = Pick<ChangeQueue, "changed" | "removed"> & Partial<Pick<ChangeQueue, "writtenOn">>;

/** Documents that changed and were removed since somebody last took note. An id stands in one of the two maps only. */
export class ChangeQueue {
  changed = new Map<string, Changed>();
  removed = new Map<string, StoredDocument>();
  /** The texts upon which the changed ones were written. */
  writtenOn = new Map<string, ChangeSet>();

  get size(): number {
    return this.changed.size + this.removed.size;
  }

  has(id: string): boolean {
    return this.changed.has(id) || this.removed.has(id);
  }

  addWhole(id: string): void {
    this.changed.set(id, "whole");
    this.removed.delete(id);
  }

  /** A document that is to be written whole stays so: its row may not exist yet, or hold another document. */
  addPaths(id: string, paths: Iterable<string>, writtenOn?: ChangeSet): void {
    // What is written next builds on what was written first.
    if (writtenOn) this.writtenOn.set(id, { ...writtenOn, ...this.writtenOn.get(id) });
    const before = this.changed.get(id);
    if (before === "whole") return;
    if (this.removed.has(id)) this.addWhole(id);
    else if (!before) this.changed.set(id, new Set(paths));
    else for (const path of paths) before.add(path);
  }

  addRemoval(document: StoredDocument): void {
    this.removed.set(document._id, document);
    this.changed.delete(document._id);
  }

  /** Hands everything over and starts afresh. */
  take(): Changes {
    const taken = { changed: this.changed, removed: this.removed, writtenOn: this.writtenOn };
    this.changed = new Map();
    this.removed = new Map();
    this.writtenOn = new Map();
    return taken;
  }
}

import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { EventHub } from "#client/runtime/signals/event_hub.ts";
import type { DocumentChange } from "#client/storage/documents/memory/reactive_store.ts";

interface IndexOptions<Highlight> {
  /** That of the notes which are highlights of this kind. */
  powerupCode: string;
  /** Nothing for one that belongs to another source, or cannot be read. */
  read(zib: ZibObject): Highlight | undefined;
}

/** The highlights of an open source, kept up with what this window and others write. */
export class HighlightIndex<Highlight> {
  readonly changes = new EventHub("HighlightIndex.changes");
  private readonly highlights = new Map<string, Highlight>();
  private readonly changed = new Set<string>();
  private readonly stopListening: () => void;
  private readonly loading: Promise<void>;
  private isDisposed = false;

  constructor(
    private readonly source: ZibObject,
    private readonly options: IndexOptions<Highlight>,
  ) {
    const { ReactiveStore } = getZibCollection(source.owner);
    this.stopListening = ReactiveStore.changes.addListener((change) => this.lookAgainAt(change));
    this.loading = this.load();
  }

  dispose(): void {
    this.isDisposed = true;
    this.stopListening();
  }

  /** Those known so far. Before `getHighlightsAsync` has answered, one that is missing may only not be loaded yet. */
  getHighlights(): Highlight[] {
    return [...this.highlights.values()];
  }

  async getHighlightsAsync(): Promise<Highlight[]> {
    await this.loading;
    return this.getHighlights();
  }

  ofZib(zibId: string): Highlight | undefined {
    return this.highlights.get(zibId);
  }

  /** Wherever the notes are by now: a highlight can be moved into other notes, and names its source. */
  private async load(): Promise<void> {
    for (const zib of await this.source.powerupSlotReferenceZibsAsync()) this.read(zib);
    this.tell();
  }

  /** Each note that is written anywhere comes by here, so the first look is a short one. */
  private lookAgainAt({ _id: zibId, isRemoved }: DocumentChange): void {
    const collection = getZibCollection(this.source.owner);
    if (!isRemoved) {
      const zib = collection.findOne(zibId, { reactive: false });
      // One that has left the memory is still there: its children may have changed.
      if (!zib || !(this.highlights.has(zibId) || zib.hasPowerup(this.options.powerupCode))) return;
    } else if (!this.highlights.has(zibId)) return;
    this.changed.add(zibId);
    if (this.changed.size > 1) return;
    queueMicrotask(() => {
      for (const id of this.changed) {
        const zib = collection.findOne(id, { reactive: false });
        if (zib) this.read(zib);
        else this.highlights.delete(id);
      }
      this.changed.clear();
      this.tell();
    });
  }

  private read(zib: ZibObject): void {
    const highlight = zib.hasPowerup(this.options.powerupCode) ? this.options.read(zib) : undefined;
    if (highlight) this.highlights.set(zib._id, highlight);
    else this.highlights.delete(zib._id);
  }

  private tell(): void {
    if (!this.isDisposed) this.changes.dispatchEvent();
  }
}

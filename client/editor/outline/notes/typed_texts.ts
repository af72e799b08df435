import type { RichText } from "#client/records/rich_text.ts";
import { failures } from "#client/runtime/needs.ts";
import { EventHub } from "#client/runtime/signals/event_hub.ts";
import { lineTextOf, richTextOfLine } from "../../line/line_text.ts";
import type { LineText } from "../../line/needs.ts";
import { ZibTextCache } from "../../line/zib_text_cache.ts";
import { endTypingFocus } from "../editing/undo_focus.ts";
import type { NotesPort } from "./notes_port.ts";
import type { WriteQueue } from "./write_queue.ts";

/** The texts of the lines as the user sees them: what is typed and not written yet comes before what is stored. */
export class TypedTexts {
  readonly edited = new EventHub<string>("TypedTexts.edited");
  private readonly cacheByZibId = new Map<string, ZibTextCache>();
  /** Of lines that no editor shows any longer, until their last words are written. */
  private readonly leaving = new Map<string, ZibTextCache>();

  constructor(
    private readonly notes: Pick<NotesPort, "text">,
    private readonly writes: Pick<WriteQueue, "add" | "isIdle" | "whenIdle">,
  ) {}

  textOf(zibId: string): LineText {
    return this.keptCacheOf(zibId)?.currentZibCache ?? this.notes.text(zibId);
  }

  richTextOf(zibId: string): RichText {
    return richTextOfLine(this.textOf(zibId));
  }

  isEmpty(zibId: string): boolean {
    const { key, value } = this.textOf(zibId);
    return key.length === 0 && value === undefined;
  }

  hasUnwritten(zibId: string): boolean {
    return this.keptCacheOf(zibId)?.dirty === true;
  }

  private keptCacheOf(zibId: string): ZibTextCache | undefined {
    return this.cacheByZibId.get(zibId) ?? this.leaving.get(zibId);
  }

  /** Kept until `release`. */
  cacheOf(zibId: string): ZibTextCache {
    let cache = this.cacheByZibId.get(zibId);
    if (!cache) this.cacheByZibId.set(zibId, (cache = new ZibTextCache(zibId)));
    return cache;
  }

  /** Changes a text by code. It is on screen at once, and `flush` writes it. */
  edit(zibId: string, richText: RichText): void {
    this.cacheOf(zibId).edit(lineTextOf(richText));
    this.edited.dispatchEvent(zibId);
  }

  async flush(zibId: string): Promise<void> {
    await this.keptCacheOf(zibId)?.flush();
  }

  /** Before an edit: undo takes that back first, and what was typed before it next, also in a line that was just left. */
  endTyping(): void {
    for (const [zibId, cache] of [...this.leaving, ...this.cacheByZibId]) {
      // One that runs already would end as a part of this write, and undo would lead to where the caret is by now.
      if (cache.dirty) void this.writes.add("typing", this.writeOfNow(zibId), () => cache.whenWritten());
    }
  }

  /** For an edit that waits for its turn: with it goes the text as it is now, and nothing that is done to that meanwhile. */
  writeOfNow(zibId: string): () => Promise<void> {
    const write = this.keptCacheOf(zibId)?.writeTypedUntilNow();
    if (!write) return async () => {};
    const withFocus = endTypingFocus(zibId);
    return () => withFocus(write);
  }

  release(zibId: string): void {
    const cache = this.cacheByZibId.get(zibId);
    if (!cache) return;
    this.cacheByZibId.delete(zibId);
    this.leaving.set(zibId, cache);
    const forget = () => {
      if (this.leaving.get(zibId) === cache) this.leaving.delete(zibId);
    };
    // The edit that has ended the work in this line may write its text too, and both are one step for undo.
    const written = this.writes.isIdle ? cache.dispose() : this.writes.whenIdle().then(() => cache.dispose());
    written.then(forget, (error) => failures().report(error, "writing a line"));
  }

  dispose(): void {
    for (const zibId of [...this.cacheByZibId.keys()]) this.release(zibId);
  }
}

import { EventHub } from "#client/runtime/signals/event_hub.ts";

export interface Cut {
  id: string;
  zibIds: readonly string[];
  portalId: string;
  knowledgeBaseId: string;
}

/** A window that has just opened asks the others. */
type Message = { cut: Cut | undefined } | "ask";

/** The lines that are marked to be moved by the next paste, in whichever window that comes. They stay until then. */
class MarkedLines {
  readonly changed = new EventHub<void>("cutLines.changed");
  private cut: Cut | undefined;
  private zibIds = new Set<string>();
  private readonly windows = typeof document === "undefined" ? undefined : new BroadcastChannel("cut-lines");

  constructor() {
    this.windows?.addEventListener("message", ({ data }: MessageEvent<Message>) => {
      if (data !== "ask") this.take(data.cut);
      else if (this.cut) this.tell({ cut: this.cut });
    });
    this.tell("ask");
  }

  set(cut: Cut): void {
    this.take(cut);
    this.tell({ cut });
  }

  /** Of all windows. */
  get marked(): Cut | undefined {
    return this.cut;
  }

  /** From now on what is in the clipboard is pasted as a copy. */
  clearCutData(): void {
    if (!this.cut) return;
    this.take(undefined);
    this.tell({ cut: undefined });
  }

  /** The marked lines, if they are those that the clipboard speaks of. */
  find(id: string | undefined): Cut | undefined {
    return this.cut?.id === id ? this.cut : undefined;
  }

  has(zibId: string, portalId: string): boolean {
    return this.cut?.portalId === portalId && this.zibIds.has(zibId);
  }

  private tell(message: Message): void {
    this.windows?.postMessage(message);
  }

  private take(cut: Cut | undefined): void {
    this.cut = cut;
    this.zibIds = new Set(cut?.zibIds);
    this.changed.dispatchEvent();
  }
}

export const cutLines = new MarkedLines();

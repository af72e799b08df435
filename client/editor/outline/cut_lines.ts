import { EventHub } from "#client/runtime/event_hub.ts";

interface CutLines {
  id: string;
  zibIds: readonly string[];
  portalId: string;
}

type Message = { cut?: CutLines; pasted?: string };

/** The lines that are marked to be moved by the next paste, in whichever window that comes. */
class MarkedLines {
  readonly changed = new EventHub<void>("cutLines.changed");
  private cut: CutLines | undefined;
  /** Cut lines move once. Further pastes make copies. */
  private readonly pasted = new Set<string>();
  private readonly windows = typeof document === "undefined" ? undefined : new BroadcastChannel("cut-lines");

  constructor() {
    this.windows?.addEventListener("message", ({ data }: MessageEvent<Message>) => this.take(data));
  }

  set(cut: CutLines | undefined): void {
    if (cut || this.cut) this.tell({ cut });
  }

  /** Answers whether nobody has pasted them yet. */
  takeOnce(id: string): boolean {
    if (this.pasted.has(id)) return false;
    this.tell({ pasted: id });
    return true;
  }

  get areThere(): boolean {
    return this.cut !== undefined;
  }

  has(zibId: string, portalId: string): boolean {
    return this.cut?.portalId === portalId && this.cut.zibIds.includes(zibId);
  }

  private tell(message: Message): void {
    this.take(message);
    this.windows?.postMessage(message);
  }

  private take({ cut, pasted }: Message): void {
    if (pasted) this.pasted.add(pasted);
    this.cut = cut;
    this.changed.dispatchEvent();
  }
}

export const cutLines = new MarkedLines();

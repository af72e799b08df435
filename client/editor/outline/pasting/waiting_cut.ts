import { EventHub } from "#client/runtime/signals/event_hub.ts";

export interface CutLines {
  zibIds: readonly string[];
  portalId: string;
}

export interface CutCells {
  tableId: string;
  cells: readonly { rowId: string; columnId: string }[];
  /** As other programs get it. */
  text: string;
}

export type Cut = { id: string; knowledgeBaseId: string } & (CutLines | CutCells);

interface State {
  /** What the clipboard was cut from, also when that has been pasted. */
  last?: Cut;
  isWaiting?: boolean;
}

/** A window that has just opened asks the others. */
type Message = State | "ask";

/** What is marked to be moved by the next paste, in whichever window that comes. It stays in its place until then. */
class WaitingCut {
  readonly changed = new EventHub<void>("waitingCut.changed");
  private state: State = {};
  private places = new Set<string>();
  private readonly windows = typeof document === "undefined" ? undefined : new BroadcastChannel("waiting-cut");

  constructor() {
    this.windows?.addEventListener("message", ({ data }: MessageEvent<Message>) => {
      if (data !== "ask") this.take(data);
      else if (this.state.last) this.tell(this.state);
    });
    this.tell("ask");
  }

  /** Of all windows. */
  get marked(): Cut | undefined {
    return this.state.isWaiting ? this.state.last : undefined;
  }

  mark(cut: Cut): void {
    this.change({ last: cut, isWaiting: true });
  }

  /** The clipboard holds something else, or is to be pasted as a copy. */
  clear(): void {
    if (this.state.last) this.change({});
  }

  /** What a paste has to move, if it is what waits. All that is copied from there names it. */
  find(entries: Readonly<Record<string, string>>): Cut | undefined {
    const { marked } = this;
    return marked && Object.values(entries).some((text) => text.includes(marked.id)) ? marked : undefined;
  }

  /** It is sure to be pasted now: another paste makes a copy. */
  end(cut: Cut): void {
    this.setWaiting(cut, false);
  }

  /** Nothing happens when something else was copied since. */
  setWaiting(cut: Cut, isWaiting: boolean): void {
    if (this.state.last?.id === cut.id) this.change({ last: cut, isWaiting });
  }

  hasLine(zibId: string, portalId: string): boolean {
    const { marked } = this;
    return marked !== undefined && "zibIds" in marked && marked.portalId === portalId && this.places.has(zibId);
  }

  hasCell(keyOfPlace: string): boolean {
    return this.places.has(keyOfPlace);
  }

  private change(state: State): void {
    this.take(state);
    this.tell(state);
  }

  private tell(message: Message): void {
    this.windows?.postMessage(message);
  }

  private take(state: State): void {
    this.state = state;
    const { marked } = this;
    const keyOf = ({ rowId, columnId }: CutCells["cells"][number]) => `${rowId} ${columnId}`;
    this.places = new Set(marked && ("zibIds" in marked ? marked.zibIds : marked.cells.map(keyOf)));
    this.changed.dispatchEvent();
  }
}

export const waitingCut = new WaitingCut();

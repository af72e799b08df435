import { modifyMarkOnRange } from "#client/model/rich_text/marks.ts";
import { type HighlightColor, HighlightColorByName } from "#client/records/highlight_colors.ts";
import { type RichText, RichTextMark } from "#client/records/rich_text.ts";
import { ReactiveVar } from "#client/runtime/reactive_var.ts";

/** What a line could say instead. */
export interface ProposedText {
  key: RichText;
  value: RichText;
  /** Of a card, between the two. */
  delimiter?: string;
}

interface TextPart {
  start: number;
  end: number;
}

type ByNodeId<T> = Readonly<Record<string, T | undefined>>;

const YELLOW = Number(HighlightColorByName.Yellow) as HighlightColor;

/** Changes that were proposed and that the user has not accepted yet. They show beside the lines, and are stored nowhere. */
export class ProposedEdits {
  readonly nodeIdToComparisonZibInfoMap = new ReactiveVar<ByNodeId<ProposedText>>({});
  readonly nodeIdToPartialSelectionHighlightMap = new ReactiveVar<ByNodeId<TextPart>>({});

  constructor(private readonly redraw: (nodeIds: readonly string[]) => void) {}

  setNodeIdComparisionZibInfo(proposals: readonly (readonly [nodeId: string, proposed: ProposedText])[]): void {
    this.change(this.nodeIdToComparisonZibInfoMap, Object.fromEntries(proposals));
  }

  deleteNodeIdComparisonZibInfo(nodeId: string): void {
    this.change(this.nodeIdToComparisonZibInfoMap, { [nodeId]: undefined });
  }

  clearAllNodeIdComparisonZibInfo(): void {
    this.clear(this.nodeIdToComparisonZibInfoMap);
  }

  /** Marks the part of the line that is spoken of. */
  setNodeIdPartialSelectionHighlight(nodeId: string, start: number, end: number): void {
    this.change(this.nodeIdToPartialSelectionHighlightMap, { [nodeId]: { start, end } });
  }

  deleteNodeIdPartialSelectionHighlight(nodeId: string): void {
    this.change(this.nodeIdToPartialSelectionHighlightMap, { [nodeId]: undefined });
  }

  clearAllNodeIdPartialSelectionHighlight(): void {
    this.clear(this.nodeIdToPartialSelectionHighlightMap);
  }

  proposedTextOf(nodeId: string): RichText | undefined {
    const proposed = this.nodeIdToComparisonZibInfoMap.getNonReactive()[nodeId];
    if (!proposed) return undefined;
    const { key, value, delimiter = "→" } = proposed;
    return value.length > 0 ? [...key, ` ${delimiter} `, ...value] : key;
  }

  highlight(nodeId: string, text: RichText): RichText {
    const part = this.nodeIdToPartialSelectionHighlightMap.getNonReactive()[nodeId];
    return part ? modifyMarkOnRange(text, part.start, part.end, RichTextMark.HIGHLIGHT, YELLOW) : text;
  }

  private change<T>(map: ReactiveVar<ByNodeId<T>>, changes: ByNodeId<T>): void {
    map.set({ ...map.getNonReactive(), ...changes });
    this.redraw(Object.keys(changes));
  }

  private clear<T>(map: ReactiveVar<ByNodeId<T>>): void {
    const nodeIds = Object.keys(map.getNonReactive());
    map.set({});
    this.redraw(nodeIds);
  }
}

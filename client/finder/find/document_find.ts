import { findMatches } from "#client/editor/line/find_matches.ts";
import { replaceZibText } from "#client/editor/line/zib_text_cache.ts";
import type { HierarchyEditorTreeController } from "#client/editor/outline/controller.ts";
import { EditorNodeType, type EditorTreeNode } from "#client/editor/outline/editor_tree_node.ts";
import * as RichTextStore from "#client/model/rich_text/rich_text_store.ts";
import { ReactiveVar } from "#client/runtime/reactive_var.ts";
import { removeDiacritics } from "#client/runtime/remove_diacritics.ts";
import { searchWhileTyping } from "#client/search/search_session.ts";
import { replaceText } from "./replace_text.ts";

/** One place in a line. */
interface FoundPlace {
  node: EditorTreeNode;
  /** Counted within its line. */
  index: number;
}

export interface FindState {
  numMatches: number;
  /** Counted from 1; 0 for none. */
  currentMatch: number;
  /** Lines with the text that are hidden in collapsed ones. */
  numHiddenLines: number;
}

const nothingFound: FindState = { numMatches: 0, currentMatch: 0, numHiddenLines: 0 };
const MAX_HIDDEN = 1000;

/** Finds a text in the lines of an open outline. The title is no line. */
export class DocumentFind {
  readonly state = new ReactiveVar(nothingFound, undefined, "DocumentFind");
  query = "";
  private places: readonly FoundPlace[] = [];
  /** As they are compared, by Zib. Texts change while the bar is open. */
  private readonly comparedTexts = new Map<string, string>();
  private readonly stopListening: () => void;

  constructor(private readonly outline: HierarchyEditorTreeController) {
    this.stopListening = outline.texts.edited.addListener((zibId) => this.comparedTexts.delete(zibId));
  }

  /** Goes to the first match, or stays at the one that was current if it is still there. */
  find(query: string, { staysAtMatch = false } = {}): void {
    const before = staysAtMatch ? this.current : undefined;
    this.query = query;
    this.places = this.findPlaces(query);
    const same = before ? this.places.findIndex((place) => place.node === before.node) : -1;
    this.goTo(before && same >= 0 ? same + this.clampedIndex(before) : 0);
    void this.countHiddenLines(query);
  }

  /** The texts may have changed anywhere. */
  refresh(): void {
    this.comparedTexts.clear();
    this.find(this.query, { staysAtMatch: true });
  }

  step(by: 1 | -1): void {
    const { length } = this.places;
    if (length > 0) this.goTo((this.state.getNonReactive().currentMatch - 1 + by + length) % length);
  }

  get current(): FoundPlace | undefined {
    return this.places[this.state.getNonReactive().currentMatch - 1];
  }

  get foundNodes(): ReadonlySet<EditorTreeNode> {
    return new Set(this.places.map(({ node }) => node));
  }

  /** In all lines that were found, as one step for undo. Answers in how many places. */
  async replaceAll(replacement: string): Promise<number> {
    const { query, outline } = this;
    const count = this.places.length;
    const zibIds = new Set(this.places.map(({ node }) => node.zibId));
    await outline.writes.add("replaceInDocument", () =>
      Promise.all(
        [...zibIds].map((zibId) =>
          replaceZibText(zibId, ({ key, value }) => ({
            key: replaceText(key, query, replacement),
            ...(value && { value: replaceText(value, query, replacement) }),
          })),
        ),
      ),
    );
    this.refresh();
    return count;
  }

  dispose(): void {
    this.stopListening();
  }

  private findPlaces(query: string): FoundPlace[] {
    const sought = compared(query).trim();
    if (!sought) return [];
    return this.outline.nodesAsList.flatMap((node) => {
      if (node.depth === 0 || node.nodeType === EditorNodeType.PORTAL) return [];
      if (!this.comparedTextOf(node.zibId).includes(sought)) return [];
      const matches = findMatches(plainTextOf(this.outline, node.zibId), query);
      return matches.map((_, index) => ({ node, index }));
    });
  }

  /** Its place in the line, or the last one when the line has fewer now. */
  private clampedIndex({ node, index }: FoundPlace): number {
    return Math.min(index, this.places.filter((place) => place.node === node).length - 1);
  }

  private goTo(position: number): void {
    const numMatches = this.places.length;
    this.state.set({ ...this.state.getNonReactive(), numMatches, currentMatch: numMatches > 0 ? position + 1 : 0 });
    const { current } = this;
    if (current) this.outline.display?.scrollTo(current.node);
  }

  /** The index knows them without reading the whole document. */
  private async countHiddenLines(query: string): Promise<void> {
    const sought = compared(query).trim();
    const { rootId } = this.outline.tree;
    const hits = sought
      ? await searchWhileTyping(query, { parentContextId: rootId, numResults: MAX_HIDDEN }).catch(() => [])
      : [];
    if (query !== this.query) return;
    const hidden = hits.filter(
      (hit) =>
        hit.type === "zib" &&
        this.outline.tree.nodesOf(hit.zibId).length === 0 &&
        compared(`${hit.text} ${hit.valueText}`).includes(sought),
    );
    this.state.set({ ...this.state.getNonReactive(), numHiddenLines: hidden.length });
  }

  private comparedTextOf(zibId: string): string {
    let text = this.comparedTexts.get(zibId);
    if (text === undefined) this.comparedTexts.set(zibId, (text = compared(plainTextOf(this.outline, zibId))));
    return text;
  }
}

function plainTextOf(outline: HierarchyEditorTreeController, zibId: string): string {
  return RichTextStore.toString(outline.texts.richTextOf(zibId), { excludePins: true });
}

function compared(text: string): string {
  return removeDiacritics(text.toLowerCase());
}

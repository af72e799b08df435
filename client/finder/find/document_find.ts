import { findMatches } from "#client/editor/line/find_matches.ts";
import { replaceZibText } from "#client/editor/line/zib_text_cache.ts";
import type { HierarchyEditorTreeController } from "#client/editor/outline/controller.ts";
import { EditorNodeType, type EditorTreeNode } from "#client/editor/outline/editor_tree_node.ts";
import * as RichTextStore from "#client/model/rich_text/rich_text_store.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import { ReactiveVar } from "#client/runtime/reactive_var.ts";
import { removeDiacritics } from "#client/runtime/remove_diacritics.ts";
import { type LineBelow, readLinesBelow } from "#client/search/lines_below.ts";
import { CURRENT_KNOWLEDGE_BASE } from "#client/storage/ids/knowledge_base_id.ts";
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

/** Finds a text in the lines of an open outline. The title is no line. */
export class DocumentFind {
  readonly state = new ReactiveVar(nothingFound, undefined, "DocumentFind");
  query = "";
  /** Shows only the lines that hold the text, and what they stand in. */
  private isFilter = false;
  private isFiltered = false;
  private places: readonly FoundPlace[] = [];
  /** As they are compared, by Zib. */
  private readonly comparedTexts = new Map<string, string>();
  /** All lines of the document, in collapsed ones too. */
  private allLines?: Promise<readonly LineBelow[]>;
  private readonly stopListening: () => void;

  constructor(private readonly outline: HierarchyEditorTreeController) {
    this.stopListening = outline.texts.edited.addListener((zibId) => this.comparedTexts.delete(zibId));
  }

  /** Goes to the first match, or stays at the one that was current if it is still there. */
  find(query: string, { staysAtMatch = false } = {}): void {
    this.query = query;
    this.showPlaces(staysAtMatch ? this.current : undefined);
    void this.lookEverywhere(query, staysAtMatch);
  }

  filter(isFilter: boolean): void {
    if (isFilter === this.isFilter) return;
    this.isFilter = isFilter;
    this.find(this.query);
  }

  /** The texts may have changed anywhere. */
  refresh(): void {
    this.comparedTexts.clear();
    this.allLines = undefined;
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
    this.query = "";
    this.stopListening();
    this.showAllLines();
  }

  private showPlaces(before?: FoundPlace): void {
    this.places = this.findPlaces();
    const sameLine = before ? this.places.filter(({ node }) => node === before.node) : [];
    // The same place in the line, or the last one when the line has fewer now.
    const same = sameLine[Math.min(before?.index ?? 0, sameLine.length - 1)];
    this.goTo(same ? this.places.indexOf(same) : 0, same === undefined);
  }

  private findPlaces(): FoundPlace[] {
    const sought = compared(this.query).trim();
    if (!sought) return [];
    return this.outline.nodesAsList.flatMap((node) => {
      if (node.depth === 0 || node.nodeType === EditorNodeType.PORTAL) return [];
      if (!this.comparedTextOf(node.zibId).includes(sought)) return [];
      const matches = findMatches(plainTextOf(this.outline, node.zibId), this.query);
      return matches.map((_, index) => ({ node, index }));
    });
  }

  private goTo(position: number, scrolls = true): void {
    const numMatches = this.places.length;
    this.state.set({ ...this.state.getNonReactive(), numMatches, currentMatch: numMatches > 0 ? position + 1 : 0 });
    const { current } = this;
    if (current && scrolls) this.outline.display?.scrollTo(current.node);
  }

  /** Counts the lines in collapsed ones, or shows them when only the found lines are to be seen. */
  private async lookEverywhere(query: string, staysAtMatch: boolean): Promise<void> {
    const sought = compared(query).trim();
    if (!sought) {
      this.showAllLines();
      this.state.set({ ...this.state.getNonReactive(), numHiddenLines: 0 });
      return;
    }
    const { outline } = this;
    this.allLines ??= readLinesBelow(outline.tree.rootId);
    const found = (await this.allLines.catch(() => [])).filter(({ text }) => compared(text).includes(sought));
    // Something newer is looked for by now.
    if (query !== this.query) return;
    if (!this.isFilter) this.showAllLines();
    else {
      const typedHere = this.places.map(({ node }) => node.zibId);
      const needed = found.flatMap(({ zibId, aboveIds }) => [zibId, ...aboveIds]);
      await getZibCollection(CURRENT_KNOWLEDGE_BASE).findManyAsync([...new Set(needed)]);
      if (query !== this.query || !this.isFilter) return;
      this.isFiltered = true;
      outline.showOnly([...new Set([...found.map(({ zibId }) => zibId), ...typedHere])]);
      await outline.grower.whenDone();
      this.showPlaces(staysAtMatch ? this.current : undefined);
    }
    const hidden = found.filter(({ zibId }) => outline.tree.nodesOf(zibId).length === 0);
    this.state.set({ ...this.state.getNonReactive(), numHiddenLines: hidden.length });
  }

  private showAllLines(): void {
    if (!this.isFiltered) return;
    this.isFiltered = false;
    this.outline.showOnly(undefined);
    this.showPlaces();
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

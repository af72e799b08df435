import { replaceZibText } from "#client/editor/line/zib_text_cache.ts";
import type { HierarchyEditorTreeController } from "#client/editor/outline/controller.ts";
import { EditorNodeType, type EditorTreeNode } from "#client/editor/outline/editor_tree_node.ts";
import * as RichTextStore from "#client/model/rich_text/rich_text_store.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import { ReactiveVar } from "#client/runtime/reactive_var.ts";
import { removeDiacritics } from "#client/runtime/remove_diacritics.ts";
import { type LineBelow, readLinesBelow } from "#client/search/lines_below.ts";
import { waitForSearchToFlush } from "#client/search/search_cache.ts";
import { CURRENT_KNOWLEDGE_BASE } from "#client/storage/ids/knowledge_base_id.ts";
import { type FindFilter, passesFilters, readFilters } from "./find_filters.ts";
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
  /** What the lines can be filtered by, and what they are filtered by now. */
  filters: readonly FindFilter[];
  chosenFilters: readonly FindFilter[];
}

const nothingFound: FindState = {
  numMatches: 0,
  currentMatch: 0,
  numHiddenLines: 0,
  filters: [],
  chosenFilters: [],
};

interface ComparedLine extends LineBelow {
  comparedText: string;
}

/** Finds a text in the lines of an open outline. The title is no line. */
export class DocumentFind {
  readonly state = new ReactiveVar(nothingFound, undefined, "DocumentFind");
  query = "";
  /** Shows only the lines that were found, and what they stand in. */
  private isFilter = false;
  /** Lines are hidden now. */
  private isFiltered = false;
  private shownIds: readonly string[] = [];
  private places: readonly FoundPlace[] = [];
  /** As they are compared, by Zib. */
  private readonly comparedTexts = new Map<string, string>();
  /** All lines of the document, in collapsed ones too. */
  private allLines?: Promise<readonly ComparedLine[]>;
  /** Those of them with the text. */
  private foundLines: readonly ComparedLine[] = [];
  /** The lines that pass the chosen filters; all when there are none. */
  private passingIds?: ReadonlySet<string>;
  private looking = Promise.resolve();
  /** Only the newest search may show what it has found. */
  private searches = 0;
  private readonly stopListening: () => void;

  constructor(private readonly outline: HierarchyEditorTreeController) {
    this.stopListening = outline.texts.edited.addListener((zibId) => this.comparedTexts.delete(zibId));
  }

  /** Goes to the first match. */
  find(query: string): void {
    this.query = query;
    this.showPlaces();
    this.looking = this.lookEverywhere().catch(() => {});
  }

  /** Whether only the lines that were found are to be seen. */
  filter(isFilter: boolean): void {
    if (isFilter === this.isFilter) return;
    this.isFilter = isFilter;
    this.choose([]);
  }

  choose(chosenFilters: readonly FindFilter[]): void {
    this.change({ chosenFilters });
    if (chosenFilters.length === 0) this.passingIds = undefined;
    this.find(this.query);
  }

  /**
   * Notes have changed. The current match stays where it is, and so do the lines that a filter shows: somebody may be
   * writing in them.
   */
  refresh(changedIds: Iterable<string>): void {
    for (const id of changedIds) this.comparedTexts.delete(id);
    this.allLines = undefined;
    this.showPlaces({ staysInPlace: true });
    this.countHiddenLines();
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

  /** In all lines of the document that were found, as one step for undo. Answers in how many places. */
  async replaceAll(replacement: string): Promise<number> {
    await this.looking;
    const { query, outline } = this;
    // What a portal shows belongs to another document.
    const own = this.places.filter(({ node }) => node.portalId === outline.tree.rootId);
    const zibIds = new Set(own.map(({ node }) => node.zibId));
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
    this.refresh(zibIds);
    return own.length;
  }

  dispose(): void {
    this.searches++;
    this.query = "";
    this.passingIds = undefined;
    this.allLines = undefined;
    this.stopListening();
    if (this.isFiltered) this.outline.showOnly(undefined);
  }

  private change(next: Partial<FindState>): void {
    this.state.set({ ...this.state.getNonReactive(), ...next });
  }

  private showPlaces({ staysInPlace = false } = {}): void {
    const before = staysInPlace ? this.current : undefined;
    this.places = this.findPlaces();
    const sameLine = before ? this.places.filter(({ node }) => node === before.node) : [];
    // The same place in the line, or the last one when the line has fewer now.
    const same = sameLine[Math.min(before?.index ?? 0, sameLine.length - 1)];
    this.goTo(same ? this.places.indexOf(same) : 0, !staysInPlace);
  }

  private findPlaces(): FoundPlace[] {
    const { passingIds, outline } = this;
    const sought = compared(this.query).trim();
    if (!sought && !passingIds) return [];
    return outline.nodesAsList.flatMap((node) => {
      if (node.depth === 0 || node.nodeType === EditorNodeType.PORTAL) return [];
      if (passingIds && !passingIds.has(node.zibId)) return [];
      const count = sought ? countIn(this.comparedTextOf(node.zibId), sought) : 1;
      return Array.from({ length: count }, (_, index) => ({ node, index }));
    });
  }

  private goTo(position: number, scrolls = true): void {
    const numMatches = this.places.length;
    this.change({ numMatches, currentMatch: numMatches > 0 ? position + 1 : 0 });
    const { current } = this;
    if (current && scrolls) this.outline.display?.scrollTo(current.node);
  }

  /** In collapsed lines too: counts them, or shows them when only what was found is to be seen. */
  private async lookEverywhere(): Promise<void> {
    const search = ++this.searches;
    const isOutdated = () => search !== this.searches;
    const sought = compared(this.query).trim();
    const { chosenFilters } = this.state.getNonReactive();
    if (!sought && chosenFilters.length === 0) {
      this.foundLines = [];
      this.countHiddenLines();
      await this.showAllLines(isOutdated);
      if (this.isFilter) await this.offerFilters(await this.readLines());
      return;
    }
    const lines = await this.readLines();
    if (isOutdated()) return;
    const passing = lines.filter((line) => passesFilters(line, chosenFilters));
    if (chosenFilters.length > 0) this.passingIds = new Set(passing.map(({ zibId }) => zibId));
    this.foundLines = passing.filter(({ comparedText }) => comparedText.includes(sought));
    if (this.isFilter) await this.showFoundLines(isOutdated);
    else await this.showAllLines(isOutdated);
    if (isOutdated()) return;
    this.countHiddenLines();
    if (this.isFilter) await this.offerFilters(this.foundLines);
  }

  private async showFoundLines(isOutdated: () => boolean): Promise<void> {
    const { outline, foundLines } = this;
    const needed = new Set(foundLines.flatMap(({ shownById, aboveIds }) => [shownById, ...aboveIds]));
    await getZibCollection(CURRENT_KNOWLEDGE_BASE).findManyAsync([...needed]);
    if (isOutdated()) return;
    const inSight = this.findPlaces().filter(({ node }) => node.portalId === outline.tree.rootId);
    const ids = new Set([...foundLines.map(({ shownById }) => shownById), ...inSight.map(({ node }) => node.zibId)]);
    if (this.isFiltered && ids.size === this.shownIds.length && this.shownIds.every((id) => ids.has(id))) return;
    this.isFiltered = true;
    this.shownIds = [...ids];
    outline.showOnly(this.shownIds);
    await outline.grower.whenDone();
    if (!isOutdated()) this.showPlaces();
  }

  private async showAllLines(isOutdated: () => boolean): Promise<void> {
    const { grower } = this.outline;
    if (!this.isFiltered && grower.isDone) return;
    if (this.isFiltered) this.outline.showOnly(undefined);
    this.isFiltered = false;
    // A long document comes in slices.
    await grower.whenDone();
    if (!isOutdated()) this.showPlaces({ staysInPlace: true });
  }

  private countHiddenLines(): void {
    const hidden = this.foundLines.filter(({ zibId }) => this.outline.tree.nodesOf(zibId).length === 0);
    this.change({ numHiddenLines: hidden.length });
  }

  private readLines(): Promise<readonly ComparedLine[]> {
    if (!this.allLines) {
      const lines = this.readIndex();
      this.allLines = lines;
      void waitForSearchToFlush()
        .catch(() => {})
        .then(() => this.allLines === lines && this.lookAgain());
    }
    return this.allLines;
  }

  private async readIndex(): Promise<ComparedLine[]> {
    const lines = await readLinesBelow(this.outline.tree.rootId).catch(() => []);
    return lines.map((line) => ({ ...line, comparedText: compared(line.text) }));
  }

  /** What was written a moment ago was not in the index yet. */
  private lookAgain(): void {
    this.allLines = this.readIndex();
    // Nobody loses the line in which they are writing.
    if (!this.isFiltered || !this.outline.focus.node) this.looking = this.lookEverywhere().catch(() => {});
  }

  /** Each leaves at least one line. */
  private async offerFilters(lines: readonly LineBelow[]): Promise<void> {
    this.change({ filters: await readFilters(lines) });
  }

  private comparedTextOf(zibId: string): string {
    let text = this.comparedTexts.get(zibId);
    if (text === undefined) {
      const richText = this.outline.texts.richTextOf(zibId);
      this.comparedTexts.set(zibId, (text = compared(RichTextStore.toString(richText, { excludePins: true }))));
    }
    return text;
  }
}

/** As `findMatches` finds them. */
function countIn(text: string, sought: string): number {
  let count = 0;
  for (let at = text.indexOf(sought); at >= 0; at = text.indexOf(sought, at + sought.length)) count++;
  return count;
}

function compared(text: string): string {
  return removeDiacritics(text.toLowerCase());
}

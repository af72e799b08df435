import { captureException } from "#client/diagnostics/error_reporter.ts";
import { findMatches, foldForFinding } from "#client/editor/line/find_matches.ts";
import { replaceZibText } from "#client/editor/line/zib_text_cache.ts";
import type { HierarchyEditorTreeController } from "#client/editor/outline/controller.ts";
import { findZib } from "#client/editor/outline/notes/zib_notes.ts";
import { EditorNodeType, type EditorTreeNode } from "#client/editor/outline/tree/editor_tree_node.ts";
import * as RichTextStore from "#client/model/rich_text/rich_text_store.ts";
import { notesInTable } from "#client/model/tables/table_data.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import { columnKindOf } from "#client/records/column_kinds.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { type LineBelow, readLinesBelow } from "#client/search/lines_below.ts";
import { waitForSearchToFlush } from "#client/search/search_cache.ts";
import { type FindFilter, filtersAmong, passesFilters, readFilters } from "./find_filters.ts";
import { rangesIn } from "./match_ranges.ts";
import { replaceableMatches, replaceText } from "./replace_text.ts";

/** A line, or a cell in the table that the node stands for. */
export interface FoundText {
  node: EditorTreeNode;
  zibId: string;
}

/** One place in a text. */
interface FoundPlace extends FoundText {
  /** Counted within its text. */
  index: number;
}

export interface FindState {
  numMatches: number;
  /** Counted from 1; 0 for none. */
  currentMatch: number;
  /** Lines with the text that are hidden in collapsed ones. */
  numHiddenLines: number;
  /** What the document's lines can be filtered by, those that were found, and what they are filtered by now. */
  allFilters: readonly FindFilter[];
  filters: readonly FindFilter[];
  chosenFilters: readonly FindFilter[];
}

/** In how many places. */
export interface Replaced {
  places: number;
  /** Left as they are, because they belong to other documents. */
  placesElsewhere: number;
}

const nothingFound: FindState = {
  numMatches: 0,
  currentMatch: 0,
  numHiddenLines: 0,
  allFilters: [],
  filters: [],
  chosenFilters: [],
};

interface ComparedText {
  text: string;
  comparedText: string;
}

type ComparedLine = LineBelow & ComparedText;

/** All lines of the document, in collapsed ones too. */
interface WholeDocument {
  lines: readonly ComparedLine[];
  filters: readonly FindFilter[];
}

/** Finds a text in the lines of an open outline. The title is no line. */
export class DocumentFind {
  readonly state = new ReactiveVar(nothingFound, undefined, "DocumentFind");
  private typed = "";
  /** As texts are compared. */
  private sought = "";
  /** Shows only the lines that were found, and what they stand in. */
  private isFilter = false;
  /** Only what would be replaced is found. */
  isForReplacing = false;
  /** Lines are hidden now. */
  private isFiltered = false;
  private shownIds: readonly string[] = [];
  private places: readonly FoundPlace[] = [];
  foundTexts: readonly FoundText[] = [];
  /** The notes in each table of the document, as far as they have been read. */
  private readonly notesByTable = new Map<string, readonly string[]>();
  private readonly textsByZib = new Map<string, ComparedText>();
  private whole?: Promise<WholeDocument>;
  /** Notes have changed since it was read. */
  private isWholeOld = false;
  /** The Zibs with the text, whether their lines are shown or not. */
  private foundIds = new Set<string>();
  /** The lines that pass the chosen filters; all when there are none. */
  private passingIds?: ReadonlySet<string>;
  private isToBeSeen = false;
  private looking: Promise<unknown> = Promise.resolve();
  /** Only the newest search may show what it has found. */
  private searches = 0;
  private readonly stopListening: () => void;

  constructor(private readonly outline: HierarchyEditorTreeController) {
    this.stopListening = outline.texts.edited.addListener((zibId) => this.textsByZib.delete(zibId));
  }

  get query(): string {
    return this.typed;
  }

  set query(typed: string) {
    this.typed = typed;
    this.sought = foldForFinding(typed).trim();
  }

  /** Goes to the first match. */
  find(query: string): void {
    this.query = query;
    this.showPlaces();
    this.looking = this.lookEverywhere().catch(captureException);
  }

  /** Whether only the lines that were found are to be seen, and whether they are to be changed. */
  filter(isFilter: boolean, isForReplacing = false): void {
    if (isFilter === this.isFilter && isForReplacing === this.isForReplacing) return;
    this.isFilter = isFilter;
    this.isForReplacing = isForReplacing;
    this.find(this.query);
  }

  choose(chosenFilters: readonly FindFilter[], query = this.query): void {
    this.change({ chosenFilters });
    if (chosenFilters.length === 0) this.passingIds = undefined;
    this.find(query);
  }

  /**
   * Notes have changed. The current match stays where it is, and so do the lines that a filter shows: somebody may be
   * writing in them.
   */
  refresh(changedIds: Iterable<string>): void {
    // Some of them may have been collapsed just now.
    for (const { zibId } of this.foundTexts) this.foundIds.add(zibId);
    for (const id of changedIds) {
      this.textsByZib.delete(id);
      const isLost = () => !this.outline.notes.exists(id) || !this.isFoundIn(this.textOf(id));
      if (this.foundIds.has(id) && isLost()) this.foundIds.delete(id);
    }
    this.isWholeOld = true;
    this.showPlaces({ staysInPlace: true });
    this.countHiddenLines();
    void this.readTables().then((hasTables) => hasTables && this.showPlaces({ staysInPlace: true }));
  }

  /** Until the lines are shown as it was asked last. */
  whenDone(): Promise<unknown> {
    return this.looking;
  }

  step(by: 1 | -1): void {
    const { length } = this.places;
    if (length > 0) this.goTo((this.state.getNonReactive().currentMatch - 1 + by + length) % length);
  }

  get current(): FoundPlace | undefined {
    return this.places[this.state.getNonReactive().currentMatch - 1];
  }

  /** Behind the words of the current match, as a caret is placed. */
  get endOfCurrent(): number | undefined {
    const { current } = this;
    if (!current) return undefined;
    const items = this.wordsOf(current.zibId, current.zibId !== current.node.zibId).map((item) => {
      const own = RichTextStore.textOfItem(item);
      const text = own ?? RichTextStore.toString([item], { excludePins: true });
      return { text, isWhole: own === undefined };
    });
    const { to } = findMatches(items.map(({ text }) => text).join(""), this.query, this)[current.index] ?? {};
    if (to === undefined) return undefined;
    let [at, offset] = [0, 0];
    for (const { text, isWhole } of items) {
      if (to <= at + text.length) return offset + (isWhole ? 1 : to - at);
      at += text.length;
      offset += isWhole ? 1 : text.length;
    }
    return offset;
  }

  /** Answers whether the user was led to the current match since the last call, and not only scrolls past it. */
  takeWishToBeSeen(): boolean {
    const { isToBeSeen } = this;
    this.isToBeSeen = false;
    return isToBeSeen;
  }

  /** In all lines of the document that were found, as one step for undo. Answers nothing when the write has failed. */
  async replaceAll(replacement: string): Promise<Replaced | undefined> {
    await this.looking;
    const { query, outline } = this;
    const own = new Set(this.foundTexts.filter((found) => this.isOwn(found)).map(({ zibId }) => zibId));
    const others = new Set(this.foundTexts.map(({ zibId }) => zibId).filter((zibId) => !own.has(zibId)));
    const countIn = (ids: ReadonlySet<string>) => [...ids].reduce((sum, id) => sum + this.countReplaceable(id), 0);
    const counts = { places: countIn(own), placesElsewhere: countIn(others) };
    const zibIds = [...own].filter((zibId) => this.countReplaceable(zibId) > 0);
    const written = await outline.writes.add("replaceInDocument", () =>
      Promise.all(
        zibIds.map((zibId) =>
          replaceZibText(zibId, ({ key, value }) => ({
            key: replaceText(key, query, replacement),
            ...(value && { value: replaceText(value, query, replacement) }),
          })),
        ),
      ),
    );
    this.refresh(zibIds);
    return written && counts;
  }

  /** What a portal shows belongs to another document, and so may the rows of a table. */
  private isOwn({ node, zibId }: FoundText): boolean {
    const { rootId } = this.outline.tree;
    const isLine = zibId === node.zibId;
    return node.portalId === rootId && (isLine || !!findZib(this.outline, zibId)?.isDescendantOf(rootId));
  }

  /** What a reference says is found, but belongs to another note. A ticked box holds a word that nobody sees. */
  private countReplaceable(zibId: string): number {
    const { key, value = [] } = this.outline.texts.textOf(zibId);
    const column = value.length > 0 ? findZib(this.outline, zibId)?.getSlotThisRepresents() : undefined;
    if (columnKindOf(column?.[ZibFieldKeys.FIELD_TYPE]).content === "box") return 0;
    return replaceableMatches(key, this.query).length + replaceableMatches(value, this.query).length;
  }

  dispose(): void {
    this.searches++;
    this.query = "";
    this.passingIds = undefined;
    this.whole = undefined;
    this.stopListening();
    if (this.isFiltered) this.outline.showOnly(undefined);
  }

  private change(next: Partial<FindState>): void {
    this.state.set({ ...this.state.getNonReactive(), ...next });
  }

  private showPlaces({ staysInPlace = false } = {}): void {
    const before = staysInPlace ? this.current : undefined;
    this.places = this.findPlaces();
    this.foundTexts = this.places.filter(({ index }) => index === 0);
    const isSame = ({ node, zibId }: FoundText) => node === before?.node && zibId === before.zibId;
    const sameLine = this.places.filter(isSame);
    // The same place in the line, or the last one when the line has fewer now.
    const same = sameLine[Math.min(before?.index ?? 0, sameLine.length - 1)];
    // Not away from somebody who is writing.
    const scrolls = !staysInPlace || (!before && !this.outline.focus.node);
    this.goTo(same ? this.places.indexOf(same) : 0, scrolls);
  }

  private findPlaces(): FoundPlace[] {
    const { passingIds, outline } = this;
    if (!this.sought && !passingIds) return [];
    const placesIn = (node: EditorTreeNode, zibId: string, isCell = false): FoundPlace[] => {
      if (passingIds && !passingIds.has(zibId)) return [];
      const count = this.sought ? this.countIn(this.textOf(zibId, isCell)) : 1;
      return Array.from({ length: count }, (_, index) => ({ node, zibId, index }));
    };
    return outline.nodesAsList.flatMap((node) => {
      if (node.depth === 0 || node.nodeType === EditorNodeType.PORTAL) return [];
      if (node.nodeType !== EditorNodeType.TABLE) return placesIn(node, node.zibId);
      return (this.notesByTable.get(node.zibId) ?? []).flatMap((zibId) => placesIn(node, zibId, true));
    });
  }

  /** Answers whether there are any. */
  private async readTables(): Promise<boolean> {
    const { notes, tree } = this.outline;
    const tables = tree.nodesAsList.filter(({ nodeType }) => nodeType === EditorNodeType.TABLE);
    for (const zibId of new Set(tables.map((node) => node.zibId))) {
      const table = await getZibCollection(notes.knowledgeBaseId).findOneAsync(zibId);
      if (table)
        this.notesByTable.set(
          zibId,
          (await notesInTable(table)).map(({ _id }) => _id),
        );
    }
    return tables.length > 0;
  }

  private goTo(position: number, scrolls = true): void {
    const numMatches = this.places.length;
    this.change({ numMatches, currentMatch: numMatches > 0 ? position + 1 : 0 });
    const { current } = this;
    if (!current || !scrolls) return;
    this.outline.display?.scrollTo(current.node, current.zibId, () => this.placeOnScreen(current));
    this.isToBeSeen = true;
  }

  /** Only once its line is mounted. */
  private placeOnScreen({ index, node, zibId }: FoundPlace): DOMRect | undefined {
    const element = this.outline.display?.textElementOf(node, zibId);
    return element && rangesIn(element, this.query, this)[index]?.getBoundingClientRect();
  }

  /** In collapsed lines too: counts them, or shows them when only what was found is to be seen. */
  private async lookEverywhere(): Promise<void> {
    const search = ++this.searches;
    const isOutdated = () => search !== this.searches;
    const { chosenFilters } = this.state.getNonReactive();
    const isAsked = this.sought !== "" || chosenFilters.length > 0;
    if (!isAsked) {
      this.foundIds.clear();
      this.countHiddenLines();
      await this.showAllLines(isOutdated);
    }
    const [{ lines, filters }, hasTables] = await Promise.all([this.readWhole(), this.readTables()]);
    if (isOutdated()) return;
    if (hasTables) this.showPlaces({ staysInPlace: this.places.length > 0 });
    const passing = lines.filter((line) => passesFilters(line, chosenFilters));
    const found = passing.filter((line) => this.isFoundIn(line));
    this.change({ allFilters: filters, filters: filtersAmong(found, filters) });
    if (!isAsked) return;
    this.foundIds = new Set(found.map(({ zibId }) => zibId));
    if (chosenFilters.length > 0) {
      this.passingIds = new Set(passing.map(({ zibId }) => zibId));
      this.showPlaces({ staysInPlace: true });
    }
    if (this.isFilter) await this.showFoundLines(found, isOutdated);
    else await this.showAllLines(isOutdated);
    if (!isOutdated()) this.countHiddenLines();
  }

  private async showFoundLines(foundLines: readonly LineBelow[], isOutdated: () => boolean): Promise<void> {
    const { outline } = this;
    const needed = new Set(foundLines.flatMap(({ shownById, aboveIds }) => [shownById, ...aboveIds]));
    await getZibCollection(outline.notes.knowledgeBaseId).findManyAsync([...needed]);
    // A line that was folded a moment ago is to be so afterwards.
    await outline.writes.whenIdle();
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
    const inTables = new Set([...this.notesByTable.values()].flat());
    const isShown = (zibId: string) => inTables.has(zibId) || this.outline.tree.nodesOf(zibId).length > 0;
    const hidden = [...this.foundIds].filter((zibId) => !isShown(zibId) && !this.isNameInTable(zibId));
    this.change({ numHiddenLines: hidden.length });
  }

  /** The tag of a table and its columns stand above the rows. */
  private isNameInTable(zibId: string): boolean {
    const { notes } = this.outline;
    const parent = notes.parentOf(zibId);
    const isTable = (id: string | undefined) => id !== undefined && this.notesByTable.has(id);
    return isTable(parent) || (parent !== undefined && isTable(notes.parentOf(parent)));
  }

  private readWhole(): Promise<WholeDocument> {
    if (!this.whole || this.isWholeOld) {
      const whole = this.readIndex();
      this.whole = whole;
      // What the index does not know yet is missing among the hits. Edits wait for their turn before they are written.
      void this.outline.writes
        .whenIdle()
        .then(() => waitForSearchToFlush(this.outline.notes.knowledgeBaseId))
        .catch(() => {})
        .then(() => this.whole === whole && this.lookAgain());
    }
    return this.whole;
  }

  /** Without the index, the lines on screen are still found. */
  private async readIndex(): Promise<WholeDocument> {
    this.isWholeOld = false;
    try {
      const { notes, tree } = this.outline;
      const lines = await readLinesBelow(tree.rootId, notes.knowledgeBaseId);
      const filters = await readFilters(lines, notes.knowledgeBaseId);
      return { lines: lines.map((line) => ({ ...line, comparedText: foldForFinding(line.text) })), filters };
    } catch (error) {
      captureException(error);
      return { lines: [], filters: [] };
    }
  }

  /** What was written a moment ago was not in the index yet. */
  private lookAgain(): void {
    this.whole = this.readIndex();
    // Nobody loses the line in which they are writing.
    if (!this.isFiltered || !this.outline.focus.node) this.looking = this.lookEverywhere().catch(captureException);
  }

  private isFoundIn(text: ComparedText): boolean {
    return this.sought === "" || this.countIn(text) > 0;
  }

  /** As `findMatches` finds them, which takes longer. */
  private countIn({ comparedText, text }: ComparedText): number {
    const { sought } = this;
    let count = 0;
    for (let at = comparedText.indexOf(sought); at >= 0; at = comparedText.indexOf(sought, at + sought.length)) count++;
    return count > 0 && this.isForReplacing ? findMatches(text, this.query, this).length : count;
  }

  private textOf(zibId: string, isCell = false): ComparedText {
    let compared = this.textsByZib.get(zibId);
    if (!compared) {
      const text = RichTextStore.toString(this.wordsOf(zibId, isCell), { excludePins: true });
      this.textsByZib.set(zibId, (compared = { text, comparedText: foldForFinding(text) }));
    }
    return compared;
  }

  private wordsOf(zibId: string, isCell: boolean): RichText {
    const { texts } = this.outline;
    // The key of a value names its column.
    const isValue = isCell && findZib(this.outline, zibId)?.getSlotThisRepresentsId() !== undefined;
    return isValue ? (texts.textOf(zibId).value ?? []) : texts.richTextOf(zibId);
  }
}

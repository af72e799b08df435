import { forwardLinkTypes, LinkType } from "../graph_codes.ts";
import { grownLength, type ReplaceColumn, resizedTo } from "./typed_columns.ts";

/** What replacing a list has changed. Both are empty when the list already was as wanted. */
export interface LinkChange {
  gained: number[];
  lost: number[];
}

export const noLinkChange: LinkChange = { gained: [], lost: [] };

/** What belongs to the rows besides their columns. */
export interface RowCounts {
  lastRow: number;
  firstFree: number;
  count: number;
}

const CHAINS = 5;
const OTHER_CHAIN = 4;
/** Links into a node are chained apart by who reads them; types that nobody lists often share the last chain. */
const chainFor = new Uint8Array(256).fill(OTHER_CHAIN);
chainFor[LinkType.TAG] = 0;
chainFor[LinkType.KEY_REFERENCE] = 1;
chainFor[LinkType.VALUE_REFERENCE] = 2;
chainFor[LinkType.VALUE_TEXT_LINK] = 2;
chainFor[LinkType.PORTAL_ITEM] = 3;

/**
 * Typed links between Zib nodes, one row each, in plain columns. The rows of a source are chained in the order of their
 * lists; the rows that point at a target are chained both ways, so that untagging one of 300,000 Zibs takes no longer
 * than untagging one of three. Row 0 ends every chain.
 */
export class LinkTable {
  private source: Uint32Array<ArrayBuffer> = new Uint32Array(1);
  private target: Uint32Array<ArrayBuffer> = new Uint32Array(1);
  private type: Uint8Array<ArrayBuffer> = new Uint8Array(1);
  private nextOut: Uint32Array<ArrayBuffer> = new Uint32Array(1);
  private nextIn: Uint32Array<ArrayBuffer> = new Uint32Array(1);
  private previousIn: Uint32Array<ArrayBuffer> = new Uint32Array(1);
  /** Few links carry a number of their own. */
  private readonly data = new Map<number, number>();

  private firstOut: Uint32Array<ArrayBuffer> = new Uint32Array(1);
  private readonly firstIn: Uint32Array<ArrayBuffer>[] = Array.from({ length: CHAINS }, () => new Uint32Array(1));

  private lastRow = 0;
  /** Freed rows, chained by `nextOut`. */
  private firstFree = 0;
  count = 0;

  replaceNodeColumns(replace: ReplaceColumn): void {
    this.firstOut = replace(this.firstOut);
    for (let chain = 0; chain < CHAINS; chain++) this.firstIn[chain] = replace(this.firstIn[chain]!);
  }

  replaceRowColumns(replace: ReplaceColumn): void {
    this.source = replace(this.source);
    this.target = replace(this.target);
    this.type = replace(this.type);
    this.nextOut = replace(this.nextOut);
    this.nextIn = replace(this.nextIn);
    this.previousIn = replace(this.previousIn);
  }

  getCounts(): RowCounts {
    return { lastRow: this.lastRow, firstFree: this.firstFree, count: this.count };
  }

  /** After the columns were replaced by stored ones. `data` holds rows and their numbers in turns. */
  restore({ lastRow, firstFree, count }: RowCounts, data: Uint32Array): void {
    this.lastRow = lastRow;
    this.firstFree = firstFree;
    this.count = count;
    for (let index = 0; index < data.length; index += 2) this.data.set(data[index]!, data[index + 1]!);
  }

  /** Makes the source's list of a type hold exactly these targets, each once, in order of first occurrence. */
  replace(source: number, type: number, targets: ArrayLike<number>, data?: ArrayLike<number>): LinkChange {
    if (targets.length === 0 && this.firstOut[source] === 0) return noLinkChange;
    const before = this.rowsOf(source, type);
    if (before.length === 0 && targets.length === 0) return noLinkChange;
    if (this.hasTargets(before, targets)) {
      if (data) for (const [index, row] of before.entries()) this.setDatum(row, data[index]!);
      return noLinkChange;
    }

    const rowByTarget = new Map<number, number>();
    for (const row of before) rowByTarget.set(this.target[row]!, row);
    const change: LinkChange = { gained: [], lost: [] };
    const after = new Map<number, number>();
    for (let index = 0; index < targets.length; index++) {
      const target = targets[index]!;
      if (target === 0 || after.has(target)) continue;
      let row = rowByTarget.get(target);
      if (row === undefined) {
        row = this.addRow(source, type, target);
        change.gained.push(target);
      } else rowByTarget.delete(target);
      if (data) this.setDatum(row, data[index]!);
      after.set(target, row);
    }
    this.chainOut(source, type, after.values());
    for (const [target, row] of rowByTarget) {
      change.lost.push(target);
      this.freeRow(row);
    }
    return change;
  }

  /** Makes all links to one node point at another. */
  redirect(from: number, to: number): void {
    for (const first of this.firstIn) {
      for (let row = first[from]!; row !== 0; ) {
        const next = this.nextIn[row]!;
        this.target[row] = to;
        this.chainIn(row);
        row = next;
      }
      first[from] = 0;
    }
  }

  forEachOut(source: number, visit: (target: number, type: number, datum: number) => void): void {
    for (let row = this.firstOut[source]!; row !== 0; row = this.nextOut[row]!)
      visit(this.target[row]!, this.type[row]!, this.data.get(row) ?? 0);
  }

  forEachIn(target: number, visit: (source: number, type: number) => void): void {
    for (const first of this.firstIn)
      for (let row = first[target]!; row !== 0; row = this.nextIn[row]!) visit(this.source[row]!, this.type[row]!);
  }

  /** The targets of a forward type in the order of their list, the sources of a reverse type by number id. */
  linked(node: number, type: number): number[] {
    const forward = forwardLinkTypes[type];
    if (!forward) return this.rowsOf(node, type).map((row) => this.target[row]!);
    return this.sourcesOf(node, forward);
  }

  /** Who has a link of one of these types to the node, each once. The types must belong to one chain. */
  sourcesOf(target: number, types: readonly number[]): number[] {
    const sources: number[] = [];
    for (let row = this.firstIn[chainFor[types[0]!]!]![target]!; row !== 0; row = this.nextIn[row]!)
      if (types.includes(this.type[row]!)) sources.push(this.source[row]!);
    sources.sort((one, other) => one - other);
    return types.length > 1 ? sources.filter((source, index) => source !== sources[index - 1]) : sources;
  }

  /** The numbers that links carry, with the rows and types of the links. */
  *allData(): Iterable<[row: number, type: number, datum: number]> {
    for (const [row, datum] of this.data) yield [row, this.type[row]!, datum];
  }

  hasIncoming(target: number): boolean {
    return this.firstIn.some((first) => first[target] !== 0);
  }

  private rowsOf(source: number, type: number): number[] {
    const rows: number[] = [];
    for (let row = this.firstOut[source]!; row !== 0; row = this.nextOut[row]!)
      if (this.type[row] === type) rows.push(row);
    return rows;
  }

  private hasTargets(rows: number[], targets: ArrayLike<number>): boolean {
    return rows.length === targets.length && rows.every((row, index) => this.target[row] === targets[index]);
  }

  private setDatum(row: number, datum: number): void {
    if (datum === 0) this.data.delete(row);
    else this.data.set(row, datum);
  }

  /** Puts the rows of one type behind those of the other types. */
  private chainOut(source: number, type: number, rows: Iterable<number>): void {
    let last = 0;
    const append = (row: number) => {
      if (last === 0) this.firstOut[source] = row;
      else this.nextOut[last] = row;
      last = row;
    };
    for (let row = this.firstOut[source]!; row !== 0; row = this.nextOut[row]!)
      if (this.type[row] !== type) append(row);
    for (const row of rows) append(row);
    append(0);
  }

  private addRow(source: number, type: number, target: number): number {
    let row = this.firstFree;
    if (row !== 0) this.firstFree = this.nextOut[row]!;
    else {
      row = ++this.lastRow;
      const length = grownLength(this.type.length, row);
      if (length !== this.type.length) this.replaceRowColumns(resizedTo(length));
    }
    this.source[row] = source;
    this.target[row] = target;
    this.type[row] = type;
    this.chainIn(row);
    this.count++;
    return row;
  }

  private chainIn(row: number): void {
    const first = this.firstIn[chainFor[this.type[row]!]!]!;
    const target = this.target[row]!;
    const next = first[target]!;
    this.nextIn[row] = next;
    this.previousIn[row] = 0;
    if (next !== 0) this.previousIn[next] = row;
    first[target] = row;
  }

  private freeRow(row: number): void {
    const next = this.nextIn[row]!;
    const previous = this.previousIn[row]!;
    if (next !== 0) this.previousIn[next] = previous;
    if (previous !== 0) this.nextIn[previous] = next;
    else this.firstIn[chainFor[this.type[row]!]!]![this.target[row]!] = next;
    this.data.delete(row);
    this.type[row] = 0;
    this.nextOut[row] = this.firstFree;
    this.firstFree = row;
    this.count--;
  }
}

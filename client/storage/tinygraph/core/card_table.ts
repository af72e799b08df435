/*
 * Keeps cards as parallel columns indexed by card id, and links the cards of a Zib into a chain
 * that starts in `firstOfZib` and ends at 0. `setZib` is what moves a card between chains;
 * `redirect` goes through it, while `write` fills the remaining columns. Ids have to be reserved
 * first, because a typed array silently drops a write past its end.
 */
import { CardFlag } from "../graph_codes.ts";
import { NodeIds } from "./node_ids.ts";
import { type ReplaceColumn, resizedTo } from "./typed_columns.ts";

/** What the graph keeps of a card. Times are in seconds where they do not say otherwise, 0 for none. */
export interface CardNode {
  zib: number;
  /** Bits of `CardFlag`. */
  flags: number;
  /** An index into `masteryLevels`. */
  mastery: number;
  nextTime: number;
  staleTime: number;
  lastRepetitionTime: number;
  createdMinutes: number;
}

export const noCard: CardNode = {
  zib: 0,
  flags: 0,
  mastery: 0,
  nextTime: 0,
  staleTime: 0,
  lastRepetitionTime: 0,
  createdMinutes: 0,
};

export class CardTable {
  readonly ids = new NodeIds();
  zib: Uint32Array<ArrayBuffer> = new Uint32Array(1);
  flags: Uint8Array<ArrayBuffer> = new Uint8Array(1);
  mastery: Uint8Array<ArrayBuffer> = new Uint8Array(1);
  nextTime: Uint32Array<ArrayBuffer> = new Uint32Array(1);
  staleTime: Uint32Array<ArrayBuffer> = new Uint32Array(1);
  lastRepetitionTime: Uint32Array<ArrayBuffer> = new Uint32Array(1);
  createdMinutes: Uint32Array<ArrayBuffer> = new Uint32Array(1);
  /** The cards of a Zib are chained. They are few, so one way is enough. */
  private nextOfZib: Uint32Array<ArrayBuffer> = new Uint32Array(1);
  /**
   * Indexed by Zib, not by card, so it grows through `replaceZibColumns` and not with `reserve`.
   */
  private firstOfZib: Uint32Array<ArrayBuffer> = new Uint32Array(1);

  reserve(id: number): void {
    const length = this.ids.reserve(id);
    if (length !== undefined) this.replaceColumns(resizedTo(length));
  }

  replaceColumns(replace: ReplaceColumn): void {
    this.zib = replace(this.zib);
    this.flags = replace(this.flags);
    this.mastery = replace(this.mastery);
    this.nextTime = replace(this.nextTime);
    this.staleTime = replace(this.staleTime);
    this.lastRepetitionTime = replace(this.lastRepetitionTime);
    this.createdMinutes = replace(this.createdMinutes);
    this.nextOfZib = replace(this.nextOfZib);
  }

  replaceZibColumns(replace: ReplaceColumn): void {
    this.firstOfZib = replace(this.firstOfZib);
  }

  /** 0 takes the card from its Zib. */
  setZib(card: number, zib: number): void {
    // The old chain has to be left first, as `unchain` still reads the card's old successor. The
    // card then becomes the new head: with 5 first in Zib 7, `setZib(3, 7)` gives the chain 3, 5.
    const before = this.zib[card]!;
    if (before === zib) return;
    if (before !== 0) this.unchain(card, before);
    this.zib[card] = zib;
    this.nextOfZib[card] = zib === 0 ? 0 : this.firstOfZib[zib]!;
    if (zib !== 0) this.firstOfZib[zib] = card;
  }

  /** Gives all cards of one Zib to another. */
  redirect(from: number, to: number): void {
    // Moving the head makes its successor the head, so reading the head again empties the chain.
    // The two Zibs must differ, or `setZib` returns early and the loop never ends.
    for (let card = this.firstOfZib[from]!; card !== 0; card = this.firstOfZib[from]!) this.setZib(card, to);
  }

  write(card: number, node: Omit<CardNode, "zib">): void {
    this.flags[card] = node.flags;
    this.mastery[card] = node.mastery;
    this.nextTime[card] = node.nextTime;
    this.staleTime[card] = node.staleTime;
    this.lastRepetitionTime[card] = node.lastRepetitionTime;
    this.createdMinutes[card] = node.createdMinutes;
  }

  hasCards(zib: number): boolean {
    // Counts cards that are not present too, unlike `ofZib`. A Zib past the end of the column has
    // none.
    return (this.firstOfZib[zib] ?? 0) !== 0;
  }

  /** The present cards of a Zib, by number id. */
  ofZib(zib: number): number[] {
    const cards: number[] = [];
    for (let card = this.firstOfZib[zib] ?? 0; card !== 0; card = this.nextOfZib[card]!)
      if (this.ids.isPresent(card)) cards.push(card);
    return cards.sort((one, other) => one - other);
  }

  has(card: number, flag: number): boolean {
    return (this.flags[card]! & flag) !== 0;
  }

  isActive(card: number): boolean {
    return this.has(card, CardFlag.ACTIVE);
  }

  private unchain(card: number, zib: number): void {
    const { firstOfZib, nextOfZib } = this;
    let previous = 0;
    // The card must be in this chain: there are no back links, so the walk from the head stops
    // only on meeting it.
    for (let other = firstOfZib[zib]!; other !== card; other = nextOfZib[other]!) previous = other;
    if (previous === 0) firstOfZib[zib] = nextOfZib[card]!;
    else nextOfZib[previous] = nextOfZib[card]!;
  }
}

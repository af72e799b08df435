import { LinkType } from "../graph_codes.ts";
import { type CardNode, CardTable } from "./card_table.ts";
import { Forest } from "./forest.ts";
import { type LinkChange, LinkTable, noLinkChange } from "./link_table.ts";
import { NodeIds, NodeStatus } from "./node_ids.ts";
import { Preorder } from "./preorder.ts";
import { Texts } from "./texts.ts";
import { type ReplaceColumn, resizedTo } from "./typed_columns.ts";
import { type KindTest, plainKind, type ZibKind, ZibKinds } from "./zib_kinds.ts";

/** What the graph keeps of a Zib apart from its links. Times are in minutes since 1970, 0 for none. */
export interface ZibAttributes {
  kind: ZibKind;
  orderKey: string | undefined;
  createdMinutes: number;
  updatedMinutes: number;
}

const MAX_CHANGED_ALONE = 1000;
const farReachingTypes: ReadonlySet<number> = new Set([
  LinkType.TAG,
  LinkType.SOURCE,
  LinkType.PORTAL_ITEM,
  LinkType.PORTAL_ENTRY,
]);

/**
 * The notes and cards of one knowledge base as numbers in plain columns: no object for a node or a link. It knows no
 * string ids, no documents and no page. Ids come from outside and must be within `reserveZib` and `reserveCard`.
 */
export class Graph {
  readonly zibs = new NodeIds();
  readonly cards = new CardTable();
  readonly texts = new Texts();
  readonly kinds = new ZibKinds();
  readonly links = new LinkTable();
  readonly forest = new Forest(this.zibs, this.texts);
  readonly preorder = new Preorder(this.forest, this.zibs);
  /** The number of each Zib's kind. */
  kindOf: Uint32Array<ArrayBuffer> = new Uint32Array(1);
  createdMinutes: Uint32Array<ArrayBuffer> = new Uint32Array(1);
  updatedMinutes: Uint32Array<ArrayBuffer> = new Uint32Array(1);
  /** Rises with every change: answers that were kept for an older version are worthless. */
  version = 0;
  /** Rises when a card changes, or the place or presence of a Zib with cards. */
  cardVersion = 0;
  /** Rises with changes that may concern many Zibs: moved subtrees, tags, sources, what portals show. */
  structureVersion = 0;
  /** Zibs that have changed by themselves, in kind, presence, references or place. `KeptDecks` looks at them and empties it. */
  readonly changedAlone = new Set<number>();

  reserveZib(id: number): void {
    const length = this.zibs.reserve(id);
    if (length !== undefined) this.replaceZibColumns(resizedTo(length));
  }

  /** The columns that have an entry for each Zib, apart from the statuses. */
  replaceZibColumns(replace: ReplaceColumn): void {
    this.kindOf = replace(this.kindOf);
    this.createdMinutes = replace(this.createdMinutes);
    this.updatedMinutes = replace(this.updatedMinutes);
    this.forest.replaceColumns(replace);
    this.links.replaceNodeColumns(replace);
    this.cards.replaceZibColumns(replace);
  }

  reserveCard(id: number): void {
    this.cards.reserve(id);
  }

  setZibStatus(id: number, status: NodeStatus): void {
    if (this.zibs.status[id] === status) return;
    this.zibChanged(id);
    if (this.cards.hasCards(id)) this.cardVersion++;
    this.zibs.set(id, status);
    this.forest.statusChanged(id);
  }

  setCardStatus(id: number, status: NodeStatus): void {
    if (this.cards.ids.status[id] === status) return;
    this.cardsChanged();
    this.cards.ids.set(id, status);
  }

  setZibAttributes(id: number, attributes: ZibAttributes): void {
    this.version++;
    const kind = this.kinds.numberOf(attributes.kind);
    if (kind !== this.kindOf[id]) this.zibChanged(id);
    this.kindOf[id] = kind;
    this.createdMinutes[id] = attributes.createdMinutes;
    this.updatedMinutes[id] = attributes.updatedMinutes;
    this.forest.setOrderKey(id, attributes.orderKey);
  }

  /** Replaces the links of one forward type. Gained and lost targets are told apart; both are empty if nothing changed. */
  setLinks(source: number, type: number, targets: ArrayLike<number>, data?: ArrayLike<number>): LinkChange {
    if (type === LinkType.PARENT) return this.setParent(source, targets[0] ?? 0);
    const change = this.links.replace(source, type, targets, data);
    if (change.gained.length > 0 || change.lost.length > 0 || data?.length) {
      if (farReachingTypes.has(type)) this.structureChanged();
      else this.zibChanged(source);
    }
    return change;
  }

  /** Takes away everything that the Zib's document gave the graph. What others know of it stays. */
  clearZib(id: number): { type: number; lost: number[] }[] {
    const types = this.linkTypesOf(id);
    this.setZibAttributes(id, { kind: plainKind, orderKey: undefined, createdMinutes: 0, updatedMinutes: 0 });
    return types.map((type) => ({ type, lost: this.setLinks(id, type, []).lost }));
  }

  /** The forward types of the links that the Zib has. */
  linkTypesOf(id: number): number[] {
    const types: number[] = this.forest.parent[id] === 0 ? [] : [LinkType.PARENT];
    this.links.forEachOut(id, (_, type) => {
      if (!types.includes(type)) types.push(type);
    });
    return types;
  }

  /** Answers the Zib that the card belonged to before, 0 for none. */
  setCard(id: number, node: CardNode): number {
    const before = this.cards.zib[id]!;
    this.cardsChanged();
    this.cards.setZib(id, node.zib);
    this.cards.write(id, node);
    return before;
  }

  /** Makes everything that points at one Zib point at another. */
  redirect(from: number, to: number): void {
    this.structureChanged();
    this.cardsChanged();
    this.links.redirect(from, to);
    for (let child = this.forest.firstChild[from]!; child !== 0; child = this.forest.firstChild[from]!)
      this.setParent(child, to);
    this.cards.redirect(from, to);
  }

  /** Whether a node that is not present may give its id away: nobody names it. */
  canTurnZibIntoHole(id: number): boolean {
    return (
      this.zibs.status[id] === NodeStatus.MISSING &&
      !this.links.hasIncoming(id) &&
      !this.forest.hasChildren(id) &&
      !this.cards.hasCards(id)
    );
  }

  kind(id: number): ZibKind {
    return this.kinds.kinds[this.kindOf[id] ?? 0]!;
  }

  /** The present Zibs of the kinds that pass the test, by number id. */
  zibsOfKind(test: KindTest): number[] {
    const selected = this.kinds.select(test);
    const zibs: number[] = [];
    for (let id = 1; id <= this.zibs.last; id++)
      if (selected[this.kindOf[id]!] === 1 && this.zibs.isPresent(id)) zibs.push(id);
    return zibs;
  }

  /** The present Zibs at the other end of the links of a type, forward or reverse. */
  linkedZibs(id: number, type: number): number[] {
    if (!(id > 0 && id <= this.zibs.last)) return [];
    if (type === LinkType.CHILDREN) return this.forest.unorderedChildren(id);
    const linked = type === LinkType.PARENT ? [this.forest.parent[id]!] : this.links.linked(id, type);
    return linked.filter((zib) => this.zibs.isPresent(zib));
  }

  /** The memory of all columns. */
  byteLength(): number {
    const tables = [this, this.zibs, this.cards, this.cards.ids, this.links, this.forest, this.preorder];
    const columns = tables.flatMap((table) => Object.values(table).flat()).filter((value) => ArrayBuffer.isView(value));
    return columns.reduce((sum, column) => sum + column.byteLength, 0);
  }

  private structureChanged(): void {
    this.version++;
    this.structureVersion++;
    this.changedAlone.clear();
  }

  private zibChanged(id: number): void {
    this.version++;
    // So many are not worth looking at one by one.
    if (this.changedAlone.size < MAX_CHANGED_ALONE) this.changedAlone.add(id);
    else this.structureChanged();
  }

  private cardsChanged(): void {
    this.version++;
    this.cardVersion++;
  }

  private setParent(zib: number, parent: number): LinkChange {
    const before = this.forest.parent[zib]!;
    if (before === parent) return noLinkChange;
    this.forest.setParent(zib, parent);
    this.preorder.parentChanged(zib);
    if (this.forest.hasChildren(zib)) this.structureChanged();
    for (const changed of [zib, before]) if (changed !== 0) this.zibChanged(changed);
    if (this.cards.hasCards(zib)) this.cardVersion++;
    return { gained: parent === 0 ? [] : [parent], lost: before === 0 ? [] : [before] };
  }
}

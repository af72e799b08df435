/*
 * Implements the notes port on plain maps, for tests of outlines. One map holds the notes by id,
 * another the ordered child ids of each parent; parentId and orderKey on a note repeat that
 * position, so place changes them together with the lists. Writes such as move and remove first
 * wait for the optional delay, then change the maps and tell the listeners, which leaves a gap in
 * which other edits can come. Many port methods do nothing or give a fixed answer. fromOutline and
 * outlineBelow turn text into notes and back, so a test can state both ends as outlines.
 */
import { keyBetween } from "#client/model/order_keys.ts";
import type { RichText } from "#client/records/rich_text.ts";
import type { LineKind } from "../../clipboard/line_kind.ts";
import { richTextOfLine } from "../../line/line_text.ts";
import type { LineText } from "../../line/needs.ts";
import { EditorNodeType } from "../tree/editor_tree_node.ts";
import {
  type BacklinkCounts,
  type DraftOptions,
  indexBehind,
  type LineFormat,
  type LineLook,
  type NoteChange,
  type NotesPort,
  type Place,
} from "./notes_port.ts";
import { lookOfKind } from "./zib_look.ts";

/**
 * A draft has no parent, an empty orderKey and no entry in a child list until create places it.
 * The presence of portalItems is what makes a note a portal, even when the list is empty.
 */
interface Note {
  id: string;
  parentId: string | undefined;
  orderKey: string;
  text: LineText;
  look: Partial<LineLook>;
  /** For a portal: what it lists, in order. */
  portalItems?: string[];
  /** Where it is collapsed. */
  collapsedIn: Set<string>;
}

/**
 * delay is called anew for each wait, so writes can take different times and overtake one another.
 * Without it no timer is used.
 */
interface MemoryNotesOptions {
  /** How long writes take, so that races show. */
  delay?(): number;
}

/** Notes that live in memory only, for tests. */
export class MemoryNotes implements NotesPort {
  readonly knowledgeBaseId = "memory";
  private readonly notes = new Map<string, Note>();
  /** In order. */
  private readonly childIds = new Map<string, string[]>();
  private readonly listeners = new Set<(change: NoteChange) => void>();
  /**
   * Counts the bodies running inside write(). isFromElsewhere and settled both depend on it.
   */
  private openWrites = 0;
  /**
   * Shared by drafts and portals, so a draft "new1" may be followed by "portal2".
   */
  private lastId = 0;

  constructor(private readonly options: MemoryNotesOptions = {}) {}

  /** Notes written as their texts by indentation. The text of a note is its id too. "p = a b" is a portal to a and b. */
  static fromOutline(outline: string, options?: MemoryNotesOptions): MemoryNotes {
    const notes = new MemoryNotes(options);
    const path: { id: string; indent: number }[] = [];
    for (const line of outline.split("\n").filter((text) => text.trim())) {
      const indent = line.search(/\S/);
      // path holds the lines that may still get children. For "a", "  b", "c", the line b finds a
      // on it and goes below it; c has indent 0, pops both and goes to the top level.
      while (path.length > 0 && path.at(-1)!.indent >= indent) path.pop();
      // Since the text serves as the id, texts in one outline must differ. For "p = a b" the id is
      // "p" and the items are a and b.
      const [id, items] = line.trim().split(" = ");
      notes.add(id, path.at(-1)?.id, [id], items?.split(" "));
      path.push({ id, indent });
    }
    return notes;
  }

  /**
   * Appends behind the last sibling at once, without waiting and without telling listeners, so it
   * suits setting up. The order key only has a lower limit here, or none for a first child.
   */
  add(id: string, parentId: string | undefined, key: RichText, portalItems?: string[]): Note {
    const siblings = this.childrenOf(parentId);
    const orderKey = keyBetween(this.notes.get(siblings.at(-1) ?? "")?.orderKey, null);
    const note: Note = { id, parentId, orderKey, text: { key }, look: {}, portalItems, collapsedIn: new Set() };
    this.notes.set(id, note);
    siblings.push(id);
    return note;
  }

  /**
   * An unknown id changes nothing and tells nobody, so a delayed write may arrive after its note
   * was removed.
   */
  change(id: string, change: (note: Note) => void, told: Omit<NoteChange, "zibId">): void {
    const note = this.notes.get(id);
    if (!note) return;
    change(note);
    this.tell({ zibId: id, ...told });
  }

  async load(): Promise<void> {}

  async loadLines(): Promise<string[]> {
    return [];
  }

  exists(id: string): boolean {
    return this.notes.has(id);
  }

  typeOf(id: string): EditorNodeType {
    return this.isPortal(id) ? EditorNodeType.PORTAL : EditorNodeType.ZIB;
  }

  private isPortal(id: string): boolean {
    return this.notes.get(id)?.portalItems !== undefined;
  }

  text(id: string): LineText {
    return this.notes.get(id)?.text ?? { key: [] };
  }

  /**
   * hasChildren and isCollapsed come last, so they win over anything stored in look. Collapsing is
   * kept per portal: the same line can be open in one and collapsed in another.
   */
  look(id: string, portalId: string): LineLook {
    const note = this.notes.get(id);
    const isCollapsed = note?.collapsedIn.has(portalId) ?? false;
    return { ...note?.look, hasChildren: this.childrenOf(id).length > 0, isCollapsed };
  }

  format(id: string): Partial<LineLook> {
    return this.notes.get(id)?.look ?? {};
  }

  settings() {
    return {};
  }

  isFolded(): undefined {}

  /**
   * A collapsed line without children does not count as closed.
   */
  isClosed(id: string, portalId: string): boolean {
    const { hasChildren, isCollapsed } = this.look(id, portalId);
    return hasChildren && isCollapsed;
  }

  isNumbered(id: string): boolean {
    return this.notes.get(id)?.look.isListItem === true;
  }

  isCode(id: string): boolean {
    return this.notes.get(id)?.look.isCode === true;
  }

  /**
   * Texts of the lines above, the outermost first and without the line itself: for c below b below
   * a it gives ["a", "b"].
   */
  pathTo(id: string): string[] {
    const parentId = this.parentOf(id);
    return parentId ? [...this.pathTo(parentId), plainTextOf(this, parentId)] : [];
  }

  /**
   * A portal lists its items only when it is itself the portal asked about; inside another one it
   * shows none. Items whose notes were removed are filtered out here, as remove leaves portalItems
   * alone. Other lines return a copy, because the stored list is changed in place.
   */
  shownChildren(id: string, portalId: string): readonly string[] {
    const note = this.notes.get(id);
    if (note?.portalItems) return id === portalId ? note.portalItems.filter((item) => this.exists(item)) : [];
    return note?.collapsedIn.has(portalId) ? [] : [...this.childrenOf(id)];
  }

  allChildren(id: string) {
    return { zibIds: [...this.childrenOf(id)], areAll: true };
  }

  isReferredTo(): boolean {
    return false;
  }

  allListed(id: string) {
    return this.isPortal(id) ? { zibIds: this.shownChildren(id, id), areAll: true } : this.allChildren(id);
  }

  rowsOfTable(): undefined {}

  async loadAllBelow(): Promise<void> {}

  showOnly(): void {}

  parentOf(id: string): string | undefined {
    return this.notes.get(id)?.parentId;
  }

  /**
   * Compares order keys strictly between the two neighbours. A missing neighbour leaves its side
   * open through "" or "~", which relies on keys sorting between them. If a given neighbour has
   * gone to another parent, its key is undefined and the answer is false.
   */
  isInPlace(id: string, place: Place, beforeId: string | undefined): boolean {
    const note = this.notes.get(id);
    if (!note || note.parentId !== place.parentId) return false;
    const keyOf = (siblingId: string) => {
      const sibling = this.notes.get(siblingId);
      return sibling?.parentId === place.parentId ? sibling.orderKey : undefined;
    };
    const low = place.afterId === undefined ? "" : keyOf(place.afterId);
    const high = beforeId === undefined ? "~" : keyOf(beforeId);
    return low !== undefined && high !== undefined && low < note.orderKey && note.orderKey < high;
  }

  async countReferences(): Promise<BacklinkCounts> {
    return { references: 0, tagged: 0, documents: 0 };
  }

  dependOnReferences(): void {}

  async findDuplicates(): Promise<undefined> {}

  canMerge(): boolean {
    return true;
  }

  isEmptyApartFromText(id: string): boolean {
    return this.childrenOf(id).length === 0 && !this.isPortal(id);
  }

  onChange(listener: (change: NoteChange) => void): () => void {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }

  /**
   * Changes told while a write() body is open count as the outline's own. A test that calls change
   * or move directly, outside write(), plays the part of another device.
   */
  isFromElsewhere(): boolean {
    return this.openWrites === 0;
  }

  async settled(): Promise<void> {
    while (this.openWrites > 0) await this.wait();
  }

  keepWhatIsWritten(): void {}

  /**
   * The count rises before the first wait, so the write is visible to settled immediately. It
   * falls in finally, since a body that throws would otherwise keep settled waiting forever.
   */
  async write<T>(_name: string, body: () => Promise<T>): Promise<T> {
    this.openWrites++;
    try {
      await this.wait();
      return await body();
    } finally {
      this.openWrites--;
    }
  }

  /**
   * Returns the id synchronously, so the line can be shown and typed in before create stores its
   * place.
   */
  draft(text: LineText, { like, isCardItem, kind }: DraftOptions = {}): string {
    const id = `new${++this.lastId}`;
    const { todo, isListItem, hasNoBullet } = this.notes.get(like ?? "")?.look ?? {};
    // A kind takes precedence over the line to be like. From that line a to-do is taken over as
    // open even if it was done, and a line without a to-do gives none. isCardItem comes from the
    // options alone.
    const look = kind ? lookOfKind(kind) : { todo: todo && ("open" as const), isListItem, hasNoBullet, isCardItem };
    this.notes.set(id, { id, parentId: undefined, orderKey: "", text, look, collapsedIn: new Set() });
    return id;
  }

  async create(id: string, place: Place): Promise<void> {
    await this.wait();
    this.place([id], place);
    this.tell({ zibId: id, text: true, place: true });
  }

  async makeRoom(): Promise<[]> {
    return [];
  }

  keepImages(): void {}

  async findNamed(): Promise<void> {}

  async settle(text: LineText): Promise<LineText> {
    return text;
  }

  async writeText(id: string, text: LineText): Promise<void> {
    await this.wait();
    this.change(id, (note) => Object.assign(note, { text }), { text: true });
  }

  async move(ids: readonly string[], _from: { portalId: string }, to: Place): Promise<void> {
    await this.wait();
    this.place(ids, to);
    // Listeners are told only after all lines stand in their new places, so none of them sees a
    // half-finished move.
    for (const zibId of ids) this.tell({ zibId, place: true });
    const { parentId, portalId } = to;
    // A closed line opens for what is moved below it, also when it had lost all its lines before.
    if (parentId && this.look(parentId, portalId).isCollapsed)
      this.change(parentId, ({ collapsedIn: places }) => places.delete(portalId), { shown: true, look: true });
  }

  async questionBeforeRemoval(): Promise<undefined> {}

  /**
   * Only the listing shrinks; the notes themselves stay where they are stored.
   */
  async removeFromPortal(ids: readonly string[], portalId: string): Promise<void> {
    const change = (portal: Note) => {
      portal.portalItems = portal.portalItems?.filter((id) => !ids.includes(id));
    };
    this.change(portalId, change, { shown: true });
  }

  /**
   * Works from the bottom up: the lines below go before their parent, each with its own event.
   * Every level waits again, so with a delay a deep branch disappears in steps.
   */
  async remove(ids: readonly string[]): Promise<void> {
    await this.wait();
    for (const zibId of ids) {
      // Copied because takeOut splices the very list that is being walked.
      await this.remove([...this.childrenOf(zibId)]);
      this.takeOut(zibId);
      this.notes.delete(zibId);
      this.tell({ zibId, removed: true });
    }
  }

  async merge(id: string, intoId: string): Promise<[]> {
    const at = this.childrenOf(intoId).indexOf(id);
    // If the merged line is a child of the target, its children take its place: with [x, id, y]
    // and p, q below id, they go behind x and the result is [x, p, q, y]. Otherwise they go behind
    // the target's last child.
    const afterId = at < 0 ? this.childrenOf(intoId).at(-1) : this.childrenOf(intoId)[at - 1];
    // Must finish before the removal, which would delete these children along with their parent.
    await this.move([...this.childrenOf(id)], { portalId: id }, { portalId: intoId, parentId: intoId, afterId });
    await this.remove([id]);
    return [];
  }

  async leadReferences(): Promise<void> {}

  async moveCards(): Promise<void> {}

  async renameClozes(): Promise<void> {}

  async setCollapsed(ids: readonly string[], portalId: string, isCollapsed: boolean): Promise<void> {
    await this.wait();
    for (const id of ids) {
      // Affects this one portal; the state of the line in others is kept.
      const change = ({ collapsedIn: places }: Note) => (isCollapsed ? places.add(portalId) : places.delete(portalId));
      this.change(id, change, { shown: true, look: true });
    }
  }

  async takeSection(): Promise<void> {}

  /**
   * Goes down line by line and waits for each, so a parent is open before its children are.
   */
  async expandAll(id: string, portalId: string): Promise<void> {
    await this.setCollapsed([id], portalId, false);
    for (const child of this.childrenOf(id)) await this.expandAll(child, portalId);
  }

  async tag(ids: readonly string[], tagId: string): Promise<void> {
    // One array serves all given lines and replaces their earlier tags. applyKind adds to tags by
    // building a new array, so lines that share this one do not affect each other.
    const tags = [{ id: tagId, name: plainTextOf(this, tagId) }];
    for (const id of ids) this.change(id, ({ look }) => Object.assign(look, { tags }), { look: true });
  }

  async addPortal(id: string, afterId: string): Promise<string> {
    return this.add(`portal${++this.lastId}`, this.parentOf(afterId), [], [id]).id;
  }

  async showInPortalAt(ids: readonly string[], place: Place): Promise<void> {
    // add first puts the new portal at the top level; create then takes it out of there, sets it
    // in its place and tells the listeners.
    await this.create(this.add(`portal${++this.lastId}`, undefined, [], [...ids]).id, place);
  }

  async removeFormat(ids: readonly string[], format: LineFormat): Promise<void> {
    await this.wait();
    for (const id of ids) this.change(id, ({ look }) => delete look[format], { look: true });
  }

  async showBullet(id: string): Promise<void> {
    await this.wait();
    this.change(id, ({ look }) => delete look.hasNoBullet, { look: true });
  }

  async applyKind(id: string, { tags = [] }: LineKind): Promise<void> {
    await this.wait();
    const added = tags.map(({ name }) => ({ id: name, name }));
    this.change(id, ({ look }) => Object.assign(look, { tags: [...(look.tags ?? []), ...added] }), { look: true });
  }

  async markAsCard(id: string, delimiter: string): Promise<void> {
    await this.wait();
    // Only "::" makes a concept. Any other delimiter stores false, which also undoes an earlier
    // concept.
    this.change(id, ({ look }) => Object.assign(look, { isConcept: delimiter === "::" }), { look: true });
  }

  async removeColumn(): Promise<void> {}

  async setColumnWidths(): Promise<void> {}

  async toggleTodo(id: string): Promise<void> {
    await this.wait();
    // Anything but "done" becomes "done", so a line that was no to-do turns into a finished one.
    this.change(id, ({ look }) => Object.assign(look, { todo: look.todo === "done" ? "open" : "done" }), {
      look: true,
    });
  }

  isFolder(): boolean {
    return false;
  }

  isHeldAsOption(): boolean {
    return false;
  }

  indentedBelowPortal(): void {}
  answersOutdented(): void {}
  lineIndented(): void {}
  async documentEdited(): Promise<void> {}
  async undo(): Promise<void> {}
  async redo(): Promise<void> {}

  /**
   * Returns the stored list itself, created on first use, so that callers can push and splice it.
   * Whoever changes the notes while walking it needs a copy. Lines without a parent share the key
   * "".
   */
  private childrenOf(id: string | undefined): string[] {
    let children = this.childIds.get(id ?? "");
    if (!children) this.childIds.set(id ?? "", (children = []));
    return children;
  }

  /** What was removed meanwhile stays away, and nothing comes to stand below itself. */
  private place(given: readonly string[], to: Place): void {
    const { parentId, isLast } = to;
    const path = new Set<string>();
    // Collects the target parent and everything above it. Moving a below its own child b gives the
    // path b, a, so a is left out of the move.
    for (let above: string | undefined = parentId; above; above = this.parentOf(above)) path.add(above);
    const ids = given.filter((id) => this.exists(id) && !path.has(id));
    // Taken out before the index is looked up, or a move among the same siblings would count the
    // line itself: a moved behind c in [a, b, c] finds c at 1 in [b, c] and goes in at 2.
    for (const id of ids) this.takeOut(id);
    const siblings = this.childrenOf(parentId);
    let at = isLast ? siblings.length : indexBehind(to, (id) => siblings.indexOf(id));
    for (const id of ids) {
      const keyAt = (index: number) => this.notes.get(siblings[index] ?? "")?.orderKey;
      // at grows with each line, so the next one gets its key between the line just placed and the
      // same follower. At either end the neighbour is undefined, which leaves that side open.
      Object.assign(this.notes.get(id)!, { parentId, orderKey: keyBetween(keyAt(at - 1), keyAt(at)) });
      siblings.splice(at++, 0, id);
    }
  }

  private takeOut(id: string): void {
    const siblings = this.childrenOf(this.parentOf(id));
    const at = siblings.indexOf(id);
    // A draft is in no list and gives -1. Without the check, splice(-1, 1) would drop the last
    // line of the top level.
    if (at >= 0) siblings.splice(at, 1);
  }

  private tell(change: NoteChange): void {
    for (const listener of this.listeners) listener(change);
  }

  private async wait(): Promise<void> {
    const { delay } = this.options;
    if (delay) await new Promise((resolve) => setTimeout(resolve, delay()));
  }
}

/** What stands below a note there, written as an outline: for comparing. */
export function outlineBelow(notes: NotesPort, id: string, portalId = id, indent = ""): string {
  // Passes the same portalId all the way down, so lines collapsed in that portal hide what is
  // below them in the result too. Each level adds two spaces, the form fromOutline reads.
  return notes
    .shownChildren(id, portalId)
    .map((child) => `${indent}${plainTextOf(notes, child)}\n${outlineBelow(notes, child, portalId, `${indent}  `)}`)
    .join("");
}

/**
 * Items that are not plain strings, such as references, each become one arrow.
 */
function plainTextOf(notes: NotesPort, id: string): string {
  return richTextOfLine(notes.text(id))
    .map((item) => (typeof item === "string" ? item : "→"))
    .join("");
}

/*
 * Connects outlines to the stored zibs of a knowledge base: questions are answered at once from
 * what has been loaded, and edits are carried out on the collection. A new line exists first as a
 * draft, which answers for its id until `create` has stored it, so outlines can show and edit it
 * meanwhile. `load` has to come first, because most other reads look only at what is in memory and
 * treat an unknown id as empty. Changes in the store, texts rewritten from outside and looks that
 * were completed late all reach outlines through `onChange`.
 */
import { fractionalPositionsForInsert } from "#client/model/order_keys.ts";
import { removeZibs } from "#client/model/removal/removal.ts";
import { inSlices } from "#client/model/time_slices.ts";
import { undoHistory } from "#client/model/undo/undo_history.ts";
import { createChildZib, createZib, WITH_NEW_ID } from "#client/model/zib/new_zib.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import type { PortalView, ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { X_NUMBER_ID } from "#client/records/document_fields.ts";
import { RemoveReason } from "#client/records/remove_reason.ts";
import { ZibType } from "#client/records/stored_codes.ts";
import { type ZibDocument, ZibFieldKeys } from "#client/records/zib_fields.ts";
import { currentTimeMs } from "#client/runtime/app_clock.ts";
import { EventHub } from "#client/runtime/event_hub.ts";
import { generateId } from "#client/storage/ids/document_id.ts";
import { resolveKnowledgeBaseId } from "#client/storage/ids/knowledge_base_id.ts";
import { waitUntilFinishedAllWriteGuarantees, writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { provide } from "#libs/shared/service.ts";
import { hasUnsettledParts, namesIn, webImagesIn } from "../clipboard/unsettled_text.ts";
import { type LineText, lineTexts } from "../line/needs.ts";
import { countBacklinks } from "./badges/line_backlinks.ts";
import { EditorNodeType } from "./editor_tree_node.ts";
import { LineFilter, lineFilters } from "./filtered_lines.ts";
import type { DraftOptions, KeptPlace, LineLook, NoteChange, NotesPort, Place } from "./notes_port.ts";
import { changesOfPath, lookOfKind, lookOfZib } from "./zib_look.ts";

/**
 * A line that is shown before it is stored. It keeps the options it was made with, because
 * `createFromDraft` needs them again for the stored line.
 */
interface Draft extends DraftOptions {
  /**
   * Not fixed: `writeText` replaces it while the line waits, and `createFromDraft` once pasted
   * parts are settled.
   */
  text: LineText;
  /** Resolves when it is stored. */
  created: Promise<void>;
  /**
   * Takes the promise of the creation itself, so `created` resolves or fails together with it.
   */
  settle(result: Promise<void>): void;
}

const { Columns, List, MultiLineCard, SingleColumn, Todo } = BuiltInPowerupCode;
const { DOC_UPDATED, DRAWING, KEY, LEGACY_NO_BULLET, PARENT, PARENT_FRACTIONAL_INDEX, VALUE } = ZibFieldKeys;

/**
 * One instance for each resolved id. Drafts live in the instance, so a second one for the same
 * knowledge base would not know the lines just made in the first.
 */
const notesByKnowledgeBase = new Map<string, ZibNotes>();

/** The same for every outline: a line that was just made in one of them is there for all. */
export function getZibNotes(knowledgeBaseId: string): ZibNotes {
  // Resolved before the lookup, so that ids which mean the same knowledge base share an entry.
  const id = resolveKnowledgeBaseId(knowledgeBaseId);
  let notes = notesByKnowledgeBase.get(id);
  if (!notes) notesByKnowledgeBase.set(id, (notes = new ZibNotes(id)));
  return notes;
}

/** Fills the slot through which lines read and write their texts. */
export function provideLineTexts(): void {
  // A line asks with its own id only, so the knowledge bases in use are searched for the one that
  // has it as a draft or in memory. If none has it, reading gives undefined and writing does
  // nothing.
  const notesOf = (zibId: string) => [...notesByKnowledgeBase.values()].find((notes) => notes.exists(zibId));
  provide(lineTexts, {
    read: (zibId) => notesOf(zibId)?.text(zibId),
    write: async (zibId, text) => notesOf(zibId)?.writeText(zibId, text),
    triggerExternalTextUpdateVersion: (zibId) => notesOf(zibId)?.rewritten.dispatchEvent(zibId),
  });
}

/** The notes of a knowledge base as outlines ask for them. */
export class ZibNotes implements NotesPort {
  /**
   * Carries ids whose text was changed from outside the line. `onChange` passes them on with
   * `rewritten`, which sets them apart from ordinary text changes in the store.
   */
  readonly rewritten = new EventHub<string>("ZibNotes.rewritten");
  /**
   * Carries ids whose look must be read again although the store may report nothing for them:
   * their tags have arrived, or a draft with a kind has given way to the stored line.
   */
  private readonly finished = new EventHub<string>("ZibNotes.finished");
  /**
   * While an id is in here, the draft hides whatever the store already has for it.
   */
  private readonly drafts = new Map<string, Draft>();
  /** Nothing for those that have been looked for. Some are there no longer. */
  private readonly tagReads = new Map<string, Promise<unknown> | undefined>();

  constructor(readonly knowledgeBaseId: string) {}

  /**
   * Brings into memory what the synchronous methods read later; nothing is returned. `seen` is
   * handed down through the recursion, so two portals that show each other end it. The check and
   * the adding have no await between them, so loads running side by side cannot both pass for one
   * id.
   */
  async load(zibId: string, portalId: string, seen = new Set<string>()): Promise<void> {
    const zib = await this.collection.findOneAsync(zibId);
    if (!zib || seen.has(zibId)) return;
    seen.add(zibId);
    // Only a root that is no portal is fetched as a whole tree. For the rest, the open descendants
    // in that portal are enough.
    const isDocument = zibId === portalId && zib.type !== ZibType.PORTAL;
    const shown = await (isDocument
      ? zib.fetchZibForBuildTreeOfZibs()
      : zib.portalContext(portalId).getOpenDescendantsSortedAsync());
    // It says how many lines it leaves out.
    if (this.isPortal(portalId)) await Promise.all(shown.map((line) => line.childrenZibAsync()));
    // What a portal shows belongs to the portal.
    const portals = shown.filter((line) => line.type === ZibType.PORTAL);
    // Each nested portal is loaded as its own `portalId`, since what is open in it is decided
    // there and not in the portal around it.
    await Promise.all(portals.map((portal) => this.load(portal._id, portal._id, seen)));
  }

  exists(zibId: string): boolean {
    return this.drafts.has(zibId) || this.find(zibId) !== undefined;
  }

  /**
   * The order decides: a portal stays a portal whatever powerups it has, and columns come before a
   * single column. Ids that are not in memory, such as fresh drafts, count as ordinary lines.
   */
  typeOf(zibId: string): EditorNodeType {
    const zib = this.find(zibId);
    if (zib?.type === ZibType.PORTAL) return EditorNodeType.PORTAL;
    if (zib?.hasPowerup(Columns)) return EditorNodeType.COLUMNS;
    return zib?.hasPowerup(SingleColumn) ? EditorNodeType.COLUMN : EditorNodeType.ZIB;
  }

  private isPortal(zibId: string): boolean {
    return this.find(zibId)?.type === ZibType.PORTAL;
  }

  text(zibId: string): LineText {
    const draft = this.drafts.get(zibId);
    if (draft) return draft.text;
    // An unknown id reads as an empty key. `value` is left out when there is none, so that the
    // result has no such property at all.
    const { key, value } = this.find(zibId) ?? {};
    return value ? { key: key ?? [], value } : { key: key ?? [] };
  }

  /**
   * The draft is asked first, so a line that is half created does not show its unfinished state.
   * For stored lines, reading the look also starts fetching missing tags.
   */
  look(zibId: string, portalId: string): LineLook {
    const draft = this.drafts.get(zibId);
    if (draft) return this.lookOfDraft(draft, portalId);
    const view = this.view(zibId, portalId);
    if (view) this.fetchTags(view);
    return view ? lookOfZib(view) : { hasChildren: false, isCollapsed: false };
  }

  /** Tags may stand anywhere, and nobody has read them for this outline. Their names come a moment after the lines. */
  private fetchTags(zib: ZibObject): void {
    for (const id of zib.typeParentIds()) {
      if (this.find(id)) continue;
      // An entry has three states: absent means never asked, a promise means under way, undefined
      // means done. `has` is needed here, because `get` could not tell the first from the last.
      if (!this.tagReads.has(id)) {
        // The entry is emptied before those waiting on `read` go on. When they report the line and
        // its look is read again, a tag that does not exist finds no promise and reports nothing;
        // otherwise look and report would call each other without end.
        const read = this.collection.findOneAsync(id).then(() => this.tagReads.set(id, undefined));
        this.tagReads.set(id, read);
      }
      // Every line with the tag hangs its own report on the one shared read.
      void this.tagReads.get(id)?.then(() => this.finished.dispatchEvent(zib._id));
    }
  }

  /**
   * Collapsed alone is not enough: without visible children there is nothing to open, and a draft
   * has none yet.
   */
  isClosed(zibId: string, portalId: string): boolean {
    const view = this.drafts.has(zibId) ? undefined : this.view(zibId, portalId);
    return view?.getIsCollapsed() === true && view.anyChildrenThatAreVisibleInEditor();
  }

  isNumbered(zibId: string): boolean {
    const draft = this.drafts.get(zibId);
    // A kind that says true or false decides. If it says nothing, the line follows the one it was
    // made like, which may be a draft itself, hence the recursion.
    if (draft) return draft.kind?.isListItem ?? (draft.like !== undefined && this.isNumbered(draft.like));
    return this.find(zibId)?.isNumbered() ?? false;
  }

  isCode(zibId: string): boolean {
    const draft = this.drafts.get(zibId);
    // Unlike numbering, code is not taken over from the line it was made like; a draft is code
    // only through its kind.
    return draft ? draft.kind?.codeLanguage !== undefined : this.find(zibId)?.getIsCode() === true;
  }

  pathTo(zibId: string): string[] {
    // The last ancestor is left out, so a line with just one has an empty path, as has an unknown
    // line.
    const above = this.find(zibId)?.getAncestors().slice(0, -1) ?? [];
    return above.map((zib) => zib.getKeyAsString());
  }

  shownChildren(zibId: string, portalId: string): readonly string[] {
    return (this.view(zibId, portalId)?.visibleChildrenZib() ?? []).map((zib) => zib._id);
  }

  showOnly(rootId: string, zibIds: readonly string[] | undefined): void {
    // An empty list still sets a filter; only undefined lifts it.
    if (zibIds) lineFilters.set(rootId, new LineFilter(rootId, zibIds, (id) => this.parentOf(id)));
    else lineFilters.delete(rootId);
  }

  parentOf(zibId: string): string | undefined {
    return this.find(zibId)?.parent ?? undefined;
  }

  /**
   * Tells whether the line already stands between its two neighbours, so that it need not be
   * moved. A false answer is also given where this cannot be told, as in portals.
   */
  isInPlace(zibId: string, place: Place, beforeId: string | undefined): boolean {
    const zib = this.find(zibId);
    // Portals keep an order of their own, and are short.
    if (!zib || zib.parent !== place.parentId || this.isPortal(place.parentId)) return false;
    const keyOf = (id: string | undefined) => (id && this.find(id)?.getDirectFractionalIndex()) || undefined;
    const key = zib.getDirectFractionalIndex();
    // Order keys compare as strings. A missing neighbour leaves its side open: "" sorts before
    // every key, and "~" after letters and digits. With "a1" before it and nothing after, "a2"
    // fits, as "a1" <= "a2" <= "~". Equal keys count as in place.
    return (keyOf(place.afterId) ?? "") <= key && key <= (keyOf(beforeId) ?? "~");
  }

  async countReferences(zibId: string, documentId: string): Promise<number> {
    const zib = this.find(zibId);
    return zib ? countBacklinks(zib, documentId) : 0;
  }

  async hasDuplicates(zibId: string): Promise<boolean> {
    const zib = this.find(zibId);
    if (!zib?.key?.length) return false;
    // The siblings can be checked without waiting. Only concepts are then searched for beyond
    // them.
    if (zib.hasSiblingZibsWithMatchingKey()) return true;
    return zib.type === ZibType.CONCEPT && (await zib.conceptsWithMatchingKey()).length > 0;
  }

  /**
   * An unknown line counts as empty, a portal never does. The text itself is not looked at.
   */
  isEmptyApartFromText(zibId: string): boolean {
    const zib = this.find(zibId);
    if (!zib) return true;
    const hasDrawing = Object.keys(zib[DRAWING] ?? {}).length > 0;
    return zib.type !== ZibType.PORTAL && !hasDrawing && !zib.anyChildrenThatAreVisibleInEditor();
  }

  /**
   * Joins three sources into one kind of change. The function returned ends all three, and must be
   * called when the outline goes away, or the listener stays registered.
   */
  onChange(listener: (change: NoteChange) => void): () => void {
    const stopListening = [
      this.rewritten.addListener((zibId) => listener({ zibId, text: true, rewritten: true })),
      this.finished.addListener((zibId) => listener({ zibId, look: true })),
      this.collection.ReactiveStore.changes.addListener(({ _id: zibId, paths, isRemoved }) => {
        // A removal is reported alone, as there is nothing left to read again.
        if (isRemoved) listener({ zibId, removed: true });
        // It has come into memory, or something that is computed about it has changed.
        else if (!paths) listener({ zibId, text: true, children: true, place: true });
        else for (const path of paths) changesOfPath(zibId, path, (id) => this.parentOf(id)).forEach(listener);
      }),
    ];
    return () => {
      for (const stop of stopListening) stop();
    };
  }

  settled(): Promise<void> {
    return waitUntilFinishedAllWriteGuarantees("outline");
  }

  /**
   * The writing methods here take no guarantee themselves, apart from `settle`. The write queue
   * runs each edit through this one.
   */
  write<T>(name: string, body: () => Promise<T>): Promise<T> {
    return writeGuarantee(name, body);
  }

  /**
   * Gives the id at once, without writing. The line is stored only when `create` is called with
   * that id.
   */
  draft(text: LineText, options: DraftOptions = {}): string {
    const zibId = generateId();
    let settle: Draft["settle"] = () => {};
    // The function given to a promise runs immediately, so `settle` is the real one before the
    // draft is put away.
    const created = new Promise<void>((resolve) => {
      settle = resolve;
    });
    // Whoever creates the line hears of a failure.
    created.catch(() => {});
    this.drafts.set(zibId, { ...options, text, created, settle });
    return zibId;
  }

  async create(zibId: string, place: Place): Promise<void> {
    const draft = this.drafts.get(zibId);
    // Once a line is stored its draft is gone, so a later call for the same id does nothing.
    if (!draft) return;
    const creating = this.createFromDraft(zibId, draft, place);
    // Handed over before the await, so that texts written from now on wait for this very creation.
    draft.settle(creating);
    await creating;
    this.drafts.delete(zibId);
    // What was written meanwhile was hidden behind the draft.
    if (draft.kind) this.finished.dispatchEvent(zibId);
    // By now `draft.text` is the settled text, not the one that was pasted.
    this.keepImages(zibId, draft.text);
  }

  /**
   * Reserves order keys for `count` lines that are to be created one after another, so that they
   * need not each look for a position. An empty result means there are no reserved places, and
   * `insert` then goes by `afterId`.
   */
  async makeRoom({ portalId, parentId, afterId }: Place, count: number): Promise<KeptPlace[]> {
    const parent = this.find(parentId);
    if (!parent || (parentId === portalId && this.isPortal(portalId))) return [];
    const siblings = parent.getChildrenWithFractionalIndices();
    // The first new line is the "" passed by itself below, so three lines need two more. `count`
    // must be at least 1: a negative length makes `Array` throw.
    const more = Array<string>(count - 1).fill("");
    // The new lines come last in the result. With `count` 3 the final three entries are theirs,
    // and those before are siblings whose keys must change.
    const keys = fractionalPositionsForInsert("", siblings, this.indexAmongChildren(parent, afterId), more);
    // Those that were in the way get new places.
    for (const [id, key] of keys.slice(0, -count)) {
      await this.collection.update(id, { $set: { [PARENT_FRACTIONAL_INDEX]: key } });
    }
    // Asked once for all; `createFromDraft` takes this answer instead of asking the parent for
    // each line.
    const isInFolder = parent.isExplicitFolder();
    return keys.slice(-count).map(([, orderKey]) => ({ orderKey, isInFolder }));
  }

  async findNamed(names: readonly string[]): Promise<void> {
    const { findNamedNotes } = await import("../clipboard/line_writing.ts");
    await findNamedNotes(names, this.knowledgeBaseId);
  }

  keepImages(zibId: string, text: LineText): void {
    const urls = webImagesIn(text);
    if (urls.length === 0) return;
    // Not waited for: the line is complete without it, and the module is loaded only if there are
    // images.
    void import("../images/web_images.ts").then(({ keepWebImages }) => keepWebImages(zibId, urls));
  }

  async settle(text: LineText): Promise<LineText> {
    if (!hasUnsettledParts(text)) return text;
    const { settleLineText } = await import("../clipboard/line_writing.ts");
    // The named notes are looked up before the guarantee is taken, so that it is held only for the
    // settling. `namesIn` reads trees of lines, hence the empty children.
    await this.findNamed(namesIn([{ ...text, children: [] }]));
    return writeGuarantee("settlePastedText", () => settleLineText(text, this.knowledgeBaseId));
  }

  async writeText(zibId: string, text: LineText): Promise<void> {
    const draft = this.drafts.get(zibId);
    // Set before waiting, so the text is on screen at once, and the creation uses it if it has not
    // read the draft yet.
    if (draft) draft.text = text;
    // The creation may already have read an older text, so the new one is written again once the
    // line is stored. If the creation fails, this fails too.
    await draft?.created;
    await this.find(zibId)?.updateZibProperties({ key: text.key, value: text.value });
  }

  async move(zibIds: readonly string[], from: { portalId: string }, to: Place): Promise<void> {
    if (zibIds.length === 0) return;
    const [root, parent] = await this.collection.findManyAsync([to.portalId, to.parentId]);
    const isLeavingPortal = from.portalId !== to.portalId;
    // Must be found out before the move, which changes the parents.
    const hasNewParent = zibIds.some((id) => this.parentOf(id) !== to.parentId);
    await root?.moveZibs(zibIds, parent ?? root, this.indexAt(to), {
      ...(isLeavingPortal && { previousPortalId: from.portalId, removeFromPreviousPortal: true }),
      // What leaves the answers of a card is none any longer.
      matchNewParentCardItemState: hasNewParent,
    });
  }

  async remove(zibIds: readonly string[]): Promise<void> {
    // One line is removed as a single line, two or more as a range.
    const reason = zibIds.length > 1 ? RemoveReason.EDITOR_REMOVE_IN_RANGE : RemoveReason.EDITOR_REMOVE_SINGLE_LINE;
    await removeZibs(await this.collection.findManyAsync([...zibIds]), reason);
  }

  async merge(zibId: string, intoId: string): Promise<void> {
    const [zib, into] = await this.collection.findManyAsync([zibId, intoId]);
    // Asks nothing, since edits run inside a write, where nobody may be waited for.
    if (zib && into) await into.mergeAll([zib], { askAboutValues: false });
  }

  async takeSection(zibId: string): Promise<void> {
    await this.find(zibId)?.pullSiblingsBelowUnderneathOnCollapse();
  }

  async setCollapsed(zibIds: readonly string[], portalId: string, isCollapsed: boolean): Promise<void> {
    // The state belongs to the line in this portal, so the same line can be open in one and closed
    // in another.
    await inSlices(zibIds, async (id) => this.view(id, portalId)?.setIsCollapsed(isCollapsed));
  }

  /** Level by level. */
  async expandAll(zibId: string, portalId: string): Promise<void> {
    const zib = await this.collection.findOneAsync(zibId);
    // Lines already opened are dropped from the next level. Without this, children that lead back
    // to a line above would keep the loop going for ever.
    const met = new Set<string>();
    for (let level = zib ? [zib] : []; level.length > 0; ) {
      const next: ZibObject[] = [];
      await inSlices(level, async (each) => {
        met.add(each._id);
        const view = each.portalContext(portalId);
        if (view.getIsCollapsed()) await view.setIsCollapsed(false);
        next.push(...(await each.childrenZibAsync()));
      });
      level = next.filter((each) => !met.has(each._id));
    }
  }

  async tag(zibIds: readonly string[], tagId: string): Promise<void> {
    const copied = await this.collection.findOneAsync(tagId);
    // A table stands for the tag whose notes are its rows.
    const tag = copied?.isTableView() ? await copied.getTagForSearchPortalAsync() : copied;
    await tag?.addTypeChildren(await this.collection.findManyAsync([...zibIds]));
  }

  async addPortal(zibId: string, afterId: string, portalId: string): Promise<string | undefined> {
    const [zib, root] = await this.collection.findManyAsync([zibId, portalId]);
    const portal = await root?.makeVisibleInDocumentOrCreatePortal(afterId, zib, undefined, { forceAddPortal: true });
    return portal?._id;
  }

  async makePlain(zibIds: readonly string[]): Promise<void> {
    for (const zib of await this.collection.findManyAsync([...zibIds])) {
      if (zib.hasPowerup(Todo)) await zib.removePowerupByCode(Todo);
      else if (zib.getIsListItem()) await zib.setIsListItem(false);
    }
  }

  async markAsCard(zibId: string, delimiter: string): Promise<void> {
    await this.find(zibId)?.setDelimiterInfo(delimiter);
  }

  async removeColumn(zibId: string): Promise<void> {
    await this.find(zibId)?.deleteColumn();
  }

  async setColumnWidths(widths: ReadonlyMap<string, number>): Promise<void> {
    for (const [id, width] of widths) {
      await this.find(id)?.setPowerupProperty(SingleColumn, PowerupSlotCodes.SingleColumn.Width, [String(width)]);
    }
  }

  async toggleTodo(zibId: string): Promise<void> {
    const zib = this.find(zibId);
    // Anything but "Finished", a missing status included, becomes finished.
    const isDone = zib?.getPowerupProperty(Todo, PowerupSlotCodes.Todo.Status) === "Finished";
    await zib?.setPowerupPropertyAsEnum(Todo, PowerupSlotCodes.Todo.Status, isDone ? "Unfinished" : "Finished");
  }

  async documentEdited(rootId: string): Promise<void> {
    // Kept out of the undo history, so that undoing reaches the edit and not this time stamp.
    await this.find(rootId)?.update({ [DOC_UPDATED]: currentTimeMs() }, { dontAddToUndoRedo: true });
  }

  undo(): Promise<void> {
    return undoHistory.undo();
  }

  redo(): Promise<void> {
    return undoHistory.redo();
  }

  private get collection() {
    return getZibCollection(this.knowledgeBaseId);
  }

  private find(zibId: string): ZibObject | undefined {
    // Gives undefined for what is not in memory, without fetching it. It does not react to changes
    // either; those come through `onChange`.
    return this.collection.findOne(zibId, { reactive: false });
  }

  private view(zibId: string, portalId: string): PortalView | undefined {
    return this.find(zibId)?.portalContext(portalId);
  }

  private lookOfDraft({ like, isCardItem, kind }: Draft, portalId: string): LineLook {
    // The model may be a draft too, in which case its look comes from its own model in turn.
    const { todo, isListItem, hasNoBullet } = like ? this.look(like, portalId) : ({} as Partial<LineLook>);
    const own = kind ? lookOfKind(kind) : { todo: todo && ("open" as const), isListItem, isCardItem };
    return { ...own, hasNoBullet, hasChildren: false, isCollapsed: false };
  }

  private async createFromDraft(zibId: string, draft: Draft, place: Place): Promise<void> {
    const { like, asChild, kind } = draft;
    // A kind needs the module even if the text is settled, because it is applied at the end.
    const pasted = kind || hasUnsettledParts(draft.text) ? await import("../clipboard/line_writing.ts") : undefined;
    if (pasted) draft.text = await pasted.settleLineText(draft.text, this.knowledgeBaseId);
    // Read only after the settling. A text that comes later reaches the store through `writeText`,
    // which waits for this creation.
    const { text } = draft;
    const example = like ? this.find(like) : undefined;
    const fields = { _id: zibId, [KEY]: text.key, ...(text.value && { [VALUE]: text.value }) };
    if (example?.[LEGACY_NO_BULLET]) Object.assign(fields, { [LEGACY_NO_BULLET]: true });
    // True for a line directly in a portal, not for one deeper inside. If portal P shows A, which
    // lives under D, a line made after A becomes a child of D and is then added to P behind A.
    const isItem = place.parentId === place.portalId && this.isPortal(place.portalId);
    // An item of a portal lives beside the one after which it was made.
    const home = isItem ? { ...place, parentId: this.parentOf(place.afterId ?? "") } : place;
    const parent = this.find(home.parentId ?? "");
    const zib = await this.insert(fields, parent, place);
    if (isItem) await zib.addToPortal(place.portalId, { position: this.indexAt(place), placeAmongItems: true });
    else if (!zib.portalContext(place.portalId).filteredIsVisibleInPortal()) await zib.addToPortal(place.portalId);

    // Children of a folder are documents. For a reserved place the answer of `makeRoom` holds.
    if (place.kept ? place.kept.isInFolder : parent?.isExplicitFolder()) await zib.setIsDocument(true);
    if (example?.hasPowerup(Todo)) await zib.addPowerupByCode(Todo);
    if (example?.getIsListItem()) await zib.addPowerupByCode(List);
    // Made as a child, the line is an answer if `like` already has answers among its children;
    // made beside it, if `like` is one itself.
    const isAnswer = asChild ? example?.anyChildHasPowerup(MultiLineCard) : example?.hasPowerup(MultiLineCard);
    if (draft.isCardItem || isAnswer) await zib.addPowerupByCode(MultiLineCard);
    // Comes last, after everything taken over from the model. `pasted` is there, since a kind has
    // caused it to be loaded above.
    if (kind) await pasted!.applyLineKind(zib, kind);
  }

  /**
   * Without a parent the line stands alone. A reserved key is stored as it is, because `makeRoom`
   * has already moved the siblings; otherwise the position is counted from `afterId`.
   */
  private insert(fields: Partial<ZibDocument>, parent: ZibObject | undefined, { afterId, kept }: Place) {
    if (!parent) return createZib(this.knowledgeBaseId, fields, WITH_NEW_ID);
    if (!kept) return createChildZib(parent, fields, this.indexAmongChildren(parent, afterId), WITH_NEW_ID);
    const place = { [PARENT]: parent._id, [PARENT_FRACTIONAL_INDEX]: kept.orderKey };
    return createZib(this.knowledgeBaseId, { ...fields, ...place }, WITH_NEW_ID);
  }

  /** As `moveZibs` counts: all children, or the items of a portal. */
  private indexAt({ portalId, parentId, afterId }: Place): number {
    const parent = this.find(parentId);
    if (!parent || !afterId) return 0;
    const isListed = parentId === portalId && this.isPortal(portalId);
    // With items a, b, c and `afterId` b this gives 2. An item that is not shown gives -1 + 1, so
    // the line goes first.
    return isListed
      ? this.shownChildren(portalId, portalId).indexOf(afterId) + 1
      : this.indexAmongChildren(parent, afterId);
  }

  private indexAmongChildren(parent: ZibObject, afterId: string | undefined): number {
    // Children are found by this field and not by `_id`. If the line before is not in memory, the
    // new one goes to the front.
    const after = afterId ? this.find(afterId)?.[X_NUMBER_ID] : undefined;
    return after ? parent.indexOfChild(after) + 1 : 0;
  }
}

import "#client/model/payloads/drawing_holders.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { TimeSlices } from "#client/runtime/waiting/time_slices.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { CURRENT_COLOUR_SCHEME_VERSION } from "../items/colours.ts";
import { type DrawingItem, readItem } from "../items/drawing_item.ts";
import type { ExtraDrawingInfo } from "../items/pages.ts";
import type { DrawingCanvasStore } from "./canvas_store.ts";
import type { DrawingSaveRecord } from "./save_coordinator.ts";

const { DRAWING, EXTRA_DRAWING_INFO } = ZibFieldKeys;
const HOLDERS_AT_ONCE = 5;
const Z_ORDER_VERSION = 2;
const EDIT_TIME = ",u";

interface StoredEntry {
  time: number;
  item: unknown;
  isAlive: boolean;
  holderId: string;
}

/**
 * The canvas of a document as it lies in the notes: the items on the document and on the children made for them. What other
 * windows and devices change there comes into the store; what is newer in this window stays.
 */
export class StoredCanvas {
  private readonly holderIds = new Set<string>();
  /** What the store knows of already, with the time of its writing and the holder on which it lies. */
  private readonly seen = new Map<string, StoredEntry>();
  private readonly waiting = new Set<string>();
  /** What changed on these while this window had newer items is looked at again once those are written. */
  private readonly overlooked = new Set<string>();
  private readonly collection;
  private stopListening?: () => void;

  constructor(
    private readonly document: ZibObject,
    private readonly store: DrawingCanvasStore,
    private readonly isNewerHere: (itemId: string) => boolean,
    private readonly takePages: (info: ExtraDrawingInfo) => void,
  ) {
    this.collection = getZibCollection(document.owner);
  }

  readInfo(): ExtraDrawingInfo {
    return this.document.getExtraDrawingInfo() as ExtraDrawingInfo;
  }

  /** The first items are there at once. Resolves when all of them are. */
  async load(): Promise<void> {
    this.stopListening = this.collection.ReactiveStore.changes.addListener(({ _id, paths }) => {
      const isOfItems = !paths || paths.some((path) => path === DRAWING || path.startsWith(`${DRAWING}.`));
      const isOfPages = _id === this.document._id && (!paths || paths.includes(EXTRA_DRAWING_INFO));
      if (isOfPages) queueMicrotask(() => this.stopListening && this.takePages(this.readInfo()));
      if (isOfItems && (this.holderIds.has(_id) || this.isNewHolder(_id))) this.takeSoon(_id);
    });
    this.holderIds.add(this.document._id);
    this.take([this.document]);
    await this.document.getTinyGraphAsync();
    const childNumbers = this.document.childrenZibNumberIds();
    const slices = new TimeSlices();
    for (let i = 0; i < childNumbers.length && this.stopListening; i += HOLDERS_AT_ONCE) {
      const children = await this.collection.findManyFromNumberIdsAsync(childNumbers.slice(i, i + HOLDERS_AT_ONCE));
      const holders = children.filter((child) => child.hasPowerup(BuiltInPowerupCode.DrawingItems));
      for (const { _id } of holders) this.holderIds.add(_id);
      this.take(holders);
      // What is there already can be drawn, and drawn on, while the rest comes.
      await slices.pause();
    }
    await this.document.clearOldDrawingTrash();
  }

  /**
   * In old drawings some items have no number, and lie on those that have one. Kept, what is drawn from now on comes above both. With a
   * canvas of this version, a missing number is the lowest.
   */
  numberOldItems({ isKept }: { isKept: boolean }): void {
    const { store } = this;
    // Marked areas lie below the ink in any case, and what changes on them is taken for a move.
    const items = store.getItemsArray().filter(({ type }) => type !== "pdf_area_highlight");
    const old = items.filter(({ zIndex }) => zIndex === undefined);
    if (this.readInfo().zOrderVersion === Z_ORDER_VERSION || old.length === 0 || old.length === items.length) return;
    const first = store.getZIndexForNewItem();
    const change = () => store.updateItems(old.map(({ _id }, i) => ({ _id, zIndex: first + i })));
    if (isKept) store.withoutDiffTracking(change);
    else store.applyFromStorage(change);
  }

  dispose(): void {
    this.stopListening?.();
    this.stopListening = undefined;
  }

  async write({ changedItems, deletedItemIds, pagesInfo }: DrawingSaveRecord): Promise<void> {
    // Strokes of a document that was deleted would be tried again for ever, and hold up the window when it closes.
    if (!(await this.collection.findOneAsync(this.document._id))) return;
    if (changedItems.length + deletedItemIds.length > 0) {
      await this.document.setDrawingItemDiffs__RUNS_IN_WORKER__({
        changedItems: changedItems as never,
        deletedItemIds,
      });
    }
    await this.writeInfo(pagesInfo);
    // By then what was just written is no longer this window's alone.
    setTimeout(() => {
      if (pagesInfo && this.stopListening) this.takePages(this.readInfo());
      for (const id of this.overlooked) this.takeSoon(id);
      this.overlooked.clear();
    });
  }

  private async writeInfo(pagesInfo: DrawingSaveRecord["pagesInfo"]): Promise<void> {
    const stored = this.readInfo();
    const isStamped =
      stored.zOrderVersion === Z_ORDER_VERSION && stored.colorSchemeVersion === CURRENT_COLOUR_SCHEME_VERSION;
    if (!pagesInfo && isStamped) return;
    await writeGuarantee("saveExtraDrawingInfo", () => {
      // As it is now: another window may have written the rest.
      const info: ExtraDrawingInfo = {
        ...this.readInfo(),
        ...(pagesInfo && { pagesInfo: [...pagesInfo] }),
        zOrderVersion: Z_ORDER_VERSION,
        colorSchemeVersion: CURRENT_COLOUR_SCHEME_VERSION,
      };
      return this.document.update({ [EXTRA_DRAWING_INFO]: info }, { dontAddToUndoRedo: true });
    });
  }

  private isNewHolder(zibId: string): boolean {
    const zib = this.collection.findOne(zibId, { reactive: false });
    if (zib?.parent !== this.document._id || !zib.hasPowerup(BuiltInPowerupCode.DrawingItems)) return false;
    this.holderIds.add(zibId);
    return true;
  }

  /** A change of a holder comes in the middle of a write, and several come at once. */
  private takeSoon(holderId: string): void {
    this.waiting.add(holderId);
    if (this.waiting.size > 1) return;
    queueMicrotask(() => {
      const holders = this.collection.findMany([...this.waiting], { reactive: false });
      this.waiting.clear();
      if (this.stopListening) this.take(holders);
    });
  }

  private take(holders: readonly ZibObject[]): void {
    const { store } = this;
    const removed = new Set<string>();
    const taken = new Map<string, DrawingItem>();
    const look = (holder: ZibObject) => {
      for (const [id, entry] of Object.entries(holder[DRAWING] ?? {})) {
        const time = (entry as { [EDIT_TIME]?: number })[EDIT_TIME] ?? 0;
        const isAlive = !!entry.i && !entry.i.deletedAt;
        const found = { time, item: entry.i, isAlive, holderId: holder._id };
        if (!isNews(found, this.seen.get(id))) continue;
        if (this.isNewerHere(id)) {
          this.overlooked.add(holder._id);
          continue;
        }
        this.seen.set(id, found);
        taken.delete(id);
        removed.delete(id);
        const item = isAlive && readItem({ ...entry.i!, updatedAt: entry.i!.updatedAt ?? time });
        if (item) taken.set(id, item);
        else if (!isAlive && store.getItem(id)) removed.add(id);
      }
    };
    for (const holder of holders) look(holder);
    // What moved to another holder came there first, and was no news then.
    if (removed.size > 0)
      for (const holder of this.collection.findMany([...this.holderIds], { reactive: false })) look(holder);
    if (taken.size + removed.size === 0) return;
    store.applyFromStorage(() => {
      store.removeItems(removed);
      store.addItems([...taken.values()]);
    });
  }
}

/**
 * Some items lie on two holders: older files have them twice, and one that became an area of a card leaves its dead copy
 * behind, which was written later. Gone is only what lives nowhere; of two that live the later one counts.
 */
function isNews(found: StoredEntry, seen: StoredEntry | undefined): boolean {
  if (!seen) return true;
  if (found.holderId === seen.holderId) return found.time >= seen.time && found.item !== seen.item;
  return found.isAlive && (!seen.isAlive || found.time > seen.time);
}

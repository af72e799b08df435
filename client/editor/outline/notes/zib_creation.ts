import { fractionalPositionsForInsert } from "#client/model/order_keys.ts";
import { createChildZib, createZib, WITH_NEW_ID } from "#client/model/zib/new_zib.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { X_NUMBER_ID } from "#client/records/document_fields.ts";
import { PortalType, ZibType } from "#client/records/stored_codes.ts";
import { type ZibDocument, ZibFieldKeys } from "#client/records/zib_fields.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { Trackables } from "#client/settings/usage/trackables.ts";
import type { LineText } from "../../line/needs.ts";
import { type DraftOptions, indexBehind, type KeptPlace, type Place } from "./notes_port.ts";

const { List, MultiLineCard, Todo } = BuiltInPowerupCode;
const { CREATED_AT, KEY, LEGACY_NO_BULLET, PARENT, PARENT_FRACTIONAL_INDEX, PORTAL_TYPE, SHOW_BULLET, TYPE, VALUE } =
  ZibFieldKeys;

export const AS_PORTAL = { [TYPE]: ZibType.PORTAL, [PORTAL_TYPE]: PortalType.PORTAL };

/** Where a Zib stands in the tree. */
interface Home {
  parent?: ZibObject;
  position?: number;
}

/** Makes Zibs at the places that outlines name. To be used in a write. */
export class ZibCreation {
  constructor(private readonly knowledgeBaseId: string) {}

  async createLine(zibId: string, text: LineText, options: DraftOptions, place: Place): Promise<ZibObject> {
    const example = this.find(options.like);
    const fields = {
      _id: zibId,
      [KEY]: text.key,
      ...(text.value && { [VALUE]: text.value }),
      ...(example && fieldsTakenOver(example)),
      // Words that Enter takes along are as old as their line: a discarded recording takes along what was written during it.
      ...(options.takesWords && example?.[CREATED_AT] && { [CREATED_AT]: example[CREATED_AT] }),
    };
    const isItem = this.isAmongItems(place);
    const home = isItem ? this.homeOfItem(place) : { parent: this.find(place.parentId) };
    // Another window has just removed the parent. What names it comes to stand in its place.
    const isLost = !home.parent && getZibCollection(this.knowledgeBaseId).isStagedForDeletion(place.parentId);
    const zib = await this.insert(isLost ? { ...fields, [PARENT]: place.parentId } : fields, home, place);
    if (isItem) await zib.addToPortal(place.portalId, { position: this.indexAt(place), placeAmongItems: true });
    else if (!isLost && !zib.portalContext(place.portalId).filteredIsVisibleInPortal())
      await zib.addToPortal(place.portalId);
    // At home it stands in nothing that could say so.
    const isInPrivate = isItem && !home.parent && this.find(place.portalId)!.getHasAncestorWithPrivatePowerup();
    if (isInPrivate) await zib.setIsPrivate(true);
    if (place.kept ? place.kept.isInFolder : home.parent?.isExplicitFolder()) await zib.setIsDocument(true);
    await modifyInsertedZib(example, zib, options);
    return zib;
  }

  /** One portal there shows them all; among the items of a portal, that one does. */
  async showInPortalAt(zibs: readonly ZibObject[], place: Place): Promise<void> {
    const parent = this.find(place.parentId);
    if (!parent) return;
    const isItem = this.isAmongItems(place);
    const portal = isItem ? parent : await createChildZib(parent, AS_PORTAL, this.indexAt(place));
    const first = isItem ? this.indexAt(place) : 0;
    for (const [i, zib] of zibs.entries()) {
      await zib.addToPortal(portal._id, { position: first + i, placeAmongItems: true });
    }
  }

  async makeRoom(place: Place, count: number): Promise<KeptPlace[]> {
    const parent = this.find(place.parentId);
    if (!parent || this.isAmongItems(place)) return [];
    const siblings = await parent.getChildrenWithFractionalIndicesAsync();
    const more = Array<string>(count - 1).fill("");
    const keys = fractionalPositionsForInsert("", siblings, this.indexAmongChildren(parent, place), more);
    // Those that were in the way get new places.
    for (const [id, key] of keys.slice(0, -count)) {
      await getZibCollection(this.knowledgeBaseId).update(id, { $set: { [PARENT_FRACTIONAL_INDEX]: key } });
    }
    const isInFolder = parent.isExplicitFolder();
    return keys.slice(-count).map(([, orderKey]) => ({ orderKey, isInFolder }));
  }

  /** As `moveZibs` counts: all children, or the items of a portal. */
  indexAt(place: Place): number {
    const parent = this.find(place.parentId);
    if (!parent) return 0;
    if (place.isLast) return parent.numChildren();
    if (!this.isAmongItems(place)) return this.indexAmongChildren(parent, place);
    const ids = this.itemsOf(parent._id).map(({ _id }) => _id);
    return indexBehind(place, (id) => ids.indexOf(id));
  }

  /** An item of a portal lives beside the one after which it was put, or before which if it is the first. */
  homeOfItem(place: Place): Home {
    const above = this.find(place.afterId) ?? this.itemsOf(place.portalId)[this.indexAt(place) - 1];
    const beside = above ?? this.find(place.portalId)?.portalContext(place.portalId).visibleChildrenZib()[0];
    const position = beside?.positionAmongSiblings();
    if (position === undefined) return {};
    return { parent: this.find(beside!.parent), position: position + (above ? 1 : 0) };
  }

  /** With those that stand below others: they have places among all. */
  private itemsOf(portalId: string): readonly ZibObject[] {
    const view = this.find(portalId)?.portalContext(portalId);
    return view?.visibleChildrenZib({ directlyListAllItemsInPortal: true }) ?? [];
  }

  /** A portal lists its items, and they are at home elsewhere. */
  isAmongItems({ parentId, portalId }: Place): boolean {
    return parentId === portalId && this.find(portalId)?.type === ZibType.PORTAL;
  }

  private insert(fields: Partial<ZibDocument>, { parent, position }: Home, place: Place) {
    const { kept } = place;
    if (!parent) return createZib(this.knowledgeBaseId, fields, WITH_NEW_ID);
    if (!kept) return createChildZib(parent, fields, position ?? this.indexAmongChildren(parent, place), WITH_NEW_ID);
    const keptPlace = { [PARENT]: parent._id, [PARENT_FRACTIONAL_INDEX]: kept.orderKey };
    return createZib(this.knowledgeBaseId, { ...fields, ...keptPlace }, WITH_NEW_ID);
  }

  private indexAmongChildren(parent: ZibObject, place: Place): number {
    return indexBehind(place, (id) => {
      const zib = this.find(id);
      return zib?.[X_NUMBER_ID] && zib.parent === parent._id ? parent.indexOfChild(zib[X_NUMBER_ID]) : -1;
    });
  }

  private find(zibId: string | null | undefined): ZibObject | undefined {
    return zibId ? getZibCollection(this.knowledgeBaseId).findOne(zibId, { reactive: false }) : undefined;
  }
}

/** What a new line has in common with the one from which it is made. */
function fieldsTakenOver(example: ZibObject): Partial<ZibDocument> {
  return {
    ...(example[LEGACY_NO_BULLET] && { [LEGACY_NO_BULLET]: true }),
    ...(example[SHOW_BULLET] && !example.isEmpty() && { [SHOW_BULLET]: true }),
    ...(example.type === ZibType.DEPRECATED_TEXT && { [TYPE]: example.type }),
  };
}

/** A list goes on as it began: with to-dos, numbers or answers. */
async function modifyInsertedZib(example: ZibObject | undefined, zib: ZibObject, options: DraftOptions): Promise<void> {
  if (example?.hasPowerup(Todo)) await zib.addPowerupByCode(Todo);
  if (example?.getIsListItem()) await zib.addPowerupByCode(List);
  const isAnswer = options.asChild ? example?.anyChildHasPowerup(MultiLineCard) : example?.hasPowerup(MultiLineCard);
  if (options.isCardItem || isAnswer) await zib.addPowerupByCode(MultiLineCard);
  // Words that Enter takes along stay as private as they were.
  if (options.takesWords && example?.getDirectlyHasPrivatePowerup()) await zib.setIsPrivate(true);
  if (example?.getIsMultiChoiceCardItem()) void recordUsage(Trackables.addedMultipleChoiceOption);
}

import { type DrawingItem, isForCards } from "#client/records/drawing_item.ts";
import type { ImageElement, StoredDrawing } from "#client/records/rich_text.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { withLock } from "#client/runtime/waiting/named_locks.ts";
import { generateId } from "#client/storage/ids/document_id.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { getZibCollection } from "../zib/zib_lookup.ts";
import type { ZibObject } from "../zib/zib_object.ts";
import { type DrawingItemDiffs, writeDrawingItems } from "./drawing_saves.ts";
import {
  changePicture,
  type Picture,
  type PicturePlace,
  pictureAt,
  picturesOf,
  placeOfImage,
  placeOfPicture,
} from "./pictures.ts";

/*
 * Drawings and covered images within a line. What makes cards stands in the element itself, since cards are made from the
 * text; all other items lie on Zibs of their own, which the element names.
 */

const Z_ORDER_VERSION = 2;
const { DISABLED_CLOZE_IDS } = ZibFieldKeys;

/** Images keep theirs under another name than drawings: there, `drawing` is an older form. */
const fieldOf = (picture: Picture) => (picture.i === "i" ? "drawingData" : "drawing");

/** What is drawn on the picture and stands in its text. The oldest drawings have their whole canvas there. */
export function drawingOf(picture: Picture): StoredDrawing {
  const stored: StoredDrawing = (picture as { [field: string]: any })[fieldOf(picture)] ?? {};
  const isOldest = "state" in picture && picture.state && !stored.items && !stored.itemZibIds;
  return isOldest ? { ...stored, items: picture.state!.items, bounds: picture.state!.bounds ?? stored.bounds } : stored;
}

/** An editor that opens sees what the one before it has left. */
const inTurn = (zib: ZibObject, name: string, run: () => Promise<void>) =>
  withLock(`linkedDrawings:${zib.owner}:${zib._id}`, () => writeGuarantee(name, run));

/** All living items of the picture, each once. */
export async function readLinkedDrawing(owner: string, picture: Picture): Promise<DrawingItem[]> {
  await getZibCollection(owner).findManyAsync(drawingOf(picture).itemZibIds);
  return numbered(picture, loadedItemsOf(owner, picture));
}

function loadedItemsOf(owner: string, picture: Picture): DrawingItem[] {
  const { items = [], itemZibIds = [] } = drawingOf(picture);
  const holders = getZibCollection(owner).findMany(itemZibIds);
  const stored = holders.flatMap((holder) => holder.getDirectlyStoredDrawingItems());
  const byId = new Map([...stored, ...items].map((item) => [item._id, item]));
  return [...byId.values()].filter((item) => !item.deletedAt);
}

/** In old drawings some items have no number, and lie on those that have one. Today a missing number is the lowest. */
function numbered(picture: Picture, items: DrawingItem[]): DrawingItem[] {
  const isToday = drawingOf(picture).zOrderVersion === Z_ORDER_VERSION;
  if (isToday || items.every(({ zIndex }) => zIndex === undefined)) return items;
  let last = Math.max(...items.map(({ zIndex }) => Number(zIndex ?? 0)));
  return items.map((item) => (item.zIndex === undefined ? { ...item, zIndex: ++last } : item));
}

/**
 * A drawing that came along with copied words, or moved on to another line with them, still names the Zibs below the line
 * where it was. It gets its own here: before somebody draws on it, which would change the other one too, and before those go
 * with their line. So does one that was copied within its line. Older drawings have all of their strokes in the text: they move out
 * of it too.
 */
export function ownLinkedDrawings(zib: ZibObject): Promise<void> {
  return inTurn(zib, "ownLinkedDrawings", async () => {
    const pictures = picturesOf(zib);
    for (const [index, picture] of pictures.entries()) {
      const { items: inText = [], itemZibIds = [] } = drawingOf(picture);
      const strokes = inText.filter((item) => !isForCards(item));
      const holders = await getZibCollection(zib.owner).findManyAsync(itemZibIds);
      const others = picturesOf(zib).filter(({ imgId }) => imgId !== picture.imgId);
      const isShared = (id: string) => others.some((other) => drawingOf(other).itemZibIds?.includes(id));
      const foreign = holders.filter(({ _id, parent }) => parent !== zib._id || isShared(_id));
      const numBefore = pictures.slice(0, index).filter(({ imgId }) => imgId === picture.imgId).length;
      const place = picture.imgId && placeOfImage(zib, picture, numBefore);
      if (foreign.length + strokes.length === 0 || !place) continue;
      const items = [...foreign.flatMap((holder) => holder.getDirectlyStoredDrawingItems()), ...strokes];
      const changedItems = items.filter((item) => !item.deletedAt);
      const { newHolders } = await writeDrawingItems(zib, [], { changedItems, deletedItemIds: [] });
      const isForeign = (id: string) => foreign.some(({ _id }) => _id === id);
      await changePicture(zib, place, (now) => {
        const { itemZibIds: ids = [], items: found = [], ...stored } = drawingOf(now);
        const own = [...ids.filter((id) => !isForeign(id)), ...newHolders.map(({ _id }) => _id)];
        return { [fieldOf(now)]: { ...stored, items: found.filter(isForCards), itemZibIds: own } };
      });
    }
  });
}

/**
 * A picture that was copied within its line is still the same as the first one: it gets strokes, covers and cards of its own, on or off
 * as those are.
 */
export async function ownPicture(zib: ZibObject, place: PicturePlace): Promise<void> {
  const { imgId } = pictureAt(zib, place) ?? {};
  if (!imgId || picturesOf(zib).filter((each) => each.imgId === imgId).length < 2) return;
  const newIds = new Map<string, string>();
  await changePicture(zib, place, (picture) => {
    const newIdOf = (id: string) => newIds.get(id) ?? newIds.set(id, generateId()).get(id)!;
    const { [fieldOf(picture)]: drawing, clozeOrder } = picture as ImageElement;
    const items = drawing?.items?.map((item) =>
      item.occlusionCard
        ? { ...item, occlusionCard: { ...item.occlusionCard, cId: newIdOf(item.occlusionCard.cId) } }
        : item,
    );
    return {
      imgId: `p_${generateId()}`,
      ...(items && { [fieldOf(picture)]: { ...drawing, items } }),
      ...(clozeOrder && { clozeOrder: clozeOrder.map(newIdOf) }),
    };
  });
  const off = zib[DISABLED_CLOZE_IDS] ?? [];
  const newOff = off.flatMap((id) => newIds.get(id) ?? []);
  if (newOff.length > 0) await zib.update({ [DISABLED_CLOZE_IDS]: [...newOff, ...off] });
  await ownLinkedDrawings(zib);
}

/** Writes what an editor has changed. A picture that is gone meanwhile takes nothing any more. */
export function saveLinkedDrawing(
  zib: ZibObject,
  imgId: string,
  { changedItems: changed, deletedItemIds }: DrawingItemDiffs,
  further: Partial<Picture> = {},
): Promise<void> {
  return inTurn(zib, "saveLinkedDrawingState", async () => {
    const place = placeOfPicture(zib, imgId);
    const picture = place && pictureAt(zib, place);
    if (!picture) return;
    const { itemZibIds = [] } = drawingOf(picture);
    const holders = await getZibCollection(zib.owner).findManyAsync(itemZibIds);
    // From now on it has today's order.
    const before = loadedItemsOf(zib.owner, picture);
    const touched = new Set([...deletedItemIds, ...changed.map(({ _id }) => _id)]);
    const old = numbered(picture, before).filter((item, i) => item !== before[i] && !touched.has(item._id));
    const changedItems = [...old, ...changed];
    const inline = changedItems.filter(isForCards);
    const diffs = {
      changedItems: changedItems.filter((item) => !isForCards(item)),
      deletedItemIds: [...deletedItemIds, ...inline.map(({ _id }) => _id)],
    };
    // The first strokes are a step for undo, since they change the text. Were later ones none, they would go with those.
    const { newHolders } = await writeDrawingItems(zib, holders, diffs, { isStepOfNotes: true });
    // Its text may stay as it is, and would go with the template, strokes and all.
    await zib.markTemplateInstanceAsChangedAfterCreation();
    const gone = new Set([...deletedItemIds, ...changedItems.map(({ _id }) => _id)]);
    const hadInline = drawingOf(picture).items?.some(({ _id }) => gone.has(_id));
    if (newHolders.length === 0 && inline.length === 0 && !hadInline && Object.keys(further).length === 0) return;
    await changePicture(zib, placeOfPicture(zib, imgId) ?? place, (now) => {
      const stored = drawingOf(now);
      return {
        ...further,
        [fieldOf(now)]: {
          ...stored,
          items: [...(stored.items ?? []).filter(({ _id }) => !gone.has(_id)), ...inline],
          itemZibIds: [...(stored.itemZibIds ?? []), ...newHolders.map(({ _id }) => _id)],
          zOrderVersion: Z_ORDER_VERSION,
        },
      };
    });
  });
}

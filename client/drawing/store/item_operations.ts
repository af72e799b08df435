import { areasAround } from "#client/model/payloads/cover_areas.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { generateId } from "#client/storage/ids/document_id.ts";
import { detachedArrow, reattachedArrow } from "../items/attached_arrows.ts";
import { compareZOrder, type DrawingItem, type GroupItem } from "../items/drawing_item.ts";
import { mindMapNodes } from "../items/mind_map.ts";
import { type Box, boxAround, DCWorkspaceFrameRect, type Point, roundCoordinate } from "../items/points.ts";
import type { DrawingCanvasStore } from "./canvas_store.ts";

const idsOf = (items: readonly DrawingItem[]): ReadonlySet<string> => new Set(items.map(({ _id }) => _id));

/** Areas with settings for cards whose covers are all among these: they go wherever those go. */
export function areasHeldBy(ids: ReadonlySet<string>, store: DrawingCanvasStore): DrawingItem[] {
  const areas = store.getItemsArray().filter(({ type }) => type === "viewable_occlusion_area");
  return areas.filter((area) => {
    const covers = coversIn(area, areas, store);
    return covers.length > 0 && covers.every(({ _id }) => ids.has(_id));
  });
}

/** Those for which the settings of the area count. */
export const coversIn = (area: DrawingItem, areas: readonly DrawingItem[], store: DrawingCanvasStore): DrawingItem[] =>
  store.queryRect(area).filter((item) => item.occlusionCard && areasAround(areas, item).includes(area));

/** The covers that lie on these pictures. Where several pictures lie there, on the one right below the cover. */
export function coversOn(ids: ReadonlySet<string>, store: DrawingCanvasStore): DrawingItem[] {
  if (![...ids].some((id) => store.getItem(id)?.type === "image")) return [];
  return store.getItemsArray().filter((cover) => {
    if (!cover.occlusionCard) return false;
    const middle = DCWorkspaceFrameRect.fromDrawingItem(cover).getCenterPoint();
    const pictures = store
      .queryRect({ ...middle, width: 0, height: 0 })
      .filter((item) => item.type === "image" && DCWorkspaceFrameRect.fromDrawingItem(item).containsPoint(middle))
      .sort(compareZOrder);
    const picture = pictures.findLast((item) => compareZOrder(item, cover) < 0) ?? pictures[0];
    return picture !== undefined && ids.has(picture._id);
  });
}

/** Nodes with their branches. A picture or a box on a branch is none of its nodes: it stays, with what hangs on it. */
export function withBranches(items: readonly DrawingItem[], store: DrawingCanvasStore): DrawingItem[] {
  const nodes = mindMapNodes(store.getItemsArray());
  const isNode = ({ type }: DrawingItem) => type === "mindmap";
  const branchOf = (item: DrawingItem): DrawingItem[] => {
    const children = nodes.get(item._id)?.children.map((child) => child.item) ?? [];
    return [item, ...children.filter(isNode).flatMap(branchOf)];
  };
  return [...new Set(items.flatMap((item) => (isNode(item) ? branchOf(item) : item)))];
}

/** Arrows that were attached to them stay where they are. The lines of a mind map go with the nodes that they joined. */
export function removeItems(store: DrawingCanvasStore, ids: Iterable<string>): void {
  const gone = new Set(ids);
  for (const { item, edge, parent } of mindMapNodes(store.getItemsArray()).values()) {
    if (edge && (gone.has(item._id) || gone.has(parent!.item._id))) gone.add(edge._id);
  }
  for (const { _id } of areasHeldBy(gone, store)) gone.add(_id);
  store.batchItemChangeNotifications(() => {
    for (const item of store.getItemsArray()) {
      if (item.type !== "arrow" || gone.has(item._id)) continue;
      const free = detachedArrow(item, (id) => gone.has(id));
      if (free) store.replaceItem(item._id, free);
    }
    store.removeItems(gone);
  });
}

/** Moves items, and the ends of arrows that are attached to them. An end that is attached to what stays, stays too. */
export function moveItems(store: DrawingCanvasStore, ids: ReadonlySet<string>, by: Point): void {
  store.batchItemChangeNotifications(() => {
    for (const id of ids) {
      const item = store.getItem(id);
      if (item) store.updateItem(id, { x: roundCoordinate(item.x + by.x), y: roundCoordinate(item.y + by.y) });
    }
    for (const item of store.getItemsArray()) {
      if (item.type !== "arrow") continue;
      const { _id, snapTailOntoItemId: tailId = "", snapHeadOntoItemId: headId = "" } = item;
      if (![_id, tailId, headId].some((id) => ids.has(id))) continue;
      const moved = reattachedArrow(item, (id) => store.getItem(id));
      if (moved) store.replaceItem(item._id, moved);
    }
  });
}

/**
 * The same items once more, in front of all others. Arrows among them are attached to the copies, and areas of cards make
 * cards of their own: two places for one card would ask for both. The highlight of a PDF has one note, which goes with it, so
 * there is no second one. Cards in `cutCards` were asked here until their covers were cut, and go on.
 */
export function copiesOf(
  items: readonly DrawingItem[],
  store: DrawingCanvasStore,
  by: Point,
  cutCards: ReadonlySet<string> = new Set(),
): DrawingItem[] {
  const copied = items.filter(({ type }) => type !== "pdf_area_highlight");
  const newIds = new Map(copied.map(({ _id }) => [_id, generateId()]));
  const present = new Set(store.getItemsArray().map(({ occlusionCard }) => occlusionCard?.cId));
  const newClozeIds = new Map([...cutCards].flatMap((cId) => (present.has(cId) ? [] : [[cId, cId]])));
  let zIndex = store.getZIndexForNewItem();
  return copied.map((item) => {
    const copy = { ...item, _id: newIds.get(item._id)!, x: item.x + by.x, y: item.y + by.y, zIndex: zIndex++ };
    if (copy.occlusionCard) {
      const { cId } = copy.occlusionCard;
      if (!newClozeIds.has(cId)) newClozeIds.set(cId, generateId());
      copy.occlusionCard = { ...copy.occlusionCard, cId: newClozeIds.get(cId)! };
    }
    if (copy.type !== "arrow") return copy;
    const attached = detachedArrow(copy, (id) => !newIds.has(id)) ?? copy;
    return {
      ...attached,
      ...(attached.snapTailOntoItemId && { snapTailOntoItemId: newIds.get(attached.snapTailOntoItemId) }),
      ...(attached.snapHeadOntoItemId && { snapHeadOntoItemId: newIds.get(attached.snapHeadOntoItemId) }),
    };
  });
}

export const isWithin = (item: DrawingItem, outer: Box): boolean => {
  const { x, y, width, height } = DCWorkspaceFrameRect.fromDrawingItem(item).getUnrotatedBoundingBox();
  return x >= outer.x && y >= outer.y && x + width <= outer.x + outer.width && y + height <= outer.y + outer.height;
};

/**
 * These items, what lies in the groups among them, the covers on their pictures, and the settings of their cards, from the back to the
 * front.
 */
export function withItemsInGroups(ids: readonly string[], store: DrawingCanvasStore): DrawingItem[] {
  const items = ids.flatMap((id) => store.getItem(id) ?? []);
  const inGroups = items
    .filter(({ type }) => type === "group")
    .flatMap((group) => store.queryRect(group).filter((item) => isWithin(item, group)));
  const found = [...items, ...inGroups];
  const taken = [...found, ...coversOn(idsOf(found), store)];
  const areas = areasHeldBy(idsOf(taken), store);
  return [...new Set([...taken, ...areas])].sort(compareZOrder);
}

const GROUP_MARGIN = 32;

/** A frame around items, below all others. What lies in it moves along. */
export function frameAround(items: readonly DrawingItem[], store: DrawingCanvasStore): GroupItem | undefined {
  const around = boxAround(items.map((item) => DCWorkspaceFrameRect.fromDrawingItem(item).getUnrotatedBoundingBox()));
  if (!around) return undefined;
  return {
    _id: generateId(),
    type: "group",
    createdAt: currentTimeMs(),
    x: roundCoordinate(around.x - GROUP_MARGIN),
    y: roundCoordinate(around.y - GROUP_MARGIN),
    width: roundCoordinate(around.width + 2 * GROUP_MARGIN),
    height: roundCoordinate(around.height + 2 * GROUP_MARGIN),
    rotation: 0,
    opacity: 1,
    text: [""],
    zIndex: (store.getItemsSortedByZIndex()[0]?.zIndex ?? 0) - 1,
  };
}

export type Arrangement = "forward" | "backward" | "front" | "back";

/** Puts items in front of others or behind them. Among each other they keep their order. */
export function arrangeItems(store: DrawingCanvasStore, ids: ReadonlySet<string>, way: Arrangement): void {
  // Each item is written for that. The very front and back have room as they are.
  if (way === "forward" || way === "backward") numberItems(store);
  const sorted = store.getItemsSortedByZIndex();
  const chosen = sorted.filter(({ _id }) => ids.has(_id));
  const others = sorted.filter(({ _id }) => !ids.has(_id));
  if (chosen.length === 0 || others.length === 0) return;
  const isUp = way === "forward" || way === "front";
  const edge = sorted.indexOf(isUp ? chosen.at(-1)! : chosen[0]!);
  const passed = isUp
    ? sorted.slice(edge).find((item) => !ids.has(item._id))
    : sorted.slice(0, edge).findLast((item) => !ids.has(item._id));
  const beyond = way === "front" ? others.at(-1)! : way === "back" ? others[0]! : passed;
  if (!beyond) return;
  const next = others[others.indexOf(beyond) + (isUp ? 1 : -1)];
  // Between the two neighbours there is always room for a number.
  const [from, to] = isUp
    ? [beyond.zIndex ?? 0, next?.zIndex ?? (beyond.zIndex ?? 0) + chosen.length + 1]
    : [next?.zIndex ?? (beyond.zIndex ?? 0) - chosen.length - 1, beyond.zIndex ?? 0];
  store.updateItems(
    chosen.map(({ _id }, i) => ({ _id, zIndex: from + ((to - from) * (i + 1)) / (chosen.length + 1) })),
  );
}

/** In old drawings items lie in the order of their times, and there is no place between two of them. */
function numberItems(store: DrawingCanvasStore): void {
  // Marked areas lie below all ink, and what changes on them is taken for a move.
  const items = store.getItemsSortedByZIndex().filter(({ type }) => type !== "pdf_area_highlight");
  if (items.every(({ zIndex }) => zIndex !== undefined)) return;
  store.updateItems(items.map(({ _id }, i) => ({ _id, zIndex: i + 1 })));
}

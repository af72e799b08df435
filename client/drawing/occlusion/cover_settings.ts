import { areasAround, settingsAround } from "#client/model/payloads/cover_areas.ts";
import type { CoverSettings } from "#client/records/drawing_item.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { generateId } from "#client/storage/ids/document_id.ts";
import type { DrawingItem, ViewableOcclusionAreaItem } from "../items/drawing_item.ts";
import { drawnBox } from "../items/item_box.ts";
import { boxAround, roundCoordinate } from "../items/points.ts";
import type { DrawingCanvasStore } from "../store/canvas_store.ts";
import { coversIn } from "../store/item_operations.ts";

const MARGIN = 10;
const names = ["typeInLabelsInQueue", "autoZoomInQueue", "hideAllTestOne"] as const satisfies (keyof CoverSettings)[];

/** The one area with settings around all of these covers, if there is one. */
export function areaOfCovers(
  store: DrawingCanvasStore,
  covers: readonly DrawingItem[],
): ViewableOcclusionAreaItem | undefined {
  const items = store.getItemsArray();
  const [area, ...others] = new Set(covers.map((cover) => areasAround(items, cover)[0]));
  return others.length === 0 ? (area as ViewableOcclusionAreaItem | undefined) : undefined;
}

/** In the area around the covers, or in a new one. An area that says nothing else than the note goes. `usual` is what that says. */
export function changeCoverSettings(
  store: DrawingCanvasStore,
  covers: readonly DrawingItem[],
  changed: CoverSettings,
  usual: Required<CoverSettings>,
): void {
  const area = areaOfCovers(store, covers);
  if (!area) {
    const { x, y, width, height } = boxAround(covers.map(drawnBox))!;
    store.addItem({
      _id: generateId(),
      type: "viewable_occlusion_area",
      createdAt: currentTimeMs(),
      x: roundCoordinate(x - MARGIN),
      y: roundCoordinate(y - MARGIN),
      width: roundCoordinate(width + 2 * MARGIN),
      height: roundCoordinate(height + 2 * MARGIN),
      rotation: 0,
      opacity: 1,
      // With the covers, so that ink before and after them stays in one layer.
      zIndex: covers[0]!.zIndex,
      ...changed,
    });
    return;
  }
  const next = { ...area, ...changed };
  const others = store.getItemsArray().filter((item) => item !== area);
  const saysMore = coversIn(area, store.getItemsArray(), store).some((cover) => {
    const without = settingsAround(others, cover.occlusionCard!.cId);
    return names.some((name) => next[name] !== undefined && next[name] !== (without[name] ?? usual[name]));
  });
  if (saysMore) store.updateItem(area._id, { ...changed });
  else store.removeItem(area._id);
}

import { matchesShortcutAction } from "#client/editor/keys/key_bindings.ts";
import { letterOfKey } from "#client/ui/focus/key_letter.ts";
import { CURRENT_STROKE_CONFIG_VERSION, StrokeConfigTable } from "../ink/stroke_config.ts";
import { MARKER_COLOURS } from "../items/colours.ts";
import { type DrawingItem, isMarker, isSquiggleItem, StrokeType } from "../items/drawing_item.ts";
import { drawnBox } from "../items/item_box.ts";
import { boxAround, type Point } from "../items/points.ts";
import type { ItemFields } from "../store/canvas_store.ts";
import {
  type Arrangement,
  arrangeItems,
  copiesOf,
  coversOn,
  frameAround,
  moveItems,
  removeItems,
  withBranches,
  withItemsInGroups,
} from "../store/item_operations.ts";
import type { ToolContext } from "./canvas_tool.ts";
import { isTakenInBulk } from "./selection_filters.ts";

export const DUPLICATE_BESIDE = { x: 20, y: 20 };
/** Of shapes and arrows, in units. */
export const SHAPE_THICKNESS_PRESETS = [1, 2, 4] as const;

const arrangementKeys = {
  ArrangeBringForward: "forward",
  ArrangeSendBackward: "backward",
  ArrangeBringToFront: "front",
  ArrangeSendToBack: "back",
} as const satisfies Record<string, Arrangement>;

const nudges: Record<string, Point | undefined> = {
  ArrowLeft: { x: -1, y: 0 },
  ArrowRight: { x: 1, y: 0 },
  ArrowUp: { x: 0, y: -1 },
  ArrowDown: { x: 0, y: 1 },
};

const canBeInGroup = ({ type }: DrawingItem) => type !== "pdf_area_highlight" && type !== "viewable_occlusion_area";

interface SelectionActionsOptions
  extends Pick<ToolContext, "store" | "undoRedo" | "zoomModule" | "toolSettingsManager"> {
  /** With the select tool, so that the next press moves them. */
  select(ids: readonly string[]): void;
  /** Those that may go. Asks before notes go with them. */
  removable(items: readonly DrawingItem[]): Promise<readonly DrawingItem[]>;
  /** Items that follow one of these, such as the branches of a mind map. */
  followersOf?(ids: ReadonlySet<string>): readonly string[];
}

/** What can be done with the selected items, by keys and menus. Each is one step for undo. */
export class SelectionActions {
  constructor(private readonly options: SelectionActionsOptions) {}

  get items(): DrawingItem[] {
    const { store } = this.options;
    return store.getSelectedItemIds().flatMap((id) => store.getItem(id) ?? []);
  }

  /** What moves with them too, and is copied with them. A box from which a line leads to a mind map goes without the map. */
  get itemsWithThoseInGroups(): DrawingItem[] {
    const { store, followersOf } = this.options;
    const { items } = this;
    const nodes = items.filter(({ type }) => type === "mindmap").map(({ _id }) => _id);
    const followers = followersOf?.(new Set(nodes)) ?? [];
    return withItemsInGroups([...new Set([...items.map(({ _id }) => _id), ...followers])], store);
  }

  /** Of a group only the frame. */
  async remove(items: readonly DrawingItem[] = withBranches(this.items, this.options.store)): Promise<void> {
    const going = await this.options.removable(items);
    this.asStep(() =>
      removeItems(
        this.options.store,
        going.map(({ _id }) => _id),
      ),
    );
  }

  selectAll(): void {
    this.selectAmong(this.options.store.getItemsArray());
  }

  selectAllVisible(): void {
    const { store, zoomModule } = this.options;
    this.selectAmong(store.queryRect(zoomModule.getVisibleWorkspaceRect()));
  }

  private selectAmong(candidates: readonly DrawingItem[]): void {
    const { select, toolSettingsManager } = this.options;
    const settings = toolSettingsManager.getToolSettings("selection");
    const items = candidates.filter(({ type }) => type !== "pdf_area_highlight");
    select(items.filter((item) => isTakenInBulk(item, settings)).map(({ _id }) => _id));
  }

  duplicate(): void {
    const items = this.itemsWithThoseInGroups;
    this.insertCopies(items, DUPLICATE_BESIDE);
    const around = boxAround([...items, ...this.items].map(drawnBox));
    if (around) this.options.zoomModule.adjustViewportToContainWorkspaceRect(around);
  }

  /** New ids, in front of all others, and selected, but for what goes with a picture by itself. */
  insertCopies(items: readonly DrawingItem[], by: Point, cutCards?: ReadonlySet<string>): void {
    if (items.length === 0) return;
    const { store, select } = this.options;
    const copies = copiesOf(items, store, by, cutCards);
    this.asStep(() => store.addItems(copies));
    const covers = new Set(coversOn(new Set(copies.map(({ _id }) => _id)), store).map(({ _id }) => _id));
    select(
      copies.filter(({ _id, type }) => type !== "viewable_occlusion_area" && !covers.has(_id)).map(({ _id }) => _id),
    );
  }

  /** Puts a frame around the selected items. */
  group(): void {
    const { store, select } = this.options;
    const { items } = this;
    const group = items.length > 1 ? frameAround(items.filter(canBeInGroup), store) : undefined;
    if (!group) return;
    this.asStep(() => store.addItem(group));
    select([group._id]);
  }

  /** An arrow with corners or a bend goes the way again that it finds by itself. */
  resetRoutes(): void {
    this.change((item) =>
      item.type === "arrow"
        ? { bend: undefined, bendPosition: undefined, elbowPosition: undefined, elbowPoints: undefined }
        : undefined,
    );
  }

  arrange(way: Arrangement): void {
    const { store } = this.options;
    const ids = new Set(store.getSelectedItemIds());
    const covers = coversOn(ids, store);
    this.asStep(() => {
      arrangeItems(store, ids, way);
      // What they cover could be read.
      const sorted = store.getItemsSortedByZIndex().map(({ _id }) => _id);
      const highest = sorted.findLastIndex((id) => ids.has(id));
      const hidden = covers.filter(({ _id }) => !ids.has(_id) && sorted.indexOf(_id) < highest);
      arrangeItems(store, new Set(hidden.map(({ _id }) => _id)), "front");
    });
  }

  nudge(by: Point): void {
    const { store } = this.options;
    const ids = new Set(this.itemsWithThoseInGroups.map(({ _id }) => _id));
    this.asStep(() => moveItems(store, ids, by));
  }

  /** Marked words could not be read below the colour of a pen, and markers have their own. */
  setColor(color: number): void {
    const isForMarkers = MARKER_COLOURS.some((each) => each === color);
    this.change((item) => ("color" in item && isMarker(item) === isForMarkers ? { color } : undefined));
  }

  /** Small, medium or large, as each kind of item has it. */
  setSize(index: 0 | 1 | 2): void {
    this.change((item) => {
      if (isSquiggleItem(item)) return { thickness: StrokeConfigTable[item.strokeType].thicknessPresets[index] };
      return item.type === "shape" || item.type === "arrow" ? { thickness: SHAPE_THICKNESS_PRESETS[index] } : undefined;
    });
  }

  /** The width stays small, medium or large. */
  setStrokeType(strokeType: StrokeType): void {
    this.change((item) => {
      if (!isSquiggleItem(item) || item.strokeType === StrokeType.DEFAULT_OCCLUSION_TAPE) return undefined;
      const { thicknessPresets, isSolidOnly } = StrokeConfigTable[strokeType];
      const size = StrokeConfigTable[item.strokeType].thicknessPresets.indexOf(item.thickness);
      return {
        strokeType,
        strokeConfigVersion: CURRENT_STROKE_CONFIG_VERSION,
        // It would go on looking like the pen of before.
        ...("nibInk" in item && { nibInk: undefined }),
        thickness: thicknessPresets[size] ?? item.thickness,
        ...(isSolidOnly && { dashing: "solid" }),
      };
    });
  }

  setArrowShape(shape: "straight" | "curve" | "corner"): void {
    this.change((item) => {
      if (item.type !== "arrow") return undefined;
      // One from an earlier time as a curve would come back.
      return { shape, ...(item.shape === "straight" && shape === "curve" && { bend: 0, bendPosition: 0.5 }) };
    });
  }

  onKeyDown(event: KeyboardEvent): boolean {
    const hasMod = event.ctrlKey || event.metaKey;
    const letter = letterOfKey(event);
    if (hasMod && letter === "a") {
      this.selectAll();
      return true;
    }
    if (this.items.length === 0) return false;
    for (const [action, way] of Object.entries(arrangementKeys)) {
      if (!matchesShortcutAction(event, action as keyof typeof arrangementKeys)) continue;
      this.arrange(way);
      return true;
    }
    // With Alt, arrows lead back and forward.
    const nudge = event.altKey ? undefined : nudges[event.key];
    if (event.key === "Delete" || event.key === "Backspace") void this.remove();
    else if (event.key === "Escape") this.options.store.selectItems([]);
    else if (hasMod && letter === "d") this.duplicate();
    else if (hasMod && letter === "g") this.group();
    else if (nudge && !hasMod) {
      const way = event.shiftKey ? 10 : 1;
      this.nudge({ x: nudge.x * way, y: nudge.y * way });
    } else return false;
    return true;
  }

  /** In one step for undo. Nothing for an item that stays as it is. */
  change(fieldsFor: (item: DrawingItem) => ItemFields | undefined): void {
    const { store } = this.options;
    this.asStep(() =>
      store.updateItems(
        this.items.flatMap((item) => {
          const fields = fieldsFor(item);
          return fields ? { ...fields, _id: item._id } : [];
        }),
      ),
    );
  }

  private asStep(change: () => void): void {
    const { undoRedo } = this.options;
    undoRedo.closeStep();
    change();
    undoRedo.closeStep();
  }
}

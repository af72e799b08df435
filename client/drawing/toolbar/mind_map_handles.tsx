/*
 * Draws plus buttons around a single selected mind map node, and each creates a related node when
 * clicked. The node's box is converted from the workspace to canvas pixels in the render, and the
 * buttons are placed from its edges. Between renders the layer is hidden by hand when the
 * selection updates, so that no button stands at an old place.
 */
import { type ReactElement, useRef } from "react";
import { translate } from "#client/runtime/translate.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { PlusIcon } from "#client/ui/icons/icons.ts";
import type { DrawingCanvasController } from "../canvas/controller.ts";
import { type Side, sideOf } from "../items/mind_map.ts";
import type { Relation } from "../tools/mind_maps.ts";
import { useSelectionUpdates } from "./use_selection_updates.ts";

/**
 * From the node's edge to the middle of a button, in canvas pixels, so it doesn't grow with the
 * zoom.
 */
const DISTANCE = 16;

/** The plus signs around a selected node: outwards for a child, above and below for a sibling. */
export function MindMapHandles({ controller }: { controller: DrawingCanvasController }): ReactElement | null {
  const { store, zoomModule, selectionMode, textEditing, mindMaps } = controller;
  const layer = useRef<HTMLDivElement>(null);
  useSelectionUpdates(controller, () => layer.current && (layer.current.style.visibility = "hidden"));
  // The buttons give way while the selection is busy or a text is being edited.
  const isAway = useReactive(
    () => selectionMode.isBusy.get() || textEditing.editedId.get() !== undefined,
    [controller],
    "isMindMapHandleAway",
  );
  // With two or more items selected there is no node to speak of, and neither when the one item
  // isn't part of a mind map.
  const [id, ...others] = store.getSelectedItemIds();
  const node = id && others.length === 0 ? mindMaps.nodeOf(id) : undefined;
  if (isAway || !node) return null;

  const { x, y, width, height } = node.item;
  const { canvasX: left, canvasY: top } = zoomModule.workspaceToCanvasPoint({ x, y });
  // A node 120 wide at zoom 1.5 takes 180 pixels.
  const [w, h] = [width * zoomModule.zoomLevel, height * zoomModule.zoomLevel];
  // A node without a parent can grow to both sides. Any other one gets its child button on the
  // side where it already lies.
  const sides: Side[] = node.parent ? [sideOf(node)] : ["left", "right"];
  // For a node with left 100 and w 180, the child buttons stand at x 84 and 296 and those for
  // siblings at 190, its middle. A node without a parent has no siblings, so it gets no buttons
  // above and below.
  const handles: { relation: Relation; side?: Side; label: string; x: number; y: number }[] = [
    ...sides.map((side) => ({
      relation: "child" as const,
      side,
      label: translate("Add a child"),
      x: side === "left" ? left - DISTANCE : left + w + DISTANCE,
      y: top + h / 2,
    })),
    ...(node.parent
      ? [
          {
            relation: "sibling_before" as const,
            label: translate("Add a sibling above"),
            x: left + w / 2,
            y: top - DISTANCE,
          },
          {
            relation: "sibling_after" as const,
            label: translate("Add a sibling below"),
            x: left + w / 2,
            y: top + h + DISTANCE,
          },
        ]
      : []),
  ];
  // The key changes with zoom and position, which makes React build a new layer. The `visibility`
  // set by hand on the old element goes with it; React wouldn't take it back, since it isn't among
  // the styles it was given.
  return (
    <div ref={layer} key={`${zoomModule.zoomLevel} ${left} ${top}`} className="pointer-events-none absolute inset-0">
      {handles.map((handle) => (
        <button
          key={`${handle.relation} ${handle.side}`}
          type="button"
          aria-label={handle.label}
          title={handle.label}
          style={{ left: handle.x, top: handle.y }}
          className="pointer-events-auto absolute grid size-5 -translate-1/2 place-items-center rounded-full border zq-clr-background-primary zq-clr-border-accent zq-clr-content-accent"
          onClick={() => mindMaps.createMindmapNode(node.item._id, handle.relation, handle.side)}
        >
          <PlusIcon size={12} />
        </button>
      ))}
    </div>
  );
}

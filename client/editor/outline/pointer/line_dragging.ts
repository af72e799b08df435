import type { HierarchyEditorTreeController } from "../controller.ts";
import { type OutlineOnScreen, outlineAt } from "../outlines_on_screen.ts";
import {
  EditorNodeType,
  type EditorTreeNode,
  isWithinAny,
  placeBelow,
  standTogether,
} from "../tree/editor_tree_node.ts";
import { BULLET_WIDTH, INDENT_STEP } from "../view/estimate_height.ts";
import { DragPicture } from "./drag_picture.ts";
import { followPointer } from "./pointer_gesture.ts";

/** Further right than this behind the start of a text, the lines become children of that line. */
const CHILD_OFFSET = 30;

interface DropPlace {
  parent: EditorTreeNode;
  index: number;
  /** Where the bar shows it, on the screen. */
  top: number;
  left: number;
}

/**
 * Moves lines with the pointer: the selected ones when the press was on one of them, else the pressed one. With Alt they
 * stay where they are, and a portal shows them there too.
 */
export function startDragging(press: PointerEvent, pressed: EditorTreeNode, source: OutlineOnScreen): void {
  const { controller: outline, view, signal } = source;
  const selected = outline.focus.selectedNodes;
  const nodes = selected.includes(pressed) ? selected : [pressed];
  const ids = new Set(nodes.map((node) => node.zibId));
  const bar = document.createElement("div");
  bar.className = "outline-drop-bar";
  let picture: DragPicture | undefined;
  let target: OutlineOnScreen | undefined;
  let place: DropPlace | undefined;
  followPointer(press, view.scroller, {
    signal,
    begin() {
      if (outline.readOnly) return false;
      document.body.classList.add("is-dragging-lines");
      picture = new DragPicture(nodes, view);
      outline.selection.select(nodes);
      return true;
    },
    move(x, y) {
      picture?.moveTo(x, y);
      // Beyond the edge of its pane the pointer goes on scrolling it.
      const under = outlineAt(x, y);
      target = under ?? target;
      place = under && !under.controller.readOnly ? dropPlaceAt(x, y, ids, under) : undefined;
      if (place) {
        const { right } = under!.view.element.getBoundingClientRect();
        bar.style.cssText = `top: ${place.top}px; left: ${place.left}px; width: ${right - place.left}px`;
        if (!bar.isConnected) document.body.append(bar);
      } else bar.remove();
      return target?.view.scroller ?? false;
    },
    end(isReleased) {
      bar.remove();
      picture?.remove();
      document.body.classList.remove("is-dragging-lines");
      // Another window may have taken either away meanwhile.
      if (!isReleased || !place || !target?.controller.tree.has(place.parent) || !standTogether(nodes)) return;
      if (press.altKey) showInPortals(nodes, place, target.controller);
      else if (target === source) void outline.moves.moveBefore(nodes, place, "dragZibs");
      else void moveThere(nodes, place, outline, target.controller);
    },
  });
}

/** Into another outline. */
async function moveThere(
  nodes: readonly EditorTreeNode[],
  { parent, index }: DropPlace,
  from: HierarchyEditorTreeController,
  { focus, notes, sync, writes }: HierarchyEditorTreeController,
): Promise<void> {
  const ids = nodes.map((node) => node.zibId);
  const { portalId } = nodes[0];
  const place = placeBelow(parent, index);
  const written = writes.add(
    "dragZibs",
    () => notes.move(ids, { portalId }, place),
    () => from.writes.whenIdle(),
  );
  focus.selectRange(ids, place.portalId);
  await written;
  sync.recheckPlaces(ids);
  from.sync.recheckPlaces(ids);
}

function showInPortals(
  nodes: readonly EditorTreeNode[],
  { parent, index }: DropPlace,
  { notes, writes }: HierarchyEditorTreeController,
): void {
  const ids = nodes.map((node) => node.zibId);
  const place = placeBelow(parent, index);
  void writes.add("dragZibsToPortal", () => notes.showInPortalAt(ids, place));
}

/** Before or after the nearest line, or below it. Nothing inside the dragged lines themselves. */
function dropPlaceAt(
  x: number,
  y: number,
  dragged: ReadonlySet<string>,
  { controller: { notes, tree }, view }: OutlineOnScreen,
): DropPlace | undefined {
  const line = view.nodeNear(x, y);
  if (!line) {
    const { top, left } = view.element.getBoundingClientRect();
    return { parent: tree.root, index: 0, top, left: left + BULLET_WIDTH };
  }
  if (isWithinAny(line, dragged, notes)) return undefined;
  const { top, height, textLeft } = view.placeOnScreen(line);
  const isFrame = line.nodeType === EditorNodeType.COLUMN;
  const place =
    y < top + height / 2 && !isFrame
      ? { parent: line.parentNode!, index: line.nodePositionAmongstSiblings, top, left: textLeft }
      : { ...placeAfter(line, x, textLeft), top: top + height };
  return notes.exists(place.parent.zibId) ? place : undefined;
}

/** Where several levels end at once, the pointer says from the left which one is meant. */
function placeAfter(line: EditorTreeNode, x: number, textLeft: number): Omit<DropPlace, "top"> {
  // Directly below an open line stand its children.
  const isChild = line.nodeType !== EditorNodeType.ZIB || line.childrenNodes.length > 0 || x > textLeft + CHILD_OFFSET;
  if (isChild) return { parent: line, index: 0, left: textLeft + INDENT_STEP };
  let [node, left] = [line, textLeft];
  for (let parent = node.parentNode!; parent.parentNode && x < left - BULLET_WIDTH; parent = node.parentNode!) {
    if (parent.childrenNodes.at(-1) !== node || parent.nodeType === EditorNodeType.COLUMN) break;
    [node, left] = [parent, left - INDENT_STEP];
  }
  return { parent: node.parentNode!, index: node.nodePositionAmongstSiblings + 1, left };
}

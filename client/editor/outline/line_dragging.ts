/*
 * Drags lines to a new place with the pointer, within an outline or into another one. Each pointer
 * move works out afresh which outline is below it and where the lines would go, and draws a bar
 * there; the release acts on the last result. Within the same outline the tree moves at once,
 * while another outline gets the lines through storage and both are rechecked afterwards. With
 * Alt, portals are added instead.
 */
import type { HierarchyEditorTreeController } from "./controller.ts";
import { DragPicture } from "./drag_picture.ts";
import { contextBelow, EditorNodeType, type EditorTreeNode, placeBelow } from "./editor_tree_node.ts";
import type { OutlineView } from "./outline_view.ts";
import { type OutlineOnScreen, outlineAt } from "./outlines_on_screen.ts";
import { followPointer } from "./pointer_gesture.ts";

/** Further right than this behind the start of a text, the lines become children of that line. */
const CHILD_OFFSET = 30;

/**
 * `index` counts the children of `parent` as they stand during the drag, dragged ones included.
 * `top` and `left` are pixels from the corner of the outline's element, which holds the bar.
 */
interface DropPlace {
  parent: EditorTreeNode;
  index: number;
  /** Where the bar shows it. */
  top: number;
  left: number;
}

/**
 * Moves lines with the pointer: the selected ones when the press was on one of them, else the pressed one. With Alt they
 * stay where they are, and a portal shows them there too.
 */
export function dragLines(
  press: PointerEvent,
  pressed: EditorTreeNode,
  outline: HierarchyEditorTreeController,
  view: OutlineView,
): void {
  const selected = outline.focus.selectedNodes;
  const nodes = selected.includes(pressed) ? selected : [pressed];
  const bar = document.createElement("div");
  bar.className = "outline-drop-bar";
  let picture: DragPicture | undefined;
  let target: OutlineOnScreen | undefined;
  let place: DropPlace | undefined;
  followPointer(press, view.scroller, {
    begin() {
      if (outline.readOnly) return false;
      document.body.classList.add("is-dragging-lines");
      picture = new DragPicture(nodes, view);
      return true;
    },
    move(x, y) {
      picture?.moveTo(x, y);
      target = outlineAt(x, y);
      // A read-only outline offers no place, so no bar appears and a release there does nothing.
      place = target && !target.controller.readOnly ? dropPlaceAt(x, y, nodes, target) : undefined;
      bar.remove();
      if (target && place) {
        bar.style.cssText = `top: ${place.top}px; left: ${place.left}px`;
        target.view.element.append(bar);
      }
      return target?.view.scroller === view.scroller;
    },
    end(isReleased) {
      // Tidied up before the checks, so that a cancelled drag leaves no bar, picture or class
      // behind either.
      bar.remove();
      picture?.remove();
      document.body.classList.remove("is-dragging-lines");
      if (!isReleased || !place || !target) return;
      if (press.altKey) showInPortals(nodes, place, target.controller);
      else if (target.controller === outline) moveHere(nodes, place, outline);
      else void moveThere(nodes, place, outline, target.controller);
    },
  });
}

function moveHere(
  nodes: readonly EditorTreeNode[],
  { parent, index }: DropPlace,
  { moves }: HierarchyEditorTreeController,
) {
  // The index still counts the dragged lines if they stand ahead of it. Dragging A behind C in A,
  // B, C, D gives index 3, less 1 is 2: B, C, A, D.
  const isBehind = nodes[0].parentNode === parent && nodes[0].nodePositionAmongstSiblings < index;
  void moves.move(nodes, parent, isBehind ? index - nodes.length : index, "dragZibs");
}

/** Into another outline. */
async function moveThere(
  nodes: readonly EditorTreeNode[],
  { parent, index }: DropPlace,
  from: HierarchyEditorTreeController,
  { notes, sync, writes }: HierarchyEditorTreeController,
): Promise<void> {
  // Ids and place are read before the first await, as either tree may change while the write is
  // waiting.
  const ids = nodes.map((node) => node.zibId);
  const { portalId } = nodes[0];
  const place = placeBelow(parent, index);
  await writes.add(
    "dragZibs",
    () => notes.move(ids, { portalId }, place),
    () => from.writes.whenIdle(),
  );
  sync.recheckPlaces(ids);
  from.sync.recheckPlaces(ids);
}

function showInPortals(
  nodes: readonly EditorTreeNode[],
  { parent, index }: DropPlace,
  { notes, writes }: HierarchyEditorTreeController,
): void {
  // The line just above the place, or the parent itself at index 0, where there is no child before
  // it.
  const behind = parent.childrenNodes[index - 1] ?? parent;
  void writes.add("dragZibsToPortal", async () => {
    // All go behind the same line, so they are added backwards: C, then B, then A ends up as A, B,
    // C.
    for (const node of nodes.toReversed()) await notes.addPortal(node.zibId, behind.zibId, contextBelow(parent));
  });
}

/** Before or after the nearest line, or below it. Nothing inside the dragged lines themselves. */
function dropPlaceAt(
  x: number,
  y: number,
  dragged: readonly EditorTreeNode[],
  { controller, view }: OutlineOnScreen,
): DropPlace | undefined {
  const line = view.nodeNear(x, y);
  const ids = new Set(dragged.map((node) => node.zibId));
  // Climbs from the line through its parents by id and not by node, so a dragged line is also
  // recognised where it is shown a second time.
  for (let id = line?.zibId; id !== undefined; id = controller.notes.parentOf(id)) if (ids.has(id)) return undefined;
  if (!line) return { parent: controller.tree.root, index: 0, top: 0, left: 24 };
  // Nothing can stand beside the root, nor below a parent that no longer exists.
  if (!line.parentNode || !controller.notes.exists(line.parentNode.zibId)) return undefined;
  const { top, height, textLeft } = view.placeOnScreen(line);
  const origin = view.element.getBoundingClientRect();
  // For a line at top 100 with height 20, y 105 means before it and y 115 after or below it.
  const isUpperHalf = y < top + height / 2;
  const bar = { top: (isUpperHalf ? top : top + height) - origin.top, left: textLeft - origin.left };
  const position = line.nodePositionAmongstSiblings;
  if (isUpperHalf) return { ...bar, parent: line.parentNode, index: position };
  // With the text starting at 80, x 111 makes a child and x 110 a sibling. The offset counts for
  // lines only; a column takes lines as children wherever the pointer is in its lower half.
  const canHoldLines = line.nodeType === EditorNodeType.ZIB;
  // Directly below an open line stand its children.
  const isChild =
    line.nodeType === EditorNodeType.COLUMN ||
    line.childrenNodes.length > 0 ||
    (canHoldLines && x > textLeft + CHILD_OFFSET);
  return isChild
    ? { ...bar, left: bar.left + 25, parent: line, index: 0 }
    : { ...bar, parent: line.parentNode, index: position + 1 };
}

import type { HierarchyEditorTreeController } from "../controller.ts";
import { type OutlineOnScreen, outlineAt } from "../outlines_on_screen.ts";
import {
  contextBelow,
  EditorNodeType,
  type EditorTreeNode,
  isWithinAny,
  placeBelow,
  standTogether,
} from "../tree/editor_tree_node.ts";
import { BULLET_WIDTH, INDENT_STEP } from "../view/estimate_height.ts";
import type { OutlineView } from "../view/outline_view.ts";
import { DragPicture } from "./drag_picture.ts";
import { followPointer } from "./pointer_gesture.ts";

/** Further right than this behind the start of a text, the lines become children of that line. */
const CHILD_OFFSET = 30;
/** Further below the last line than this, the pointer names no line any more, but the end of the document. */
const END_OFFSET = 30;

interface DropPlace {
  parent: EditorTreeNode;
  index: number;
  /** Where the bar shows it, on the screen. */
  top: number;
  left: number;
  right: number;
}

type PlaceInTree = Pick<DropPlace, "parent" | "index" | "left">;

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
        // The lines come below the one that the bar begins under.
        const isInLine = place.parent.nodeType === EditorNodeType.ZIB && place.parent.depth > 0;
        bar.classList.toggle("is-child", isInLine && place.index === 0);
        bar.style.cssText = `top: ${place.top}px; left: ${place.left}px; width: ${place.right - place.left}px`;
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

/** At the nearest line, or at the end. Nothing inside the dragged lines themselves, or among what a query finds. */
function dropPlaceAt(
  x: number,
  y: number,
  dragged: ReadonlySet<string>,
  { controller: { notes, tree }, view }: OutlineOnScreen,
): DropPlace | undefined {
  const isAtEnd = y > view.element.getBoundingClientRect().bottom + END_OFFSET;
  const line = isAtEnd ? undefined : view.nodeNear(x, y);
  if (isWithinAny(line ?? tree.root, dragged, notes)) return undefined;
  const place = line ? placeBeside(line, x, y, view) : placeAtEnd(tree.root, view);
  const { nodeType, zibId } = place.parent;
  const isQuery = nodeType === EditorNodeType.PORTAL && notes.look(zibId, zibId).isSearchPortal;
  return notes.exists(zibId) && !isQuery ? place : undefined;
}

function placeAtEnd(root: EditorTreeNode, { element }: OutlineView): DropPlace {
  const { bottom, left, right } = element.getBoundingClientRect();
  return { parent: root, index: root.childrenNodes.length, top: bottom, left: left + BULLET_WIDTH, right };
}

function placeBeside(line: EditorTreeNode, x: number, y: number, view: OutlineView): DropPlace {
  const drawn = view.lineOf(line);
  if (!drawn || !view.isRightToLeft(line)) return placeFromLeft(line, x, y, view, view.placeOnScreen(line).textLeft);
  const row = drawn.element.getBoundingClientRect();
  const mirror = (at: number) => row.left + row.right - at;
  const place = placeFromLeft(line, mirror(x), y, view, mirror(drawn.text.getBoundingClientRect().right));
  return { ...place, left: mirror(place.right), right: mirror(place.left) };
}

function placeFromLeft(line: EditorTreeNode, x: number, y: number, view: OutlineView, textLeft: number): DropPlace {
  const { top, height } = view.placeOnScreen(line);
  const drawn = view.lineOf(line);
  const { right } = (drawn?.element ?? view.element).getBoundingClientRect();
  const isFrame = line.nodeType === EditorNodeType.COLUMN;
  if (y < top + height / 2 && !isFrame)
    return { parent: line.parentNode!, index: line.nodePositionAmongstSiblings, top, left: textLeft, right };
  const portal = portalEndingAbove(y, line, view);
  const place = portal ? placeBehind(portal.node, x, portal.left) : placeAfter(line, x, textLeft);
  // Inside the frame of a portal that ends with this line.
  const isInPortal = contextBelow(place.parent) === line.portalId;
  const end = isInPortal && drawn?.row.getBoundingClientRect().bottom;
  return { ...place, top: end || top + height, right };
}

/** The outermost one whose frame the pointer has left at the bottom. */
function portalEndingAbove(
  y: number,
  line: EditorTreeNode,
  view: OutlineView,
): { node: EditorTreeNode; left: number } | undefined {
  let ending: { node: EditorTreeNode; left: number } | undefined;
  let frame = view.lineOf(line)?.row.closest(".outline-portal");
  for (let node: EditorTreeNode | undefined = line; node && frame; node = node.parentNode) {
    if (node.nodeType !== EditorNodeType.PORTAL) continue;
    const { bottom, left } = frame.getBoundingClientRect();
    if (bottom < y) ending = { node, left };
    frame = frame.parentElement?.closest(".outline-portal");
  }
  return ending;
}

function placeAfter(line: EditorTreeNode, x: number, textLeft: number): PlaceInTree {
  // Directly below an open line stand its children.
  const isChild = line.nodeType !== EditorNodeType.ZIB || line.childrenNodes.length > 0 || x > textLeft + CHILD_OFFSET;
  return isChild ? { parent: line, index: 0, left: textLeft + INDENT_STEP } : placeBehind(line, x, textLeft);
}

/** Where several levels end at once, the pointer says from the left which one is meant. */
function placeBehind(line: EditorTreeNode, x: number, textLeft: number): PlaceInTree {
  let [node, left] = [line, textLeft];
  for (let parent = node.parentNode!; parent.parentNode && x < left - BULLET_WIDTH; parent = node.parentNode!) {
    if (parent.childrenNodes.at(-1) !== node || parent.nodeType === EditorNodeType.COLUMN) break;
    [node, left] = [parent, left - INDENT_STEP];
  }
  return { parent: node.parentNode!, index: node.nodePositionAmongstSiblings + 1, left };
}

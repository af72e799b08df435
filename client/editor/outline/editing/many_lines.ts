import { whenIdleAfterPaint } from "#client/runtime/waiting/sleep.ts";
import { TimeSlices } from "#client/runtime/waiting/time_slices.ts";
import type { CopiedLine } from "../../clipboard/copied_lines.ts";
import type { KeptPlace, Place } from "../notes/notes_port.ts";
import { contextBelow, EditorNodeType, type EditorTreeNode, placeBelow } from "../tree/editor_tree_node.ts";
import type { OutlineParts } from "./outline_parts.ts";

/** More than a screen holds. */
const ROWS_AT_ONCE = 150;

interface Row {
  zibId: string;
  place: Place;
  /** Those beside it, and its number among them. */
  siblings: Coming;
  position: number;
  isFolded?: boolean;
}

/** The lines beside each other that are still to come, below one line. */
interface Coming {
  lines: readonly CopiedLine[];
  next: number;
  parentId: string;
  lastId: string | undefined;
  linesAbove?: Place["linesAbove"];
  /** Where they are shown. Somebody may have taken it away meanwhile. */
  parent: EditorTreeNode;
  last: EditorTreeNode | undefined;
  /** They stand in a document that will be folded. */
  areFolded?: boolean;
  kept?: readonly KeptPlace[];
}

/** Puts any number of lines into an outline, some at a time: into the tree, and then into the notes. */
export class ManyLines {
  /** The last line in order, of those that are in the outline. */
  last: EditorTreeNode | undefined;
  private readonly coming: Coming[];
  private readonly unwritten: Row[] = [];

  constructor(
    private readonly parts: OutlineParts,
    parent: EditorTreeNode,
    index: number,
    lines: readonly CopiedLine[],
    /** The line whose text the first one has become. */
    into?: EditorTreeNode,
  ) {
    const [first, ...others] = lines;
    const last = parent.childrenNodes[index - 1];
    const { linesAbove } = placeBelow(parent, index);
    const beside = !into ? lines : into === parent ? [...first.children, ...others] : others;
    this.coming = [{ lines: beside, next: 0, parentId: parent.zibId, lastId: last?.zibId, linesAbove, parent, last }];
    if (into && into !== parent) this.coming.push(comingBelow(into, first.children));
  }

  showNext(): void {
    const { coming, parts } = this;
    /** Everything that is new below a node which is in the tree already. */
    const added = new Map<Coming, EditorTreeNode[]>();
    for (let count = 0; count < ROWS_AT_ONCE && coming.length > 0; ) {
      const below = coming.at(-1)!;
      const line = below.lines[below.next];
      if (!line) {
        coming.pop();
        continue;
      }
      below.next++;
      count++;
      const node = this.makeNode(line, below);
      if (!parts.tree.has(below.parent)) attach(node, below.parent);
      else if (added.has(below)) added.get(below)!.push(node);
      else added.set(below, [node]);
      below.lastId = node.zibId;
      if (!added.has(below)) below.last = node;
      if (line.children.length > 0)
        coming.push(comingBelow(node, line.children, below.areFolded || line.kind?.isFolded));
    }
    parts.tree.patch(() => {
      for (const [below, nodes] of added) this.insert(below, nodes);
    });
  }

  get areAllShown(): boolean {
    return this.coming.length === 0;
  }

  async showRest(): Promise<void> {
    const slices = new TimeSlices();
    await whenIdleAfterPaint();
    while (!this.areAllShown) {
      this.showNext();
      await slices.pause();
    }
  }

  async write(): Promise<void> {
    const slices = new TimeSlices();
    const { notes } = this.parts;
    for (const [count, { zibId, place, siblings, position }] of this.unwritten.entries()) {
      siblings.kept ??= await notes.makeRoom(place, siblings.lines.length);
      await notes.create(zibId, { ...place, kept: siblings.kept[position] });
      if (count % ROWS_AT_ONCE === ROWS_AT_ONCE - 1) notes.keepWhatIsWritten();
      await slices.pause();
    }
    // Not before the lines in them are there: each would open them again.
    for (const { isFolded, place, zibId } of this.unwritten)
      if (isFolded) await notes.setCollapsed([zibId], place.portalId, true);
  }

  private makeNode({ children: _, kind, ...text }: CopiedLine, siblings: Coming): EditorTreeNode {
    const { notes, tree } = this.parts;
    const { parent, parentId, lastId, linesAbove, next } = siblings;
    const zibId = notes.draft(text, { kind });
    const place = { portalId: contextBelow(parent), parentId, afterId: lastId, linesAbove };
    this.unwritten.push({ zibId, place, siblings, position: next - 1, isFolded: kind?.isFolded });
    const node = tree.makeNode(zibId, EditorNodeType.ZIB, parent);
    if (!siblings.areFolded) this.last = node;
    return node;
  }

  private insert(below: Coming, nodes: readonly EditorTreeNode[]): void {
    const { parent, last } = below;
    const isThere = last?.parentNode === parent;
    const index = isThere
      ? last.nodePositionAmongstSiblings + 1
      : below.next > nodes.length
        ? parent.childrenNodes.length
        : 0;
    this.parts.tree.insert(nodes, parent, index);
    below.last = nodes.at(-1);
  }
}

function comingBelow(parent: EditorTreeNode, lines: readonly CopiedLine[], areFolded?: boolean): Coming {
  return { lines, next: 0, parentId: parent.zibId, lastId: undefined, parent, last: undefined, areFolded };
}

function attach(node: EditorTreeNode, parent: EditorTreeNode): void {
  node.parentNode = parent;
  node.nodePositionAmongstSiblings = parent.childrenNodes.length;
  parent.childrenNodes.push(node);
}

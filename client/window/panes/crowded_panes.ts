import { evened, isEven, isSplit, type Split, type WindowTree } from "../tabs/window_tree.ts";

/** How a layout is shown while that differs from it: a border is dragged, or there is no room for all of its panes. */
export interface Arrangement {
  /** Another layout is shown as it is. */
  of: WindowTree;
  shown: WindowTree;
  /** In pixels: the room above the panes for what leads to those that are hidden. */
  top: number;
}

export interface ShownSplit extends Split<string> {
  /** The split of the layout that it stands for. */
  origin?: Split<string>;
}

/** In pixels: a narrower column has a few words in a line. */
const LEAST_READABLE_WIDTH = 280;

/**
 * What is shown of a layout in this width. `wanted`: all its panes, beginning with the one that is needed most. Two columns
 * always have room: whoever puts one beside the other wants to see both.
 */
export function readablePart(tree: WindowTree, width: number, wanted: readonly string[]): WindowTree {
  const columns = Math.max(2, Math.floor(width / LEAST_READABLE_WIDTH));
  let shown = wanted;
  let part = tree;
  while (columnsOf(part) > columns) {
    const partWithout = (paneId: string) => partOf(tree, new Set(shown.filter((id) => id !== paneId)))!;
    const leastWantedFirst = shown.slice(1).reverse();
    // One that stands above another takes no width.
    const isColumn = (paneId: string) => columnsOf(partWithout(paneId)) < columnsOf(part);
    const hidden = leastWantedFirst.find(isColumn) ?? leastWantedFirst[0];
    part = partWithout(hidden);
    shown = shown.filter((id) => id !== hidden);
  }
  return part !== tree && isEven(tree) ? evened(part) : part;
}

function columnsOf(tree: WindowTree): number {
  if (!isSplit(tree)) return 1;
  const [first, second] = [columnsOf(tree.first), columnsOf(tree.second)];
  return tree.direction === "row" ? first + second : Math.max(first, second);
}

function partOf(tree: WindowTree, shown: ReadonlySet<string>): WindowTree | undefined {
  if (!isSplit(tree)) return shown.has(tree) ? tree : undefined;
  const [first, second] = [partOf(tree.first, shown), partOf(tree.second, shown)];
  if (first === undefined || second === undefined) return first ?? second;
  const split: ShownSplit = { ...tree, first, second, origin: tree };
  return split;
}

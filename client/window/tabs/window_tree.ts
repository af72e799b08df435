/** Two parts of a window, side by side or one above the other. */
export interface Split<Leaf> {
  direction: "row" | "column";
  first: WindowTree<Leaf>;
  second: WindowTree<Leaf>;
  /** The share of the first part, from 0 to 100. */
  splitPercentage: number;
  /** The two were opened as a source and its notes. */
  isPaired: boolean;
}

/** How a tab is divided. With a single pane it is just that pane. */
export type WindowTree<Leaf = string> = Leaf | Split<Leaf>;

/** What a pane shows. */
export interface PaneDescriptor {
  paneId: string;
  zibId: string;
  /** The title as it stands in addresses. */
  slug: string;
  /** Another view of the Zib than its outline: "editor" for the notes beside a source, "summary", "graph", a page of a plugin. */
  prefix?: string;
}

export function isSplit<Leaf>(tree: WindowTree<Leaf> | undefined): tree is Split<Leaf> {
  return typeof tree === "object" && tree !== null && "direction" in tree;
}

/** From left to right and from top to bottom. */
export function leavesOf<Leaf>(tree: WindowTree<Leaf> | undefined): Leaf[] {
  if (tree === undefined) return [];
  return isSplit(tree) ? [...leavesOf(tree.first), ...leavesOf(tree.second)] : [tree];
}

export function mapLeaves<From, To>(tree: WindowTree<From>, change: (leaf: From) => To): WindowTree<To> {
  if (!isSplit(tree)) return change(tree);
  return { ...tree, first: mapLeaves(tree.first, change), second: mapLeaves(tree.second, change) };
}

/** The part beside it takes the place of both. Nothing remains of a tree that was the leaf alone. */
export function withoutLeaf<Leaf>(tree: WindowTree<Leaf>, leaf: Leaf): WindowTree<Leaf> | undefined {
  if (!isSplit(tree)) return tree === leaf ? undefined : tree;
  const first = withoutLeaf(tree.first, leaf);
  const second = withoutLeaf(tree.second, leaf);
  if (first === undefined || second === undefined) return first ?? second;
  return first === tree.first && second === tree.second ? tree : { ...tree, first, second };
}

export function replaceLeaf<Leaf>(tree: WindowTree<Leaf>, leaf: Leaf, by: WindowTree<Leaf>): WindowTree<Leaf> {
  if (!isSplit(tree)) return tree === leaf ? by : tree;
  return { ...tree, first: replaceLeaf(tree.first, leaf, by), second: replaceLeaf(tree.second, leaf, by) };
}

interface SplitAround<Leaf> {
  split: Split<Leaf>;
  /** In which part the leaf is. */
  turn: "first" | "second";
}

/** The splits that the leaf is in, from the inside out. */
export function splitsAround<Leaf>(tree: WindowTree<Leaf> | undefined, leaf: Leaf): SplitAround<Leaf>[] {
  if (!isSplit(tree)) return [];
  const turn = leavesOf(tree.first).includes(leaf) ? "first" : "second";
  if (!leavesOf(tree[turn]).includes(leaf)) return [];
  return [...splitsAround(tree[turn], leaf), { split: tree, turn }];
}

export type Side = "left" | "right" | "up" | "down";

/** The split whose border is on that side of the leaf. */
export function splitBeside<Leaf>(tree: WindowTree<Leaf> | undefined, leaf: Leaf, side: Side): Split<Leaf> | undefined {
  const direction = side === "left" || side === "right" ? "row" : "column";
  const turn = side === "left" || side === "up" ? "second" : "first";
  return splitsAround(tree, leaf).find((around) => around.split.direction === direction && around.turn === turn)?.split;
}

/** The nearest leaf on that side. */
export function leafBeside<Leaf>(tree: WindowTree<Leaf> | undefined, leaf: Leaf, side: Side): Leaf | undefined {
  const split = splitBeside(tree, leaf, side);
  if (!split) return undefined;
  return side === "left" || side === "up" ? leavesOf(split.first).at(-1) : leavesOf(split.second)[0];
}

/** The other leaf of its split, if there stands a single one. */
export function siblingLeaf<Leaf>(tree: WindowTree<Leaf> | undefined, leaf: Leaf): Leaf | undefined {
  const [around] = splitsAround(tree, leaf);
  const other = around && (around.turn === "first" ? around.split.second : around.split.first);
  return isSplit(other) ? undefined : other;
}

/** Changes one split, which is named by itself. */
export function replaceSplit<Leaf>(tree: WindowTree<Leaf>, split: Split<Leaf>, by: Split<Leaf>): WindowTree<Leaf> {
  if (!isSplit(tree)) return tree;
  if (tree === split) return by;
  return { ...tree, first: replaceSplit(tree.first, split, by), second: replaceSplit(tree.second, split, by) };
}

/** With the same room for all panes that stand in a row, or one above the other. */
export function evened<Leaf>(tree: WindowTree<Leaf>): WindowTree<Leaf> {
  if (!isSplit(tree)) return tree;
  return { ...tree, first: evened(tree.first), second: evened(tree.second), splitPercentage: evenShareOf(tree) };
}

/** Nobody has moved a border. */
export function isEven<Leaf>(tree: WindowTree<Leaf>): boolean {
  return !isSplit(tree) || (tree.splitPercentage === evenShareOf(tree) && isEven(tree.first) && isEven(tree.second));
}

/** To a tenth, as addresses keep it. */
function evenShareOf<Leaf>({ direction, first, second }: Split<Leaf>): number {
  const inLine = (part: WindowTree<Leaf>): number => {
    if (!isSplit(part)) return 1;
    const [one, other] = [inLine(part.first), inLine(part.second)];
    return part.direction === direction ? one + other : Math.max(one, other);
  };
  return Math.round((1000 * inLine(first)) / (inLine(first) + inLine(second))) / 10;
}

/** A part of the window, in percent of all of it. */
export interface Area {
  left: number;
  top: number;
  width: number;
  height: number;
}

/** For the style of an element. */
export function inPercent(area: Area): Record<keyof Area, string> {
  const { left, top, width, height } = area;
  return { left: `${left}%`, top: `${top}%`, width: `${width}%`, height: `${height}%` };
}

interface Areas<Leaf> {
  /** In the order of the screen. */
  leaves: { leaf: Leaf; area: Area }[];
  splits: { split: Split<Leaf>; area: Area }[];
}

export function areasOf<Leaf>(
  tree: WindowTree<Leaf>,
  area = { left: 0, top: 0, width: 100, height: 100 },
): Areas<Leaf> {
  if (!isSplit(tree)) return { leaves: [{ leaf: tree, area }], splits: [] };
  const [start, size] = tree.direction === "row" ? (["left", "width"] as const) : (["top", "height"] as const);
  const share = (area[size] * tree.splitPercentage) / 100;
  const first = areasOf(tree.first, { ...area, [size]: share });
  const second = areasOf(tree.second, { ...area, [start]: area[start] + share, [size]: area[size] - share });
  return {
    leaves: [...first.leaves, ...second.leaves],
    splits: [{ split: tree, area }, ...first.splits, ...second.splits],
  };
}

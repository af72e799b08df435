import { isSplit, type PaneDescriptor, type WindowTree } from "./window_tree.ts";

/** What a pane shows, before it has an id. */
export type PaneContent = Omit<PaneDescriptor, "paneId">;

/** Of these panes the slug says which part of a source they show. Elsewhere it only makes the address readable. */
export const isNamedBySlug = ({ prefix }: Pick<PaneContent, "prefix">): boolean => prefix === "summary";

/*
 * A layout as text, for addresses and stored tabs. A pane is "id", "slug-id" or, with a prefix, "editor!slug-id"; a split is
 * "(r500_first~second)": "r" for row or "c" for column, the share of the first part in thousandths, and "*" in place of "_"
 * for a pair. None of these characters is escaped in addresses or occurs in slugs, and a dot would make the host look for
 * a file.
 */
const SPLIT = /^\(([rc])(\d{1,4})([_*])/;
const LEAF = /^(?:([\w'-]+)!)?([^!()~*_]+)/;

export function toWindowString(tree: WindowTree<PaneContent> | undefined): string {
  if (tree === undefined) return "";
  if (!isSplit(tree)) {
    const { prefix, slug, zibId } = tree;
    return `${prefix ? `${prefix}!` : ""}${slug ? `${slug}-` : ""}${zibId}`;
  }
  const { direction, first, second, splitPercentage, isPaired } = tree;
  const head = `${direction === "row" ? "r" : "c"}${Math.round(splitPercentage * 10)}${isPaired ? "*" : "_"}`;
  return `(${head}${toWindowString(first)}~${toWindowString(second)})`;
}

/** Nothing for a text that is no layout, and also for the empty one, which stands for a tab without a document. */
export function fromWindowString(text: string): WindowTree<PaneContent> | undefined {
  const read = readTree(text);
  return read?.rest === "" ? read.tree : undefined;
}

interface Read {
  tree: WindowTree<PaneContent>;
  rest: string;
}

function readTree(text: string): Read | undefined {
  const head = SPLIT.exec(text);
  if (!head) return readLeaf(text);
  const first = readTree(text.slice(head[0].length));
  if (!first?.rest.startsWith("~")) return undefined;
  const second = readTree(first.rest.slice(1));
  if (!second?.rest.startsWith(")")) return undefined;
  const [, direction, share, pair] = head;
  return {
    tree: {
      direction: direction === "r" ? "row" : "column",
      first: first.tree,
      second: second.tree,
      splitPercentage: Math.min(Number(share) / 10, 100),
      isPaired: pair === "*",
    },
    rest: second.rest.slice(1),
  };
}

function readLeaf(text: string): Read | undefined {
  const match = LEAF.exec(text);
  if (!match) return undefined;
  const [whole, prefix, name] = match;
  const dash = name.lastIndexOf("-");
  const leaf: PaneContent = { zibId: name.slice(dash + 1), slug: name.slice(0, Math.max(dash, 0)) };
  if (!leaf.zibId) return undefined;
  return { tree: prefix ? { ...leaf, prefix } : leaf, rest: text.slice(whole.length) };
}

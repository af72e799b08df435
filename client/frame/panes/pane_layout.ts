import { ReactiveVar } from "#client/runtime/reactive_var.ts";
import { Tracker } from "#client/runtime/tracker.ts";
import { FastSession } from "#client/settings/fast_session.ts";
import { generateId } from "#client/storage/ids/document_id.ts";
import { fromWindowString, type PaneContent, toWindowString } from "./window_string.ts";
import {
  leavesOf,
  mapLeaves,
  type PaneDescriptor,
  replaceLeaf,
  replaceSplit,
  type Split,
  siblingLeaf,
  splitAround,
  type WindowTree,
  withoutLeaf,
} from "./window_tree.ts";

export interface OpenInPaneOptions {
  /** The pane that shows it. The focused one when not given. */
  paneId?: string;
  /** Beside that pane, in one of its own. */
  inNewPane?: boolean;
  /** With `inNewPane`: at the left of it, not at the right. */
  newPaneIsFirst?: boolean;
  isPaired?: boolean;
}

interface NavigateOptions {
  /** The same documents as before: going back need not lead here. */
  isSameVisit?: boolean;
}

interface PaneLayoutOptions {
  /**
   * Brings the window to an address with this window string, which comes back through `apply` at once. The address is where
   * the layout is kept: going back and forward changes the panes too.
   */
  navigate(windowString: string, options?: NavigateOptions): void;
}

/** The panes of the tab on screen. */
export class PaneLayout {
  private readonly focused = new ReactiveVar<string | undefined>(undefined, undefined, "focusedPaneId");
  private descriptors: ReadonlyMap<string, PaneDescriptor> = new Map();

  constructor(private readonly options: PaneLayoutOptions) {}

  /** Reactive. A bare pane id for a single pane, nothing while the window shows no documents. */
  get tree(): WindowTree | undefined {
    return FastSession.currentWindowTree.get();
  }

  /** Reactive. */
  get panes(): ReadonlyMap<string, PaneDescriptor> {
    this.tree;
    return this.descriptors;
  }

  /** Reactive. */
  get focusedPaneId(): string | undefined {
    return this.focused.get();
  }

  /** Reactive. */
  get openDocumentIds(): string[] {
    return [...this.panes.values()].map(({ zibId }) => zibId);
  }

  /** Answers the pane that shows it now. */
  open(content: PaneContent, options: OpenInPaneOptions = {}): string {
    const tree = this.described();
    const target = this.descriptors.get(options.paneId ?? this.focused.getNonReactive() ?? "");
    const leaf: PaneDescriptor = { ...content, paneId: options.inNewPane || !target ? generateId() : target.paneId };
    if (!tree || !target) this.show(leaf);
    else this.show(replaceLeaf(tree, target, options.inNewPane ? beside(target, leaf, options) : leaf));
    const shown = this.findShowing(content.zibId, content.prefix, leaf.paneId);
    if (shown) this.focus(shown);
    return shown ?? leaf.paneId;
  }

  close(paneId: string): void {
    const tree = this.described();
    const pane = this.descriptors.get(paneId);
    if (tree && pane) this.show(withoutLeaf(tree, pane));
  }

  clear(): void {
    this.show(undefined);
  }

  replaceTree(tree: WindowTree<PaneContent> | undefined): void {
    this.show(tree);
  }

  focus(paneId: string): void {
    if (this.descriptors.has(paneId)) this.focused.set(paneId);
  }

  /** The other pane of its split, if one stands there alone. */
  sibling(paneId: string): string | undefined {
    return siblingLeaf(this.tree, paneId);
  }

  /** On which side of its split a pane is, from top to bottom too. */
  side(paneId: string): "left" | "right" | undefined {
    const around = splitAround(this.tree, paneId);
    return around && (around.turn === "first" ? "left" : "right");
  }

  moveToOtherSide(paneId: string): void {
    const tree = this.described();
    const pane = this.descriptors.get(paneId);
    const around = tree && pane && splitAround(tree, pane);
    if (!around) return;
    const { split } = around;
    const turned = {
      ...split,
      first: split.second,
      second: split.first,
      splitPercentage: 100 - split.splitPercentage,
    };
    this.show(replaceSplit(tree, split, turned));
  }

  resize(split: Split<string>, splitPercentage: number): void {
    const tree = currentTree();
    if (tree === undefined) return;
    this.show(this.describe(replaceSplit(tree, split, { ...split, splitPercentage })), { isSameVisit: true });
  }

  /** A pane that shows the document in this view; of several the preferred one. */
  findShowing(zibId: string, prefix?: string, preferredId?: string): string | undefined {
    const showing = [...this.descriptors.values()].filter((pane) => pane.zibId === zibId && pane.prefix === prefix);
    return (showing.find(({ paneId }) => paneId === preferredId) ?? showing[0])?.paneId;
  }

  /** After notes became one: panes that showed one of them show what remains. */
  replaceMerged(ids: ReadonlySet<string>, survivor: PaneContent): void {
    const tree = this.described();
    if (!tree || !leavesOf(tree).some(({ zibId }) => ids.has(zibId))) return;
    this.show(mapLeaves(tree, (pane) => (ids.has(pane.zibId) ? { ...pane, ...survivor } : pane)));
  }

  /** What an address says. Answers false, and changes nothing, for a text that is no layout. The empty one has no panes. */
  apply(windowString: string): boolean {
    const tree = fromWindowString(windowString);
    if (!tree && windowString !== "") return false;
    if (tree && this.windowString() === windowString) return true;
    const described = tree && this.withPaneIds(tree);
    this.descriptors = new Map(leavesOf(described).map((pane) => [pane.paneId, pane]));
    FastSession.currentWindowTree.set(described && mapLeaves(described, ({ paneId }) => paneId));
    const focused = this.focused.getNonReactive();
    if (!this.descriptors.has(focused ?? "")) this.focused.set(leavesOf(described)[0]?.paneId);
    return true;
  }

  windowString(): string {
    return toWindowString(this.described());
  }

  private show(tree: WindowTree<PaneContent> | undefined, options?: NavigateOptions): void {
    this.options.navigate(toWindowString(tree), options);
  }

  private described(): WindowTree<PaneDescriptor> | undefined {
    const tree = currentTree();
    return tree === undefined ? undefined : this.describe(tree);
  }

  private describe(tree: WindowTree): WindowTree<PaneDescriptor> {
    return mapLeaves(tree, (paneId) => this.descriptors.get(paneId)!);
  }

  /**
   * Addresses hold no pane ids. A pane stays the same one as long as it shows the same, or stands in the same place of a
   * window that is divided as before: what it keeps (scroll position, focus) is not lost when others come and go.
   */
  private withPaneIds(tree: WindowTree<PaneContent>): WindowTree<PaneDescriptor> {
    const free = new Map(this.descriptors);
    const take = (paneId: string | undefined) => (paneId && free.delete(paneId) ? paneId : undefined);
    const showing = ({ zibId, prefix }: PaneContent) =>
      [...free.values()].find((pane) => pane.zibId === zibId && pane.prefix === prefix)?.paneId;
    const leaves = leavesOf(tree);
    const idByLeaf = new Map(leaves.map((leaf) => [leaf, take(showing(leaf))]));
    const before = [...this.descriptors.keys()];
    for (const [i, leaf] of leaves.entries()) {
      const samePlace = before.length === leaves.length ? before[i] : undefined;
      if (!idByLeaf.get(leaf)) idByLeaf.set(leaf, take(samePlace) ?? generateId());
    }
    return mapLeaves(tree, (leaf) => ({ ...leaf, paneId: idByLeaf.get(leaf)! }));
  }
}

function currentTree(): WindowTree | undefined {
  return Tracker.nonreactive(() => FastSession.currentWindowTree.get());
}

function beside(
  pane: PaneDescriptor,
  added: PaneDescriptor,
  { newPaneIsFirst = false, isPaired = false }: OpenInPaneOptions,
): Split<PaneDescriptor> {
  const [first, second] = newPaneIsFirst ? [added, pane] : [pane, added];
  return { direction: "row", first, second, splitPercentage: 50, isPaired };
}

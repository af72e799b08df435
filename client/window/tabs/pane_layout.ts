import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { FastSession } from "#client/settings/fast_session.ts";
import { generateId } from "#client/storage/ids/document_id.ts";
import { Env } from "#libs/shared/env.ts";
import { fromWindowString, isNamedBySlug, type PaneContent, toWindowString } from "./window_string.ts";
import {
  evened,
  isEven,
  leafBeside,
  leavesOf,
  mapLeaves,
  type PaneDescriptor,
  replaceLeaf,
  replaceSplit,
  type Side,
  type Split,
  siblingLeaf,
  splitBeside,
  splitsAround,
  type WindowTree,
  withoutLeaf,
} from "./window_tree.ts";

export interface OpenInPaneOptions {
  /** The pane that shows it. The focused one when not given. */
  paneId?: string;
  /** Beside that pane, in one of its own. */
  inNewPane?: boolean;
  /** With `inNewPane`: before it, not behind it. */
  newPaneIsFirst?: boolean;
  /** With `inNewPane`: beside all panes together, whatever room that one has. */
  isBesideAll?: boolean;
  /** With `inNewPane`: side by side, or one above the other. */
  direction?: Split<unknown>["direction"];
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

/** In percent. No pane becomes so small that it cannot be found again. */
export const SMALLEST_SHARE = 15;

/** The panes of the tab on screen. */
export class PaneLayout {
  private readonly focused = new ReactiveVar<string | undefined>(undefined, undefined, "focusedPaneId");
  private readonly shown = new ReactiveVar<ReadonlyMap<string, PaneDescriptor>>(new Map(), Object.is, "panes");

  /** Of the layout that is on its way through the address, leaf by leaf: two panes may show the same. */
  private intendedIds: (string | undefined)[] = [];

  constructor(private readonly options: PaneLayoutOptions) {}

  /** Reactive. A bare pane id for a single pane, nothing while the window shows no documents. */
  get tree(): WindowTree | undefined {
    return FastSession.currentWindowTree.get();
  }

  /** Reactive. */
  get panes(): ReadonlyMap<string, PaneDescriptor> {
    return this.shown.get();
  }

  /** Reactive. */
  get focusedPaneId(): string | undefined {
    return this.focused.get();
  }

  /** Reactive. */
  get focusedPane(): PaneDescriptor | undefined {
    return this.panes.get(this.focusedPaneId ?? "");
  }

  /** Reactive. */
  get openDocumentIds(): string[] {
    return [...this.panes.values()].map(({ zibId }) => zibId);
  }

  /** Answers the pane that shows it now, or nothing when a required page has the window. */
  open(content: PaneContent, options: OpenInPaneOptions = {}): string | undefined {
    const tree = this.described();
    const before = this.descriptors;
    const target = before.get(options.paneId ?? this.focused.getNonReactive() ?? "");
    const leaf: PaneDescriptor = { ...content, paneId: "" };
    if (!tree || !target) this.show(leaf);
    else if (options.inNewPane && options.isBesideAll) this.rearrange(beside(tree, leaf, options));
    else this.rearrange(replaceLeaf(tree, target, options.inNewPane ? beside(target, leaf, options) : leaf));
    const added = [...this.descriptors.values()].find((pane) => !before.has(pane.paneId));
    const replaced = this.descriptors.get(target?.paneId ?? "");
    const isInTarget = replaced?.zibId === content.zibId && replaced.prefix === content.prefix;
    const paneId = added?.paneId ?? (isInTarget ? replaced.paneId : this.findShowing(content.zibId, content.prefix));
    if (paneId) this.focus(paneId);
    return paneId;
  }

  /** The focus goes to the pane that grows into its place. */
  close(paneId: string): void {
    const tree = this.described();
    const pane = this.descriptors.get(paneId);
    if (!tree || !pane) return;
    const [around] = splitsAround(tree, pane);
    const heir =
      around && (around.turn === "first" ? leavesOf(around.split.second)[0] : leavesOf(around.split.first).at(-1));
    if (heir && this.focused.getNonReactive() === paneId) this.focus(heir.paneId);
    this.rearrange(withoutLeaf(tree, pane));
  }

  clear(): void {
    this.show(undefined);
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
    const [around] = splitsAround(this.tree, paneId);
    return around && (around.turn === "first" ? "left" : "right");
  }

  moveToOtherSide(paneId: string): void {
    const tree = this.described();
    const pane = this.descriptors.get(paneId);
    const split = tree && pane && splitsAround(tree, pane)[0]?.split;
    if (!split) return;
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
    const share = Math.min(100 - SMALLEST_SHARE, Math.max(SMALLEST_SHARE, splitPercentage));
    const resized = replaceSplit(tree, split, { ...split, splitPercentage: share });
    this.show(this.describe(resized), { isSameVisit: true });
  }

  /** The pane on that side of another one. */
  beside(paneId: string, side: Side): string | undefined {
    return leafBeside(this.tree, paneId, side);
  }

  /** The pane and the one on that side change their places. */
  move(paneId: string, side: Side): void {
    const otherId = this.beside(paneId, side);
    if (otherId) this.dock(paneId, otherId);
  }

  /** Puts the pane at a side of another one. Without a side the two change their places. */
  dock(paneId: string, otherId: string, side?: Side): void {
    const tree = this.described();
    const [pane, other] = [this.descriptors.get(paneId), this.descriptors.get(otherId)];
    if (!tree || !pane || !other || pane === other) return;
    if (!side) {
      this.show(mapLeaves(tree, (leaf) => (leaf === pane ? other : leaf === other ? pane : leaf)));
      return;
    }
    const direction = side === "left" || side === "right" ? "row" : "column";
    const split = beside(other, pane, { direction, newPaneIsFirst: side === "left" || side === "up" });
    this.rearrange(replaceLeaf(withoutLeaf(tree, pane)!, other, split));
  }

  /** Moves a border of the pane by some percent of the part of the window that it divides. */
  moveBorder(paneId: string, side: Side, percent: number): void {
    const opposite: Record<Side, Side> = { left: "right", right: "left", up: "down", down: "up" };
    const split = splitBeside(this.tree, paneId, side) ?? splitBeside(this.tree, paneId, opposite[side]);
    const change = side === "left" || side === "up" ? -percent : percent;
    if (split) this.resize(split, split.splitPercentage + change);
  }

  /** A pane that shows the document in this view; if several do, the focused one. */
  findShowing(zibId: string, prefix?: string): string | undefined {
    const showing = [...this.descriptors.values()].filter((pane) => pane.zibId === zibId && pane.prefix === prefix);
    return (showing.find(({ paneId }) => paneId === this.focused.getNonReactive()) ?? showing[0])?.paneId;
  }

  /** After notes became one: panes that showed one of them show what remains. */
  replaceMerged(ids: ReadonlySet<string>, survivor: PaneContent): void {
    const before = this.windowString();
    const after = withoutMerged(before, ids, survivor);
    if (after !== before) this.options.navigate(after, { isSameVisit: true });
  }

  /** What an address says. Answers false, and changes nothing, for a text that is no layout. The empty one has no panes. */
  apply(windowString: string): boolean {
    const tree = fromWindowString(windowString);
    if (!tree && windowString !== "") return false;
    if (tree && this.windowString() === windowString) return true;
    const described = tree && this.withPaneIds(tree);
    this.shown.set(new Map(leavesOf(described).map((pane) => [pane.paneId, pane])));
    FastSession.currentWindowTree.set(described && mapLeaves(described, ({ paneId }) => paneId));
    const focused = this.focused.getNonReactive();
    if (!this.descriptors.has(focused ?? "")) this.focused.set(leavesOf(described)[0]?.paneId);
    return true;
  }

  windowString(): string {
    return toWindowString(this.described());
  }

  private get descriptors(): ReadonlyMap<string, PaneDescriptor> {
    return this.shown.getNonReactive();
  }

  /** Panes share the room evenly as they come and go, until the user moves a border. */
  private rearrange(tree: WindowTree<PaneContent> | undefined): void {
    const before = currentTree();
    this.show(tree && before && isEven(before) ? evened(tree) : tree);
  }

  private show(tree: WindowTree<PaneContent> | undefined, options?: NavigateOptions): void {
    this.intendedIds = leavesOf(tree).map((leaf) => (leaf as Partial<PaneDescriptor>).paneId);
    // A document that got another name since has another address.
    const isSameVisit = options?.isSameVisit || withoutSlugs(tree) === withoutSlugs(this.described());
    try {
      this.options.navigate(toWindowString(tree), { isSameVisit });
    } finally {
      this.intendedIds = [];
    }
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
    const idByLeaf = new Map(leaves.map((leaf, i) => [leaf, take(this.intendedIds[i])]));
    for (const leaf of leaves) if (!idByLeaf.get(leaf)) idByLeaf.set(leaf, take(showing(leaf)));
    const before = [...this.descriptors.keys()];
    for (const [i, leaf] of leaves.entries()) {
      const samePlace = before.length === leaves.length ? before[i] : undefined;
      if (!idByLeaf.get(leaf)) idByLeaf.set(leaf, take(samePlace) ?? generateId());
    }
    return mapLeaves(tree, (leaf) => ({ ...leaf, paneId: idByLeaf.get(leaf)! }));
  }
}

export function withoutMerged(windowString: string, ids: ReadonlySet<string>, survivor: PaneContent): string {
  const tree = fromWindowString(windowString);
  const isMerged = ({ zibId }: PaneContent) => ids.has(zibId);
  if (!tree || !leavesOf(tree).some(isMerged)) return windowString;
  return toWindowString(mapLeaves(tree, (pane) => (isMerged(pane) ? { ...pane, ...survivor } : pane)));
}

function currentTree(): WindowTree | undefined {
  return Tracker.nonreactive(() => FastSession.currentWindowTree.get());
}

function beside(
  pane: WindowTree<PaneDescriptor>,
  added: PaneDescriptor,
  { newPaneIsFirst = false, isPaired = false, direction }: OpenInPaneOptions,
): Split<PaneDescriptor> {
  // Beside one another they would be too narrow to read on a phone.
  const usual = Env.mobile.mode.isPhone ? "column" : "row";
  const [first, second] = newPaneIsFirst ? [added, pane] : [pane, added];
  return { direction: direction ?? usual, first, second, splitPercentage: 50, isPaired };
}

function withoutSlugs(tree: WindowTree<PaneContent> | undefined): string {
  return toWindowString(tree && mapLeaves(tree, (leaf) => (isNamedBySlug(leaf) ? leaf : { ...leaf, slug: "" })));
}

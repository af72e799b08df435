import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { PromiseMap } from "#client/runtime/waiting/promise_map.ts";
import type { CardItem, ClusterBranch } from "../../queue_items.ts";
import { isAskedForItself, isDrawnInCluster } from "../card/cluster_text.ts";
import { loadTableBranch } from "./table_branches.ts";

const isMarked = (zib: ZibObject): boolean => zib.hasPowerup(BuiltInPowerupCode.CardCluster);

/** A table within a cluster is one of its own, unless its cells are to be asked one by one. */
function isClusterRoot(zib: ZibObject): boolean {
  if (isMarked(zib) || !zib.isTableView() || zib[ZibFieldKeys.TABLE_TEST_INDIVIDUAL_CELLS]) return isMarked(zib);
  return !!zib.firstAncestorMatchingPredicate(isMarked);
}

/** The nearest one. The rows of a table may stand anywhere: their cells lead to it. */
export async function clusterRootOf(zib: ZibObject): Promise<ZibObject | undefined> {
  for (const each of (await zib.getAncestorsAsync()).toReversed()) {
    const table = each.getSlotThisRepresentsId() ? await each.getAssociatedTableForTableCell() : undefined;
    if (table) await table.getAncestorsAsync();
    const root = table ?? each;
    if (isClusterRoot(root)) return root;
    if (root.isTableView()) return undefined;
  }
  return undefined;
}

/** The branches that are asked as a whole, as far as practice has come to them. */
export class ClusterBranches {
  /** By the line at their top. */
  private readonly loading = new PromiseMap<string, ReadonlySet<string>>();
  private readonly byZibId = new Map<string, ClusterBranch>();
  /** They stand below a cluster without being seen in it, and are asked alone. */
  private readonly outside = new Set<string>();

  constructor(
    /** With all that is shown of it. Answers the lines below it. */
    private readonly loadLine: (zib: ZibObject) => Promise<ZibObject[]>,
  ) {}

  has(zib: ZibObject): boolean {
    return this.byZibId.has(zib._id);
  }

  /** Nothing once the branch is no cluster any more. */
  around(card: Pick<CardItem, "cardType" | "q">): ClusterBranch | undefined {
    const branch = this.byZibId.get(card.q._id);
    const root = branch?.root.refind({ reactive: false });
    return root && isClusterRoot(root) && branch!.placeOf(card) >= 0 ? branch : undefined;
  }

  /** All of the branch that the note belongs to, so that no line of it drops in later. */
  async load(zib: ZibObject): Promise<void> {
    const root = this.outside.has(zib._id) ? undefined : await clusterRootOf(zib);
    if (!root || (await this.loading.get(root._id))?.has(zib._id)) return;
    const loading = this.loadBranch(root);
    this.loading.set(root._id, loading);
    if (!(await loading).has(zib._id)) this.outside.add(zib._id);
  }

  private async loadBranch(root: ZibObject): Promise<ReadonlySet<string>> {
    const { branch, zibs } = root.isTableView()
      ? await loadTableBranch(root, (zib) => this.withAllBelow(zib))
      : await this.loadOutline(root);
    for (const { _id } of zibs) this.byZibId.set(_id, branch);
    return new Set(zibs.map(({ _id }) => _id));
  }

  private async loadOutline(root: ZibObject): Promise<{ branch: ClusterBranch; zibs: readonly ZibObject[] }> {
    const zibs = await this.withAllBelow(root);
    const places = new Map(zibs.map(({ _id }, place) => [_id, place]));
    return { branch: { root, placeOf: ({ q }) => places.get(q._id) ?? -1 }, zibs };
  }

  private async withAllBelow(zib: ZibObject): Promise<ZibObject[]> {
    const children = (await this.loadLine(zib)).filter((child) => isDrawnInCluster(child) && !isAskedForItself(child));
    const below = await Promise.all(children.map((child) => this.withAllBelow(child)));
    return [zib, ...below.flat()];
  }
}

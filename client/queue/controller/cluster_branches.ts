import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { isAskedForItself, isDrawnInCluster } from "../card/cluster_text.ts";
import type { ClusterBranch } from "../queue_items.ts";

const isClusterRoot = (zib: ZibObject): boolean => zib.hasPowerup(BuiltInPowerupCode.CardCluster);

/** The branches that are asked as a whole, as far as practice has come to them. */
export class ClusterBranches {
  /** By the line at their top. */
  private readonly loading = new Map<string, Promise<ClusterBranch>>();
  private readonly byZibId = new Map<string, ClusterBranch>();
  /** Cells of tables and the like. They stand below a cluster, and are asked alone. */
  private readonly outside = new Set<string>();

  constructor(
    /** With all that is shown of it. Answers the lines below it. */
    private readonly loadLine: (zib: ZibObject) => Promise<ZibObject[]>,
  ) {}

  has(zib: ZibObject): boolean {
    return this.byZibId.has(zib._id);
  }

  /** Nothing once the branch is no cluster any more. */
  around(zib: ZibObject): ClusterBranch | undefined {
    const branch = this.byZibId.get(zib._id);
    const root = branch?.root.refind({ reactive: false });
    return root && isClusterRoot(root) ? branch : undefined;
  }

  /** All of the branch that the note belongs to, so that no line of it drops in later. */
  async load(zib: ZibObject): Promise<void> {
    const root = (await zib.getAncestorsAsync()).findLast(isClusterRoot);
    if (!root || root.isTableView() || this.outside.has(zib._id)) return;
    const known = await this.loading.get(root._id);
    if (known?.places.has(zib._id)) return;
    const loading = this.loadBranch(root);
    this.loading.set(root._id, loading);
    if (!(await loading).places.has(zib._id)) this.outside.add(zib._id);
  }

  private async loadBranch(root: ZibObject): Promise<ClusterBranch> {
    const zibs = await this.withAllBelow(root);
    const branch = { root, places: new Map(zibs.map(({ _id }, place) => [_id, place])) };
    for (const { _id } of zibs) this.byZibId.set(_id, branch);
    return branch;
  }

  private async withAllBelow(zib: ZibObject): Promise<ZibObject[]> {
    const children = (await this.loadLine(zib)).filter((child) => isDrawnInCluster(child) && !isAskedForItself(child));
    const below = await Promise.all(children.map((child) => this.withAllBelow(child)));
    return [zib, ...below.flat()];
  }
}

import { grownLength, resizedTo } from "./typed_columns.ts";

/** The codes that columns and snapshots hold. A fresh entry is a hole. */
export const NodeStatus = { HOLE: 0, MISSING: 1, PRESENT: 2 } as const;
export type NodeStatus = (typeof NodeStatus)[keyof typeof NodeStatus];

/** Past this a number id is taken for damage: an imported document once asked for gigabytes. */
const LARGEST_ID = 1 << 26;

/** What belongs to the ids besides their column. */
export interface NodeCounts {
  last: number;
  byStatus: [number, number, number];
}

/** The number ids of one kind of node: who is there, who is only named by others, and which numbers are free. */
export class NodeIds {
  status: Uint8Array<ArrayBuffer> = new Uint8Array(1);
  /** Ids from 1 to here have been handed out at some time. */
  last = 0;
  /** No hole lies below or at this id. */
  checkedForHole = 0;
  private counts: NodeCounts["byStatus"] = [0, 0, 0];

  /** Answers the column length that belongs to the ids, or nothing when there was room. */
  reserve(id: number): number | undefined {
    if (!(id > 0 && id <= LARGEST_ID)) throw new Error(`Invalid number id ${id}`);
    if (id > this.last) {
      this.counts[NodeStatus.HOLE] += id - this.last;
      this.last = id;
    }
    const length = grownLength(this.status.length, id);
    if (length === this.status.length) return undefined;
    this.status = resizedTo(length)(this.status);
    return length;
  }

  getCounts(): NodeCounts {
    return { last: this.last, byStatus: [...this.counts] };
  }

  restoreCounts({ last, byStatus }: NodeCounts): void {
    this.last = last;
    this.counts = byStatus;
  }

  set(id: number, status: NodeStatus): void {
    const before = this.status[id] as NodeStatus;
    if (before === status) return;
    this.counts[before]--;
    this.counts[status]++;
    this.status[id] = status;
    if (status === NodeStatus.HOLE && id <= this.checkedForHole) this.checkedForHole = id - 1;
  }

  isPresent(id: number): boolean {
    return this.status[id] === NodeStatus.PRESENT;
  }

  isUsed(id: number): boolean {
    return id > 0 && id <= this.last && this.status[id] !== NodeStatus.HOLE;
  }

  count(status: NodeStatus): number {
    return this.counts[status];
  }

  /** The id for a new node: the first free one from there on that nobody has taken, beyond the last if need be. */
  nextFree(isTaken: (id: number) => boolean = () => false, from = 1): number {
    let id = Math.max(from, this.checkedForHole + 1);
    if (from <= this.checkedForHole + 1) {
      while (this.isUsed(id)) id++;
      this.checkedForHole = id - 1;
    }
    while (this.isUsed(id) || isTaken(id)) id++;
    return id;
  }
}

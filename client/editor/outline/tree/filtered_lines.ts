import type { FilteredView } from "#client/model/needs.ts";
import { PortalHiddenState } from "#client/records/stored_codes.ts";

const { EXPLICITLY_INCLUDED, NONE } = PortalHiddenState;

/** What the filters of open documents show, by the id of the document. */
export const lineFilters = new Map<string, LineFilter>();

/** Shows some lines of a document and what they stand in, open, without a change of what is stored. */
export class LineFilter implements FilteredView {
  /** Directly below the document. */
  private readonly included = new Set<string>();
  private readonly expanded = new Set<string>();
  /** What was found stands below them. */
  private readonly ways = new Set<string>();
  private readonly states = new Map<string, PortalHiddenState>();

  constructor(
    private readonly rootId: string,
    zibIds: Iterable<string>,
    private readonly parentOf: (zibId: string) => string | undefined,
  ) {
    for (const zibId of zibIds) {
      // The way to many lines is the same.
      for (let id: string | undefined = zibId; id && id !== rootId && !this.states.has(id); ) {
        const parentId = parentOf(id);
        this.states.set(id, EXPLICITLY_INCLUDED);
        if (parentId === rootId) this.included.add(id);
        else if (parentId) {
          this.expanded.add(parentId);
          this.ways.add(parentId);
        }
        id = parentId;
      }
    }
  }

  includedIds(): string[] {
    return [...this.included];
  }

  setIncluded(zibId: string, isIncluded: boolean): void {
    if (!isIncluded) {
      this.included.delete(zibId);
      return;
    }
    this.included.add(zibId);
    // Also where it stands below a line that leaves out others.
    this.states.set(zibId, EXPLICITLY_INCLUDED);
  }

  /** What has left the document is seen there no longer, until undo brings it back. */
  followMove(zibId: string): void {
    const met = new Set<string>();
    let above = this.parentOf(zibId);
    // Where moves of two devices cross, lines stand below each other until that is settled.
    for (; above && above !== this.rootId && !met.has(above); above = this.parentOf(above)) met.add(above);
    if (above !== this.rootId) this.included.delete(zibId);
    else if (this.hiddenState(zibId) === EXPLICITLY_INCLUDED) this.included.add(zibId);
  }

  isExpanded(zibId: string): boolean {
    return this.expanded.has(zibId);
  }

  setExpanded(zibId: string, isExpanded: boolean): void {
    if (isExpanded) this.expanded.add(zibId);
    else this.expanded.delete(zibId);
  }

  leavesOutChildren(zibId: string): boolean {
    return this.ways.has(zibId);
  }

  hiddenState(zibId: string): PortalHiddenState {
    return this.states.get(zibId) ?? NONE;
  }

  setHiddenState(zibId: string, state: PortalHiddenState): void {
    this.states.set(zibId, state);
  }
}

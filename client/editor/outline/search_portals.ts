import { unwatchSearchPortalQuery, watchSearchPortalQuery } from "#client/model/search_portals/watching.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { PortalType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { NamedTimer } from "#client/runtime/waiting/named_timer.ts";
import { holdRows, portalRowsChanged } from "#client/search/portals/portal_rows.ts";
import { flushAllTextCaches } from "../line/zib_text_cache.ts";
import type { OutlineAddition } from "./needs.ts";
import type { OutlineOnScreen } from "./outlines_on_screen.ts";
import { EditorNodeType, type EditorTreeNode } from "./tree/editor_tree_node.ts";

/** Nobody waits for it: rows of last time stand there at once. */
const LOOK_DELAY_MS = 50;

/**
 * The search portals of one outline. As long as they stand in it their results are live, and while the caret is in a row, none
 * of them goes or moves.
 */
export class SearchPortals implements OutlineAddition {
  private readonly watched = new Map<string, ZibObject>();
  private rows: readonly EditorTreeNode[] = [];
  private held?: { portalId: string; release(): void };
  private readonly timer = new NamedTimer("watchSearchPortals", () => void this.watchWhenRead(), LOOK_DELAY_MS);
  private readonly stopListening: () => void;

  constructor(private readonly outline: OutlineOnScreen) {
    this.stopListening = portalRowsChanged.addListener(({ portalId }) => this.showRows(portalId));
  }

  update(): void {
    if (this.rows !== this.outline.controller.tree.nodesAsList) this.timer.startIfNotRunning();
  }

  follow(node: EditorTreeNode | undefined): void {
    const portal = this.portalAround(node);
    const { held } = this;
    if (held?.portalId === portal?._id) return;
    // Without the words that were typed last, a row would go, and come back at the end.
    if (held)
      void flushAllTextCaches()
        .catch(() => {})
        .then(held.release);
    this.held = portal && { portalId: portal._id, release: holdRows(portal) };
  }

  dispose(): void {
    this.timer.cancel();
    this.stopListening();
    this.held?.release();
    for (const portal of this.watched.values()) unwatchSearchPortalQuery(portal);
    this.watched.clear();
  }

  /** Without the outline's usual wait, unless a line is being written that the notes don't have yet. */
  private showRows(portalId: string): void {
    const { tree, sync, writes } = this.outline.controller;
    const nodes = tree.nodesOf(portalId);
    if (writes.isIdle) sync.recheckNow(nodes);
    else sync.recheck(nodes);
    if (nodes.length === 0 || this.watched.has(portalId)) return;
    // It was another kind of portal until now.
    this.rows = [];
    this.timer.startIfNotRunning();
  }

  /** Searching anew would keep the lines waiting, and with them the rows of last time. */
  private async watchWhenRead(): Promise<void> {
    await this.outline.controller.whenRead();
    if (!this.outline.signal.aborted) this.watch();
  }

  private watch(): void {
    const { tree } = this.outline.controller;
    this.rows = tree.nodesAsList;
    // A portal can also be a page of its own.
    const nodes = this.rows.filter((node) => isPortal(node) || node === tree.root);
    const portals = new Map(nodes.flatMap(({ zibId }) => this.find(zibId) ?? []).map((zib) => [zib._id, zib]));
    for (const [id, portal] of this.watched) {
      if (portals.has(id)) continue;
      this.watched.delete(id);
      unwatchSearchPortalQuery(portal);
    }
    for (const [id, portal] of portals) {
      if (this.watched.has(id)) continue;
      this.watched.set(id, portal);
      watchSearchPortalQuery(portal);
    }
  }

  /** Rows may stand in groups. */
  private portalAround(node: EditorTreeNode | undefined): ZibObject | undefined {
    for (let around = node?.parentNode; around; around = around.parentNode) {
      const portal = this.find(around.zibId);
      if (portal) return portal;
    }
    return undefined;
  }

  private find(zibId: string): ZibObject | undefined {
    const zib = getZibCollection(this.outline.controller.notes.knowledgeBaseId).findOne(zibId, { reactive: false });
    return zib?.[ZibFieldKeys.PORTAL_TYPE] === PortalType.SEARCH_PORTAL ? zib : undefined;
  }
}

function isPortal({ nodeType }: EditorTreeNode): boolean {
  return nodeType === EditorNodeType.PORTAL || nodeType === EditorNodeType.TABLE;
}

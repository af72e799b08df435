import "./search_portal.css";
import { captureException } from "#client/diagnostics/error_reporter.ts";
import type { OutlineAddition } from "#client/editor/outline/needs.ts";
import type { OutlineOnScreen } from "#client/editor/outline/outlines_on_screen.ts";
import { EditorNodeType, type EditorTreeNode } from "#client/editor/outline/tree/editor_tree_node.ts";
import { parseDayText } from "#client/model/todos/calendar_days.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { PortalType, SearchPortalOrder } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { dateWords } from "#client/ui/display/time_words.ts";

const BUNDLE = ZibFieldKeys.TRANSIENT_PORTAL_BUNDLE_ID_IN_SEARCH_PORTAL;

/** What is in it loads with the first search portal. */
interface Header {
  element: HTMLElement;
  zibId: string;
  unmount?(): void;
}

/** Gives each search portal of an outline a line for its name and its two buttons, and draws its groups without frames. */
export class SearchPortalHeaders implements OutlineAddition {
  private readonly headers = new Map<HTMLElement, Header>();

  constructor(private readonly outline: OutlineOnScreen) {}

  /** At once, although this is called while scrolling: a line that comes later would move those below it. */
  update(): void {
    const present = new Set<HTMLElement>();
    for (const node of this.outline.view.mountedNodes) {
      const row = this.outline.view.lineOf(node)?.row;
      if (row) this.markGroup(row, node);
      if (node.nodeType !== EditorNodeType.PORTAL) continue;
      this.nameGroup(node);
      const portal = row && this.findSearchPortal(node);
      if (!portal) continue;
      present.add(row);
      if (this.headers.get(row)?.zibId !== portal._id) this.show(row, portal);
    }
    for (const row of this.headers.keys()) if (!present.has(row)) this.remove(row);
  }

  dispose(): void {
    for (const row of [...this.headers.keys()]) this.remove(row);
  }

  /** Each row has a frame of its own for every portal that it stands in. */
  private markGroup(row: HTMLElement, node: EditorTreeNode): void {
    let frame = row.parentElement;
    for (let around: EditorTreeNode | undefined = node; around && frame; around = around.parentNode) {
      if (around.nodeType !== EditorNodeType.PORTAL) continue;
      const holder = around.parentNode;
      const isGroup = holder?.nodeType === EditorNodeType.PORTAL && this.findSearchPortal(holder) !== undefined;
      frame.classList.toggle("is-search-group", isGroup);
      frame.classList.toggle("follows-group", isGroup && around.nodePositionAmongstSiblings > 0);
      frame = frame.parentElement;
    }
  }

  /** By day or by a property, the groups of one document would all have the same line above them. */
  private nameGroup(node: EditorTreeNode): void {
    const { text } = this.outline.view.lineOf(node) ?? {};
    const [, name] = this.find(node)?.[BUNDLE]?.match(/^[^,]*,(.+)/s) ?? [];
    const order = node.parentNode && this.find(node.parentNode)?.[ZibFieldKeys.SEARCH_PORTAL_ORDER];
    if (!text) return;
    if (!name || order === SearchPortalOrder.DOCUMENT) delete text.dataset.group;
    else {
      const day = parseDayText(name.split("T")[0]);
      text.dataset.group = day ? dateWords(day) : name;
    }
  }

  private find({ zibId }: EditorTreeNode): ZibObject | undefined {
    const { knowledgeBaseId } = this.outline.controller.notes;
    return getZibCollection(knowledgeBaseId).findOne(zibId, { reactive: false });
  }

  private findSearchPortal(node: EditorTreeNode): ZibObject | undefined {
    const zib = this.find(node);
    // A table has a bar of its own.
    return zib?.[ZibFieldKeys.PORTAL_TYPE] === PortalType.SEARCH_PORTAL && !zib.isTableView() ? zib : undefined;
  }

  private show(row: HTMLElement, portal: ZibObject): void {
    this.remove(row);
    const element = document.createElement("div");
    element.className = "search-portal-header";
    row.prepend(element);
    const { focus, readOnly, tree } = this.outline.controller;
    // What a note lists about itself follows from where that stands.
    const isFixed = readOnly || portal[ZibFieldKeys.EMBEDDED_SEARCH_ID] !== undefined;
    const header: Header = { element, zibId: portal._id };
    this.headers.set(row, header);
    void import("./search_portal_header.tsx").then(({ mountSearchPortalHeader }) => {
      if (this.headers.get(row) !== header) return;
      const props = { portal, focusId: focus.focusId, rootId: tree.rootId, readOnly: isFixed };
      header.unmount = mountSearchPortalHeader(element, props);
    }, captureException);
  }

  private remove(row: HTMLElement): void {
    const header = this.headers.get(row);
    this.headers.delete(row);
    header?.element.remove();
    header?.unmount?.();
  }
}

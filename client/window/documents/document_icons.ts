/*
 * Puts the icon of a document before its line in an outline. One method decides from the node
 * which icon it gets, if any, and another renders that icon through a React root kept for each
 * badge element.
 */
import { createElement } from "react";
import { createRoot, type Root } from "react-dom/client";
import { LineBadges } from "#client/editor/outline/badges/line_badges.ts";
import { findZib } from "#client/editor/outline/notes/zib_notes.ts";
import type { EditorTreeNode } from "#client/editor/outline/tree/editor_tree_node.ts";
import type { Icon } from "#client/ui/icons/make_icon.tsx";
import { iconOf } from "../looks/note_look.ts";
import "./document_icons.css";

const ICON_SIZE = 16;

/** In place of the bullet: the icon that a document has in the sidebar. */
export class DocumentIcons extends LineBadges<Icon> {
  private readonly roots = new WeakMap<HTMLElement, Root>();

  protected read({ zibId }: EditorTreeNode): Icon | undefined {
    const { controller } = this.outline;
    // The root is the page itself, so only documents standing inside it get an icon.
    const zib = zibId === controller.tree.rootId ? undefined : findZib(controller, zibId);
    return zib?.isTaggedAsDocument() ? iconOf(zib) : undefined;
  }

  protected dependOn(node: EditorTreeNode): void {
    this.read(node);
  }

  protected draw(badge: HTMLElement, icon: Icon): void {
    badge.className = "document-icon";
    badge.ariaHidden = "true";
    let root = this.roots.get(badge);
    // React wants one root per element, so a redraw renders into the earlier one.
    if (!root) this.roots.set(badge, (root = createRoot(badge)));
    root.render(createElement(icon, { size: ICON_SIZE }));
  }
}

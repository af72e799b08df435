/*
 * Shows the number of references to a line's note as a badge. What read returns is what draw gets
 * as its counts, and dependOn names the references of the same note as what the badge depends on.
 */
import { translate } from "#client/runtime/translate.ts";
import type { BacklinkCounts } from "../notes/notes_port.ts";
import type { EditorTreeNode } from "../tree/editor_tree_node.ts";
import { LineBadges } from "./line_badges.ts";

/** Shows at each line how many others refer to it. */
export class ReferenceBadges extends LineBadges<BacklinkCounts> {
  protected async read({ zibId }: EditorTreeNode): Promise<BacklinkCounts | undefined> {
    const { notes, tree } = this.outline.controller;
    const counts = await notes.countReferences(zibId, tree.rootId);
    // A sum of zero becomes undefined, so there are no counts to draw a "0" from.
    return sumOf(counts) > 0 ? counts : undefined;
  }

  protected dependOn({ zibId }: EditorTreeNode): void {
    this.outline.controller.notes.dependOnReferences(zibId);
  }

  protected draw(badge: HTMLElement, counts: BacklinkCounts): void {
    const { references, tagged, documents } = counts;
    const count = sumOf(counts);
    badge.classList.add("outline-references", "backlink-counter");
    Object.assign(badge.dataset, { referenceCount: references, tagCount: tagged, documentCount: documents });
    badge.textContent = String(count);
    // The sum decides the wording: one tag and no other reference gives "1 reference", two
    // references and one tag give 3 and the plural.
    badge.title = count === 1 ? translate("1 reference") : translate("{{count, number}} references", { count });
  }
}

function sumOf({ references, tagged, documents }: BacklinkCounts): number {
  return references + tagged + documents;
}

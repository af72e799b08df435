/*
 * Puts a badge on outline lines whose note is a highlight of a PDF or a web source, and opens the
 * marked passage on a click. `read` decides which lines get one, and what it answers is what
 * `draw` receives. The page label and the jump both come from the `passages` service.
 */
import { LineBadges } from "#client/editor/outline/badges/line_badges.ts";
import { findZib } from "#client/editor/outline/notes/zib_notes.ts";
import type { EditorTreeNode } from "#client/editor/outline/tree/editor_tree_node.ts";
import { passages } from "#client/editor/references/needs.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { sourceIdOfWebHighlight } from "../web/web_highlights.ts";
import { pdfIdOfHighlight } from "./highlight_zibs.ts";

/** At each line that is a highlight: the way to where it was marked. */
export class HighlightPlaces extends LineBadges<ZibObject> {
  protected read({ zibId }: EditorTreeNode): ZibObject | undefined {
    const { controller } = this.outline;
    // The note that the outline is opened at gets no badge, even if it is a highlight.
    const zib = zibId === controller.tree.rootId ? undefined : findZib(controller, zibId);
    return zib && (pdfIdOfHighlight(zib) ?? sourceIdOfWebHighlight(zib)) ? zib : undefined;
  }

  /**
   * The answer is dropped; only the lookups matter here. Going through `read` keeps them the same
   * as those which decide about the badge.
   */
  protected dependOn(node: EditorTreeNode): void {
    this.read(node);
  }

  protected draw(badge: HTMLElement, highlight: ZibObject): void {
    badge.classList.add("highlight-place");
    badge.textContent = passages().pinOf(highlight)?.page ?? translate("Source");
    badge.title = translate("Show in Source");
    // Assigned rather than added as a listener, so drawing the same badge again leaves one
    // handler.
    badge.onclick = () => void showPassage(highlight);
  }
}

async function showPassage(highlight: ZibObject): Promise<void> {
  if (!(await passages().open(highlight)))
    toast.error(translate("The source of this highlight is not there any more."));
}

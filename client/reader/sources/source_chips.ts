/*
 * Puts a round button on the line of a document that has a source, and a tap opens the first of
 * its sources. read decides whether a line gets one and hands draw the document with that source;
 * dependOn goes through the same lookup.
 */
import { LineBadges } from "#client/editor/outline/badges/line_badges.ts";
import { findZib } from "#client/editor/outline/notes/zib_notes.ts";
import type { EditorTreeNode } from "#client/editor/outline/tree/editor_tree_node.ts";
import { iconElement } from "#client/editor/tables/view/icon_element.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { openPDFOrWebOrAudioReader } from "./open_source.ts";
import { iconOfSource } from "./source_pills.tsx";

interface SourceOfLine {
  document: ZibObject;
  source: ZibObject;
}

/** For fingers: at the line of a document, the way to what it was written from. */
export class SourceChips extends LineBadges<SourceOfLine> {
  protected read({ zibId }: EditorTreeNode): SourceOfLine | undefined {
    const { controller } = this.outline;
    const document = zibId === controller.tree.rootId ? undefined : findZib(controller, zibId);
    // A note that is not tagged as a document counts as having no sources, so it gets no chip. Of
    // several sources only the first is taken.
    const [source] = document?.isTaggedAsDocument() ? document.getSources() : [];
    return document && source && { document, source };
  }

  protected dependOn(node: EditorTreeNode): void {
    this.read(node);
  }

  protected draw(badge: HTMLElement, { document, source }: SourceOfLine): void {
    badge.role = "button";
    badge.ariaLabel = badge.title = translate("Open source");
    // With the negative margins, the 32 pixels of height take up 24 in the line.
    badge.style.cssText =
      "display: grid; place-items: center; width: 32px; height: 32px; padding: 0; margin-block: -4px; border-radius: 50%";
    badge.replaceChildren(iconElement(iconOfSource(source), 18));
    // Assigned rather than added as a listener, so a badge that is drawn again holds one handler,
    // for the newest source.
    badge.onclick = () => void openPDFOrWebOrAudioReader(source, undefined, { fromDocumentSourcePill: document });
  }
}

import { EditorNodeType, type EditorTreeNode } from "#client/editor/outline/tree/editor_tree_node.ts";
import {
  countOpenView,
  openDocumentsWithNestedZibsCount,
  openDocumentsWithZibChildrenCount,
} from "#client/ui/registries/open_views.ts";

/** Keeps one document counted by what its outline holds. Without a root it is no longer counted. */
export function makeOutlineCounter(): (root?: EditorTreeNode) => void {
  let releases: (() => void)[] = [];
  return (root) => {
    const lines = root?.childrenNodes ?? [];
    const isLine = (node: EditorTreeNode) => node.nodeType === EditorNodeType.ZIB;
    const isNested = lines.some((node) => node.childrenNodes.length > 0 && isLine(node));
    for (const release of releases) release();
    releases = [
      countOpenView(openDocumentsWithZibChildrenCount, lines.some(isLine)),
      countOpenView(openDocumentsWithNestedZibsCount, isNested),
    ];
  };
}

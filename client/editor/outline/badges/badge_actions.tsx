import { createRoot, type Root } from "react-dom/client";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { CURRENT_KNOWLEDGE_BASE } from "#client/storage/ids/knowledge_base_id.ts";
import { showMenu } from "#client/ui/popups/context_menu.tsx";
import type { MenuEntry } from "#client/ui/popups/menu.tsx";
import { keyHintOf } from "../../keys/key_bindings.ts";
import { flushAllTextCaches } from "../../line/zib_text_cache.ts";
import type { HierarchyEditorTreeController } from "../controller.ts";
import type { EditorTreeNode } from "../editor_tree_node.ts";
import { showAllChildren, showParent } from "./hidden_children.ts";
import { HiddenChildrenPopup } from "./hidden_children_popup.tsx";
import { findBacklinks } from "./line_backlinks.ts";

const MOST_REFERENCES = 50;

/** What refers to a note, the last edited first, each with the document around it. */
export async function showReferences(
  { tree }: HierarchyEditorTreeController,
  { zibId }: EditorTreeNode,
  anchor: Element,
): Promise<void> {
  const zib = findZib(zibId);
  if (!zib) return;
  const { lines, documents } = await findBacklinks(zib, tree.rootId);
  const shown = lines.sort((a, b) => (b.lastDocUpdatedTime() ?? 0) - (a.lastDocUpdatedTime() ?? 0));
  const lineEntries = shown.slice(0, MOST_REFERENCES).map(async (line) => {
    await line.getAncestorsAsync();
    const description = line.ancestorThatIsADocument()?.getKeyAsString();
    return { label: nameOf(line), description, action: () => void line.goToZib() };
  });
  const documentEntries = documents.map((document) => ({
    label: nameOf(document.zib),
    description: translate("Shown in a portal"),
    action: () => void zib.goToZib({ documentIdOverride: document.zib._id }),
  }));
  showMenu(anchor, [...(await Promise.all(lineEntries)), ...documentEntries]);
}

/** What can be done with the tag of a line. */
export function showTag(
  { readOnly, writes }: HierarchyEditorTreeController,
  { zibId }: EditorTreeNode,
  anchor: HTMLElement,
): void {
  const tag = findZib(anchor.dataset.tagId!);
  if (!tag) return;
  const remove = () => writes.add("removeTypeParent", async () => findZib(zibId)?.removeTypeParent(tag));
  const entries = [
    { label: translate("Open “{{name}}”", { name: nameOf(tag) }), action: () => void tag.zoomIntoZib() },
    {
      label: translate("Open beside"),
      action: () => void tag.zoomIntoZib({ openInNewPane: true }),
    },
    { label: translate("Remove tag"), action: () => void remove() },
  ];
  showMenu(anchor, readOnly ? entries.slice(0, -1) : entries);
}

/** The same was written elsewhere. */
export function offerMerge(
  { writes }: HierarchyEditorTreeController,
  { zibId }: EditorTreeNode,
  anchor: Element,
): void {
  const merge = async () => {
    await writes.whenIdle();
    await flushAllTextCaches();
    await findZib(zibId)?.mergeWithConceptsOrSiblingsWithMatchingKey();
  };
  const shortcut = keyHintOf("MergeZibWithDuplicateName");
  showMenu(anchor, [{ label: translate("Merge Bullet With Duplicate Name"), shortcut, action: () => void merge() }]);
}

/** What can be done with a portal. */
export function showPortalMenu(outline: HierarchyEditorTreeController, node: EditorTreeNode, anchor: Element): void {
  const { edits, writes } = outline;
  // Those around backlinks are stored nowhere.
  const isEditable = !outline.readOnly && findZib(node.zibId) !== undefined;
  const first = findZib(node.childrenNodes[0]?.zibId);
  const origin = first?.parentZib();
  const entries: MenuEntry[] = [];
  if (origin) {
    const name = nameOf(origin);
    entries.push(
      { label: translate("Open “{{name}}”", { name }), action: () => void origin.zoomIntoZib() },
      { label: translate("Open beside"), action: () => void origin.zoomIntoZib({ openInNewPane: true }) },
    );
    const show = () => showParent(first!.portalContext(node.zibId));
    const add = () => void writes.add("addParentToPortal", show);
    if (isEditable) entries.push({ label: translate("Show “{{name}}” above the lines", { name }), action: add });
  }
  if (isEditable) entries.push({ label: translate("Remove portal"), action: () => edits.removeLines([node]) });
  showMenu(anchor, entries);
}

function nameOf(zib: ZibObject): string {
  return zib.getKeyAsString() || translate("Untitled");
}

/** Nothing is to be done about the line any longer. */
export async function finishEditing(
  { writes }: HierarchyEditorTreeController,
  { zibId }: EditorTreeNode,
): Promise<void> {
  await writes.add("setEditLater", async () => findZib(zibId)?.setEditLater(false));
}

let root: Root | undefined;

/** Lists what a portal hides below a line. What is chosen joins the portal and takes the caret. */
export function showHiddenChildren(
  outline: HierarchyEditorTreeController,
  node: EditorTreeNode,
  anchor: Element,
): void {
  const zib = findZib(node.zibId);
  if (!zib) return;
  const { portalId } = node;
  root ??= createRoot(document.createElement("div"));
  const close = () => root!.render(null);
  const show = async (name: string, write: () => Promise<unknown>, focusedId: string | undefined) => {
    close();
    await outline.writes.add(name, write);
    if (focusedId) outline.focusOnChild(portalId, focusedId);
  };
  root.render(
    <HiddenChildrenPopup
      anchor={anchor}
      view={zib.portalContext(portalId)}
      onClose={close}
      onChoose={(zibId) => void show("addHiddenChild", async () => findZib(zibId)?.addToPortal(portalId), zibId)}
      onAddAll={(firstId) => void show("addAll", () => showAllChildren(zib.portalContext(portalId)), firstId)}
    />,
  );
}

function findZib(zibId: string | undefined): ZibObject | undefined {
  return getZibCollection(CURRENT_KNOWLEDGE_BASE).findOne(zibId, { reactive: false });
}

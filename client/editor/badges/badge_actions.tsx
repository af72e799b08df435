/*
 * Answers clicks at a line of the outline: a menu of the lines that refer to it, dropping its
 * edit-later mark, and a popup with the children a portal hides. Notes are looked up by id at the
 * moment they are needed, and a missing one makes the action do little or nothing. Changes go
 * through the write queue of the outline's controller, and the popup lives in one React root
 * shared by all calls.
 */
import { createRoot, type Root } from "react-dom/client";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { CURRENT_KNOWLEDGE_BASE } from "#client/storage/ids/knowledge_base_id.ts";
import { showMenu } from "#client/ui/popups/context_menu.tsx";
import type { HierarchyEditorTreeController } from "../outline/controller.ts";
import type { EditorTreeNode } from "../outline/editor_tree_node.ts";
import { showAllChildren } from "./hidden_children.ts";
import { HiddenChildrenPopup } from "./hidden_children_popup.tsx";

const MOST_REFERENCES = 50;

/** The lines that name a note, the last edited first, each with the document around it. */
export async function showReferences(zibId: string, anchor: Element): Promise<void> {
  // A note that isn't found counts as one without references, so the menu still opens, with no
  // entries.
  const lines = (await findZib(zibId)?.referenceZibsAsync()) ?? [];
  // A line without an edit time counts as 0 and goes to the end. Sorting comes before the cut, so
  // the 50 kept are the latest ones.
  const shown = lines.sort((a, b) => (b.lastDocUpdatedTime() ?? 0) - (a.lastDocUpdatedTime() ?? 0));
  const entries = shown.slice(0, MOST_REFERENCES).map(async (line) => {
    // The next line reads the surrounding document synchronously, so the ancestors have to be
    // there first.
    await line.getAncestorsAsync();
    const description = line.ancestorThatIsADocument()?.getKeyAsString();
    return { label: line.getKeyAsString() || translate("Untitled"), description, action: () => void line.goToZib() };
  });
  showMenu(anchor, await Promise.all(entries));
}

/** Nothing is to be done about the line any longer. */
export async function finishEditing(
  { writes }: HierarchyEditorTreeController,
  { zibId }: EditorTreeNode,
): Promise<void> {
  await writes.add("setEditLater", async () => findZib(zibId)?.setEditLater(false));
}

/**
 * Made on first use and kept. Rendering into it again replaces the popup shown before, so two
 * calls never leave two open.
 */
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
  // The popup closes at once, but the caret waits for the write: before that the chosen child has
  // no place in the portal to focus. Without an id the caret stays where it is.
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

function findZib(zibId: string): ZibObject | undefined {
  return getZibCollection(CURRENT_KNOWLEDGE_BASE).findOne(zibId, { reactive: false });
}

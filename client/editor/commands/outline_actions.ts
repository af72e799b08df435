import type { ZoomOptions } from "#client/model/documents/needs.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import type { PortalView, ZibObject } from "#client/model/zib/zib_object.ts";
import { CURRENT_KNOWLEDGE_BASE } from "#client/storage/ids/knowledge_base_id.ts";
import { showAllChildren, showAllDescendants } from "../outline/badges/hidden_children.ts";
import { wrapInPortal } from "../outline/editing/portal_lines.ts";
import {
  addChild,
  insertColumns,
  insertDivider,
  insertMultiChoiceCard,
  insertMultiLineCard,
} from "../outline/editing/special_lines.ts";
import type { CommandAction, CommandActions } from "./command_action.ts";
import type { CommandLookup } from "./command_lookup.ts";

/** What moves, makes, hides, removes and opens lines. */
export const outlineActions: CommandActions = {
  indent: { run: ({ outline, nodes, isInTitle }) => !isInTitle && outline!.moves.indent(nodes) },
  outdent: { run: ({ outline, nodes, isInTitle }) => !isInTitle && outline!.moves.onPressShiftTab(nodes) },
  moveUp: { run: ({ outline, nodes, isInTitle }) => !isInTitle && outline!.moves.shiftZibsRelative(nodes, -1) },
  moveDown: { run: ({ outline, nodes, isInTitle }) => !isInTitle && outline!.moves.shiftZibsRelative(nodes, 1) },
  deleteBullet: { run: ({ outline, nodes }) => outline!.removeZibs(nodes) },

  expand: { run: ({ outline, nodes: [node] }) => outline!.moves.toggleCollapse(node, false, "expand") },
  collapse: { run: ({ outline, nodes: [node] }) => outline!.moves.toggleCollapse(node, false, "collapse") },
  collapseAll: { run: ({ outline, nodes: [node] }) => outline!.moves.toggleCollapse(node, true, "collapse") },
  toggleAll: { run: ({ outline, nodes: [node] }) => outline!.moves.toggleCollapse(node, true) },

  addChild: { run: ({ outline, nodes: [node] }) => addChild(outline!, node, { split: true }) },
  addChildWhole: { run: ({ outline, nodes: [node] }) => addChild(outline!, node, { split: false }) },
  multiLineCard: { run: ({ outline, nodes: [node] }) => insertMultiLineCard(outline!, node, false) },
  listCard: { run: ({ outline, nodes: [node] }) => insertMultiLineCard(outline!, node, true) },
  multipleChoice: { run: ({ outline, nodes: [node] }) => insertMultiChoiceCard(outline!, node) },
  divider: { run: ({ outline, nodes: [node] }) => insertDivider(outline!, node) },
  twoColumns: { run: ({ outline, nodes: [node] }) => insertColumns(outline!, node, 2) },
  threeColumns: { run: ({ outline, nodes: [node] }) => insertColumns(outline!, node, 3) },

  removeFromPortal: { run: ({ outline, nodes }) => outline!.edits.removeLines(nodes, { onlyHere: true }) },
  removeSelectionFromPortal: { run: ({ outline }) => outline!.removeSelectionFromDocument() },
  wrapInPortal: {
    async run(lookup) {
      await lookup.settle();
      await wrapInPortal(lookup.outline!, lookup.zibs, lookup.nodes[0].portalId);
    },
  },
  removeParentFromPortal: {
    run: (lookup) =>
      lookup.write("removeParentFromPortal", async ([zib]) => {
        await (await zib.parentZibAsync())?.removeFromPortal(lookup.nodes[0].portalId);
      }),
  },

  showHiddenChildren: {
    isOffered: ({ nodes: [node], outline }) => !!outline!.notes.look(node.zibId, node.portalId).hiddenChildren,
    run: inPortalView("showHiddenChildren", showAllChildren),
  },
  showAllDescendants: { run: inPortalView("showAllDescendants", showAllDescendants) },
  showReferences: {
    async run(lookup) {
      const { textElement } = lookup;
      const [{ showReferences }] = await Promise.all([import("../outline/badges/badge_actions.tsx"), lookup.settle()]);
      if (textElement) await showReferences(lookup.outline!, lookup.nodes[0], textElement);
    },
  },

  hideBullets: {
    isOffered: ({ document }) => document?.isTaggedAsDocument() === true && !document.isExplicitFolder(),
    isOn: ({ document }) => document!.hideBulletsInDoc(),
    async run({ document, outline }) {
      await document!.setDocumentLevelNoBulletMode(!document!.hideBulletsInDoc());
      outline!.display?.redraw(outline!.nodesAsList);
    },
  },

  zoomIn: { run: open((zib) => zib.zoomIntoZib()) },
  zoomInPane: { run: open((zib) => zib.zoomIntoZib({ openInNewPane: true })) },
  zoomOut: { run: zoomOut() },
  zoomOutPane: { run: zoomOut({ openInNewPane: true }) },
  openInNewTab: { run: open((zib) => zib.goToZib({ openInNewTab: true })) },
  metadata: { run: open(async (zib) => zib.viewZibMetadata()) },
};

/** Acts on the line as the portal shows it. */
function inPortalView(name: string, act: (view: PortalView) => Promise<void>): CommandAction["run"] {
  return (lookup) => lookup.write(name, ([zib]) => act(zib.portalContext(lookup.nodes[0].portalId)));
}

function open(show: (zib: ZibObject) => Promise<void>) {
  return async (lookup: CommandLookup) => {
    await lookup.settle();
    const [zib] = lookup.zibs;
    if (zib) await show(zib);
  };
}

/** To the note around the one that is open. */
function zoomOut(options?: ZoomOptions) {
  return async ({ outline }: CommandLookup) => {
    const above = outline!.notes.parentOf(outline!.tree.rootId);
    const zib = await getZibCollection(CURRENT_KNOWLEDGE_BASE).findOneAsync(above);
    await zib?.zoomIntoZib(options);
  };
}

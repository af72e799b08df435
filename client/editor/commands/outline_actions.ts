import type { ZoomOptions } from "#client/model/documents/needs.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import type { PortalView, ZibObject } from "#client/model/zib/zib_object.ts";
import { CURRENT_KNOWLEDGE_BASE } from "#client/storage/ids/knowledge_base_id.ts";
import { showAllChildren, showAllDescendants } from "../outline/badges/hidden_children.ts";
import { removeSelectionFromPortal, wrapInPortal } from "../outline/portal_lines.ts";
import type { CommandAction, CommandActions } from "./command_action.ts";
import { type CommandLookup, findZib } from "./command_lookup.ts";
import { addAnswer, addChild, addColumns, addDivider, addOptions } from "./new_lines.ts";

/** What moves, makes, hides, removes and opens lines. */
export const outlineActions: CommandActions = {
  indent: { run: ({ outline, nodes, isInTitle }) => !isInTitle && outline!.moves.indent(nodes) },
  outdent: { run: ({ outline, nodes, isInTitle }) => !isInTitle && outline!.moves.outdent(nodes) },
  moveUp: { run: ({ outline, nodes, isInTitle }) => !isInTitle && outline!.moves.shift(nodes, -1) },
  moveDown: { run: ({ outline, nodes, isInTitle }) => !isInTitle && outline!.moves.shift(nodes, 1) },
  deleteBullet: { run: ({ outline, nodes }) => outline!.edits.removeLines(nodes) },

  expand: { run: ({ outline, nodes: [node] }) => outline!.moves.toggleCollapse(node, false, "expand") },
  collapse: { run: ({ outline, nodes: [node] }) => outline!.moves.toggleCollapse(node, false, "collapse") },
  collapseAll: { run: ({ outline, nodes: [node] }) => outline!.moves.toggleCollapse(node, true, "collapse") },
  toggleAll: { run: ({ outline, nodes: [node] }) => outline!.moves.toggleCollapse(node, true) },

  addChild: { run: (lookup) => addChild(lookup, { split: true }) },
  addChildWhole: { run: (lookup) => addChild(lookup, { split: false }) },
  multiLineCard: { run: (lookup) => addAnswer(lookup, { isNumbered: false }) },
  listCard: { run: (lookup) => addAnswer(lookup, { isNumbered: true }) },
  multipleChoice: { run: addOptions },
  divider: { run: addDivider },
  twoColumns: { run: (lookup) => addColumns(lookup, 2) },
  threeColumns: { run: (lookup) => addColumns(lookup, 3) },

  removeFromPortal: {
    run: (lookup) =>
      lookup.write("removeFromPortal", async (zibs) => {
        for (const zib of zibs) await zib.removeFromPortal(lookup.nodes[0].portalId);
      }),
  },
  removeSelectionFromPortal: {
    async run({ outline, nodes }) {
      const portal = findZib(nodes[0].portalId);
      if (portal) await removeSelectionFromPortal(outline!, portal);
    },
  },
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

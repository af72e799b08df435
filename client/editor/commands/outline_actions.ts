/*
 * Builds the table of commands that act on outline lines: an entry has a run and may have an
 * isOffered test, and both work on one CommandLookup. The controller spreads this table into its
 * own, and its usableAction asks isOffered before it gives out the action; any answer but false
 * counts as yes. Entries of one kind come from the small factories further down. Where outline is
 * read it is asserted to be there, so a lookup without one must not get that far.
 */
import type { ZoomOptions } from "#client/model/documents/needs.ts";
import type { PortalView, ZibObject } from "#client/model/zib/zib_object.ts";
import { holdingKeys } from "#client/ui/focus/held_keys.ts";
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
  indent: {
    isOffered: ({ outline, nodes }) => outline!.moves.canIndent(nodes),
    run: ({ outline, nodes }) => outline!.moves.indent(nodes),
  },
  outdent: {
    isOffered: ({ outline, nodes }) => outline!.moves.canOutdent(nodes),
    run: ({ outline, nodes }) => outline!.moves.onPressShiftTab(nodes),
  },
  outdentInPlace: {
    isOffered: ({ outline }) => outline!.moves.canOutdentInOriginalLocation,
    run: ({ outline }) => outline!.moves.outdentInOriginalLocation(),
  },
  moveUp: shift(-1),
  moveDown: shift(1),
  deleteBullet: { run: ({ outline, nodes }) => outline!.removeZibs(nodes) },

  expand: fold({ direction: "expand" }),
  collapse: fold({ direction: "collapse" }),
  collapseAll: fold({ direction: "collapse", deep: true }),
  toggleAll: fold({ deep: true }),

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
    // Lines and nodes have to be equal in number: three lines with two nodes are refused. The
    // portal of the first node then serves for all.
    isOffered: ({ lines, nodes }) => lines.length === nodes.length,
    async run(lookup) {
      await lookup.settle();
      await wrapInPortal(lookup.outline!, lookup.zibs, lookup.nodes[0].portalId);
    },
  },
  removeParentFromPortal: {
    // One that was written there stands nowhere else, and nobody would find it again.
    isOffered(lookup) {
      // A line without a parentNode makes this ask for undefined. If no parent is found, the
      // command isn't offered.
      const parent = lookup.findZib(lookup.nodes[0].parentNode?.zibId);
      if (!parent) return false;
      return !!parent.parent || parent.shouldZoomIntoDirectly() || lookup.outline!.notes.isReferredTo(parent._id);
    },
    run: removeParentFromPortal,
  },

  showHiddenChildren: {
    // The double negation matters: usableAction refuses only a strict false, so a bare undefined
    // or 0 from here would count as offered.
    isOffered: ({ nodes: [node], outline }) => !!outline!.notes.look(node.zibId, node.portalId).hiddenChildren,
    run: inPortalView("showHiddenChildren", showAllChildren),
  },
  showAllDescendants: { run: inPortalView("showAllDescendants", showAllDescendants) },
  searchDescendants: inPopup((badges, lookup, anchor) =>
    badges.showHiddenChildren(lookup.outline!, lookup.nodes[0], anchor),
  ),
  showReferences: inPopup((badges, lookup, anchor) => badges.showReferences(lookup.outline!, lookup.nodes[0], anchor)),

  hideBullets: {
    isOffered: ({ document }) => document?.isTaggedAsDocument() === true && !document.isExplicitFolder(),
    isOn: ({ document }) => document!.hideBulletsInDoc(),
    async run(lookup) {
      const { document, outline } = lookup;
      // The mode is read again inside the write, so the value at that moment is turned round, not
      // the one the menu showed.
      await lookup.write("hideBullets", () => document!.setDocumentLevelNoBulletMode(!document!.hideBulletsInDoc()));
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

function shift(delta: 1 | -1): CommandAction {
  return {
    isOffered: ({ outline, nodes }) => outline!.moves.canShift(nodes, delta),
    run: ({ outline, nodes }) => outline!.moves.shiftZibsRelative(nodes, delta),
  };
}

/**
 * An undefined direction is passed on as it is: toggleAll gives only deep, and leaves it to
 * toggleCollapse which way to go.
 */
function fold({ deep, direction }: { deep?: boolean; direction?: "collapse" | "expand" }): CommandAction {
  return { run: ({ outline, rows }) => outline!.moves.toggleCollapse(rows, deep, direction) };
}

/** The lines that are shown below the parent take its place. */
async function removeParentFromPortal(lookup: CommandLookup): Promise<void> {
  const [{ parentNode, portalId, zibId }] = lookup.nodes;
  const { childrenNodes, nodePositionAmongstSiblings: first, zibId: parentId } = parentNode!;
  // The parent goes first, then the children follow from its old position: a parent at 4 with
  // three children leaves them at 4, 5 and 6. Waiting for each one before the next keeps that
  // order.
  const lift = async (zibs: ZibObject[]) => {
    await lookup.findZib(parentId)?.removeFromPortal(portalId);
    for (const [i, zib] of zibs.entries())
      await zib.addToPortal(portalId, { position: first + i, placeAmongItems: true });
  };
  await holdingKeys(async () => {
    await lookup.write("removeParentFromPortal", lift, childrenNodes);
    // The focus waits until the outline has caught up with the write, as the line now stands in
    // the portal without its parent.
    await lookup.outline!.sync.whenDone();
    lookup.outline!.focusOnChild(portalId, zibId);
  });
}

/** Acts on the line as the portal shows it. */
function inPortalView(name: string, act: (view: PortalView) => Promise<void>): CommandAction["run"] {
  return (lookup) => lookup.write(name, ([zib]) => act(zib.portalContext(lookup.nodes[0].portalId)));
}

/** Shows what a badge of the line shows. */
function inPopup(
  show: (
    badges: typeof import("../outline/badges/badge_actions.tsx"),
    lookup: CommandLookup,
    anchor: Element,
  ) => unknown,
): CommandAction {
  // The opens flag has actionOfCommand wrap run: keys are held until something has the focus, and
  // a failure is reported and shown as a toast.
  return {
    opens: true,
    async run(lookup) {
      // Taken before the wait, so the popup hangs on the element the command was given for.
      // Without one nothing is shown.
      const { textElement } = lookup;
      const [badges] = await Promise.all([import("../outline/badges/badge_actions.tsx"), lookup.settle()]);
      if (textElement) await show(badges, lookup, textElement);
    },
  };
}

/** What is typed meanwhile is meant for the page that comes. */
function open(show: (zib: ZibObject) => Promise<void>) {
  return (lookup: CommandLookup) =>
    holdingKeys(async () => {
      await lookup.settle();
      // Only the first line is opened, however many are selected, and with none nothing happens.
      const [zib] = lookup.zibs;
      if (zib) await show(zib);
    });
}

/** To the note around the one that is open. */
function zoomOut(options?: ZoomOptions) {
  // Starts from the open document, not from the selected lines. With no document or no parent the
  // chain ends in undefined and the page stays.
  return ({ document }: CommandLookup) =>
    holdingKeys(async () => (await document?.parentZibAsync())?.zoomIntoZib(options));
}

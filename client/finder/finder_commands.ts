import type { CommandAction, CommandActions } from "#client/editor/commands/command_action.ts";
import type { CommandLookup } from "#client/editor/commands/command_lookup.ts";
import { isNodeWithin } from "#client/editor/outline/tree/editor_tree_node.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { CtrlFSearchMode, shownOutlines } from "./find/open_find_bars.ts";
import { searchFor, withScreens } from "./lazy_screens.ts";
import type { OmnibarRequest } from "./omnibar/omnibar_kinds.ts";

const findText = findBarIn(CtrlFSearchMode.FIND);

/** What the commands for finding notes do, and those that ask for a note before they act. */
export const finderCommands: CommandActions = {
  search: { run: (_, query) => searchFor(query) },
  moveBullet: { run: (lookup) => Promise.all([openFor(lookup, "move"), recordUsage("MoveZibOmnibarOpened")]) },
  moveAndFinish: { run: (lookup) => openFor(lookup, "move", { finishesEditing: true }) },
  mergeBullet: { run: (lookup) => openFor(lookup, "merge") },
  addTag: { run: (lookup) => openFor(lookup, "tag") },
  removeTag: { run: (lookup) => openFor(lookup, "remove-tag") },
  searchDescendants: { run: ({ nodes: [line] }) => open({ kind: "search", parentContextId: line?.zibId }) },
  find: {
    // Where no text is on screen to be found, the key is meant for the notes.
    run: (lookup) => (findText.isOffered?.(lookup) ? findText.run(lookup) : searchFor()),
  },
  filter: findBarIn(CtrlFSearchMode.FILTER),
};

/** In the outline with the caret, else in the document that was opened last. What refers to a document has no bar of its own. */
function findBarIn(mode: CtrlFSearchMode): CommandAction {
  return {
    isOffered: () => shownOutlines.size > 0,
    run({ outline: written }) {
      const [lastDocument] = [...shownOutlines].findLast(([, { isPart }]) => !isPart) ?? [];
      const outline = written && shownOutlines.has(written) ? written : lastDocument;
      if (outline) withScreens(({ showFindBar }) => showFindBar(outline, mode));
    },
  };
}

function open(request: OmnibarRequest): void {
  withScreens(({ showOmnibar }) => showOmnibar(request));
}

/** The lines must be written before anything can be done with their notes. */
async function openFor(
  lookup: CommandLookup,
  kind: OmnibarRequest["kind"],
  more?: Partial<OmnibarRequest>,
): Promise<void> {
  const { lines, nodes, outline, row } = lookup;
  // Nobody would see the tag of a portal.
  const named = (kind === "tag" || kind === "remove-tag") && lines.length > 0 ? lines : nodes;
  const zibIds = row ? [row] : named.map(({ zibId }) => zibId);
  if (zibIds.length === 0) return;
  const settled = lookup.settle();
  const shownIn = row
    ? { portalId: outline?.focus.focusedZibId }
    : { portalId: nodes[0]!.portalId, onChanged: whenLinesHaveLeft(lookup) };
  open({ kind, zibIds, ...shownIn, ...more });
  await settled;
}

/** The user goes on with the next line, or the one before. */
function whenLinesHaveLeft({ nodes, outline }: CommandLookup): () => Promise<void> {
  const last = nodes.at(-1)!;
  let below = outline?.focus.nextLine(last, 1);
  while (below && isNodeWithin(below, last)) below = outline?.focus.nextLine(below, 1);
  const above = outline?.focus.nextLine(nodes[0], -1);
  return async () => {
    await outline?.sync.whenDone();
    const next = [below, above].find((node) => node && outline?.tree.has(node));
    const isStillAtLines = outline?.tree.has(last) && outline.focus.node;
    if (next && !isStillAtLines) outline?.focus.focusOn(next);
  };
}

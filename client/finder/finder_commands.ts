import type { CommandAction, CommandActions } from "#client/editor/commands/command_action.ts";
import type { CommandLookup } from "#client/editor/commands/command_lookup.ts";
import { CtrlFSearchMode, shownOutlines } from "./find/open_find_bars.ts";
import type { OmnibarRequest } from "./omnibar/omnibar_kinds.ts";

/** What the commands for finding notes do, and those that ask for a note before they act. */
export const finderCommands: CommandActions = {
  search: { run: () => open({ kind: "search" }) },
  moveBullet: { run: (lookup) => openFor(lookup, "move") },
  moveAndFinish: { run: (lookup) => openFor(lookup, "move", { finishesEditing: true }) },
  mergeBullet: { run: (lookup) => openFor(lookup, "merge") },
  addTag: { run: (lookup) => openFor(lookup, "tag") },
  removeTag: { run: (lookup) => openFor(lookup, "remove-tag") },
  searchDescendants: { run: ({ nodes: [line] }) => open({ kind: "search", parentContextId: line?.zibId }) },
  find: findBarIn(CtrlFSearchMode.FIND),
  filter: findBarIn(CtrlFSearchMode.FILTER),
};

/** In the document with the caret, else in the one that was opened last. */
function findBarIn(mode: CtrlFSearchMode): CommandAction {
  return {
    run({ outline = [...shownOutlines].at(-1) }) {
      if (outline) withScreens(({ showFindBar }) => showFindBar(outline, mode));
    },
  };
}

type Screens = typeof import("./finder_screens.tsx");
let screens: Screens | undefined;

/** Right after the first screen, so that a field has the caret when the next key comes. */
export function loadFinderAtIdle(): void {
  requestIdleCallback(() => void loadScreens(), { timeout: 1000 });
}

async function loadScreens(): Promise<Screens> {
  screens ??= await import("./finder_screens.tsx");
  return screens;
}

function withScreens(show: (screens: Screens) => void): void {
  if (screens) {
    show(screens);
    return;
  }
  // What is typed until then must not end up in a note.
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
  void loadScreens().then(show);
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
  const [first] = lookup.nodes;
  if (!first) return;
  const settled = lookup.settle();
  const zibIds = lookup.nodes.map(({ zibId }) => zibId);
  open({ kind, zibIds, portalId: first.portalId, onChanged: () => goOnAt(first.row, lookup), ...more });
  await settled;
}

/** When the lines have left, the user goes on with the next one. */
async function goOnAt(row: number, { outline }: CommandLookup): Promise<void> {
  await outline?.sync.whenDone();
  if (outline && !outline.focus.node) outline.focus.focusOn(outline.nodesAsList[row] ?? outline.nodesAsList.at(-1)!);
}

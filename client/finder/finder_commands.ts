import type { CommandActions } from "#client/editor/commands/command_action.ts";
import type { CommandLookup } from "#client/editor/commands/command_lookup.ts";
import type { OmnibarRequest } from "./omnibar/omnibar_kinds.ts";

/** What the commands for finding notes do, and those that ask for a note before they act. */
export const finderCommands: CommandActions = {
  search: { run: () => open({ kind: "search" }) },
  moveBullet: { run: (lookup) => openFor(lookup, "move") },
  mergeBullet: { run: (lookup) => openFor(lookup, "merge") },
  addTag: { run: (lookup) => openFor(lookup, "tag") },
  removeTag: { run: (lookup) => openFor(lookup, "remove-tag") },
};

type OmnibarModule = typeof import("./omnibar/show_omnibar.tsx");
let omnibar: OmnibarModule | undefined;

/** Right after the first screen, so that the field has the caret when the next key comes. */
export function loadFinderAtIdle(): void {
  requestIdleCallback(() => void loadOmnibar(), { timeout: 1000 });
}

async function loadOmnibar(): Promise<OmnibarModule> {
  omnibar ??= await import("./omnibar/show_omnibar.tsx");
  return omnibar;
}

/** The lines must be written before anything can be done with their notes. */
async function openFor(lookup: CommandLookup, kind: OmnibarRequest["kind"]): Promise<void> {
  const [first] = lookup.nodes;
  if (!first) return;
  const settled = lookup.settle();
  open({ kind, zibIds: lookup.nodes.map(({ zibId }) => zibId), portalId: first.portalId });
  await settled;
}

function open(request: OmnibarRequest): void {
  if (omnibar) {
    omnibar.showOmnibar(request);
    return;
  }
  // What is typed until then must not end up in a note.
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
  void loadOmnibar().then(({ showOmnibar }) => showOmnibar(request));
}

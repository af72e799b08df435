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

/** The lines must be written before anything can be done with their notes. */
async function openFor(lookup: CommandLookup, kind: OmnibarRequest["kind"]): Promise<void> {
  await lookup.settle();
  const zibIds = lookup.nodes.map(({ zibId }) => zibId);
  if (zibIds.length > 0) await open({ kind, zibIds, portalId: lookup.nodes[0].portalId });
}

async function open(request: OmnibarRequest): Promise<void> {
  const { showOmnibar } = await import("./omnibar/show_omnibar.tsx");
  showOmnibar(request);
}

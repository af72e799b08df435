/*
 * Draws the toolbar for ticked lines and carries out what its buttons ask. The choice itself lives
 * in the object that chosenLinesOf gives for the outline; the bar subscribes to the number of
 * ticked lines and works the disabled states out anew on each render. Most handlers end the mode
 * through finish, and those that still need the lines afterwards take them out first, so they
 * don't depend on what ending the mode does to the choice.
 */
import type { ReactElement } from "react";
import { CommandLookup } from "#client/editor/commands/command_lookup.ts";
import { openCommandPalette } from "#client/editor/menus/command_palette.tsx";
import { chosenLinesOf } from "#client/editor/outline/choosing/line_choosing.ts";
import type { HierarchyEditorTreeController } from "#client/editor/outline/controller.ts";
import { copyByEvent } from "#client/editor/outline/pasting/line_clipboard.ts";
import { EditorNodeType } from "#client/editor/outline/tree/editor_tree_node.ts";
import { withScreens } from "#client/finder/lazy_screens.ts";
import { translate } from "#client/runtime/translate.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import {
  ArrowRightIcon,
  CloseIcon,
  CopyReferenceIcon,
  EditBoxIcon,
  ListIcon,
  ScissorsIcon,
  SidebarMoreIcon,
  TrashIcon,
} from "#client/ui/icons/icons.ts";
import { Tool } from "./tool.tsx";

/** What is done with the lines that somebody has ticked. */
export function MobileSelectionBar({ outline }: { outline: HierarchyEditorTreeController }): ReactElement {
  const chosen = chosenLinesOf(outline);
  const count = useReactive(() => chosen.nodeIds.get().size, [chosen], "MobileSelectionBar");
  const finish = () => chosen.setActive(false);
  const copy = (isCut: boolean) => {
    // Has to come before finish, because copyLines reads the choice from the outline again.
    copyLines(outline, isCut);
    finish();
  };
  const remove = async () => {
    // The mode ends only if the removal answers yes. Otherwise the bar stays, and the person can
    // go on with the same choice.
    if (await outline.removeZibs(chosen.highestNodes)) finish();
  };
  /** The end of a long document may still be on its way. */
  const chooseAll = async () => {
    await outline.grower.whenDone();
    // Somebody may have pressed Done during the wait, and then nothing must be ticked any more.
    if (chosen.isActive.getNonReactive()) chosen.chooseAll();
  };
  const move = () => {
    // The button is disabled at a count of 0, since the portal is taken from the first node.
    const nodes = chosen.highestNodes;
    finish();
    const zibIds = nodes.map(({ zibId }) => zibId);
    withScreens(({ showOmnibar }) => showOmnibar({ kind: "move", zibIds, portalId: nodes[0].portalId }));
  };
  /** Commands go for lines beside each other. */
  const openCommands = () => {
    const run = chosen.firstRun;
    finish();
    // The run becomes the ordinary selection of the outline before the lookup is made for that
    // outline and the palette opens.
    outline.selection.select(run);
    openCommandPalette(new CommandLookup(outline));
  };
  const edit = () => {
    const [node] = chosen.highestNodes;
    finish();
    outline.focus.focusOn(node);
  };
  const isEmpty = count === 0;
  // Copying changes nothing in the document, so its button asks for isEmpty alone and also works
  // where the outline is read-only.
  const isFixed = isEmpty || outline.readOnly;
  const isOneLine = count === 1 && chosen.highestNodes[0]?.nodeType === EditorNodeType.ZIB;
  // With two neighbours and a third line further down ticked, the first run has 2 nodes and the
  // whole choice 3, so the commands are disabled.
  const areApart = chosen.firstRun.length < chosen.highestNodes.length;
  return (
    <div
      role="toolbar"
      aria-label={translate("Selected lines")}
      className="flex h-12 shrink-0 items-center justify-between overflow-x-auto border-t [scrollbar-width:none] zq-clr-background-primary px-1 pb-[env(safe-area-inset-bottom)]"
    >
      <Tool icon={CloseIcon} label={translate("Done")} onPress={finish} />
      <span className="min-w-8 text-center font-semibold zq-clr-content-accent">{count}</span>
      <Tool icon={ListIcon} label={translate("Select all")} onPress={() => void chooseAll()} />
      <Tool icon={EditBoxIcon} label={translate("Edit")} isDisabled={isFixed || !isOneLine} onPress={edit} />
      <Tool icon={CopyReferenceIcon} label={translate("Copy")} isDisabled={isEmpty} onPress={() => copy(false)} />
      <Tool icon={ScissorsIcon} label={translate("Cut")} isDisabled={isFixed} onPress={() => copy(true)} />
      <Tool icon={ArrowRightIcon} label={translate("Move")} isDisabled={isFixed} onPress={move} />
      <Tool icon={TrashIcon} label={translate("Delete")} isDisabled={isFixed} onPress={() => void remove()} />
      <Tool
        icon={SidebarMoreIcon}
        label={translate("All commands")}
        isDisabled={isFixed || areApart}
        onPress={openCommands}
      />
    </div>
  );
}

function copyLines(outline: HierarchyEditorTreeController, isCut: boolean): void {
  // Taken before the copy event is raised, so the callback works on a fixed list.
  const nodes = chosenLinesOf(outline).highestNodes;
  copyByEvent((data) => outline.clipboard.copy(nodes, data, isCut));
}

import { RichTextElementKind } from "#client/records/rich_text.ts";
import { holdingKeys } from "#client/ui/focus/held_keys.ts";
import { provide } from "#libs/shared/service.ts";
import { commandPalette } from "./commands/needs.ts";
import { descriptorGuide } from "./line/guidance/descriptor_guide.ts";
import { backWriting, itemDrawings } from "./line/needs.ts";
import { iconDrawings } from "./line/view/icon_drawings.tsx";
import { inlinePopups, loadCaretMenus, referencePopups } from "./menus/inline_popups.ts";
import { selectedTextMenu } from "./menus/selected_text.ts";
import { answerItemAt } from "./outline/answer_item.ts";
import { commandKeys, outlineLinePlugins } from "./outline/needs.ts";
import { drawReference } from "./references/draw_reference.ts";
import { highlightingReferences } from "./references/highlighted_references.ts";
import { followLinks, linkedWords } from "./references/web_links.ts";

/**
 * Gives outlines their commands: by key, and in popups at the caret. They load right after the first screen. Until then
 * lines go by the most important keys.
 */
export function provideCommands(): void {
  provide(itemDrawings, { ...itemDrawings(), ...iconDrawings, [RichTextElementKind.ZIB]: drawReference });
  followLinks();
  provide(outlineLinePlugins, {
    pluginsFor: (node, outline) => [
      inlinePopups(outline),
      linkedWords,
      highlightingReferences,
      selectedTextMenu(outline),
      descriptorGuide,
      (line) => backWriting().pluginFor(line, () => answerItemAt(node, outline)),
    ],
    pluginsForField: (owner) => [referencePopups(owner)],
  });
  provide(commandPalette, {
    // What is typed until it is there is meant for it: in the line it would replace what is selected.
    open: (lookup) =>
      void holdingKeys(async () => (await import("./menus/command_palette.tsx")).openCommandPalette(lookup)),
  });
  requestIdleCallback(
    async () => {
      const [{ commandKeysOfTable }, { openCommandPalette }, { provideSelectionMenu }] = await Promise.all([
        import("./commands/command_keys.ts"),
        import("./menus/command_palette.tsx"),
        import("./menus/selection_menu.tsx"),
        loadCaretMenus(),
      ]);
      provide(commandKeys, commandKeysOfTable);
      provide(commandPalette, { open: openCommandPalette });
      provideSelectionMenu();
    },
    { timeout: 1000 },
  );
}

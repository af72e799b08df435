/*
 * Builds a menu from the code look of one note and queues the picked change as a write of the
 * outline. The look is read once, on opening, so each option already carries the value it will
 * set. A missing note or a read-only outline opens nothing.
 */
import type { CodeLook } from "#client/model/lines/code_blocks.ts";
import { translate } from "#client/runtime/translate.ts";
import { CODE_LANGUAGES } from "#client/ui/code/code_languages.ts";
import { showMenu } from "#client/ui/popups/context_menu.tsx";
import type { MenuOption } from "#client/ui/popups/menu.tsx";
import type { HierarchyEditorTreeController } from "../controller.ts";
import { findZib } from "../notes/zib_notes.ts";
import type { EditorTreeNode } from "../tree/editor_tree_node.ts";

/** What a block of code is written in, and how it takes its place. */
export function showCodeMenu(outline: HierarchyEditorTreeController, { zibId }: EditorTreeNode, anchor: Element): void {
  const zib = findZib(outline, zibId);
  if (!zib || outline.readOnly) return;
  const { language, dontWrap, dontBoundHeight } = zib.getCodeLook();
  // Each option passes just the field it changes, so picking a language sends { language: name }
  // and no word about wrapping or height.
  const choice = (label: string, isChosen: boolean, look: Partial<CodeLook>): MenuOption => ({
    label,
    isSelected: isChosen,
    action: () => void outline.writes.add("setCodeLook", () => zib.setCodeLook(look)),
  });
  // One that a paste has brought stays in the list.
  const names = CODE_LANGUAGES.includes(language) || !language ? CODE_LANGUAGES : [language, ...CODE_LANGUAGES];
  // Without dontWrap the first switch stands on and sends { dontWrap: true }; the height switch is
  // not negated, as its label and field agree.
  showMenu(anchor, [
    {
      label: translate("Language"),
      options: [
        choice(translate("Plain text"), !language, { language: "" }),
        ...names.map((name) => choice(name, name === language, { language: name })),
      ],
    },
    { ...choice(translate("Wrap long lines"), !dontWrap, { dontWrap: !dontWrap }), isSwitch: true },
    {
      ...choice(translate("Show in full height"), dontBoundHeight, { dontBoundHeight: !dontBoundHeight }),
      isSwitch: true,
    },
  ]);
}

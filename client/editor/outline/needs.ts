import { service } from "#libs/shared/service.ts";
import type { TypingShortcutInputs } from "../line/input/typing_shortcuts.ts";
import type { LineEditorInputs } from "../line/line_inputs.ts";
import type { HierarchyEditorTreeController } from "./controller.ts";
import { basicCommandKeys } from "./keyboard/basic_command_keys.ts";
import type { EditorTreeNode } from "./tree/editor_tree_node.ts";

/** Commands that keys run in an outline, by the bindings of the user. Decides without waiting. */
export const commandKeys = service<{
  /** Answers whether the key is a command's and has been dealt with. */
  run(event: KeyboardEvent, outline: HierarchyEditorTreeController): boolean;
}>("commandKeys", basicCommandKeys);

/** What features add to the line that holds the caret: popups for references and commands, typed short forms. */
export const outlineLinePlugins = service<{
  pluginsFor(node: EditorTreeNode, outline: HierarchyEditorTreeController): LineEditorInputs["plugins"];
}>("outlineLinePlugins", { pluginsFor: () => [] });

/** What the user has chosen for writing in outlines. */
export const outlineSettings = service<{
  /** Enter leaves a text whole, only Alt+Enter splits it. */
  splitsOnlyWithAlt(): boolean;
  /** Lines that are moved out take along those that followed them. */
  outdentsWithFollowing(): boolean;
  logsTyping?(): boolean;
  clozeSigns?: Pick<TypingShortcutInputs, "usesBracketForCloze" | "isBracketForTags" | "dontAllowCards">;
}>("outlineSettings", { splitsOnlyWithAlt: () => false, outdentsWithFollowing: () => false });

import { service } from "#libs/shared/service.ts";
import type { TypingShortcutInputs } from "../line/input/typing_shortcuts.ts";
import type { LineEditorInputs } from "../line/line_inputs.ts";
import type { HierarchyEditorTreeController } from "./controller.ts";
import { basicCommandKeys } from "./keyboard/basic_command_keys.ts";
import type { OutlineOnScreen } from "./outlines_on_screen.ts";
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

/** What a feature adds to the lines of one outline on screen. `badges/` has the beginnings of badges. */
export interface OutlineAddition {
  /** The caret has come into this line, or the line has changed. No line while there is no caret, or nobody may write. */
  follow?(node: EditorTreeNode | undefined): void;
  /** Other lines are in view. That is so in every frame of scrolling: look at them when it rests. */
  update?(): void;
  dispose?(): void;
}

export type MakeAddition = (outline: OutlineOnScreen) => OutlineAddition | Promise<OutlineAddition>;
const makersOfAdditions: MakeAddition[] = [];

/** Badges, buttons and marks of features. Each outline makes its own when it is mounted. */
export const outlineAdditions = {
  /** At start-up. What it takes can load within: `async (outline) => (await import("./x.ts")).addX(outline)`. */
  add: (make: MakeAddition): void => void makersOfAdditions.push(make),
  all: (): readonly MakeAddition[] => makersOfAdditions,
};

import type { RichText, RichTextElement, RichTextElementKind } from "#client/records/rich_text.ts";
import { service } from "#libs/shared/service.ts";
import type { LineEditorInputs } from "./line/line_inputs.ts";
import type { TypingShortcutInputs } from "./line/typing_shortcuts.ts";
import { basicCommandKeys } from "./outline/basic_command_keys.ts";
import type { HierarchyEditorTreeController } from "./outline/controller.ts";
import type { EditorTreeNode } from "./outline/editor_tree_node.ts";

/** The two texts of a line. Without a value its Zib has no back side, which is not the same as an empty one. */
export interface LineText {
  key: RichText;
  value?: RichText;
}

/** How lines read and write the text of their Zib. */
export const lineTexts = service<{
  read(zibId: string): LineText | undefined;
  /** On screen in every other view by the time it returns, on its way to the disk when it resolves. */
  write(zibId: string, text: LineText): Promise<void>;
  /** Tells every open editor of the Zib to take the text that was just written, also the focused one. */
  triggerExternalTextUpdateVersion(zibId: string): void;
}>("lineTexts");

/** Short messages beside the work, which ask for nothing. */
export const notices = service<{ info(text: string): void; warn(text: string): void }>("notices");

/** What was drawn into an item that is no text. Without `update`, a changed item is drawn anew. */
export interface ItemDrawing<Item extends RichTextElement = RichTextElement> {
  update?(item: Item): void;
  remove?(): void;
}
export type DrawItem<Item extends RichTextElement = RichTextElement> = (
  host: HTMLElement,
  item: Item,
) => ItemDrawing<Item> | undefined;
export type ItemDrawings = { [Kind in RichTextElementKind]?: DrawItem<Extract<RichTextElement, { i: Kind }>> };

/** Draws references, images, formulas and the like inside a line. Kinds that nobody draws show a plain stand-in. */
export const itemDrawings = service<ItemDrawings>("itemDrawings", {});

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
  clozeSigns?: Pick<TypingShortcutInputs, "usesBracketForCloze" | "isBracketForTags">;
}>("outlineSettings", { splitsOnlyWithAlt: () => false, outdentsWithFollowing: () => false });

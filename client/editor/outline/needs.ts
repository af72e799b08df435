import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { service } from "#libs/shared/service.ts";
import type { CopiedLine } from "../clipboard/copied_lines.ts";
import type { HtmlTable } from "../clipboard/html/html_tables.ts";
import type { TypingShortcutInputs } from "../line/input/typing_shortcuts.ts";
import type { KeptPlace } from "../line/kept_place.ts";
import type { LineEditorInputs, LinePaste } from "../line/line_inputs.ts";
import type { HierarchyEditorTreeController } from "./controller.ts";
import { basicCommandKeys } from "./keyboard/basic_command_keys.ts";
import type { Place } from "./notes/notes_port.ts";
import type { OutlineOnScreen } from "./outlines_on_screen.ts";
import type { EditorTreeNode } from "./tree/editor_tree_node.ts";

/** Commands that keys run in an outline, by the bindings of the user. Decides without waiting. */
// Filled in client/editor/provide_commands.ts
export const commandKeys = service<{
  /** Answers whether the key is a command's and has been dealt with. */
  run(event: KeyboardEvent, outline: HierarchyEditorTreeController): boolean;
}>("commandKeys", basicCommandKeys);

/** What a text needs in which notes are named. An outline has it for its lines. */
export interface TextOwner extends Pick<HierarchyEditorTreeController, "notes" | "writes"> {
  focus: Pick<HierarchyEditorTreeController["focus"], "editor" | "focusedZibId">;
  texts: Pick<HierarchyEditorTreeController["texts"], "flush">;
}

/** What features add to the line that holds the caret: popups for references and commands, typed short forms. */
// Filled in client/editor/provide_commands.ts
export const outlineLinePlugins = service<{
  pluginsFor(node: EditorTreeNode, outline: HierarchyEditorTreeController): LineEditorInputs["plugins"];
  /** For a field that stands alone. Its text can name notes; there is no line on which commands could act. */
  pluginsForField(owner: TextOwner): LineEditorInputs["plugins"];
}>("outlineLinePlugins", { pluginsFor: () => [], pluginsForField: () => [] });

/** What the user has chosen for writing in outlines. */
// Filled in client/editor/outline/provide_outline.ts
export const outlineSettings = service<{
  /** Enter leaves a text whole, only Alt+Enter splits it. */
  splitsOnlyWithAlt(): boolean;
  /** Lines that are moved out take along those that followed them. */
  outdentsWithFollowing(): boolean;
  logsTyping?(): boolean;
  clozeSigns?: Pick<TypingShortcutInputs, "usesBracketForCloze" | "isBracketForTags" | "dontAllowCards">;
}>("outlineSettings", { splitsOnlyWithAlt: () => false, outdentsWithFollowing: () => false });

/** A line in the notes of the recording that runs is as old as its first words: by that, one finds what was said then. */
// Filled in client/audio/provide_audio.ts
export const notesOfRecording = service<{ include(line: ZibObject): boolean }>("notesOfRecording", {
  include: () => false,
});

/** What a feature adds to the lines of one outline on screen. `badges/` has the beginnings of badges. */
export interface OutlineAddition {
  /**
   * The caret has come into this line, or the line has changed. No line while there is no caret, or nobody may write. `found`: its text at
   * that moment, which is over for what loads late.
   */
  follow?(node: EditorTreeNode | undefined, found?: RichText): void;
  /** Other lines are in view. That is so in every frame of scrolling: look at them when it rests. */
  update?(): void;
  dispose?(): void;
}

/** Draws what is one row for the outline and has more inside, such as a table. */
export interface OutlineBlock {
  /** Another part of the outline is in view. That is so in every frame of scrolling. */
  update(): void;
  /** The caret comes from a line beside it. Answers whether there is a place for it. */
  enter(from: "above" | "below", left: number): boolean;
  /** Leads the user to one of its notes. */
  show(zibId: string): void;
  /** Brings one of its notes into view; the caret stays where it is. */
  reveal(zibId: string): void;
  /** Where on the screen the caret or the selection in it is. */
  focusedPart(): DOMRect | undefined;
  /** The text of one of its notes, while it is mounted. */
  textElementOf(zibId: string): HTMLElement | undefined;
  /** In place of its notes one by one, which say nothing elsewhere. */
  copy(data: DataTransfer): void;
  dispose(): void;
}

/** What a block gets from the outline that it stands in. */
export interface BlockPlace {
  /** Empty, and as wide as the text of the lines around it. */
  element: HTMLElement;
  node: EditorTreeNode;
  outline: OutlineOnScreen;
  /** The caret goes on in the line beside the block. Answers whether there is one. */
  leave(direction: "up" | "down", left: number): boolean;
}

/** Draws the tables of outlines. It loads with the first one. */
// Filled in client/editor/tables/provide_tables.ts
export const outlineBlocks = service<{ draw(place: BlockPlace): Promise<OutlineBlock> }>("outlineBlocks");

/** Draws portals in which cards are practised. */
// Filled in client/queue/practice_screens/embedded/provide_embedded_queues.ts
export const embeddedQueues = service<{ draw(place: BlockPlace): Promise<OutlineBlock> }>("embeddedQueues");

/** Tables in what is pasted. Where none can stand, their rows become lines. */
// Filled in client/editor/tables/provide_tables.ts
export const pastedTables = service<{
  /** Somebody draws them. */
  areDrawn: boolean;
  /** Of cells that come alone, at the caret. */
  insert(table: HtmlTable, outline: OutlineOnScreen, entries: LinePaste["entries"]): Promise<void>;
}>("pastedTables", { areDrawn: false, async insert() {} });

export interface LinesForCell {
  lines: readonly CopiedLine[];
  /** They are notes that move there. In a write; answers them in their order. */
  move?(place: Place): Promise<string[]>;
}

/** Lines that come into a cell of a table, below the text with the caret. Where that goes, and undo, are as with any paste. */
// Filled in client/editor/tables/provide_tables.ts
export const listsInCells = service<{
  add(lines: LinesForCell, outline: HierarchyEditorTreeController, text: KeptPlace): Promise<void>;
}>("listsInCells");

export type MakeAddition = (outline: OutlineOnScreen) => OutlineAddition | Promise<OutlineAddition>;
const makersOfAdditions: MakeAddition[] = [];

/** Badges, buttons and marks of features. Each outline makes its own when it is mounted. */
export const outlineAdditions = {
  /** At start-up. What it takes can load within: `async (outline) => (await import("./x.ts")).addX(outline)`. */
  add: (make: MakeAddition): void => void makersOfAdditions.push(make),
  all: (): readonly MakeAddition[] => makersOfAdditions,
};

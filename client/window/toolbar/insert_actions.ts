import { CommandLookup } from "#client/editor/commands/command_lookup.ts";
import type { CommandId } from "#client/editor/commands/command_table.ts";
import { onOneLine, withBack, withClozes } from "#client/editor/commands/conditions.ts";
import { actionOfCommand, usableAction } from "#client/editor/commands/slash_command_controller.ts";
import { isTextItem } from "#client/editor/line/items/items.ts";
import { moveFocusToEnd } from "#client/editor/line/items/transforms.ts";
import type { HierarchyEditorTreeController } from "#client/editor/outline/controller.ts";
import type { EditorTreeNode } from "#client/editor/outline/tree/editor_tree_node.ts";
import { RichTextMark } from "#client/records/rich_text.ts";
import { translate } from "#client/runtime/translate.ts";
import { editingSettings } from "#client/settings/editing_settings.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { Trackables } from "#client/settings/usage/trackables.ts";
import { writeGuarantee } from "#client/storage/locks/write_guarantee.ts";
import { holdingKeys } from "#client/ui/focus/held_keys.ts";
import { findZib } from "../looks/note_look.ts";

type Outline = HierarchyEditorTreeController;

/** What the toolbar makes: of the line with the caret while that is empty, or a question for cards, else of a new one below it. */
export interface InsertAction {
  id: string;
  title: string;

  group: "card" | "image" | "list" | "table";
  /** The command that does the like where the caret is. The action has its keys, and is missing where that is. */
  command?: CommandId;
  insert(outline: Outline): Promise<void>;
}

const { createCard, createCloze, createMultiLineCard } = Trackables;

/** Reactive. */
export function floatingToolbarInsertActions(): InsertAction[] {
  const card = (command: CommandId, title: string, insert: InsertAction["insert"]): InsertAction => {
    return { id: command, title, group: "card", command, insert };
  };
  const list = (id: string, title: string, build: Build): InsertAction => {
    return { id, title, group: "list", insert: onNewLine(id, build) };
  };
  // These may ask the user, so they write by themselves.
  const byCommand = (group: InsertAction["group"], command: CommandId, title: string): InsertAction => {
    const insert = async (outline: Outline) => void (openLineBelow(outline) && (await run(outline, command)));
    return { id: command, title, group, command, insert };
  };
  const hasCards = editingSettings.enableFlashcardFeatures.get();
  return [
    card("basicCard", translate("Flashcard"), ofQuestion("insert-card", basicCard, [createCard])),
    card("cloze", translate("Cloze"), insertCloze),
    card(
      "multiLineCard",
      translate("Multi-line"),
      ofQuestion("inser-multiline-card", multiLineCard, [createCard, createMultiLineCard]),
    ),
    card("concept", translate("Concept"), ofQuestion("insert-card", conceptCard, [createCard])),
    byCommand("image", "image", translate("Image")),
    list("create-list-item", translate("Bullet list"), (outline, line) => twoItems(outline, line)),
    list("inser-numbered-list", translate("Numbered list"), numberedList),
    list("insert-nested-list", translate("Nested list"), (outline, line) => twoItems(outline, line, true)),
    byCommand("table", "newTable", translate("Table")),
    byCommand("table", "simpleTable", translate("Simple table")),
    byCommand("table", "existingTable", translate("Table of an existing tag")),
  ].filter(({ command, group }) => (!command || actionOfCommand(command)) && (hasCards || group !== "card"));
}

type Build = (outline: Outline, line: EditorTreeNode) => unknown;

/** A card of the line with the caret, if that has words which nothing answers yet. A sentence with a cloze is one already. */
function ofQuestion(name: string, build: Build, events: string[]): InsertAction["insert"] {
  return onNewLine(name, build, events, (outline) => questionAtCaret(outline) ?? openLineBelow(outline));
}

function questionAtCaret(outline: Outline): EditorTreeNode | undefined {
  const lookup = new CommandLookup(outline);
  const [node] = lookup.lines;
  const isCard = withBack(lookup) || withClozes(1)(lookup);
  return onOneLine(lookup) && !outline.edits.isEmpty(node!) && !isCard ? node : undefined;
}

/** All of it is one step for undo. */
function onNewLine(
  name: string,
  build: Build,
  events: string[] = [],
  open: (outline: Outline) => EditorTreeNode | undefined = openLineBelow,
): InsertAction["insert"] {
  const insert = async (outline: Outline) => {
    // Words that were typed a moment ago are no part of it.
    outline.texts.endTyping();
    await outline.writes.whenIdle();
    const line = open(outline);
    if (!line) return;
    const built = build(outline, line);
    await writeGuarantee(name, async () => {
      await built;
      await outline.texts.flush(line.zibId);
      await outline.writes.whenIdle();
    });
    for (const event of events) void recordUsage(event);
  };
  return (outline) => holdingKeys(() => insert(outline));
}

function openLineBelow(outline: Outline): EditorTreeNode | undefined {
  const { edits, focus, tree } = outline;
  const { node } = focus;
  if (!node) return undefined;
  if (node === tree.root) return edits.insertZibAtBeginning();
  if (edits.isEmpty(node) && node.childrenNodes.length === 0) {
    endEmptyCloze(outline);
    return node;
  }
  const line = edits.insertZib(node.parentNode!, node.nodePositionAmongstSiblings + 1, "insertFromToolbar");
  focus.focusOn(line, 0);
  return line;
}

/** Who began one there and wrote nothing wants something else now. */
function endEmptyCloze(outline: Outline): void {
  const { line } = new CommandLookup(outline);
  if (line?.core.text.some((item) => isTextItem(item) && item[RichTextMark.CLOZE])) line.commands.insertClozeCard();
}

function run(outline: Outline, id: CommandId): unknown {
  const lookup = new CommandLookup(outline);
  return usableAction(id, lookup)?.run(lookup);
}

/** The caret stands before the arrow, as the question comes before the answer, unless that is there already. */
function basicCard(outline: Outline, line: EditorTreeNode): void {
  const isQuestion = !outline.edits.isEmpty(line);
  if (isQuestion) moveFocusToEnd(outline.focus.editor!.core);
  run(outline, "basicCard");
  if (!isQuestion) outline.focus.focusOn(line, 0);
}

async function conceptCard(outline: Outline, line: EditorTreeNode): Promise<void> {
  basicCard(outline, line);
  await run(outline, "concept");
}

function multiLineCard(outline: Outline, line: EditorTreeNode): unknown {
  const { edits } = outline;
  if (!edits.isEmpty(line)) return run(outline, "multiLineCard");
  for (const index of [0, 1]) edits.insertZib(line, index, "insertCardItem", { isCardItem: true });
}

const clozeOnNewLine = onNewLine("insert-cloze-card", (outline) => run(outline, "cloze"), [createCloze]);

/** Selected text becomes the gap; without any there is a new line to write it in. */
async function insertCloze(outline: Outline): Promise<void> {
  const { caretLine } = outline.focus;
  if (caretLine && caretLine.start !== caretLine.end) await run(outline, "cloze");
  else await clozeOnNewLine(outline);
}

function twoItems({ edits, focus, texts }: Outline, first: EditorTreeNode, isNested = false): EditorTreeNode[] {
  const words = translate("First Item");
  texts.edit(first.zibId, [words]);
  const [parent, index] = isNested ? [first, 0] : [first.parentNode!, first.nodePositionAmongstSiblings + 1];
  const second = edits.insertZib(parent, index, "insertFromToolbar", { text: { key: [translate("Second Item")] } });
  focus.focusOn(first, words.length);
  return [first, second];
}

async function numberedList(outline: Outline, line: EditorTreeNode): Promise<void> {
  const items = twoItems(outline, line);
  await outline.writes.add("inser-numbered-list", async () => {
    for (const { zibId } of items) await findZib(zibId)?.setIsListItem(true);
  });
}

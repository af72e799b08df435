/*
 * Builds the actions that write at the caret, format text, or open a lookup or a popup for it.
 * They reach the focused line through line.commands, and use the outline for what goes beyond it,
 * such as marking a card or moving the focus. A mark falls back to whole lines when the lookup has
 * no line, and openLookup hands over to the InlineLookup plugin of the line. Marks, basicCard and
 * cloze end the typing before they change anything, so that order has to stay.
 */
import { isAnyPrivate } from "#client/ai_calls/calls/may_use_ai.ts";
import * as RichTextStore from "#client/model/rich_text/rich_text_store.ts";
import { asyncGetOrCreateZibWithKey } from "#client/model/zib/zib_by_key.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { RichTextMark } from "#client/records/rich_text.ts";
import { speechRecognition } from "#client/ui/needs.ts";
import { insertFormula, isFormula } from "../formulas/formula_editing.ts";
import { InlineLookup, type LookupPurpose } from "../line/input/inline_lookup.ts";
import { readTriggers } from "../line/input/lookup_triggers.ts";
import { linearEditorTextToRichText } from "../line/items/conversion.ts";
import { isTextItem } from "../line/items/items.ts";
import type { MarkValue } from "../line/items/marks.ts";
import { whenOpen } from "../outline/editing/special_lines.ts";
import { openLinkPopup } from "../references/link_popup.ts";
import type { CommandAction, CommandActions } from "./command_action.ts";
import type { CommandLookup } from "./command_lookup.ts";
import { areLinesMarked, markLines } from "./line_formats.ts";

const { BOLD, INLINE_CODE, ITALIC, STRIKETHROUGH, SUBSCRIPT, SUPERSCRIPT, TEXT_COLOR, UNDERLINE } = RichTextMark;

/** Everything that is done at the caret or to the selected text. Marks also go over whole selected lines. */
export const textActions: CommandActions = {
  bold: mark(BOLD),
  italic: mark(ITALIC),
  underline: mark(UNDERLINE),
  strikethrough: mark(STRIKETHROUGH),
  superscript: mark(SUPERSCRIPT),
  subscript: mark(SUBSCRIPT),
  inlineCode: mark(INLINE_CODE),
  textRed: mark(TEXT_COLOR, 1),
  textOrange: mark(TEXT_COLOR, 2),
  textYellow: mark(TEXT_COLOR, 3),
  textGreen: mark(TEXT_COLOR, 4),
  textPurple: mark(TEXT_COLOR, 5),
  textBlue: mark(TEXT_COLOR, 6),
  textGray: mark(TEXT_COLOR, 7),
  textDefault: mark(TEXT_COLOR, null),

  basicCard: {
    // The caret may also be in a cell of a table, which has no back.
    isOffered: ({ outline, nodes: [node] }) =>
      node !== undefined && outline!.texts.textOf(node.zibId).value === undefined,
    run({ outline, nodes, line }) {
      outline!.texts.endTyping();
      line!.commands.insertCard();
      // The line has its card by now, and the outline is told of it separately. nodes[0] exists,
      // because isOffered refuses a lookup without nodes.
      outline!.edits.markAsCard(nodes[0], ">>");
    },
  },
  cloze: {
    run({ outline, line }) {
      outline!.texts.endTyping();
      line!.commands.insertClozeCard();
    },
  },
  clozeHint: { run: ({ line }) => line!.commands.insertHintToTheClosestCloze() },
  frontHint: { run: ({ line }) => line!.commands.insertCardHint("front") },
  cardHint: { run: insertCardHint },

  reference: openLookup(() => readTriggers().reference.repeat(2)),
  portal: openLookup(() => "(("),
  childPortal: openLookup(() => "((", { isForChild: true }),
  date: openLookup(() => "!!"),
  emoji: openLookup(() => "%%"),
  link: { run: ({ line }) => openLinkPopup(line!) },
  latex: {
    // Nothing else could be written in a formula.
    isOffered: ({ line }) => line!.commands.selectedItems.every((item) => isTextItem(item) || isFormula(item)),
    run: ({ line }) => insertFormula(line!),
  },
  selectionToReference: {
    isOffered: ({ line }) => line!.commands.selectedItems.every(isTextItem),
    run: openLookup(() => readTriggers().reference.repeat(2), { isForSelection: true }).run,
  },
  selectionToTag: { run: tagWithSelectedText },
  voiceTyping: {
    // The caret may also be in a cell of a table, where Enter means something else.
    isOffered: ({ nodes, zibs }) => nodes.length > 0 && speechRecognition().listen !== undefined && !isAnyPrivate(zibs),
    run: async ({ outline }) => (await import("./voice_typing.tsx")).toggleVoiceTyping(outline!),
  },
  image: {
    opens: true,
    async run({ line, outline }) {
      const { chooseImages } = await import("../outline/pasting/image_pasting.ts");
      await chooseImages(outline!, line!);
    },
  },
};

/**
 * The default of true is for marks that are just on or off. The null of textDefault isn't replaced
 * by it, as a default only stands in for undefined, and is passed on as it is.
 */
function mark(kind: RichTextMark, value: MarkValue = true): CommandAction {
  return {
    // Code has no formats.
    isOffered: ({ line }) => line?.inputs.isCode?.() !== true,
    isOn: (lookup) => lookup.hasSelectedLines && areLinesMarked(lookup, kind, value),
    run(lookup) {
      // Undo takes the mark away, and leaves the words that were typed just before.
      lookup.outline!.texts.endTyping();
      if (lookup.line) lookup.line.commands.toggleMark(kind, value);
      else return markLines(lookup, kind, value);
    },
  };
}

/** The answer of a card may stand in the lines below it. Then the hint does too. */
async function insertCardHint({ outline, nodes: [node], line }: CommandLookup): Promise<void> {
  const { focus, notes, texts } = outline!;
  // Kept as a function because it may run later: childrenNodes is read when it is called, so it
  // sees the children as they are once the line is open.
  const insert = () => {
    const answer = node?.childrenNodes.find(({ zibId, portalId }) => notes.look(zibId, portalId).isCardItem);
    if (!answer) line!.commands.insertCardHint("back");
    else {
      // The editor is asked for only after the focus has moved to the answer, while line is still
      // the one the command started from.
      focus.focusOn(answer);
      focus.editor?.commands.insertMultiLineCardItemHint();
    }
  };
  // A lookup without a node, or a node whose text already has a value, gets its hint at once.
  // Otherwise insert is left to whenOpen.
  if (!node || texts.textOf(node.zibId).value) insert();
  else await whenOpen(outline!, node, insert);
}

/** As if the characters had been typed. */
export function openLookup(trigger: () => string, purpose?: LookupPurpose): CommandAction {
  const lookupOf = ({ line }: CommandLookup) => line?.plugins.find((plugin) => plugin instanceof InlineLookup);
  return {
    isOffered: (lookup) => lookupOf(lookup) !== undefined,
    // The trigger is a function so that it is read at each start, not when the table is built. For
    // a reference it is doubled: "[" would become "[[".
    run: (lookup) => lookupOf(lookup)!.start(trigger(), purpose),
  };
}

async function tagWithSelectedText(lookup: CommandLookup): Promise<void> {
  // Read before the first wait, so a selection that changes during the import doesn't change the
  // name.
  const name = linearEditorTextToRichText(lookup.line!.commands.selectedItems);
  // Where the place has no note of its own but has a cell, the note of the cell's row gets the
  // tag.
  const { cell, note = cell?.rowId } = lookup.place!;
  const { findTagNamed } = await import("#client/model/tags/all_tags.ts");
  // A tag that is found by the plain text of the name is preferred; only without one is a zib
  // fetched or made with the rich text as its key.
  const tag = async ([zib]: ZibObject[]) =>
    zib.addTypeParent(
      (await findTagNamed(RichTextStore.toString(name))) ?? (await asyncGetOrCreateZibWithKey(name, undefined)),
    );
  await lookup.write("tagWithSelectedText", tag, note ? [{ zibId: note }] : []);
}

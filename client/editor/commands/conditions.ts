import { clozeIdentifiersInText } from "#client/model/rich_text/clozes.ts";
import { isDefinition } from "#client/model/tables/table_data.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { editingSettings } from "#client/settings/editing_settings.ts";
import { Env } from "#libs/shared/env.ts";
import { EditorNodeType, isFound } from "../outline/tree/editor_tree_node.ts";
import type { CommandLookup } from "./command_lookup.ts";

/** When a command can be used. Keys ask too, so conditions answer from memory. */
export type Condition = (lookup: CommandLookup) => boolean;

export const all =
  (...conditions: readonly Condition[]): Condition =>
  (lookup) =>
    conditions.every((condition) => condition(lookup));

export const always: Condition = () => true;
export const debugging: Condition = () => Env.deploy.isDevelopment;
/** Phones show one document at a time. */
export const withTabs: Condition = () => !Env.mobile.mode.isPhone;
/** The user may have switched everything about flashcards off. */
export const cards: Condition = () => Tracker.nonreactive(() => editingSettings.enableFlashcardFeatures.get());

export const inEditableDocument: Condition = ({ isEditable }) => isEditable;
export const atCaret: Condition = ({ isEditable, line }) => isEditable && line !== undefined;
export const onSelectedText: Condition = (lookup) => atCaret(lookup) && !lookup.line!.core.selection?.isCollapsed();
export const onText: Condition = (lookup) => atCaret(lookup) || onSelectedLines(lookup);

/** A note is a line or, with the caret in its title, the document. The name of a row in a table stands for the row. */
export const onNotes: Condition = ({ isEditable, nodes, row }) => isEditable && (nodes.length > 0 || row !== undefined);
export const onOneNote: Condition = ({ nodes, hasSelectedLines, row }) =>
  (nodes.length === 1 || row !== undefined) && !hasSelectedLines;
export const onOneEditableNote: Condition = (lookup) => onNotes(lookup) && onOneNote(lookup);
export const onLines: Condition = (lookup) => onNotes(lookup) && !lookup.isInTitle && lookup.lines.length > 0;
export const onOneLine: Condition = (lookup) => onLines(lookup) && !lookup.hasSelectedLines;
/** Lines, portals and columns that stand among others. That of a card in practice stands alone. */
export const onRows: Condition = (lookup) => onNotes(lookup) && lookup.nodes[0]?.parentNode !== undefined;
export const onOneRow: Condition = (lookup) => onRows(lookup) && !lookup.hasSelectedLines;
export const onOneRowOrTitle: Condition = (lookup) => onOneRow(lookup) || (onNotes(lookup) && lookup.isInTitle);
export const onSelectedLines: Condition = (lookup) => onRows(lookup) && lookup.hasSelectedLines;

/** What notes are wherever they stand. */
export const onLinesOrTableRow: Condition = (lookup) => onLines(lookup) || onTableRow(lookup);
export const onOneLineOrTableRow: Condition = (lookup) => onOneLine(lookup) || onTableRow(lookup);
const onTableRow: Condition = ({ isEditable, row }) => isEditable && row !== undefined;

/** The portals that hold backlinks are no notes: nothing can be put into them, or hidden in them. */
export const outsideBacklinks: Condition = (lookup) => lookup.findZib(lookup.nodes[0]?.portalId) !== undefined;
export const inPortal: Condition = (lookup) =>
  outsideBacklinks(lookup) && lookup.nodes[0].portalId !== lookup.outline?.tree.rootId;
/** What a search lists, its next run lists again. */
export const inChosenPortal: Condition = (lookup) => inPortal(lookup) && !isFoundBySearch(lookup);
export const isFoundBySearch: Condition = ({ nodes, outline }) => nodes.some((node) => isFound(node, outline!.notes));
export const belowFirstLevelOfPortal: Condition = (lookup) => {
  const above = lookup.nodes[0]?.parentNode;
  const isBelowItem = above?.nodeType === EditorNodeType.ZIB && above.parentNode?.nodeType === EditorNodeType.PORTAL;
  return isBelowItem && inPortal(lookup);
};
export const belowAnotherNote: Condition = ({ document }) => document?.parent !== undefined && document.parent !== null;
/** Also where nothing can be changed, or nothing is to be done: else the key would select text. */
export const inOutline: Condition = ({ nodes }) => nodes.length > 0;
export const withChildren: Condition = ({ nodes, outline }) =>
  nodes.some(({ zibId, portalId, childrenNodes }) => {
    const { hasChildren, headingLevel, hasNoBullet } = outline!.notes.look(zibId, portalId);
    // Where bullets are hidden, a heading stands for what follows it.
    return childrenNodes.length > 0 || hasChildren || (headingLevel !== undefined && hasNoBullet === true);
  });
/** Selected tables and live lists can be folded too. */
export const onFoldableRows: Condition = (lookup) => {
  const { notes } = lookup.outline ?? {};
  const isBlock = lookup.nodes.some(({ zibId, portalId }) => notes?.isFolded(zibId, portalId) !== undefined);
  return (onLines(lookup) && withChildren(lookup)) || (onSelectedLines(lookup) && isBlock);
};

/** The caret is in the text of a cell. */
export const inTableCell: Condition = (lookup) => atCaret(lookup) && lookup.outline?.focus.isInBlock === true;
/** What is asked in a cell is a matter of its column. */
export const onCardText: Condition = (lookup) => {
  const column = lookup.findZib(lookup.place?.cell?.columnId);
  const isAsked = !column?.getIsSlot() || isDefinition(column) || !!column[ZibFieldKeys.GENERATE_CARDS_FOR_COLUMN];
  return atCaret(lookup) && isAsked;
};
/** A cell of a table is no line of its own: the table makes its cards. */
export const outsideTableCells = some((zib) => !zib.getSlotThisRepresents()?.[ZibFieldKeys.FIELD_LOCATION], true);
export const tagged = some((zib) => zib.typeParentIds().length > 0);
export const belowTag: Condition = (lookup) =>
  lookup.nodes.some(({ parentNode, zibId }) => {
    // A line that was made a moment ago is no note yet.
    const parent = lookup.findZib(zibId)?.parentZib() ?? lookup.findZib(parentNode?.zibId);
    return !!parent && (parent.hasPowerup(BuiltInPowerupCode.UsedAsTag) || parent.numTypeChildrenZib() > 0);
  });
export const templates = some((zib) => zib.hasPowerup(BuiltInPowerupCode.TagTemplate));
export const inEditLater = some((zib) => zib.isInEditLater());
export const documents = some((zib) => zib.isTaggedAsDocument());
/** The back of a card may also stand in the lines below it. */
export const withBack: Condition = ({ nodes, outline, zibs }) =>
  nodes.some(({ zibId }) => outline!.texts.textOf(zibId).value !== undefined) ||
  zibs.some((zib) => zib.anyChildHasPowerup(BuiltInPowerupCode.MultiLineCard));
export const withClozes = (count: number): Condition => {
  return ({ nodes, outline }) =>
    nodes.some(({ zibId }) => clozeIdentifiersInText(outline!.texts.richTextOf(zibId)).length >= count);
};

/** `whileUnwritten`: the answer for lines that were made a moment ago. */
function some(test: (zib: ZibObject) => boolean, whileUnwritten = false): Condition {
  return ({ zibs }) => (zibs.length === 0 ? whileUnwritten : zibs.some(test));
}

import { clozeIdentifiersInText } from "#client/model/rich_text/clozes.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { Tracker } from "#client/runtime/tracker.ts";
import { editingSettings } from "#client/settings/editing_settings.ts";
import { Env } from "#libs/shared/env.ts";
import type { CommandLookup } from "./command_lookup.ts";

/** When a command can be used. Keys ask too, so conditions answer from memory. */
export type Condition = (lookup: CommandLookup) => boolean;

export const all =
  (...conditions: readonly Condition[]): Condition =>
  (lookup) =>
    conditions.every((condition) => condition(lookup));

export const always: Condition = () => true;
export const debugging: Condition = () => Env.deploy.isDevelopment;
/** The user may have switched everything about flashcards off. */
export const cards: Condition = () => Tracker.nonreactive(() => editingSettings.enableFlashcardFeatures.get());

export const inEditableDocument: Condition = ({ isEditable }) => isEditable;
export const atCaret: Condition = ({ isEditable, line }) => isEditable && line !== undefined;
export const onSelectedText: Condition = (lookup) => atCaret(lookup) && !lookup.line!.core.selection?.isCollapsed();
export const onText: Condition = (lookup) => atCaret(lookup) || onSelectedLines(lookup);

/** A note is a line or, with the caret in its title, the document. */
export const onNotes: Condition = ({ isEditable, nodes }) => isEditable && nodes.length > 0;
export const onOneNote: Condition = ({ nodes, hasSelectedLines }) => nodes.length === 1 && !hasSelectedLines;
export const onLines: Condition = (lookup) => onNotes(lookup) && !lookup.isInTitle;
export const onOneLine: Condition = (lookup) => onLines(lookup) && !lookup.hasSelectedLines;
export const onSelectedLines: Condition = (lookup) => onLines(lookup) && lookup.hasSelectedLines;

export const inPortal: Condition = ({ nodes, outline }) =>
  nodes[0] !== undefined && nodes[0].portalId !== outline?.tree.rootId;
export const belowAnotherNote: Condition = ({ outline }) => outline?.notes.parentOf(outline.tree.rootId) !== undefined;
export const withChildren: Condition = ({ nodes, outline }) =>
  nodes.some(({ zibId, portalId }) => outline!.notes.look(zibId, portalId).hasChildren);

export const tagged = some((zib) => zib.typeParentIds().length > 0);
export const belowTag = some((zib) => zib.parentZib()?.hasPowerup(BuiltInPowerupCode.UsedAsTag) === true);
export const inEditLater = some((zib) => zib.isInEditLater());
export const documents = some((zib) => zib.isTaggedAsDocument());
export const withBack: Condition = ({ nodes, outline }) =>
  nodes.some(({ zibId }) => outline!.texts.textOf(zibId).value !== undefined);
export const withClozes = (count: number): Condition => {
  return ({ nodes, outline }) =>
    nodes.some(({ zibId }) => clozeIdentifiersInText(outline!.texts.richTextOf(zibId)).length >= count);
};

function some(test: (zib: ZibObject) => boolean): Condition {
  return ({ zibs }) => zibs.some(test);
}

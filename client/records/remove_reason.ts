/**
 * What removed a Zib: stored with it among the removed records. What went along with another removal holds that
 * one's reason and an ending, so compare with `baseRemoveReason`.
 */
export const RemoveReason = {
  MAY_2026_MIGRATION: "may2026Migration",
  DeleteDocument: "documentMenu.deleteDocument",
  MERGE_MERGED: "merge.merged",
  MERGE_PROPERTY: "merge.propery",
  DRAWING_CANVAS_DELETE: "DRAWING_CANVAS_DELETE",
  REMOVE_PROPERY_ON_REMOVE_TYPE_PARENT: "removeTypeParent.property",
  BAD_SEARCH_PORTAL: "badSearchPortal",
  TRANSIENT_ORPHAN: "transientOrphan",
  SIDEBAR_PORTAL: "sidebarPortal",
  DELETE_SLOT: "delSlot",
  NO_AUDIO_DETECTED: "noAudioDetected",
  DISCARD_RECORDING: "discardRecording",
  DELETE_ROW: "delRow",
  ANKI_TEMP: "ankiTemp",
  UNUSED_BACK_SEARCH_PORTAL: "unusedBackSearchPortal",
  PLUGIN: "plugin",
  API_CALL: "apiCall",
  DELETE_COMMENT: "deleteComment",
  DELETE_PORTAL: "deletePortal",
  EDIT_LATER_PORTAL: "editLaterPortal",
  DONE_EDITING_DELETE_PORTAL: "doneEditing",
  READ_NOTIF: "readNotif",
  TEST: "test",
  TEMP: "temp",
  EMPTY_SEARCH_PORTAL_ON_MOUNT: "emptySearchPortalOnMount",
  CONVERT_INLINE_AUDIO_TO_AUDIO_RECORDING: "convertInlineAudioToAudioRecording",
  REPLACE_WITH_PORTAL: "replaceWithPortal",
  EMPTY_PORTAL: "empty_portal",
  EMPTY_ZIB: "emptyZib",
  CONVERT_TABLE_CELL_LIST_TO_SINGLE_CELL: "convertTableCellListToSingleCell",
  DISCARD_LEARNING_PAGE: "discardLearningPage",
  EDITOR_REMOVE_DEPRECATED: "editorRemove",
  EDITOR_REMOVE_COLUMN: "editorRemoveColumn",
  EDITOR_REMOVE_DIVIDER: "editorRemoveDivider",
  EDITOR_REMOVE_MULTI_LINE: "editorRemoveML",
  EDITOR_REMOVE_CLICK_REMOVE: "editorRemoveCR",
  EDITOR_REMOVE_SELECTION_MENU: "editorRemoveSM",
  EDITOR_REMOVE_SINGLE_LINE: "editorRemoveSingle",
  EDITOR_REMOVE_TABLE: "editorRemoveTable",
  EDITOR_REMOVE_TEXT: "editorRemoveText",
  EDITOR_REMOVE_CLEAR_CARDS: "editorRemoveCC",
  EDITOR_REMOVE_CONVERT_CARD: "editorRemoveTC",
  EDITOR_REMOVE_IN_PORTAL: "editorRemoveIP",
  REMOVE_NON_PRIMARY_TABLE: "removeNonPrimaryTable",
  EDITOR_REMOVE_IN_RANGE: "editorRemoveRange",
  DELETE_TABLE_AND_TAG: "deleteTableAndTag",
  REPLACE_PORTAL: "replace_portal",
  HIGHLIGHT_POPUP: "highlightPopup.remove",
  RTE_PREV_ALIAS: "rte.prevAlias",
  DELETE_OPTION: "delete-option",
  CLEAR_POWERUP_SLOT: "clearPowerupSlot",
  CLEAR_SLOT: "clearSlot",
  DELETE_CURRENT_DOCUMENT: "keyboardShortcut.deleteZib",
  DELETED_FROM_TEMPLATE: "fromTemplate",
  DELETE_DECK: "deleteDeck",
  DELETE_ALL: "deleteAll",
  DELETE_BY_TABLE_CUT_PASTE: "deleteByTableCutPaste",
  CLEAR_TABLE_CELL: "clearTableCell",
  DELETE_COLUMN_ON_SIMPLE_TABLE_TO_NORMAL_TABLE_CONVERSION: "deleteColumnOnSimpleTableToNormalTableConversion",
  DELETE_OPTION_FROM_TABLE_SELECT: "deleteOptionFromTableSelect",
  SELECTED_TEXT_MENU: "selectedTextMenu",
  DELETE_BY_TABLE_CELL_LIST_PASTE: "deleteByTableCellListPaste",
  IMAGE_UPLOAD_FAILURE: "imageUploadFailure",
  EXAM_DECK_CREATION_CANCELLED: "examDeckCreationCancelled",
  CARD_TABLE_REMOVE: "cardTableRemove",
  MIGRATION: "migration",
  DELETE_SAVED_PROMPT: "deleteSavedPrompt",
  DONT_IMPORT: "dontImport",
  QUICK_ADD: "quickAdd",
  DELETE_EVENT: "deleteEvent",
  DELETE_NESTED_TABLE_VIEW: "deleteNestedTableView",
  LEARN_PDF_FLASHCARDS_GENERATION_FAILED: "learnPdfFlashcardsGenerationFailed",
  INTERACTIVE_LEARN_STALE_CARDS: "interactiveLearnStaleCards",
  FEYNMAN_NOTES_REPLACED: "feynmanNotesReplaced",
} as const;
/**
 * The union of the stored strings, not of the key names. It covers bare reasons only: a value with
 * an ending falls outside it, which is why `baseRemoveReason` takes a plain string.
 */
export type RemoveReason = (typeof RemoveReason)[keyof typeof RemoveReason];

/** A target left without a home by a removed portal, or an emptied PDF page. */
export const REMOVED_ALONG = "--recurse1";
/**
 * May follow another ending, as in `temp--recurse1--recurse2`. Both endings begin with the `--` at
 * which `baseRemoveReason` cuts; one without it would stay part of the base and give "unknown".
 */
export const REMOVED_AS_DESCENDANT = "--recurse2";

/**
 * Holds plain strings rather than `RemoveReason`, so that `has` accepts text not yet known to be a
 * reason. Filled once while the module loads and only read after that.
 */
const reasons = new Set<string>();
for (const reason of Object.values(RemoveReason)) {
  // Two keys with the same value would merge silently in the union type, and their records could
  // not be told apart. Throwing while the module loads makes every import of it fail at once.
  if (reasons.has(reason)) throw new Error(`RemoveReason value ${reason} is not distinct`);
  reasons.add(reason);
}

/** The reason without its endings, or "unknown". */
export function baseRemoveReason(stored: string): RemoveReason | "unknown" {
  // Cuts at the first `--`, so stacked endings go together: `temp--recurse1--recurse2` becomes
  // `temp`. A reason must therefore neither contain `--` nor end in a hyphen; the single one
  // inside `delete-option` does no harm. The first piece exists even for an empty string, hence
  // the `!`.
  const base = stored.split("--", 1)[0]!;
  // The ending itself is not checked, so `temp--other` also gives `temp`. Text that is not listed,
  // the empty string included, gives "unknown" instead of an error. The cast is needed because
  // `has` does not narrow the type.
  return reasons.has(base) ? (base as RemoveReason) : "unknown";
}

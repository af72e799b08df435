import { type Bookkeeping, LastUpdatedTimeFields, type StoredDocument } from "./document_fields.ts";
import type { DrawingItem, HandwritingText } from "./drawing_item.ts";
import type { StoredLesson } from "./lessons/lesson.ts";
import type { LessonProgressEntry, LessonSource, SavedLessonCard } from "./lessons/lesson_zib.ts";
import type { RichText, RichTextColor, RichTextMark } from "./rich_text.ts";
import type {
  EmbeddedSearchKind,
  FieldLocation,
  FieldType,
  GenerateCards,
  HideColumn,
  PlaceholderType,
  PortalHiddenState,
  PortalType,
  SearchPortalOrder,
  SearchPortalQueryType,
  SearchPortalViewType,
  SelectSourceType,
  SortDirection,
  TableCellListHeight,
  TextAlignment,
  ZibType,
} from "./stored_codes.ts";

export interface ZibField<Key extends string = string, Value = unknown> {
  /** The stored key. Stored and synchronised documents hold it: it never changes. */
  key: Key;
  /** A map that is written entry by entry; each entry carries the time of its last write under ",u". */
  isNested?: boolean;
  /** Computed from other fields, by background jobs. */
  isDerived?: boolean;
  /** Sent to other devices although it is computed. */
  syncDerivedProperty?: boolean;
  /** A field that holds when this one was last edited. */
  updateTimeField?: string;
  importConfig?: { directlyImport?: boolean; directlyImportFullFidelityMode?: boolean };
  /** Only carries the type; never set. */
  value?: Value;
}

type FieldOptions = Omit<ZibField, "key" | "isNested" | "value">;
const inImports: FieldOptions = { importConfig: { directlyImport: true } };
const inBackups: FieldOptions = { importConfig: { directlyImportFullFidelityMode: true } };
const computed: FieldOptions = { isDerived: true };

const value =
  <Value>() =>
  <const Key extends string>(key: Key, options?: FieldOptions): ZibField<Key, Value> => ({ key, ...options });
const mapOf =
  <Entry>() =>
  <const Key extends string>(
    key: Key,
    options?: FieldOptions,
  ): ZibField<Key, Record<string, Entry & { ",u"?: number }>> => ({ key, isNested: true, ...options });
const text = value<string>();
const flag = value<boolean>();
const count = value<number>();
const time = value<number>();
const richText = value<RichText>();

/**
 * Every stored field of a Zib apart from the bookkeeping of its collection: name, key, type and handling. All keys that
 * were free to choose hold an underscore, which no method of the `ZibObject` does, so that none can hide a method.
 */
export const ZibFieldSchema = {
  // Tree and position
  CREATED_AT: time("createdAt", inImports),
  /** Absent or null at the top level. */
  PARENT: value<string | null>()("parent"),
  /** The order key among the siblings. An absent one counts as "a0". */
  PARENT_FRACTIONAL_INDEX: text("f", inImports),
  /** This Zib gathers Zibs whose parents are lost. */
  ORPHAN_PARENT: flag("orphan_parent", inBackups),
  /** The lost parent, while a placeholder stands in for it. */
  MISSING_PARENT_ID: text("missing_parent_id"),
  MISSING_PARENT_DEBUG_INFO: value<{ s: unknown; r: string; d: string }>()("missing_parent_debug_info", inBackups),
  /** When it became or ceased to be a document, or an editor left it changed. */
  DOC_UPDATED: time("docUpdated", inBackups),
  TIMES_MOVED_TO: count("timesMovedTo", inBackups),

  // Content and text
  TYPE: value<ZibType>()("type", inImports),
  TYPE_BEFORE_DESCRIPTOR_MIGRATION: value<ZibType>()("type_before_descriptor_migration", inImports),
  IS_TYPE_CHANGED_BY_DESCRIPTOR_MIGRATION: flag("is_type_changed_by_descriptor_migration", inImports),
  KEY: richText("key", { updateTimeField: LastUpdatedTimeFields.KEY_LAST_UPDATED_TIME }),
  /** The back of the line. An absent one means that the line has no back, an empty one that it is still empty. */
  VALUE: richText("value", { updateTimeField: LastUpdatedTimeFields.VALUE_LAST_UPDATED_TIME }),
  /** Equal on siblings with the same key. */
  DUPLICATE_KEY_STRING: text("dup_key", computed),
  CONCEPT_DUPLICATE_KEY_STRING: text("concept_dup_key", computed),
  NORMALIZED_CONCEPT_DUPLICATE_KEY_STRING: text("concept_name_key", computed),
  SOURCE_SENTENCE: text("source_sentence", inImports),
  SOURCE_SENTENCE_ZIB_ID: text("source_sentence_zib_id"),
  /** Dropped when the key is edited, except on card items. */
  AI_DATA: value<Record<string, unknown>>()("ai_data", inImports),
  SPECIAL_PLACEHOLDER_TYPE: value<PlaceholderType>()("special_placeholder_type", inImports),
  ALIASES: value<ZibAlias[]>()("alias_list", inImports),
  SEARCH_ALIASES: value<{ r: RichText }[]>()("search_aliases"),
  DEBUG_TOOLTIP: value<unknown[]>()("debug_tooltip"),
  DEBUG_TEXT: text("debug_text"),

  // Display in the outline
  LEGACY_NO_BULLET: flag("legacy_no_bullet", inImports),
  SHOW_BULLET: flag("show_bullet", inImports),
  /** In its own document only: portals keep their own `PORTAL_EXPANDED_ZIB`. */
  IS_COLLAPSED: flag("is_collapsed", inImports),
  FOLDER_OPEN: flag("folderOpen", inBackups),
  COLLAPSED_ON_FLASHCARDS_HOME: flag("collapsed_on_flashcards_home", inBackups),
  QUEUE_IS_EXPANDED_RAW: flag("queue_is_expanded_raw", inImports),
  AUTO_TURNED_INTO_DOCUMENT: flag("auto_turned_into_document", inBackups),
  /** The user undid it once. */
  DONT_AUTO_TURN_INTO_DOC: flag("dont_auto_turn_into_doc", inBackups),
  DAILY_DOC_CREATION_IN_PROGRESS: flag("daily_doc_creation_in_progress"),
  /** Property and system children that no outline ever shows. */
  IS_NOT_SHOWN_IN_EDITOR: flag("is_not_shown_in_editor", inImports),
  PINNED_TODOS_PANEL: flag("pinned_todos_panel", inBackups),

  // Tags
  /** The tags, by id. A tag taken off stays with `t` false, so that its removal reaches other devices. */
  TYPE_PARENT_DICT: mapOf<{ t: boolean }>()("type_parents"),
  /** The alias of the tag that was used when tagging. Cleared rather than left empty. */
  TYPE_PARENT_ALIAS_MAP: value<Record<string, string>>()("type_parent_aliases"),
  excludedTypeParents: value<string[]>()("excludedTypeParents", inBackups),

  // Portals and search portals
  PORTAL_TYPE: value<PortalType>()("portalType", inImports),
  /** False: an embedded queue shows its lines. */
  EMBEDDED_QUEUE_VIEW_MODE: flag("embedded_queue_view_mode", inImports),
  /** The order key of each item; true without one, false once removed. `w`: the key of a row that a filter hides. `o`: the one from before a sort. */
  PORTAL_DIRECTLY_INCLUDED_ZIB: mapOf<{ d?: string | boolean; w?: string; o?: string }>()("portal_included"),
  /** In a portal everything is collapsed that has no entry here. */
  PORTAL_EXPANDED_ZIB: mapOf<{ e?: boolean }>()("portal_expanded"),
  /** The states in this portal. */
  PORTAL_HIDDEN_EXPLICITLY_INCLUDED_STATE: mapOf<{ h?: PortalHiddenState }>()("portal_hidden_state"),
  /** The state in its own document. */
  HIDDEN_EXPLICTLY_INCLUDED_STATE: value<PortalHiddenState>()("hidden_state", inImports),
  COLLAPSED_PORTAL: flag("collapsed_portal", inImports),
  /** On a portal that a search portal made for one group of its results. */
  TRANSIENT_PORTAL_BUNDLE_ID_IN_SEARCH_PORTAL: text("t"),
  EMBEDDED_SEARCH_ID: value<EmbeddedSearchKind>()("embeddedSearchId", inImports),
  /** The last results, by id. */
  SEARCH_RESULTS: value<string[]>()("searchResults"),
  SEARCH_PORTAL_ORDER: value<SearchPortalOrder>()("search_portal_order", inImports),
  /** The property that results are grouped by. */
  SEARCH_PORTAL_ORDER_SLOT_ID: text("search_portal_order_slot_id"),
  VIEW_TYPE: value<SearchPortalViewType>()("view_type", inImports),
  VIEW_QUERY_TYPE: value<SearchPortalQueryType>()("view_query_type", inImports),

  // Tables and properties
  /** Made in the editor, not the table of a tag. */
  SIMPLE_TABLE: flag("simple_table", inImports),
  SIMPLE_TABLE_CELL_TEXT_ALIGNMENT: value<TextAlignment>()("simple_table_cell_text_alignment", inImports),
  SIMPLE_TABLE_COL_TEXT_ALIGNMENT: value<TextAlignment>()("simple_table_col_text_alignment", inImports),
  SIMPLE_TABLE_ROW_TEXT_ALIGNMENT: value<TextAlignment>()("simple_table_row_text_alignment", inImports),
  SIMPLE_TABLE_COL_TEXT_COLOR: value<RichTextColor>()("simple_table_col_text_color", inImports),
  SIMPLE_TABLE_ROW_TEXT_COLOR: value<RichTextColor>()("simple_table_row_text_color", inImports),
  SIMPLE_TABLE_COL_CELL_FILL_COLOR: value<RichTextColor>()("simple_table_col_cell_fill_color", inImports),
  SIMPLE_TABLE_ROW_CELL_FILL_COLOR: value<RichTextColor>()("simple_table_row_cell_fill_color", inImports),
  SIMPLE_TABLE_COL_HIGHLIGHT_COLOR: value<RichTextColor>()("simple_table_col_highlight_color", inImports),
  SIMPLE_TABLE_ROW_HIGHLIGHT_COLOR: value<RichTextColor>()("simple_table_row_highlight_color", inImports),
  SIMPLE_TABLE_COL_TEXT_FORMATTING: value<TextFormatting>()("simple_table_col_text_formatting", inImports),
  SIMPLE_TABLE_ROW_TEXT_FORMATTING: value<TextFormatting>()("simple_table_row_text_formatting", inImports),
  SIMPLE_TABLE_SHOW_HEADER_ROW: flag("simple_table_show_header_row", inImports),
  SIMPLE_TABLE_SHOW_HEADER_COLUMN: flag("simple_table_show_header_column", inImports),
  TABLE_WIDTH: mapOf<{ w: number }>()("table_width", inImports),
  TABLE_COLUMN_ORDER: mapOf<{ f: string }>()("table_column_order", inImports),
  /** The last rule counts most. */
  TABLE_SORT: value<TableSortEntry[]>()("table_sort"),
  TABLE_CELL_HEIGHT: value<TableCellListHeight>()("table_cell_height", inImports),
  DEPRECATED_TABLE_SHOW_VERTICAL_LINES: flag("deprecated_table_show_vertical_lines", inImports),
  DEPRECATED_TABLE_HIDE_CONFIGURATION: flag("deprecated_table_hide_configuration", inImports),
  /** The older place; now a slot of the search portal powerup. */
  HIDDEN_COLUMNS: value<{ zibId: string; type?: HideColumn }[]>()("hidden_columns"),
  FIELD_TYPE: value<FieldType>()("field_type", inImports),
  FIELD_LOCATION: value<FieldLocation>()("field_location", inImports),
  SELECT_SOURCE_TYPE: value<SelectSourceType>()("select_source_type", inImports),
  MULTIPLE_CHOICE_CORRECT_ANSWER: flag("multiple_choice_correct_answer", inImports),
  GENERATE_CARDS_FOR_COLUMN: value<GenerateCards>()("generate_cards_for_column", inImports),
  ENABLE_TYPE_IN_ANSWER_FOR_COLUMN: flag("enable_type_in_answer_for_column", inImports),
  ENABLE_TEXT_TO_SPEECH_FOR_COLUMN: flag("enable_text_to_speech_for_column", inImports),
  ENABLE_AI_AUTOFILL_FOR_COLUMN: flag("enable_ai_autofill_for_column", inImports),
  ENABLE_AI_AUTOFILL_FOR_COLUMN_CONFIG: value<{
    preventAiFromAddingNewOptions?: boolean;
    customInstructions?: string;
  }>()("enable_ai_autofill_for_column_config", inImports),
  TABLE_TEST_INDIVIDUAL_CELLS: flag("table_test_individual_cells", inImports),
  TABLE_TURN_EVERY_ROW_INTO_A_DOCUMENT: flag("table_rows_are_documents", inImports),

  // Templates
  /** The template item that this one was made from. */
  TEMPLATE_SOURCE_ID: text("template_source_id", inBackups),
  /** From then on the template leaves it alone. */
  TEMPLATE_ITEM_CHANGED_AFTER_CREATION: flag("template_item_changed_after_creation", inBackups),
  LAST_TIME_TEMPLATE_CLONED: time("last_time_template_cloned"),
  LAST_TIME_TEMPLATE_DESCENDANT_DELETED: time("last_time_template_descendant_deleted"),
  SKIP_APPLY_DIVERGED_TEMPLATE_CHANGES_TIMESTAMP: time("skip_apply_diverged_template_changes_timestamp"),

  // Powerups
  /** By powerup code. */
  APPLIED_POWERUPS: mapOf<{ v: boolean }>()("applied_powerups", inImports),
  APPLIED_POWERUPS_HISTORY: mapOf<{ v: PowerupHistoryEntry[] }>()("applied_powerups_history", inBackups),
  /** By powerup code, "_" and slot code. The inner `s` is the plain text. */
  POWERUP_SLOTS: mapOf<{ v: { v?: RichText | null; s?: string } | null }>()("powerup_slots", inImports),
  POWERUP_SLOTS_HISTORY: mapOf<{ v: PowerupHistoryEntry[] }>()("powerup_slots_history", inBackups),
  DEPRECATED_POWERUP_CACHE: value<Record<string, Record<string, unknown>>>()("crt"),
  BACKUP_POWERUP_CACHE: value<Record<string, unknown>>()("backup_powerup_cache"),
  /** The powerup that this Zib stands for. */
  REPRESENTS_POWERUP: text("rcrt", inImports),
  /** Powerup code, ".", slot code. */
  REPRESENTS_PLUGIN_POWERUP_SLOT: text("represents_plugin_powerup_slot", inImports),
  DEPRECATED_REPRESENTS_POWERUP_PROPERTY: text("rcrp", inImports),
  DEPRECATED_REPRESENTS_POWERUP_SLOT: text("deprecated_represents_powerup_slot", inImports),
  DEPRECATED_REPRESENTS_POWERUP_ENUM: text("deprecated_represents_powerup_enum", inImports),
  DEPRECATED_REPRESENTS_POWERUP_PROPERTY_LIST_ITEM: text("deprecated_represents_powerup_property_list_item", inImports),
  /** At most one Zib has a given key, for example the document of one day. */
  SINGLETON_KEY: text("singleton_key", computed),

  // Flashcards, decks and cached counts
  /** All cards are off. */
  FORGET: flag("forget", inImports),
  ENABLE_BACK_SR: flag("enableBackSR", inImports),
  DISABLE_FORWARD_CARD: flag("disable_forward_card", inImports),
  HISTORY: value<{ forget: boolean; date: number }[]>()("history", inBackups),
  HIDE_ALL_TEST_ONE: flag("hide_all_test_one", inImports),
  DISABLED_CLOZE_IDS: value<string[]>()("disabled_cloze_ids", inImports),
  SPACED_REPETITION_SCHEDULER: text("spaced_repetition_scheduler", inBackups),
  /** The cards came from an import or from AI and have to be learnt first. */
  IS_OR_WAS_NEED_TO_LEARN_CARD: flag("is_or_was_need_to_learn_card"),
  INTERACTIVE_LEARN_SAVED_CARD: value<SavedLessonCard>()("interactive_learn_saved_card", inBackups),
  GENERATED_FLASHCARDS: value<unknown[]>()("generated_flashcards", inBackups),
  SHOW_AI_FLASHCARD_EXPLANATION: flag("show_ai_flashcard_explanation", inImports),
  CORRECTNESS_CHECKED_AT_GENERATION: flag("correctness_checked_at_generation", inImports),
  AI_JUDGE_TIER: text("ai_judge_tier", inImports),
  LAST_PRACTICED: time("lastPracticed", inBackups),
  ACTIVE_CARDS_IN_DECK: count("active_cards_in_deck"),
  DECK_NEXT_PRACTICE_TIME: time("deck_next_practice_time"),
  DECK_MASTERY_LEVEL_COUNTS: value<Record<string, number>>()("deck_mastery_level_counts"),
  DECK_ACTIVE_STATUS_CACHE: count("deck_active_status_cache"),
  CARDS_IN_QUEUE_IN_DECK: count("cards_in_queue_in_deck"),
  EXAM_PROGRESS_SNAPSHOT: value<Record<string, any>>()("exam_progress_snapshot", inBackups),
  ALREADY_SCHEDULED_CARDS_FOR_RETRIEVABILITIY_PERIOD: count("cards_scheduled_for_retrievability_period"),

  // Learning, sources and imported content
  LESSON_SOURCE_INFO: value<Record<string, any>>()("lesson_source_info", inBackups),
  LEARN_PDF_SOURCE_INFO: value<{ pdfId: string; outlineBulletNumbers?: unknown }>()("learn_pdf_source_info"),
  LEARN_PDF_STATE: value<Record<string, any>>()("learn_pdf_state"),
  LEARN_PDF_GENERATION: value<Record<string, any>>()("learn_pdf_generation"),
  LEARN_PDF_CLASSIFICATION: value<Record<string, any>>()("learn_pdf_classification", inBackups),
  /** On the outermost line of what learning has written: it is no new matter to learn. */
  LEARN_PDF_RESULT: flag("learn_pdf_result", inBackups),
  LEARN_PDF_SKIP_LEARNING: flag("learn_pdf_skip_learning", inBackups),
  LEARN_PDF_SECTIONS_DO_NOT_READ_DIRECTLY: mapOf<unknown>()("learn_pdf_sections"),
  LEARN_PDF_EXAM_QUESTIONS_DO_NOT_READ_DIRECTLY: mapOf<unknown>()("learn_pdf_exam_questions"),
  INTERACTIVE_LEARN_SCOPE_RULES: value<unknown[]>()("interactive_learn_scope_rules", inBackups),
  INTERACTIVE_LEARN_LESSON_SOURCE: value<LessonSource>()("interactive_learn_lesson_source", inBackups),
  INTERACTIVE_LEARN_LESSON_RUN: text("interactive_learn_lesson_run", inBackups),
  INTERACTIVE_LEARN_LESSON_CONTENT: value<StoredLesson>()("interactive_learn_lesson_content", inBackups),
  INTERACTIVE_LEARN_LESSON_PROGRESS: mapOf<LessonProgressEntry>()("interactive_learn_lesson_progress", inBackups),
  SHARED_ARTICLE_SOURCE_TEXT: text("shared_article_source_text", inImports),
  VIDEO_GENERATION_STATE: value<{ addedCardsToUserDoc?: boolean; addedQuizToUserDoc?: boolean }>()(
    "video_generation_state",
    inBackups,
  ),
  ALREADY_GENERATED_SUMMARY: flag("already_generated_summary", inBackups),
  SUMMARY_CONTENT: text("summary_content", inBackups),
  SUMMARY_LANGUAGE: text("summary_language", inBackups),
  SUMMARY_HASH: text("summary_hash", inBackups),
  SUMMARY_GENERATION_DATE: time("summary_generation_date", inBackups),
  TITLE_GENERATION_STATE: value<"JustUploaded" | "MetadataAdded" | "AIComputed" | "UserEdited">()(
    "title_generation_state",
    inImports,
  ),
  ARTICLE: value<unknown>()("article_ref", inImports),
  SRC_ZIB_ID: text("srcZibId"),
  SRC_ZIB_C: text("srcZibC"),
  AUTO_IMPORT: flag("autoImport", inImports),

  // Drawings and miscellany
  /** At most 100 items. A removed one stays with `deletedAt`, or as null. */
  DRAWING: mapOf<{ i: DrawingItem | null }>()("drawing_items", inImports),
  EXTRA_DRAWING_INFO: value<Record<string, unknown>>()("extra_drawing_info", inBackups),
  /** What AI has read of the handwriting, with the state of each page by then. */
  HANDWRITING_TEXT: value<HandwritingText>()("handwriting_text", inBackups),
  /** The Zibs merged into this one, and when. */
  MERGE_HISTORY: mapOf<{ m: { d: number } }>()("merge_history", inBackups),
  DELETION_REASON: text("deletionReason"),
  /**
   * Of a removed Zib: the words elsewhere that were links to it, and which item of the text they were. There are no words where
   * it was chosen as an option.
   */
  LOST_LINKS: value<{ zibId: string; text: string; at: number }[]>()("lost_links"),
};

type Schema = typeof ZibFieldSchema;

/** The stored keys by the names of the fields. */
export const ZibFieldKeys = Object.fromEntries(
  Object.entries(ZibFieldSchema).map(([name, field]) => [name, field.key]),
) as { readonly [Name in keyof Schema]: Schema[Name]["key"] };

/** The named fields of a Zib with their types. */
export type ZibFields = {
  [Name in keyof Schema as Schema[Name]["key"]]?: NonNullable<Schema[Name]["value"]> | null;
} & Bookkeeping & { _id: string; owner: string };

/** A Zib as it is stored. Records may carry keys that no table names; they are kept. */
export type ZibDocument = StoredDocument & Partial<ZibFields>;

export interface ZibAlias {
  aliasId: string;
  alias: string | RichText;
}

export interface TableSortEntry {
  zibId: string;
  order: SortDirection;
  id: string;
}

/** The marks that a whole row or column of a simple table has. */
export type TextFormatting = Partial<
  Record<
    | typeof RichTextMark.BOLD
    | typeof RichTextMark.ITALIC
    | typeof RichTextMark.UNDERLINE
    | typeof RichTextMark.STRIKETHROUGH
    | typeof RichTextMark.INLINE_CODE,
    boolean
  >
>;

export interface PowerupHistoryEntry {
  [field: string]: unknown;
}

/** Lists of ids that a `ZibObject` reads from the graph index. Never stored. */
export const LazyCacheFields = {
  CHILDREN_LAZY_CACHE: "children_lazy_cache",
  TYPE_CHILDREN_LAZY_CACHE: "type_children_lazy_cache",
  KEY_REFERENCES_LAZY_CACHE: "key_references_lazy_cache",
  VALUE_REFERENCES_LAZY_CACHE: "value_references_lazy_cache",
  DIRECTLY_INCLUDED_IN_PORTALS_LAZY_CACHE: "directly_included_in_portals_lazy_cache",
} as const;
export type LazyCacheField = (typeof LazyCacheFields)[keyof typeof LazyCacheFields];

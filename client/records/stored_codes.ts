/**
 * The closed sets of values that Zibs store. Every value stands in stored and synchronised documents: add new ones, never
 * change or reuse one. The graph index keeps the numeric ones as they are, with 0 for an absent value.
 */

export const ZibType = {
  CONCEPT: 1,
  DESCRIPTOR: 2,
  DEFAULT_TYPE: 3,
  PORTAL: 4,
  DEPRECATED_TEXT: 5,
  DEPRECATED_SLOT: 6,
} as const;
export type ZibType = (typeof ZibType)[keyof typeof ZibType];

export function zibTypeFromGraphCode(code: number): ZibType {
  return (code || ZibType.DEFAULT_TYPE) as ZibType;
}

export const PortalType = { PORTAL: 1, SEARCH_PORTAL: 2, EMBEDDED_QUEUE: 3 } as const;
export type PortalType = (typeof PortalType)[keyof typeof PortalType];

/** Whether a Zib is shown in a portal or document, apart from what its parent's state there says. */
export const PortalHiddenState = {
  NONE: 0,
  /** Shown; in a portal its siblings are then shown only if they say so themselves. */
  EXPLICITLY_INCLUDED: 1,
  TAB_INCLUDED: 2,
  HIDDEN: 3,
  /** A row of a search portal's flat list. */
  ROOT_INCLUDED_IN_FLAT_LIST: 4,
} as const;
export type PortalHiddenState = (typeof PortalHiddenState)[keyof typeof PortalHiddenState];

export function hiddenExplicitlyIncludedStateFromGraphCode(code: number): PortalHiddenState {
  return code as PortalHiddenState;
}

/** The search portals that a Zib shows about itself. */
export const EmbeddedSearchKind = {
  /** What is tagged with the Zib. */
  TYPE_CHILD: 1,
  /** What mentions the Zib's text. */
  TEXT_REFERENCE: 2,
  DOCUMENT: 3,
  DEPRECATED_ALL_TAG_VIEWS: 4,
} as const;
export type EmbeddedSearchKind = (typeof EmbeddedSearchKind)[keyof typeof EmbeddedSearchKind];

/** An absent view type is the older form of search portal, so that form is chosen by clearing the field. */
export const SearchPortalViewType = { LEGACY_SEARCH_PORTAL: undefined, TABLE: 1, LIST: 2 } as const;
export type SearchPortalViewType = (typeof SearchPortalViewType)[keyof typeof SearchPortalViewType];

export const SearchPortalQueryType = { QUERY: 1, SINGLE_TAG: 2 } as const;
export type SearchPortalQueryType = (typeof SearchPortalQueryType)[keyof typeof SearchPortalQueryType];

/** In the last three, the results stand in one transient portal for each group. */
export const SearchPortalOrder = {
  UNSORTED: "unsorted",
  FLAT_LIST: "flat_list",
  DOCUMENT: "document",
  CREATION_DATE: "creation_date",
  SLOT: "slot",
} as const;
export type SearchPortalOrder = (typeof SearchPortalOrder)[keyof typeof SearchPortalOrder];

export const TextAlignment = { LEFT: "left", CENTER: "center", RIGHT: "right" } as const;
export type TextAlignment = (typeof TextAlignment)[keyof typeof TextAlignment];

export const TableCellListHeight = { COMPACT: "compact", COMFORTABLE: "comfortable", FULL: "full" } as const;
export type TableCellListHeight = (typeof TableCellListHeight)[keyof typeof TableCellListHeight];

export const SortDirection = { ASCENDING: "ASC", DESCENDING: "DESC" } as const;
export type SortDirection = (typeof SortDirection)[keyof typeof SortDirection];

export const HideColumn = { HIDE: "hide", HIDE_IF_EMPTY: "hide_if_empty" } as const;
export type HideColumn = (typeof HideColumn)[keyof typeof HideColumn];

/** What a property holds. An absent one is plain text. */
export const FieldType = {
  TEXT: "text",
  TITLE: "title",
  DEFINITION: "definition",
  CHECKBOX: "checkbox",
  NUMBER: "number",
  DATE: "date",
  URL: "url",
  CREATED_AT: "created_at",
  LAST_UPDATED: "last_updated",
  IMPLICIT_TEXT: "implicit_text",
  IMAGE: "image",
  AUDIO: "audio",
  SINGLE_SELECT: "single_select",
  MULTI_SELECT: "multi_select",
} as const;
export type FieldType = (typeof FieldType)[keyof typeof FieldType];

/** Where a property shows on the Zibs that have it. */
export const FieldLocation = {
  INLINE: "inline",
  BELOW: "below",
  RIGHT: "right",
  ONLY_IN_TABLE: "only_table",
  ONLY_DOCUMENT: "only_document",
  LABEL: "label",
} as const;
export type FieldLocation = (typeof FieldLocation)[keyof typeof FieldLocation];

/** Where a select property takes its options from: its own children, the Zibs with a tag, or anywhere. */
export const SelectSourceType = { Enum: "enum", Relation: "relation", AnyZib: "any" } as const;
export type SelectSourceType = (typeof SelectSourceType)[keyof typeof SelectSourceType];

export const GenerateCards = { FORWARD: "forward", BACKWARD: "backward", BOTH: "both" } as const;
export type GenerateCards = (typeof GenerateCards)[keyof typeof GenerateCards];

export const PlaceholderType = {
  Concept: "concept",
  TypeConcept: "type_concept",
  BasicCard: "basic_card",
} as const;
export type PlaceholderType = (typeof PlaceholderType)[keyof typeof PlaceholderType];

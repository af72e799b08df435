/*
 * Describes the conditions that the query builder offers: their names, where they may be used and
 * the expression that each begins with. One helper builds the definitions, which are kept as a
 * list in the order of offering and as a map for finding one by its type. Columns and card fields
 * don't define conditions of their own but name types from the same set.
 */
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { columnKindOf } from "#client/records/column_kinds.ts";
import {
  CardInfoField,
  type QueryExpressionType,
  type SearchQueryExpression,
  type SearchQueryExpressionOf,
} from "#client/records/search_query.ts";
import type { FieldType } from "#client/records/stored_codes.ts";

/** What the query builder says of a kind of condition, and what it begins with. */
export interface QueryExpressionDefinition {
  expressionType: QueryExpressionType;
  /** To be translated where it is shown. */
  name: string;
  /** Only narrows what other conditions find: alone it finds nothing. */
  isSecondary?: true;
  /** Offered only for the cells of a column and for cards. */
  usedOnlyWithSlot?: true;
  /**
   * One object per definition, shared by the list and the map. Whoever fills in a condition should
   * begin with a copy, since a change made here would show up in the next new condition.
   */
  defaultExpression: SearchQueryExpression;
}

/**
 * The type parameter ties the fields to the kind of condition, so a Checkbox can't begin with a
 * slot code. `define("Checkbox", "Checkbox", { value: "checked" })` begins with an expression of
 * refType "Checkbox" and that value. The cast is needed because the fields are partial: a Tag
 * begins without the note that it asks for.
 */
const define = <Type extends QueryExpressionType>(
  expressionType: Type,
  name: string,
  fields: Partial<SearchQueryExpressionOf<Type>> = {},
  flags: Pick<QueryExpressionDefinition, "isSecondary" | "usedOnlyWithSlot"> = {},
): QueryExpressionDefinition => ({
  expressionType,
  name,
  ...flags,
  defaultExpression: { exp: "Expression", refType: expressionType, ...fields } as SearchQueryExpression,
});

/**
 * Without `as const` the value would widen to boolean, which the flags, typed as `true` or absent,
 * don't accept.
 */
const usedOnlyWithSlot = { usedOnlyWithSlot: true } as const;
const isSecondary = { isSecondary: true } as const;
/**
 * Both powerup conditions begin with this code, and the slot of the second belongs to it, so the
 * two have to change together.
 */
const { Todo } = BuiltInPowerupCode;

/** In the order in which they are offered. */
export const queryExpressionDefinitions: readonly QueryExpressionDefinition[] = [
  define("Reference", "Has Reference To"),
  define("Date", "Date", { matcherType: "is" }, usedOnlyWithSlot),
  define("Checkbox", "Checkbox", { value: "checked" }, usedOnlyWithSlot),
  define("Tag", "Is Tagged With"),
  define("TagWithoutInheritance", "Is Directly Tagged With"),
  define("Portal", "Docs That Have"),
  define("Connection", "Any Connection To"),
  define("Text", "Text", { text: "", matcherType: "contains" }),
  define("HasPowerup", "Has Powerup", { powerupCode: Todo }),
  define("HasPowerupSlotValue", "Has Powerup With Slot Value", {
    powerupCode: Todo,
    slotCode: PowerupSlotCodes.Todo.Status,
    value: "Unfinished",
  }),
  define("ZibType", "Has Bullet Type", { zibType: "none" }, isSecondary),
  define("IsDescendantOf", "Descendant Of", {}, isSecondary),
  define("InDocument", "In Document", {}, isSecondary),
  define("MultiSelect", "Multi Select", { matcherType: "contains" }, usedOnlyWithSlot),
  define("SingleSelect", "Single Select", { matcherType: "is" }, usedOnlyWithSlot),
  define("LegacySingleSelect", "Single Select", { matcherType: "is" }, usedOnlyWithSlot),
  define("Number", "Number", { text: "", matcherType: "is" }, usedOnlyWithSlot),
  define("Object", "Object", { value: "notEmpty" }, usedOnlyWithSlot),
];

/**
 * Keyed by type because names aren't unique: "Single Select" stands for two types. Looking up a
 * type without a definition gives undefined.
 */
export const queryExpressionDefinitionByType: ReadonlyMap<QueryExpressionType, QueryExpressionDefinition> = new Map(
  queryExpressionDefinitions.map((definition) => [definition.expressionType, definition]),
);

/** What can be asked of a column's cells. The column with the rows' names counts as `TITLE`. */
export const expressionTypesOfField = (fieldType?: FieldType): readonly QueryExpressionType[] =>
  columnKindOf(fieldType).questions;

/**
 * The Record type demands an entry for each card field, so a new field doesn't compile until it
 * has a label and a type. The type decides which condition is asked of the field's value, a Date
 * for the due date, for example.
 */
export const cardInfoFields: Readonly<Record<CardInfoField, { label: string; expressionType: QueryExpressionType }>> = {
  [CardInfoField.NumReviews]: { label: "Number of reviews", expressionType: "Number" },
  [CardInfoField.DueDate]: { label: "Due date", expressionType: "Date" },
  [CardInfoField.CreatedAt]: { label: "Created at", expressionType: "Date" },
  [CardInfoField.IsEnabled]: { label: "Is enabled", expressionType: "Checkbox" },
  [CardInfoField.IsDue]: { label: "Is due", expressionType: "Checkbox" },
  [CardInfoField.IsLeech]: { label: "Is leech", expressionType: "Checkbox" },
  [CardInfoField.CardMasteryLevel]: { label: "Card mastery level", expressionType: "MultiSelect" },
};

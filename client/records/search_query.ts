/**
 * A query as a tree: which notes a search portal, a table's filter, the filter of a document and the card table show.
 * Stored is its text (`client/search/query/`). The values below are words of that text and stand in people's databases:
 * add freely, never change one.
 */
export type SearchQuery = (
  | SearchQueryExpression
  /** Holds without a child. */
  | { exp: "And"; exps: readonly SearchQuery[] }
  /** Fails without a child. */
  | { exp: "Or"; exps: readonly SearchQuery[] }
  | { exp: "Not"; exp1: SearchQuery }
  /** `slotZibId` is a column, or a tag of the row for the column with the rows' names. `exps` is one node. */
  | { exp: "GetSlot"; slotZibId?: string; exps: SearchQuery }
  /** Holds when it holds for one of the note's cards. */
  | { exp: "GetCardInfo"; cardField: CardInfoField; exp1: SearchQuery }
) &
  SearchQueryFlags;

export type SearchQueryNodeKind = SearchQuery["exp"];

/** For the query builder, about the fixed parts of a query. Neither stored nor matched. */
interface SearchQueryFlags {
  cannotRemove?: boolean;
  cannotAdd?: boolean;
}

/** One condition. What is still missing in it is absent; until then it holds for every note. */
export type SearchQueryExpression = { exp: "Expression" } & SearchQueryFlags &
  (
    | { refType: ZibConditionType; zibId?: string }
    | { refType: "ZibType"; zibType?: ZibTypeWord }
    | { refType: "Text"; text?: string; matcherType?: TextMatcherType }
    /** `text` is the number as typed. */
    | { refType: "Number"; text?: string; matcherType?: NumberMatcherType }
    | { refType: "HasPowerup"; powerupCode?: string }
    | { refType: "HasPowerupSlotValue"; powerupCode?: string; slotCode?: string; value?: string }
    | DateCondition
    | { refType: "Object"; value?: ObjectMatcherValue }
    | { refType: "Checkbox"; value?: CheckboxMatcherValue }
    /** For the mastery level of a card, `zibIds` are levels. */
    | { refType: "MultiSelect"; matcherType?: MultiSelectMatcherType; zibIds?: readonly (string | undefined)[] }
    /** "is" holds when the chosen option is any of them. */
    | { refType: "SingleSelect"; matcherType?: SingleSelectMatcherType; zibIds?: readonly (string | undefined)[] }
    | { refType: "LegacySingleSelect"; matcherType?: SingleSelectMatcherType; zibId?: string }
  );

export type QueryExpressionType = SearchQueryExpression["refType"];
export type SearchQueryExpressionOf<Type extends QueryExpressionType> = SearchQueryExpression extends infer Each
  ? Each extends { refType: infer RefType }
    ? Type extends RefType
      ? Each
      : never
    : never
  : never;

/** The conditions that only name a note. */
export type ZibConditionType =
  "Reference" | "Tag" | "TagWithoutInheritance" | "Portal" | "Connection" | "IsDescendantOf" | "InDocument";

export interface DateCondition {
  refType: "Date";
  matcherType?: DateMatcherType;
  /** "YYYY-MM-DD", or a word below, which goes with the days. The second pair is the end of "is between". */
  date?: string;
  dateRelativeMatcher?: string;
  /** "~" means none. */
  optionalDate?: string;
  optionalDateRelativeMatcher?: string;
  /** For "is relative to today": this week, the past 7 days. */
  relativeDateModifier?: RelativeDateModifier;
  relativePeriodOffset?: number;
  relativeDatePeriod?: RelativeDatePeriod;
}

export const ZibTypeWord = { Concept: "concept", Descriptor: "descriptor", None: "none" } as const;
export type ZibTypeWord = (typeof ZibTypeWord)[keyof typeof ZibTypeWord];

export const TextMatcherType = {
  Contains: "contains",
  /** The same, as the query filter writes it. */
  DefaultContains: "includes",
  DoesNotContain: "doesNotContain",
  Is: "is",
  IsNot: "isNot",
  IsEmpty: "isEmpty",
  IsNotEmpty: "isNotEmpty",
  StartsWith: "startsWith",
  EndsWith: "endsWith",
} as const;
export type TextMatcherType = (typeof TextMatcherType)[keyof typeof TextMatcherType];

export const NumberMatcherType = {
  GreaterThan: "greaterThan",
  GreaterThanOrEquals: "greaterThanOrEquals",
  LessThan: "lessThan",
  LessThanOrEquals: "lessThanOrEquals",
  Is: "is",
  IsNot: "isNot",
  IsEmpty: "isEmpty",
  IsNotEmpty: "isNotEmpty",
} as const;
export type NumberMatcherType = (typeof NumberMatcherType)[keyof typeof NumberMatcherType];

export const DateMatcherType = {
  Is: "is",
  IsAfter: "isAfter",
  IsBefore: "isBefore",
  IsOnOrAfter: "isOnOrAfter",
  IsOnOrBefore: "isOnOrBefore",
  IsBetween: "isBetween",
  IsEmpty: "isEmpty",
  IsNotEmpty: "isNotEmpty",
  IsRelativeToToday: "isRelativeToToday",
} as const;
export type DateMatcherType = (typeof DateMatcherType)[keyof typeof DateMatcherType];

export const RelativeDateModifier = { This: "this", Past: "past", Next: "next" } as const;
export type RelativeDateModifier = (typeof RelativeDateModifier)[keyof typeof RelativeDateModifier];

/** Also units of the date library. */
export const RelativeDatePeriod = { Day: "day", Week: "week", Month: "month", Year: "year" } as const;
export type RelativeDatePeriod = (typeof RelativeDatePeriod)[keyof typeof RelativeDatePeriod];

/** May be typed in capitals too. */
export const RelativeDateWord = {
  Today: "today",
  Yesterday: "yesterday",
  Tomorrow: "tomorrow",
  OneWeekAgo: "one week ago",
  OneWeekFromNow: "one week from now",
  OneMonthAgo: "one month ago",
  OneMonthFromNow: "one month from now",
} as const;
export type RelativeDateWord = (typeof RelativeDateWord)[keyof typeof RelativeDateWord];

export const ObjectMatcherValue = { IsEmpty: "empty", IsNotEmpty: "notEmpty" } as const;
export type ObjectMatcherValue = (typeof ObjectMatcherValue)[keyof typeof ObjectMatcherValue];

export const CheckboxMatcherValue = { Checked: "checked", Unchecked: "unchecked" } as const;
export type CheckboxMatcherValue = (typeof CheckboxMatcherValue)[keyof typeof CheckboxMatcherValue];

export const MultiSelectMatcherType = {
  Contains: "contains",
  DoesNotContain: "doesNotContain",
  IsEmpty: "isEmpty",
  IsNotEmpty: "isNotEmpty",
} as const;
export type MultiSelectMatcherType = (typeof MultiSelectMatcherType)[keyof typeof MultiSelectMatcherType];

export const SingleSelectMatcherType = {
  Is: "is",
  IsNot: "isNot",
  IsEmpty: "isEmpty",
  IsNotEmpty: "isNotEmpty",
} as const;
export type SingleSelectMatcherType = (typeof SingleSelectMatcherType)[keyof typeof SingleSelectMatcherType];

export const CardInfoField = {
  NumReviews: "NumReviews",
  DueDate: "DueDate",
  CreatedAt: "CreatedAt",
  IsEnabled: "IsEnabled",
  IsDue: "IsDue",
  IsLeech: "IsLeech",
  CardMasteryLevel: "CardMasteryLevel",
} as const;
export type CardInfoField = (typeof CardInfoField)[keyof typeof CardInfoField];

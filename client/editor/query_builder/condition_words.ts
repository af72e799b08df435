/*
 * Maps between a stored condition and the words in the middle of its sentence. One table holds the
 * labels per kind; wordIn reads the current word from whichever field that kind keeps it in, and
 * withWord writes a new one to the same field. The two must stay in step, since a label is found
 * by matching wordIn against the keys of the table. takesValue then tells whether anything has to
 * follow the word.
 */
import {
  DateMatcherType,
  MultiSelectMatcherType,
  NumberMatcherType,
  type QueryExpressionType,
  RelativeDateModifier,
  RelativeDatePeriod,
  type SearchQueryExpression,
  SingleSelectMatcherType,
  TextMatcherType,
  ZibTypeWord,
} from "#client/records/search_query.ts";
import { translate } from "#client/runtime/translate.ts";

/** The middle of a condition that reads as a sentence: "Text contains …", "Due date is before …". */
export interface ConditionWord {
  /**
   * What is stored in the expression and what wordIn returns; the label is only for display.
   */
  value: string;
  label: string;
}

/**
 * Built on each call, so translate runs when the words are needed and not at import. A kind that
 * is absent here has no words to choose from.
 */
const labelsByType = (): Partial<Record<QueryExpressionType, Record<string, string>>> => {
  // Shared by the kinds whose value can be missing. takesValue compares with these two keys
  // literally, so renaming one here alone would bring back a value field after "is empty".
  const emptiness = { isEmpty: translate("is empty"), isNotEmpty: translate("is not empty") };
  return {
    Text: {
      [TextMatcherType.Contains]: translate("contains"),
      [TextMatcherType.DoesNotContain]: translate("doesn't contain"),
      [TextMatcherType.Is]: translate("is"),
      [TextMatcherType.IsNot]: translate("is not"),
      [TextMatcherType.StartsWith]: translate("starts with"),
      [TextMatcherType.EndsWith]: translate("ends with"),
      ...emptiness,
    },
    Number: {
      [NumberMatcherType.Is]: translate("is"),
      [NumberMatcherType.IsNot]: translate("is not"),
      [NumberMatcherType.GreaterThan]: translate("is more than"),
      [NumberMatcherType.GreaterThanOrEquals]: translate("is at least"),
      [NumberMatcherType.LessThan]: translate("is less than"),
      [NumberMatcherType.LessThanOrEquals]: translate("is at most"),
      ...emptiness,
    },
    Date: {
      [DateMatcherType.Is]: translate("is"),
      [DateMatcherType.IsBefore]: translate("is before"),
      [DateMatcherType.IsAfter]: translate("is after"),
      [DateMatcherType.IsOnOrBefore]: translate("is on or before"),
      [DateMatcherType.IsOnOrAfter]: translate("is on or after"),
      [DateMatcherType.IsBetween]: translate("is between"),
      [DateMatcherType.IsRelativeToToday]: translate("is in"),
      ...emptiness,
    },
    Checkbox: { checked: translate("is checked"), unchecked: translate("is not checked") },
    Object: { notEmpty: translate("is not empty"), empty: translate("is empty") },
    MultiSelect: {
      [MultiSelectMatcherType.Contains]: translate("has any of"),
      [MultiSelectMatcherType.DoesNotContain]: translate("has none of"),
      ...emptiness,
    },
    SingleSelect: {
      [SingleSelectMatcherType.Is]: translate("is"),
      [SingleSelectMatcherType.IsNot]: translate("is not"),
      ...emptiness,
    },
    ZibType: {
      [ZibTypeWord.Concept]: translate("concept"),
      [ZibTypeWord.Descriptor]: translate("descriptor"),
      [ZibTypeWord.None]: translate("plain line"),
    },
  };
};

/** None for the kinds that only name a note. */
export function wordsOf(type: QueryExpressionType): ConditionWord[] {
  // The legacy kind has no entry of its own and borrows the words of SingleSelect. Kinds without
  // an entry fall back to an empty object and give an empty list.
  const labels = labelsByType()[type === "LegacySingleSelect" ? "SingleSelect" : type] ?? {};
  return Object.entries(labels).map(([value, label]) => ({ value, label }));
}

/**
 * An expression without a stored word gets the default of its kind, so the builder and the written
 * sentence agree on it. Each default has to be a key in the table above, or no label is found.
 */
export function wordIn(expression: SearchQueryExpression): string | undefined {
  switch (expression.refType) {
    case "Text":
      // DefaultContains has no label of its own and is presented as Contains. The expression
      // itself is left as it was.
      return expression.matcherType === TextMatcherType.DefaultContains
        ? TextMatcherType.Contains
        : (expression.matcherType ?? TextMatcherType.Contains);
    case "Number":
    case "Date":
    case "SingleSelect":
    case "LegacySingleSelect":
      return expression.matcherType ?? "is";
    case "MultiSelect":
      return expression.matcherType ?? "contains";
    case "Checkbox":
      return expression.value ?? "checked";
    case "Object":
      return expression.value ?? "notEmpty";
    case "ZibType":
      return expression.zibType ?? "none";
    default:
      return undefined;
  }
}

/**
 * Returns a copy and keeps the value for most kinds. A text condition with "abc" that becomes "is
 * empty" still carries "abc", so going back to "contains" shows it again.
 */
export function withWord(expression: SearchQueryExpression, word: string): SearchQueryExpression {
  switch (expression.refType) {
    case "Checkbox":
    case "Object":
      return { ...expression, value: word } as SearchQueryExpression;
    case "ZibType":
      return { ...expression, zibType: word as ZibTypeWord };
    case "Date":
      // A relative date starts afresh as "this week", which drops any days chosen before. The
      // other date words keep the days and lose only the period, so "is" turned into "is before"
      // still has its date.
      return word === DateMatcherType.IsRelativeToToday
        ? {
            exp: "Expression",
            refType: "Date",
            matcherType: word,
            relativeDateModifier: RelativeDateModifier.This,
            relativeDatePeriod: RelativeDatePeriod.Week,
          }
        : { ...withoutPeriod(expression), matcherType: word as DateMatcherType };
    default:
      return { ...expression, matcherType: word } as SearchQueryExpression;
  }
}

/**
 * Leftover period fields would do harm: valueIn in filter_words.ts gives up on any date that has a
 * relativeDateModifier.
 */
function withoutPeriod(expression: Extract<SearchQueryExpression, { refType: "Date" }>) {
  const { relativeDateModifier, relativeDatePeriod, relativePeriodOffset, ...rest } = expression;
  return rest;
}

/** "is empty" is a whole sentence, and so is "is checked". */
export function takesValue(expression: SearchQueryExpression): boolean {
  // Kinds that only name a note have no word, so they pass the first two tests and count as taking
  // a value.
  const word = wordIn(expression);
  return word !== "isEmpty" && word !== "isNotEmpty" && !["Checkbox", "Object", "ZibType"].includes(expression.refType);
}

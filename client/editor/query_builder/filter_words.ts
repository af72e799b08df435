/*
 * Writes a condition out as a short sentence, using the same words as the builder. The caller
 * supplies the names of notes through nameOf. Undefined means that no sentence can be given, and
 * it passes up through all the functions here.
 */
import type { SearchQuery, SearchQueryExpression } from "#client/records/search_query.ts";
import { translate } from "#client/runtime/translate.ts";
import { takesValue, wordIn, wordsOf } from "./condition_words.ts";

/** How the notes that a condition names are called: columns, options and others. */
export type NameOf = (zibId: string) => string | undefined;

/** "Membranes is more than 0". Nothing for what takes more than a few words, such as a group. */
export function wordsOfCondition(query: SearchQuery, nameOf: NameOf): string | undefined {
  // A column condition needs both halves. A nested group, a missing column or one without a name
  // gives undefined instead of half a sentence.
  if (query.exp === "GetSlot") {
    const condition = query.exps.exp === "Expression" ? sentenceOf(query.exps, nameOf) : undefined;
    const column = query.slotZibId && nameOf(query.slotZibId);
    return condition && column ? `${column} ${condition}` : undefined;
  }
  if (query.exp !== "Expression") return undefined;
  const condition = sentenceOf(query, nameOf);
  return condition && query.refType === "Text" ? `${translate("Text")} ${condition}` : condition;
}

/**
 * An empty value and an undefined one differ: "" leaves the word alone, as in "is empty", while
 * undefined drops the whole sentence.
 */
function sentenceOf(expression: SearchQueryExpression, nameOf: NameOf): string | undefined {
  const word = wordsOf(expression.refType).find(({ value }) => value === wordIn(expression))?.label;
  const value = takesValue(expression) ? valueIn(expression, nameOf) : "";
  return value === undefined ? undefined : [word, value].filter(Boolean).join(" ") || undefined;
}

function valueIn(expression: SearchQueryExpression, nameOf: NameOf): string | undefined {
  // Ids without a name are skipped, so two named options out of three read "A, B".
  if ("zibIds" in expression) return expression.zibIds?.flatMap((id) => (id && nameOf(id)) || []).join(", ");
  if ("zibId" in expression && expression.zibId) return nameOf(expression.zibId);
  if ("text" in expression) return expression.text;
  // Periods and pairs of days get no sentence.
  if (expression.refType !== "Date" || expression.relativeDateModifier || expression.optionalDate) return undefined;
  const { date, dateRelativeMatcher } = expression;
  // A date of "~" is passed over in favour of the relative word.
  return date && date !== "~" ? date : dateRelativeMatcher;
}

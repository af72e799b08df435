/*
 * Renders one condition of a query as up to three parts: a menu for its kind, one for its word,
 * and a field for its value. A condition on a column or a card field wraps an inner expression:
 * innerOf takes it out, the word menu and the value edit it, and withInner puts it back before
 * setQuery reports the whole. No state is held here, as each choice builds a new query for the
 * caller. The columns on offer come from the query context, so a tag added to the query can change
 * what may be asked.
 */
import type { ReactElement } from "react";
import { richTextToString } from "#client/model/rich_text/plain_text.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { CardInfoField, type SearchQuery, type SearchQueryExpression } from "#client/records/search_query.ts";
import { FieldType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { translate } from "#client/runtime/translate.ts";
import {
  cardInfoFields,
  expressionTypesOfField,
  queryExpressionDefinitionByType,
  queryExpressionDefinitions,
} from "#client/search/query/query_expressions.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { Menu, type MenuEntry, type MenuOption } from "#client/ui/popups/menu.tsx";
import { ConditionValue } from "./condition_value.tsx";
import { type ConditionWord, takesValue, withWord, wordIn, wordsOf } from "./condition_words.ts";
import { useKnowledgeBaseOfQuery, useQueryEditing } from "./query_context.ts";
import { type QueryGroup, tagsIn } from "./query_edits.ts";
import { NotLabel, SentenceButton } from "./sentence_parts.tsx";

type Condition = Exclude<SearchQuery, QueryGroup | { exp: "Not" }>;

interface QueryConditionProps {
  query: Condition;
  setQuery(query: SearchQuery): void;
  isNegated: boolean;
  toggleNot(): void;
}

/** What, how, and the value: "Text contains membrane", "Due date is before today". */
export function QueryCondition({ query, setQuery, isNegated, toggleNot }: QueryConditionProps): ReactElement {
  const columns = useColumns();
  const column = useColumn(query);
  // A fixed condition shows its kind as plain text, which also puts "Is Not" out of reach, as that
  // stands in the same menu. Its word can still be changed.
  const isFixed = query.cannotRemove === true;
  const inner = innerOf(query);
  const setInner = (next: SearchQueryExpression) => setQuery(withInner(query, next));
  const negation: MenuEntry[] = [
    "divider",
    {
      label: translate("Is Not"),
      isSelected: isNegated,
      isSwitch: true,
      action: toggleNot,
      dataTest: "Query Is Not Option",
    },
  ];
  const kind = kindOf(query, column);
  const kinds = useKinds(query, setQuery, columns);
  const words = inner && wordsOfCondition(query, inner, column, setInner);
  // `words` exists exactly when `inner` does. With no selected word the label is empty.
  const word = inner && (words!.find(({ isSelected }) => isSelected)?.label ?? "");
  return (
    <>
      <span className="query-kind">
        {isNegated && <NotLabel />}
        {isFixed ? (
          <span className="truncate px-2 font-medium">{kind}</span>
        ) : (
          <Menu options={[...kinds, ...negation]}>
            <SentenceButton isStrong data-test="Query Kind">
              {kind}
            </SentenceButton>
          </Menu>
        )}
      </span>
      {words && words.length > 0 && (
        <Menu options={words}>
          <SentenceButton className="query-word shrink-0 justify-between" data-test="Query Word">
            {word}
          </SentenceButton>
        </Menu>
      )}
      {inner && takesValue(inner) && (
        <ConditionValue
          key={subjectOf(query)}
          expression={inner}
          setExpression={setInner}
          column={column}
          isFixed={isFixed}
        />
      )}
    </>
  );
}

/** The condition on a note itself, on a cell of it, or on one of its cards. */
function innerOf(query: Condition): SearchQueryExpression | undefined {
  const inner = query.exp === "GetSlot" ? query.exps : query.exp === "GetCardInfo" ? query.exp1 : query;
  // A column may also hold a group or a negation. Those have no single word or value, so nothing
  // but the kind is shown for them.
  return inner.exp === "Expression" ? inner : undefined;
}

function withInner(query: Condition, inner: SearchQueryExpression): SearchQuery {
  if (query.exp === "GetSlot") return { ...query, exps: inner };
  return query.exp === "GetCardInfo" ? { ...query, exp1: inner } : inner;
}

/** What is asked. Another one begins with a new field. */
function subjectOf(query: Condition): string | undefined {
  // Used as the key of the value field: another column mounts a fresh one, while another word for
  // the same column keeps it.
  if (query.exp === "GetSlot") return query.slotZibId;
  return query.exp === "GetCardInfo" ? query.cardField : query.refType;
}

const nameOfType = (type: SearchQueryExpression["refType"]) =>
  translate(queryExpressionDefinitionByType.get(type)!.name);

function kindOf(query: Condition, column: ZibObject | undefined): string {
  if (query.exp === "GetCardInfo") return translate(cardInfoFields[query.cardField].label);
  // The tag itself stands for the names of its notes.
  if (query.exp === "GetSlot" && column?.getIsSlot() === false) return richTextToString(column.getColumnDisplayName());
  // The column is undefined while it is not found, and its key may be empty. Both read "Column".
  if (query.exp === "GetSlot") return column?.getKeyAsString() || translate("Column");
  return nameOfType(query.refType);
}

/** The words of the kind, and for a column those of all kinds that it can be asked by. */
function wordsOfCondition(
  query: Condition,
  inner: SearchQueryExpression,
  column: ZibObject | undefined,
  setInner: (next: SearchQueryExpression) => void,
): MenuOption[] {
  const optionOf = ({ value, label }: ConditionWord): MenuOption => ({
    label,
    isSelected: wordIn(inner) === value,
    action: () => setInner(withWord(inner, value)),
  });
  if (query.exp !== "GetSlot") return wordsOf(inner.refType).map(optionOf);
  return expressionTypesOfField(fieldTypeOf(column)).flatMap((type): MenuOption[] => {
    const isSame = type === inner.refType;
    const start = queryExpressionDefinitionByType.get(type)!.defaultExpression;
    const words = wordsOf(type);
    // A type without words of its own is offered under its name, and choosing it starts from its
    // default.
    if (words.length === 0) return [{ label: nameOfType(type), isSelected: isSame, action: () => setInner(start) }];
    // A word of the present type goes onto the present expression. One of another type goes onto
    // that type's default, since the old value was made for a different type.
    return words.map((word) =>
      isSame ? optionOf(word) : { label: word.label, action: () => setInner(withWord(start, word.value)) },
    );
  });
}

/**
 * The comparison with false matters: for a column that is not found the call gives undefined,
 * which must lead to TEXT and not to TITLE. A slot without a stored field type is TEXT too.
 */
const fieldTypeOf = (column: ZibObject | undefined): FieldType =>
  column?.getIsSlot() === false ? FieldType.TITLE : (column?.[ZibFieldKeys.FIELD_TYPE] ?? FieldType.TEXT);

/** Reactive: the column that a condition asks. */
function useColumn(query: Condition): ZibObject | undefined {
  const owner = useKnowledgeBaseOfQuery();
  // Without a column there is no id, but the hook below still runs, as React needs the same hooks
  // in each render.
  const id = query.exp === "GetSlot" ? query.slotZibId : undefined;
  return useReactive(
    () => (id ? getZibCollection(owner).findOneAsyncReactive(id) : undefined),
    [owner, id],
    "queryColumn",
  );
}

/** Reactive: those of the tag that the query is for, the names first. */
function useColumns(): { id: string; name: string; fieldType: FieldType }[] {
  const { tagZib, rootQuery } = useQueryEditing().queryContext;
  const owner = useKnowledgeBaseOfQuery();
  // tagsIn looks into "And" alone, so a tag within an "Or" brings no columns: not all results need
  // have them. The array is new in each render, hence the joined ids as the dependency below.
  const tagIds = tagZib ? [tagZib._id] : tagsIn(rootQuery);
  return useReactive(
    () =>
      tagIds
        .flatMap((id) => getZibCollection(owner).findOneAsyncReactive(id) ?? [])
        .flatMap((tag) => {
          const slots = tag.slotsOfThisTagAsyncReactive();
          const names = { id: tag._id, name: richTextToString(tag.getColumnDisplayName()), fieldType: FieldType.TITLE };
          const columns = slots.map((slot) => ({
            id: slot._id,
            name: slot.getKeyAsString(),
            fieldType: fieldTypeOf(slot),
          }));
          // A tag named by the query that has no columns is left out wholly, while tagZib offers
          // at least its names. A tag with two slots gives three entries.
          return tagZib || columns.length > 0 ? [names, ...columns] : [];
        }),
    [owner, tagIds.join()],
    "queryColumns",
  );
}

/** What a condition can be about. A new kind begins without a value. */
function useKinds(
  query: Condition,
  setQuery: (query: SearchQuery) => void,
  columns: ReturnType<typeof useColumns>,
): MenuEntry[] {
  const { isCardInfo, allowSecondaryFilter, allowAllTextFilter, queryContext } = useQueryEditing();
  const ofCards = Object.values(CardInfoField).map((cardField): MenuOption => {
    const { label, expressionType } = cardInfoFields[cardField];
    const exp1 = queryExpressionDefinitionByType.get(expressionType)!.defaultExpression;
    return {
      label: translate(label),
      isSelected: query.exp === "GetCardInfo" && query.cardField === cardField,
      action: () => setQuery({ exp: "GetCardInfo", cardField, exp1 }),
    };
  });
  // A query about cards offers nothing else. No hook may be added below this return.
  if (isCardInfo) return ofCards;
  const ofColumns = columns.map(({ id, name, fieldType }): MenuOption => {
    // A field may be asked by several types. The first is what a new condition begins with, and
    // its word menu offers the others.
    const [type] = expressionTypesOfField(fieldType);
    return {
      label: name || translate("Untitled"),
      isSelected: query.exp === "GetSlot" && query.slotZibId === id,
      action: () =>
        setQuery({
          exp: "GetSlot",
          slotZibId: id,
          exps: queryExpressionDefinitionByType.get(type!)!.defaultExpression,
        }),
    };
  });
  // Types that are used only with a column are left out, and secondary ones unless allowed. In a
  // table's filter nothing remains but "Text", and that only with allowAllTextFilter.
  const ofNotes = queryExpressionDefinitions
    .filter(({ usedOnlyWithSlot, isSecondary }) => !usedOnlyWithSlot && (allowSecondaryFilter || !isSecondary))
    .filter(
      ({ expressionType }) =>
        !queryContext.advancedTableFilterMode || (allowAllTextFilter && expressionType === "Text"),
    )
    .map(
      ({ name, expressionType, defaultExpression }): MenuOption => ({
        label: translate(name),
        isSelected: query.exp === "Expression" && query.refType === expressionType,
        action: () => setQuery(defaultExpression),
      }),
    );
  // A table's filter lists its columns directly and has no card fields. Elsewhere the columns go
  // into a submenu, which is left out when there are none.
  if (queryContext.advancedTableFilterMode) return [...ofColumns, ...ofNotes];
  return [
    ...ofNotes,
    "divider",
    ...(ofColumns.length > 0 ? [{ label: translate("Columns"), options: ofColumns }] : []),
    { label: translate("Flashcards"), options: ofCards },
  ];
}

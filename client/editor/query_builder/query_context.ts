import { createContext, use } from "react";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { SearchQuery } from "#client/records/search_query.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";

/** What the query is for. */
export interface QueryContext {
  rootQuery?: SearchQuery;
  searchPortalZib?: ZibObject;
  /** The columns of this tag can be asked for. Else it is those of the tags that the query names. */
  tagZib?: ZibObject;
  /** Inside a table's filter: conditions are about its columns. */
  advancedTableFilterMode?: boolean;
}

export interface QueryEditingOptions {
  /** Whether conditions are offered that only narrow down what others find. */
  allowSecondaryFilter?: boolean;
  /** The query is about cards. */
  isCardInfo?: boolean;
  /** In a table's filter, also a condition on the whole text of a row. */
  allowAllTextFilter?: boolean;
}

interface Editing extends QueryEditingOptions {
  queryContext: QueryContext;
  isMobileMode?: boolean;
  /** From now on a new field comes from an edit, and is to have the caret. */
  isShown: { readonly current: boolean };
}

export const QueryEditing = createContext<Editing>({ queryContext: {}, isShown: { current: false } });
export const useQueryEditing = () => use(QueryEditing);

export function useKnowledgeBaseOfQuery(): string {
  const { searchPortalZib, tagZib } = useQueryEditing().queryContext;
  return (searchPortalZib ?? tagZib)?.owner ?? currentKnowledgeBaseId();
}

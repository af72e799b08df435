import "./query_builder.css";
import { type ReactElement, type ReactNode, useEffect, useRef, useState } from "react";
import type { FocusId } from "#client/records/focus_id.ts";
import type { SearchQuery } from "#client/records/search_query.ts";
import { translate } from "#client/runtime/translate.ts";
import { FocusContext } from "#client/ui/focus/focus_id.ts";
import { FocusManager } from "#client/ui/focus/focus_manager.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { type QueryContext, QueryEditing, type QueryEditingOptions } from "./query_context.ts";
import { STANDARD_QUERY, toRoot } from "./query_edits.ts";
import { QueryNodeEditor } from "./query_node_editor.tsx";

export interface QueryBuilderProps extends QueryEditingOptions {
  /** Without one it begins with one blank condition. */
  query?: SearchQuery;
  /** Gets the whole query after every edit, and never before one: a query that nobody can read must not be lost by looking at it. */
  setQuery(query: SearchQuery): void;
  focusId: FocusId;
  queryContext: QueryContext;
  /** The second condition of the root stays. */
  cannotRemoveSecond?: boolean;
  /** In place of "Condition" below the root. */
  customAddFilterButton?: ReactNode;
  isMobileMode?: boolean;
  containerClassName?: string;
  /** Stands below the conditions, such as a count of what they find. */
  footer?: ReactNode;
}

/** Builds a query by choosing: each condition reads as a sentence. */
export function QueryBuilder({
  query,
  setQuery,
  focusId,
  queryContext,
  cannotRemoveSecond,
  customAddFilterButton,
  isMobileMode,
  containerClassName = "",
  footer,
  ...options
}: QueryBuilderProps): ReactElement {
  const [tree, setTree] = useState(query ?? STANDARD_QUERY);
  useEffect(() => {
    if (query) setTree(query);
  }, [query]);
  const isShown = useRef(false);
  useEffect(() => {
    isShown.current = true;
  }, []);
  const change = (next: SearchQuery) => {
    const { root, wasNegated } = toRoot(next);
    if (wasNegated) toast.error(translate("The NOT type cannot be used at the root level."));
    setTree(root);
    setQuery(root);
  };
  const ownFocusId = [...focusId, { type: FocusContext.QueryBuilder }];
  const padding = isMobileMode || queryContext.advancedTableFilterMode ? "" : "overflow-y-auto px-3 py-2";
  return (
    <QueryEditing value={{ ...options, queryContext: { ...queryContext, rootQuery: tree }, isMobileMode, isShown }}>
      <div
        className={`text-ui [container:query-builder/inline-size] ${padding} ${containerClassName}`}
        data-test="Query Builder"
        // Else the line that the application thinks is in use would take the caret back.
        onFocusCapture={() => FocusManager.setFocusedElementId(ownFocusId)}
      >
        <QueryNodeEditor
          queryTree={tree}
          setSubQuery={change}
          removeSubTree={() => change({ exp: "And", exps: [] })}
          isFirstNode
          depth={0}
          {...{ cannotRemoveSecond, customAddFilterButton, footer }}
        />
      </div>
    </QueryEditing>
  );
}

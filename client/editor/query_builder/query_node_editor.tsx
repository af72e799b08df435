/*
 * Draws a query as nested rows in which one can change, negate, add and remove conditions and
 * groups. The tree comes down through the props, and no component here keeps a copy of it. An edit
 * goes the other way: a node hands its replacement to setSubQuery, and the node around it builds a
 * new version of itself with that in place, until the caller of the outermost editor has the whole
 * new tree. A "Not" has no row of its own but is shown as a mark on the node inside it.
 */
import type { CSSProperties, ReactElement, ReactNode } from "react";
import type { SearchQuery } from "#client/records/search_query.ts";
import { translate } from "#client/runtime/translate.ts";
import { EMPTY_FILTER_EXPRESSION } from "#client/search/query/query_trees.ts";
import { Button, IconButton } from "#client/ui/controls/button.tsx";
import { CloseIcon, PlusIcon } from "#client/ui/icons/icons.ts";
import { Menu, type MenuEntry } from "#client/ui/popups/menu.tsx";
import { QueryCondition } from "./query_condition.tsx";
import {
  addMember,
  isGroup,
  type QueryGroup,
  toggleNot,
  withColumnInside,
  withMember,
  withoutMember,
} from "./query_edits.ts";
import { NotLabel, SentenceButton } from "./sentence_parts.tsx";

export interface QueryNodeEditorProps {
  queryTree: SearchQuery;
  setSubQuery(query: SearchQuery): void;
  removeSubTree(): void;
  /**
   * Members don't get this from their group, so it holds for the outermost node only, or for the
   * one directly inside its "Is Not". A first group has its add buttons and footer below the
   * members, and offers neither removal nor "Is Not".
   */
  isFirstNode?: boolean;
  /** 0 for the root. */
  depth: number;
  /** It stands behind "Is Not". */
  isNegated?: boolean;
  /**
   * Concerns the member at index 1 of this group and isn't handed on to groups further down.
   */
  cannotRemoveSecond?: boolean;
  customAddFilterButton?: ReactNode;
  footer?: ReactNode;
}

/** One node of a query, with all below it. */
export function QueryNodeEditor(props: QueryNodeEditorProps): ReactElement {
  const { setSubQuery } = props;
  // Edits below start from this result and not from the prop, so whatever withColumnInside has
  // changed is part of the next tree handed up.
  const queryTree = withColumnInside(props.queryTree);
  // With Not(A) the editor inside gets A. If it answers B, the tree becomes Not(B); if it answers
  // Not(A), the two negations cancel out and A is left.
  if (queryTree.exp === "Not") {
    // What is removed first is the "Is Not".
    return (
      <QueryNodeEditor
        {...props}
        isNegated
        queryTree={queryTree.exp1}
        setSubQuery={(exp1) => setSubQuery(exp1.exp === "Not" ? exp1.exp1 : { ...queryTree, exp1 })}
        removeSubTree={() => setSubQuery(queryTree.exp1)}
      />
    );
  }
  return isGroup(queryTree) ? (
    <GroupEditor {...props} queryTree={queryTree} />
  ) : (
    <ConditionRow {...props} queryTree={queryTree} />
  );
}

/**
 * Add buttons and footer are drawn by groups alone, so a query that is a single condition shows
 * neither.
 */
function ConditionRow({ queryTree, setSubQuery, removeSubTree, isNegated = false }: QueryNodeEditorProps) {
  return (
    <div className="query-row">
      <QueryCondition
        query={queryTree as Exclude<SearchQuery, QueryGroup | { exp: "Not" }>}
        setQuery={setSubQuery}
        isNegated={isNegated}
        // What the editor above keeps around it is "Is Not": negating once more takes that away.
        toggleNot={() => setSubQuery(toggleNot(queryTree))}
      />
      <RemoveButton isFixed={queryTree.cannotRemove} remove={removeSubTree} label={translate("Remove condition")} />
    </div>
  );
}

function GroupEditor({
  queryTree: group,
  setSubQuery,
  removeSubTree,
  isFirstNode = false,
  isNegated = false,
  depth,
  cannotRemoveSecond,
  customAddFilterButton,
  footer,
}: QueryNodeEditorProps & { queryTree: QueryGroup }): ReactElement {
  const kinds: MenuEntry[] = [
    {
      label: translate("All of these"),
      isSelected: group.exp === "And",
      // The spread keeps the members and flags such as cannotAdd, so changing the kind only swaps
      // how the members are joined.
      action: () => setSubQuery({ ...group, exp: "And" }),
    },
    {
      label: translate("Any of these"),
      isSelected: group.exp === "Or",
      action: () => setSubQuery({ ...group, exp: "Or" }),
    },
  ];
  // For a group that is negated already, toggleNot answers one more Not, which the branch for
  // "Not" in QueryNodeEditor takes off together with its own.
  const negation: MenuEntry[] = [
    "divider",
    { label: translate("Is Not"), isSelected: isNegated, isSwitch: true, action: () => setSubQuery(toggleNot(group)) },
  ];
  const kindOfGroup = group.exp === "And" ? translate("All of these") : translate("Any of these");
  const canAdd = !group.cannotAdd;
  // Built once and placed either in the row of an inner group or below the members of the first
  // one. A new group starts as "Or" with one empty condition, so there is a row to fill in at
  // once.
  const addButtons = canAdd && (
    <>
      {(isFirstNode && customAddFilterButton) || (
        <AddButton label={translate("Condition")} add={() => setSubQuery(addMember(group, EMPTY_FILTER_EXPRESSION))} />
      )}
      <AddButton
        label={translate("Group")}
        add={() => setSubQuery(addMember(group, { exp: "Or", exps: [EMPTY_FILTER_EXPRESSION] }))}
      />
    </>
  );
  // A group that cannot be removed shows its kind as plain text, which also rules out changing the
  // kind or negating it.
  return (
    <>
      <div className={isFirstNode ? "flex h-8 items-center" : "query-row"}>
        {isNegated && <NotLabel />}
        {group.cannotRemove ? (
          <span className="px-2 font-medium">{kindOfGroup}</span>
        ) : (
          <Menu options={isFirstNode ? kinds : [...kinds, ...negation]}>
            <SentenceButton isStrong>{kindOfGroup}</SentenceButton>
          </Menu>
        )}
        {!isFirstNode && (
          <span className="query-tools ml-auto flex items-center">
            {addButtons}
            <RemoveButton isFixed={group.cannotRemove} remove={removeSubTree} label={translate("Remove group")} />
          </span>
        )}
      </div>
      <div className="query-members" style={{ "--query-depth": depth + 1 } as CSSProperties}>
        {group.exps.map((member, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: members have no names, and their fields hold the caret by their place
          <div key={index} className="query-member">
            <QueryNodeEditor
              queryTree={cannotRemoveSecond && index === 1 ? { ...member, cannotRemove: true } : member}
              setSubQuery={(next) => setSubQuery(withMember(group, index, next))}
              removeSubTree={() => setSubQuery(withoutMember(group, index))}
              depth={depth + 1}
            />
          </div>
        ))}
      </div>
      {isFirstNode && (
        <div className="flex flex-wrap items-center gap-x-1 pt-0.5">
          {addButtons}
          {footer && <span className="ml-auto px-2 zq-clr-content-tertiary">{footer}</span>}
        </div>
      )}
    </>
  );
}

function AddButton({ label, add }: { label: string; add(): void }): ReactElement {
  return (
    <Button kind="quiet" startEnhancer={PlusIcon} onClick={add} className="px-2">
      {label}
    </Button>
  );
}

function RemoveButton({ isFixed, remove, label }: { isFixed?: boolean; remove(): void; label: string }) {
  // The empty span takes the place of the button, so that a fixed row still keeps room for it at
  // its end.
  if (isFixed) return <span className="w-6 shrink-0" />;
  return <IconButton icon={CloseIcon} label={label} size="small" onClick={remove} className="query-tools" />;
}

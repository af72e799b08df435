import { type ReactElement, useState } from "react";
import { flushSync } from "react-dom";
import { mountView } from "#client/editor/line/view/react_drawing.tsx";
import { QueryBuilder } from "#client/editor/query_builder/query_builder.tsx";
import { useQueryWriting } from "#client/editor/query_builder/use_query_writing.ts";
import type { SearchQuery } from "#client/records/search_query.ts";
import { translate } from "#client/runtime/translate.ts";
import { EMPTY_FILTER_EXPRESSION } from "#client/search/query/query_trees.ts";
import { Popup } from "#client/ui/popups/popup.tsx";
import type { TableBlock } from "../table_block.ts";
import { storedFilter, writeFilter } from "./stored_filter.ts";

/** What got the keys in the filter that a button has opened. */
const opened = new WeakMap<HTMLElement, HTMLElement>();

/** Which rows are shown, by conditions about the columns. */
export function openTableFilter(block: TableBlock, anchor: HTMLElement): void {
  // A double click means one. Another one below it would go on from the former filter.
  const before = opened.get(anchor);
  if (before) {
    // It may have gone with its condition.
    before.focus();
    return;
  }
  const { show, remove } = mountView();
  const close = () => {
    opened.delete(anchor);
    remove();
  };
  flushSync(() => show(<TableFilter block={block} anchor={anchor} onClose={close} />));
  opened.set(anchor, document.activeElement as HTMLElement);
}

function TableFilter(props: { block: TableBlock; anchor: HTMLElement; onClose(): void }): ReactElement {
  const { block, anchor, onClose } = props;
  const [stored] = useState(() => storedFilter(block) ?? aboutNames(block));
  const [query, setQuery] = useState(stored);
  const writeSoon = useQueryWriting((next) => writeFilter(block, next));
  const { data } = block.notes;
  return (
    <Popup
      anchor={anchor}
      placement="bottom-end"
      onClose={onClose}
      aria-label={translate("Filter")}
      className="max-h-[60vh]"
    >
      <div style={{ width: "min(460px, 100vw - 16px)" }}>
        <QueryBuilder
          query={stored}
          setQuery={(next) => {
            setQuery(next);
            writeSoon(next);
          }}
          focusId={block.outline.focus.focusId}
          queryContext={{ rootQuery: query, tagZib: data?.tag, advancedTableFilterMode: true }}
          allowAllTextFilter
          containerClassName="px-3 py-2"
        />
      </div>
    </Popup>
  );
}

/** Every table has these, and the text of a row is nothing else. */
function aboutNames({ notes }: TableBlock): SearchQuery {
  const slotZibId = notes.data?.tag._id;
  return { exp: "And", exps: [{ exp: "GetSlot", slotZibId, exps: EMPTY_FILTER_EXPRESSION }] };
}

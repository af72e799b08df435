import type { ReactElement, ReactNode, RefObject } from "react";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { VirtualRows } from "#client/ui/display/virtual_rows.tsx";
import { moveBetweenRows, moveInLongList } from "#client/ui/focus/row_keys.ts";
import { showContextMenu } from "#client/ui/popups/context_menu.tsx";
import type { MenuEntry } from "#client/ui/popups/menu.tsx";
import { openRow } from "#client/window/documents/open_row.ts";

const ROW_HEIGHT = 44;

interface RowListProps {
  ref?: RefObject<HTMLDivElement | null>;
  count: number;
  renderRow(index: number): ReactElement;
}

/** A long list, the rows of which are buttons of the same height. The arrows lead from one to the next. */
export function RowList({ ref, count, renderRow }: RowListProps): ReactElement {
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: its rows have the focus
    <div
      ref={ref}
      className="@container overflow-hidden rounded-md border"
      onKeyDown={(event) => {
        moveBetweenRows(event);
        moveInLongList(event);
      }}
    >
      <VirtualRows count={count} rowHeight={ROW_HEIGHT} renderRow={renderRow} />
    </div>
  );
}

interface NoteRowProps {
  /** Absent while it is being read. */
  zib?: ZibObject;
  isFirst: boolean;
  menu(zib: ZibObject): MenuEntry[];
  children: ReactNode;
}

/** Leads to its note. */
export function NoteRow({ zib, isFirst, menu, children }: NoteRowProps): ReactElement {
  return (
    <button
      type="button"
      data-row
      className={`flex w-full items-center gap-2.5 px-3.5 text-start text-md hover:zq-clr-background-secondary focus-visible:-outline-offset-2 ${isFirst ? "" : "border-t"}`}
      style={{ height: ROW_HEIGHT }}
      onClick={(event) => openRow(zib, event)}
      onAuxClick={(event) => openRow(zib, event)}
      onContextMenu={(event) => zib && showContextMenu(event, menu(zib))}
    >
      {children}
    </button>
  );
}

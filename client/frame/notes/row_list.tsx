import type { ReactElement, RefObject } from "react";
import { moveBetweenRows, moveInLongList } from "../screen/row_keys.ts";
import { VirtualRows } from "../screen/virtual_rows.tsx";

export const ROW_HEIGHT = 44;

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

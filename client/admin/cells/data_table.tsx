import { Fragment, type ReactElement, type ReactNode, useState } from "react";
import { Button } from "#client/ui/controls/button.tsx";
import { TextField } from "#client/ui/controls/text_field.tsx";
import { Table } from "#client/ui/display/table.tsx";
import { DirectionChevronLabel } from "#client/ui/display/text.tsx";
import { SidebarSearchIcon } from "#client/ui/icons/icons.ts";
import { formatCount } from "./percents.ts";
import { chosenRows, type Sorting } from "./table_rows.ts";

export interface Column<Row> {
  key: string;
  label: ReactNode;
  /** By it the column is sorted and filtered. */
  value(row: Row): string | number | undefined;
  /** Figures stand on the right. Numbers are some unless this says otherwise. */
  isFigure?: boolean;
  /** What the cell shows in place of the value. */
  show?(row: Row): ReactNode;
  /** The whole cell, for one with a look of its own. */
  cell?(row: Row): ReactElement;
}

interface DataTableProps<Row> {
  rows: readonly Row[];
  columns: readonly Column<Row>[];
  keyOf(row: Row, index: number): string | number;
  /** Without it the rows come as they were given. */
  sortedBy?: Sorting;
  /** Says what can be searched for. Without it there is no search. */
  searchLabel?: string;
  empty?: ReactNode;
}

/** A long list has its next rows behind a button: thousands at once would hold up the window. */
const AT_ONCE = 100;

/** Rows that can be sorted by each column, and searched. */
export function DataTable<Row>({
  rows,
  columns,
  keyOf,
  sortedBy,
  searchLabel,
  empty = "Nothing here.",
}: DataTableProps<Row>): ReactElement {
  const [sorting, setSorting] = useState(sortedBy);
  const [query, setQuery] = useState("");
  const [numShown, setNumShown] = useState(AT_ONCE);
  const chosen = chosenRows(rows, columns, query, sorting);
  const sortBy = (key: string) =>
    setSorting((before) => ({ key, isAscending: before?.key === key ? !before.isAscending : false }));
  return (
    <div className="flex max-w-full flex-col items-start gap-3">
      {searchLabel && (
        <TextField
          icon={SidebarSearchIcon}
          aria-label={searchLabel}
          placeholder={searchLabel}
          value={query}
          onChange={setQuery}
          className="w-72"
        />
      )}
      <div className="max-w-full overflow-x-auto">
        <Table>
          <Table.Header>
            <Table.Row>
              {columns.map(({ key, label, value, isFigure = rows[0] && typeof value(rows[0]) === "number" }) => (
                <Table.HeaderCell
                  key={key}
                  className={isFigure ? "text-right" : ""}
                  aria-sort={sorting?.key === key ? (sorting.isAscending ? "ascending" : "descending") : undefined}
                >
                  <button type="button" className="font-medium" onClick={() => sortBy(key)}>
                    {sorting?.key === key ? (
                      <DirectionChevronLabel direction={sorting.isAscending ? "up" : "down"}>
                        {label}
                      </DirectionChevronLabel>
                    ) : (
                      label
                    )}
                  </button>
                </Table.HeaderCell>
              ))}
            </Table.Row>
          </Table.Header>
          <Table.Body>
            {chosen.slice(0, numShown).map((row, index) => (
              <Table.Row key={keyOf(row, index)}>
                {columns.map(({ key, value, show, cell, ...column }) => {
                  if (cell) return <Fragment key={key}>{cell(row)}</Fragment>;
                  const given = value(row);
                  const isFigure = column.isFigure ?? typeof given === "number";
                  return (
                    <Table.Cell key={key} className={isFigure ? "text-right tabular-nums" : ""}>
                      {show ? show(row) : typeof given === "number" ? formatCount(given) : given}
                    </Table.Cell>
                  );
                })}
              </Table.Row>
            ))}
          </Table.Body>
        </Table>
      </div>
      {chosen.length === 0 && <p className="zq-clr-content-tertiary">{empty}</p>}
      {chosen.length > numShown && (
        <Button onClick={() => setNumShown(numShown + AT_ONCE)}>
          {`Show more (${formatCount(chosen.length - numShown)})`}
        </Button>
      )}
    </div>
  );
}

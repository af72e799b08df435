/*
 * Styled table parts behind one `Table` object, in which rows and sections are bare tag names. The
 * frame and both cells add the caller's classes to their own and pass the other attributes on to
 * the element.
 */
import type { ComponentProps, ReactElement } from "react";

interface CellLook {
  noPadding?: boolean;
}

function TableFrame({ className = "", ...rest }: ComponentProps<"table">): ReactElement {
  return (
    <table
      className={`w-max border-separate border-spacing-0 overflow-hidden whitespace-nowrap rounded-sm border text-start text-ui ${className}`}
      {...rest}
    />
  );
}

function HeaderCell({ noPadding, className = "", ...rest }: ComponentProps<"th"> & CellLook): ReactElement {
  return (
    <th className={`font-medium zq-clr-content-secondary ${noPadding ? "" : "px-3 py-2.5"} ${className}`} {...rest} />
  );
}

/**
 * With separated borders a row cannot draw a line itself, so each cell brings its own top border.
 */
function Cell({ noPadding, className = "", ...rest }: ComponentProps<"td"> & CellLook): ReactElement {
  return <td className={`border-t ${noPadding ? "" : "px-3 py-2"} ${className}`} {...rest} />;
}

/** Plain tables for figures; those in documents are drawn by the editor. */
export const Table = Object.assign(TableFrame, {
  Header: "thead",
  Body: "tbody",
  Footer: "tfoot",
  Row: "tr",
  HeaderCell,
  Cell,
} as const);

import type { RichText } from "#client/records/rich_text.ts";

/**
 * What commands and pastes bring to a text, besides words. "lines": several at once. "divider": also columns, which stand beside
 * a line as well.
 */
export type Brought = "picture" | "reference" | "tag" | "lines" | "portal" | "table" | "divider";

export interface TableCell {
  rowId: string;
  columnId: string;
}

/** Where a text stands. Whoever shows the text says so, once: menus, lists, keys and pastes all go by it. */
export interface TextPlace {
  /** The note that has the text, and gets its pictures and sounds. A cell has one from the first edit on. On a canvas there is none. */
  text?: { noteId(): string; half?: "key" | "value" };
  /** What commands for notes act on: the line, or the row whose name this is. */
  note?: string;
  /** Of a table. A tag goes to the row, and several lines become the list of the cell. */
  cell?: TableCell;
  /** The page around it. There is none in the trash and in what others have shared. */
  document?: string;
  holds: ReadonlySet<Brought>;
  /** Of a name in a table, which is one line: several texts take its place and those below it. Answers false where others stand there. */
  fillDown?(texts: readonly RichText[]): Promise<boolean>;
}

/** A line that was found lives elsewhere, and so would what is put beside it. */
export const heldByFoundLines: ReadonlySet<Brought> = new Set(["picture", "reference", "tag", "lines"]);
export const heldByLines: ReadonlySet<Brought> = new Set([...heldByFoundLines, "portal", "table", "divider"]);
/** No cell holds another table. */
export const heldByLinesInCells: ReadonlySet<Brought> = new Set([...heldByFoundLines, "portal", "divider"]);

import type { TableRowText } from "#client/model/tables/new_tables.ts";
import type { RichText } from "#client/records/rich_text.ts";

/** The tag of footnotes. */
export const FOOTNOTE = "Footnote";

/** What other programs know nothing of: only a copy takes it along. */
export interface LineSettings {
  /** Which sides of its card ask, where its sign doesn't say so. */
  direction?: "forward" | "backward" | "both" | "none";
  type?: "concept" | "descriptor";
  /** All of its cards are off. */
  isNotAsked?: boolean;
  /** The ids of single clozes that are. */
  clozesOff?: string[];
  hidesAllClozes?: boolean;
  isTypedIn?: boolean;
  isExtraDetail?: boolean;
  /** It is private itself, not just what it stands in. */
  isPrivate?: boolean;
  /** The days and the like of a to-do, by their slots. */
  task?: Readonly<Record<string, string>>;
  isDocument?: boolean;
  isFolder?: boolean;
  /** Of a document: the sign before its name. */
  icon?: string;
  /** Of a document: what stands in it is out of sight. */
  isFolded?: boolean;
  /** Of a document: the ids of its sources. Another knowledge base lacks them. */
  sources?: string[];
  /** The line itself, where it is a quotation from a source. */
  passageId?: string;
}

/** What a line is besides its text. */
export interface LineKind extends LineSettings {
  todo?: "open" | "done";
  isListItem?: boolean;
  isQuote?: boolean;
  isDivider?: boolean;
  /** 1 is the largest. */
  headingLevel?: number;
  /** A colour by its name. */
  highlight?: string;
  /** A block of code; empty when nobody says in which language. */
  codeLanguage?: string;
  /** What stands between the front and the back of its card: ">>", "::" and the like. */
  cardDelimiter?: string;
  /** It was shown without one. Where it is pasted, it has what the lines there have. */
  hasNoBullet?: boolean;
  /** The line is a table, and has no text of its own. */
  table?: readonly TableRowText[];
  /** Of the table that it is a copy of, whose rows stand within it. The line above may be its name, and has the id too. */
  tableId?: string;
  isCardItem?: boolean;
  /** The lines below are options, of which the user chooses. */
  hasChoices?: boolean;
  isChoice?: boolean;
  isRightChoice?: boolean;
  /** The sign of a callout, or nothing for one without. */
  callout?: string;
  /** The picture beside the text. */
  sidePicture?: RichText;
  tags?: readonly NamedTag[];
  powerupCodes?: readonly string[];
  footnotes?: readonly Footnote[];
}

/** One without an id is found by its name: anywhere, or below `parentId`. */
export interface NamedTag {
  id?: string;
  name: string;
  parentId?: string;
  /** It stood on a line in the application, which has all that the tag gives already. So has each with an id. */
  isCopied?: boolean;
}

/** A note that is still to be made below the line. The text refers to it by this id already. */
export interface Footnote {
  id: string;
  key: RichText;
}

/** What a line is besides its text. */
export interface LineKind {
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
  isCardItem?: boolean;
  /** The lines below are options, of which the user chooses. */
  hasChoices?: boolean;
  isChoice?: boolean;
  /** Tags without an id are found by their names. */
  tags?: readonly { id?: string; name: string }[];
}

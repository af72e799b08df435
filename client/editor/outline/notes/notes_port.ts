import type { TableRowText } from "#client/model/tables/new_tables.ts";
import type { RemoveReason } from "#client/records/remove_reason.ts";
import type { RichText } from "#client/records/rich_text.ts";
import type { LineKind, LineSettings } from "../../clipboard/line_kind.ts";
import type { LineText } from "../../line/needs.ts";
import type { EditorNodeType } from "../tree/editor_tree_node.ts";

/** A place among the lines that an outline shows: below a parent, directly after a line, or first. */
export interface Place {
  /** The portal, or the root of the outline. */
  portalId: string;
  /** Equal to `portalId` for what the portal or document itself lists. */
  parentId: string;
  afterId?: string;
  /** The lines before that one, the nearest first: by the time of the write another window may have taken it away. */
  linesAbove?(): readonly string[];
  /** Behind all lines there, also those that are not shown. */
  isLast?: boolean;
  /** The answers of a question that goes there too: they stay its answers. */
  withQuestion?: boolean;
  /** For one of many lines that come at once. */
  kept?: KeptPlace;
}

/** Behind the nearest of the lines above that still stands there. `indexOf` answers -1 for the others. */
export function indexBehind({ afterId, linesAbove }: Place, indexOf: (zibId: string) => number): number {
  if (afterId === undefined) return 0;
  const index = indexOf(afterId);
  if (index >= 0) return index + 1;
  for (const id of linesAbove?.() ?? []) if (indexOf(id) >= 0) return indexOf(id) + 1;
  return 0;
}

export interface ShownIn {
  portalId: string;
  /** By line, where several portals show them. */
  portalIds?: ReadonlyMap<string, string>;
  rootId: string;
  /** Of a table, whose own rows stand below it. "hide" takes it from them. */
  tagId?: string;
}

/** Asks the user. "hide": the lines only leave the portal. Nothing: they stay. */
export type RemovalQuestion = () => Promise<"remove" | "hide" | undefined>;

export interface KeptPlace {
  orderKey: string;
  isInFolder: boolean;
}

export type CardDirection = "forward" | "backward" | "both" | "none";

/** What makes more of a line than plain text, by its name in `LineLook`. */
export const lineFormats = ["todo", "isListItem", "headingLevel", "isQuote", "isCallout", "isCode"] as const;
export type LineFormat = (typeof lineFormats)[number];

/** What a new line is made of besides its text. */
export interface DraftOptions {
  /** The line next to which it is made. It takes over the kind of that one: to-do, list item, bullet. */
  like?: string;
  /** It is made below that line, not beside it. */
  asChild?: boolean;
  /** Its first words stood in that line until now. Those that are typed while it is made did not. */
  takesWords?: boolean;
  isCardItem?: boolean;
  /** What a pasted line brings along. */
  kind?: LineKind;
  /** Chosen by whoever must find the line again if the application ends now. Else it gets a new one. */
  zibId?: string;
}

/** What a line looks like, apart from its text. */
export interface LineLook {
  /** Also those that the outline does not show now. */
  hasChildren: boolean;
  isCollapsed: boolean;
  /** How many of them a portal leaves out. */
  hiddenChildren?: number;
  hasNoBullet?: boolean;
  /** A document whose lines have none. */
  hidesBullets?: boolean;
  todo?: "open" | "done";
  /** When it is to be done, in words. */
  taskDates?: string;
  isOverdue?: boolean;
  isListItem?: boolean;
  isCardItem?: boolean;
  /** The lines below are options, of which the user chooses. */
  hasOptions?: boolean;
  /** Of an option of a multiple-choice card. */
  isRightOption?: boolean;
  /** Its answer stands in the lines below it. */
  isAnsweredBelow?: boolean;
  /** Its text is the name of something. */
  isConcept?: boolean;
  /** It says something about the line above. */
  isDescriptor?: boolean;
  /** Which sides of its card ask. An absent one stands for forward. */
  cardDirection?: CardDirection;
  /** 1 is the largest. */
  headingLevel?: number;
  isQuote?: boolean;
  isDivider?: boolean;
  isCode?: boolean;
  codeLanguage?: string;
  /** Long rows of code go on to the right. */
  isUnwrapped?: boolean;
  /** Long code scrolls in its place. */
  isBound?: boolean;
  isCallout?: boolean;
  /** Stands in place of its bullet. */
  calloutIcon?: string;
  /** Beside the text. */
  sidePicture?: RichText;
  /** Words that were marked in a source. */
  isPassage?: boolean;
  /** Something is still to be done about it. */
  isForLater?: boolean;
  /** What is to be done. */
  laterMessage?: string;
  isPrivate?: boolean;
  isDocument?: boolean;
  isSearchPortal?: boolean;
  /** Its cards can be practised in its place. */
  isEmbeddedQueue?: boolean;
  /** It stands in nothing, so that it has nothing to do with the line before it in a portal. */
  isTopLevelInPortal?: boolean;
  highlight?: string;
  /** Of a column, as its share of the width of all. */
  columnWidth?: number;
  tags?: readonly { id: string; name: string }[];
  /** Those that show as tags: nothing else would tell of them. */
  powerups?: readonly { code: string; name: string }[];
}

export interface BacklinkCounts {
  references: number;
  tagged: number;
  documents: number;
}

/** Says what may differ now from what was read before. */
export interface NoteChange {
  zibId: string;
  text?: boolean;
  /** The text was changed by code: an editor takes it even while somebody writes there. */
  rewritten?: boolean;
  look?: boolean;
  /** It has other children than before. */
  children?: boolean;
  /** Its parent or its place among the siblings. */
  place?: boolean;
  /** Which of the Zibs below it are shown. */
  shown?: boolean;
  /** Which lines this portal shows open, closed or not at all, at any depth. */
  inside?: boolean;
  removed?: boolean;
  /** Which Zibs are shown, below any of them. */
  all?: boolean;
}

/**
 * What the outline asks of the notes. Reads answer from memory. They show every write made here as soon as its promise
 * resolves.
 */
export interface NotesPort {
  readonly knowledgeBaseId: string;
  /** Brings everything into memory that an outline of this Zib shows. */
  load(zibId: string, portalId: string): Promise<void>;
  /** The same without what live lists show, which may be thousands of lines. Answers which lists are left to load. */
  loadLines(zibId: string): Promise<readonly string[]>;
  /** Only the first lines of a document, where all of them would take long. Answers which. */
  loadBeginning?(zibId: string): Promise<ReadonlySet<string> | undefined>;
  exists(zibId: string): boolean;
  typeOf(zibId: string): EditorNodeType;
  text(zibId: string): LineText;
  look(zibId: string, portalId: string): LineLook;
  /** What of its look goes along with a copy. */
  format(zibId: string): Partial<LineLook>;
  /** What else goes along. */
  settings(zibId: string): LineSettings;
  /** A drawing, a recording, a file: what it holds are no lines. */
  isSource?(zibId: string): boolean;
  /** There are lines below it that are not shown because it is collapsed. */
  isClosed(zibId: string, portalId: string): boolean;
  /** Of a table or a live list: whether only its head is shown there. Nothing for what can't be folded. */
  isFolded(zibId: string, portalId: string): boolean | undefined;
  /** An item of a numbered list, or an option of a multiple-choice card. */
  isNumbered(zibId: string): boolean;
  /** Each new line in it is a document. */
  isFolder(zibId: string): boolean;
  /** The line with the caret asks with each change, and its whole look can take a while. */
  isCode(zibId: string): boolean;
  /** The titles on the way to a Zib, from the top, for the heading of a portal. */
  pathTo(zibId: string): readonly string[];
  /** What stands below a Zib there, in order. Nothing below a collapsed one. */
  shownChildren(zibId: string, portalId: string): readonly string[];
  /** Also what is collapsed or hidden, as far as it is in memory. */
  allChildren(zibId: string): { zibIds: readonly string[]; areAll: boolean };
  /** The same, and of a portal what it lists, in its order. */
  allListed(zibId: string): { zibIds: readonly string[]; areAll: boolean };
  /** Whether an open line has others below it there that are not in memory. */
  lacksLines?(zibId: string, portalId: string): boolean;
  /** Values of properties that are shown beside the note, or in tables alone. From memory. */
  valuesOutOfSight?(zibId: string): readonly string[];
  /** The value of a property that is shown in tables alone, or on the note's own page. */
  isUnseenValue?(zibId: string): boolean;
  /** The value of a property, or a property that a tag gives. */
  isField?(zibId: string): boolean;
  /** It has tags, or names notes, that are not in memory. */
  lacksNames?(zibId: string): boolean;
  /** Of a table, with the names of its columns first. From memory too. */
  rowsOfTable(zibId: string): readonly TableRowText[] | undefined;
  /** They stand within the table, and in no other place. */
  hasOwnRows?(tableId: string): boolean;
  /** What stands above them on the page of the root. */
  nameOfTable?(zibId: string, rootId: string): RichText;
  /** Brings everything below the Zibs into memory, shown or not, with what tables and portals among them list, and what their lines name. */
  loadAllBelow(zibIds: readonly string[]): Promise<void>;
  parentOf(zibId: string): string | undefined;
  /** From now on only these Zibs are shown below the root, with what they stand in; without any, everything again. */
  showOnly(rootId: string, zibIds: readonly string[] | undefined): void;
  /** Whether a Zib belongs directly between the two, which are its shown siblings. Takes no time. */
  isInPlace(zibId: string, place: Place, beforeId: string | undefined): boolean;
  /** How many notes name this one or are tagged with it, and documents other than this show it in a portal. */
  countReferences(zibId: string, documentId: string): Promise<BacklinkCounts>;
  /** Others name it or are tagged with it. From memory. */
  isReferredTo(zibId: string): boolean;
  /** Wakes the running computation when that count may have changed. */
  dependOnReferences(zibId: string): void;
  /** Others beside it have the same text, or it is one of several concepts of one name. */
  findDuplicates(zibId: string): Promise<"siblings" | "concepts" | undefined>;
  /** No drawing, no children, no portal: without a text nothing is lost with it. */
  isEmptyApartFromText(zibId: string): boolean;
  /** Some are more than a text: a divider, a file, a document. */
  canMerge(zibId: string, intoId: string): boolean;

  /** One listener hears of every change of any Zib. */
  onChange(listener: (change: NoteChange) => void): () => void;
  /** To be asked by a listener: whether the change was made in another window. */
  isFromElsewhere(): boolean;
  /** Resolves when nothing is being written and what follows from the writes is computed. */
  settled(): Promise<void>;

  /** Everything written in the body arrives as one, and is undone as one. */
  write<T>(name: string, body: () => Promise<T>): Promise<T>;
  /** Within a long write: what it has written so far survives a crash. */
  keepWhatIsWritten(): void;
  /** Answers the id of a new line, which can be read and drawn from now on, and which `create` writes. */
  draft(text: LineText, options?: DraftOptions): string;
  create(zibId: string, place: Place): Promise<void>;
  /** Nothing has created it yet. */
  isDraft?(zibId: string): boolean;
  /** Many new lines beside each other get their places at once: what `Place.kept` is for each. */
  makeRoom(place: Place, count: number): Promise<readonly KeptPlace[]>;
  /** Brings the images of a pasted page into the knowledge base, after the write. */
  keepImages(zibId: string, text: LineText): void;
  /** Before a write that refers to notes by their names. */
  findNamed(names: readonly string[]): Promise<void>;
  /** Finds or makes the notes that a pasted text names. Without any it takes no time. */
  settle(text: LineText): Promise<LineText>;
  writeText(zibId: string, text: LineText): Promise<void>;
  move(zibIds: readonly string[], from: { portalId: string }, to: Place): Promise<void>;
  /** Where more would go than is in sight. To be asked before the write, never in it. */
  questionBeforeRemoval(
    zibIds: readonly string[],
    shownIn: ShownIn,
    reason?: RemoveReason,
  ): Promise<RemovalQuestion | undefined>;
  /** With everything below them, and without a question. A portal that is left empty goes too. */
  remove(zibIds: readonly string[], portalId: string, reason?: RemoveReason): Promise<void>;
  /** They stay at home. A portal that is left empty goes. */
  removeFromPortal(zibIds: readonly string[], portalId: string): Promise<void>;
  /**
   * Moves to the second Zib what hangs on the first (children, tags, references, cards), and removes the first. `hasTakenAnswers`: the
   * answers of the first stand below the second already. Answers which notes named the first one and not the second.
   */
  merge(zibId: string, intoId: string, textBefore?: LineText, hasTakenAnswers?: boolean): Promise<readonly string[]>;
  /** What names the second Zib in these notes names the third from now on, and reads as before. */
  leadReferences(zibIds: readonly string[], fromId: string, toId: string): Promise<void>;
  /** The text with other ids for some clozes, whose cards follow. */
  renameClozes(zibId: string, text: LineText, newIds: ReadonlyMap<string, string>): Promise<void>;
  /** Words have gone from the first line to the second, which both have their texts. See `cardUpkeep`. */
  moveCards(fromId: string, toId: string, withBack?: boolean, clozeIds?: readonly string[]): Promise<void>;
  /** What is written behind a heading without a bullet goes below it, so that it closes with the heading. */
  takeSection(zibId: string): Promise<void>;
  setCollapsed(zibIds: readonly string[], portalId: string, isCollapsed: boolean): Promise<void>;
  /** The Zib and everything below it, or as much as makes up the first lines there. */
  expandAll(zibId: string, portalId: string, firstLines?: number): Promise<void>;

  /** Tags the Zibs with another one. */
  tag(zibIds: readonly string[], tagId: string): Promise<void>;
  /** Shows the Zib in a portal behind another one. Answers the portal. */
  addPortal(zibId: string, afterId: string, portalId: string): Promise<string | undefined>;
  /** One portal there shows them all; among the items of a portal, that one does. */
  showInPortalAt(zibIds: readonly string[], place: Place): Promise<void>;
  removeFormat(zibIds: readonly string[], format: LineFormat): Promise<void>;
  /** With everything in it. Of two columns the other one ends too: its lines stand in the place of both. */
  removeColumn(zibId: string): Promise<void>;
  setColumnWidths(widths: ReadonlyMap<string, number>): Promise<void>;
  /** The line became a card by typing this in front of the answer: ">>", "::" and the like. */
  markAsCard(zibId: string, delimiter: string): Promise<void>;
  /** For a line that is without one. */
  showBullet(zibId: string): Promise<void>;
  /** What a text that was pasted into the line says about it: its tags and footnotes. */
  applyKind(zibId: string, kind: LineKind): Promise<void>;
  /** Done, or to be done again. */
  toggleTodo(zibId: string): Promise<void>;

  /** Its outline was edited and is closed now. */
  documentEdited(rootId: string): Promise<void>;
  /** For the counts that tips go by. */
  /** Somebody has tried to put lines below a portal. */
  indentedBelowPortal(): void;
  /** Answers of a card have left it, or lines beside them. */
  answersOutdented(): void;
  lineIndented(newParentId: string): void;
  /** An option of a multiple-choice card stays one until the user has learnt to add some. */
  isHeldAsOption(zibId: string): boolean;

  undo(): Promise<void>;
  redo(): Promise<void>;
}

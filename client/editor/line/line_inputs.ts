import type { RichText } from "#client/records/rich_text.ts";
import type { FieldType } from "#client/records/stored_codes.ts";
import type { LinearItem } from "./items/items.ts";
import type { LinearEditorSelection } from "./items/selection.ts";
import type { LineEditor } from "./line_editor.ts";
import type { TextPlace } from "./text_place.ts";
import type { Decoration } from "./view/decorations.ts";

/** What the owner of a line gives its editor. Only the text is needed: a search box has little more. */
export interface LineEditorInputs {
  /** A focused editor keeps its own text until `externalTextUpdateVersion` changes too. */
  text: RichText;
  externalTextUpdateVersion?: unknown;
  /** Receives every change. The editor itself writes nothing. */
  setText?(richText: RichText, items: readonly LinearItem[]): void;
  placeholder?: string;
  /** Without it, the page says whether the user wants that. */
  spellCheck?: boolean;
  readOnly?: boolean;
  /** The Zib whose text it is. A search box has none. */
  contextZibId?: string;
  /** Where it stands, and what commands and pastes can bring there. A search box takes words alone. */
  place?: TextPlace;
  /** The whole text is code: no signs mean anything in it. */
  isCode?(): boolean;
  /** What comes into that code. Without it, the words as they were copied. */
  codeOfPaste?(paste: LinePaste): string | undefined;
  /** The field is only the value of its Zib, or only its key: no delimiter can be typed into it. */
  valueOnlyMode?: boolean;
  keyOnlyMode?: boolean;
  /** The row and the column of a table whose cell is filled here. */
  cell?: { rowId: string; columnId: string };
  /** Of the property that the field holds. What does not fit it is marked. */
  fieldType?: FieldType;
  /** Shown behind the caret at the end of a card's back: how it could go on. */
  backCardCompletionPlaceholder?: string;
  /** Made once, when the line goes live, and asked in this order. */
  plugins?: readonly ((line: LineEditor) => LineEditorPlugin)[];

  /** Without an owner that takes it, Enter makes a line break. "ignore" leaves the key to the elements around. */
  onPressedEnter?(event: KeyboardEvent): unknown;
  /** Backspace at the start (-1) or Delete at the end (1) of the text. */
  tryMergeWithRelative?(offset: -1 | 1): unknown;
  /** An arrow key leads out of the text. Answers whether the caret went elsewhere. `left` is where it stood on screen. */
  onLeave?(direction: "up" | "down" | "back" | "forward", left: number): boolean;
  /** Offered what is pasted when no plugin took it. */
  onPaste?(paste: LinePaste): boolean;
  /** Undo of the whole application. A field without it keeps its own steps. */
  history?: { undo(): void; redo(): void };
  /** What is typed until now becomes a step of its own for that undo. */
  endTyping?(): void;
  /** Writes what was typed here when the caret leaves. */
  forceClearSurroundingCaches?(): unknown;
  onSelectionChange?(): void;

  /** For the search for faults of input methods: told of each step in which the element is read or drawn anew. */
  captureLinearEditorDebugState?(state: LineDebugState, name: string): void;

  /** Where the application says the focus is. A field without it goes by the browser's focus alone. */
  focus?: {
    isInFocus(): boolean;
    /** The caret that the application remembers for this line. */
    getOffsets(): { anchor: number; focus: number } | undefined;
    /** The native focus may be elsewhere for a moment: while lines move, while whole lines are selected. */
    mayLeave(): boolean;
  };
}

export interface LineDebugState {
  text: readonly LinearItem[];
  selection?: LinearEditorSelection;
  isComposing: boolean;
  editorOuterHTML: string;
  isDOMStructureCorrupted: boolean;
}

/** Adds behaviour to an editor. A hook that answers true has handled the event: nothing else sees it. */
export interface LineEditorPlugin {
  onKeyDown?(event: KeyboardEvent, pressed: { key: string; browserSelection?: LinearEditorSelection }): boolean;
  onBeforeInput?(event: InputEvent): boolean;
  onBeforeInputText?(event: InputEvent, typed: { data: string; browserSelection: LinearEditorSelection }): boolean;
  /** The browser has changed the element; answer true after setting the text instead. */
  onInput?(event: InputEvent): boolean;
  /** The press that makes the line live is among them. */
  onMouseDown?(event: MouseEvent): boolean;
  onClick?(event: MouseEvent): boolean;
  /** Answer true for a menu of your own in place of the system's. */
  onContextMenu?(event: MouseEvent): boolean;
  onSelectionChange?(): void;
  /** The caret has left for another element of the page. */
  onBlur?(): void;
  onCompositionEnd?(event: CompositionEvent, text: string): void;
  getDecorations?(items: readonly LinearItem[], output: Decoration[]): void;
  pasteData?(paste: LinePaste): boolean;
}

/** Read before anything else happens: the browser empties the clipboard event after its dispatch. */
export interface LinePaste {
  text: string;
  html: string;
  /** Every text entry by its type. */
  entries: Readonly<Record<string, string>>;
  files: readonly File[];
  /** What another line was copied as, with all its elements. */
  richText?: RichText;
  /** The same from another knowledge base. Its names are those of `namesOfReferences`. */
  elsewhere?: { richText: RichText; origin: { knowledgeBaseId: string; names: unknown } };
  /** The note whose text it was cut from. */
  cutFrom?: string;
}

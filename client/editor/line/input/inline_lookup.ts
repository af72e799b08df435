import { RichTextElementKind, RichTextMark, type RichTextMarks, type ZibElement } from "#client/records/rich_text.ts";
import { unwrittenWork } from "#client/runtime/window/unwritten_work.ts";
import {
  EMPTY_ITEM_PLACEHOLDER,
  isTextItem,
  isWorkInProgress,
  type LinearItem,
  type LinearPoint,
  marksOnTextItem,
  nextElementId,
  type TextItem,
  textAsTyped,
  textItem,
  type WorkInProgressFlag,
  withoutPlaceholder,
  withoutWorkInProgress,
} from "../items/items.ts";
import {
  applyMarkToRange,
  clozeAtSelection,
  clozeOf,
  hasMarkAtSelectionAnchor,
  textInSelection,
} from "../items/marks.ts";
import { pointToOffset } from "../items/points.ts";
import { LinearEditorSelection } from "../items/selection.ts";
import { deleteRange, insertNode, makeDelete, replaceStretch, setSelectionOffset } from "../items/transforms.ts";
import type { LineEditor } from "../line_editor.ts";
import type { LineEditorPlugin } from "../line_inputs.ts";
import {
  closesName,
  isOfUnits,
  isTextAfterAll,
  type LookupTriggers,
  openedList,
  textBeforeCaret,
} from "./opening_signs.ts";
import { isBeingWritten, isInCode } from "./typing_shortcuts.ts";

/** What is being looked up in the text itself, at the caret. */
export interface Lookup {
  /** The signs of a reference stand right behind a letter or a digit, as in "a[[i]]". */
  isInWord: boolean;
  /** The signs were typed, and more than blanks stands before them. */
  isBehindText: boolean;
  /** The characters that opened it: "/" for commands, "[[" for references and so on. */
  trigger: string;
  query: string;
  /** Where the typed query stands on the screen. */
  anchor: DOMRect;
}

/** The list of results under the caret. The caret stays in the line. */
export interface LookupPopup {
  /** Opened, typed on, or with nothing: closed. */
  show(lookup: Lookup | undefined): void;
  /** Unknown while it still searches. */
  hasResults(): boolean | undefined;
  /** Offered every key first while it is open: arrows, Enter, Tab. */
  onKeyDown(event: KeyboardEvent): boolean;
  /** The user has closed the name with a bracket, and means exactly this one. In other texts, `closing` stands behind it again. */
  chooseNamed?(name: string, closing: string): void;
}

/** How a lookup differs from a typed one. */
export interface LookupPurpose {
  /** The selected text is what is looked up. It stays when nothing is chosen. */
  isForSelection?: boolean;
  /** What is chosen goes below the line, not into or beside it. */
  isForChild?: boolean;
}

/** A lookup without results that is typed on for this many characters was ordinary text. */
const PATIENCE = 3;

/** Selected text that is being looked up. */
interface Words {
  text: string;
  items: readonly LinearItem[];
}

/** Turns a typed trigger into a lookup, and its result into what was chosen. One for each live line. */
export class InlineLookup implements LineEditorPlugin {
  /** Without words, the lookup began with an empty query. */
  private open?: LookupPurpose &
    Pick<Lookup, "trigger" | "isInWord" | "isBehindText"> & {
      typed: string;
      /** What stands before it in the row. */
      before: string;
      elementId: string;
      words?: Words;
      missedAt?: number;
      /** An arrow key shows that the user wants something from the list. */
      isMoved?: boolean;
    };

  /** Of what no note holds while it is open. */
  private forgetWork?: () => void;

  /** The first sign of a trigger has taken the place of selected text, which the second one looks up. */
  private covered?: { sign: string; items: readonly LinearItem[] };

  /** "see ##Tag and so on" is to have one space where the tag was. */
  private isBehindTakenQuery = false;

  constructor(
    private readonly line: LineEditor,
    private readonly popup: LookupPopup,
    private readonly triggers: () => LookupTriggers,
    /** What is typed until now becomes a step of its own for undo. */
    private readonly endTyping: () => void = () => {},
  ) {}

  onBeforeInputText(_: InputEvent, { data }: { data: string }): boolean {
    const { core } = this.line;
    const isSecondSpace = this.isBehindTakenQuery && data === " " && core.charBeforeSelection() === " ";
    this.isBehindTakenQuery = false;
    if (isSecondSpace) return true;
    if (this.open) return !this.endBefore(data) && (this.completeName(data) || this.noticeMiss(data));
    const { covered } = this;
    const isCaret = core.selection?.isCollapsed();
    this.covered = isCaret ? undefined : { sign: data, items: this.line.commands.selectedItems };
    if (!isCaret || isInCode(this.line)) return false;
    const triggers = this.triggers();
    const trigger = openedList(textBeforeCaret(core), data, triggers);
    // In a cloze these brackets begin its hint.
    if (!trigger || (trigger === "((" && hasMarkAtSelectionAnchor(core, RichTextMark.CLOZE))) return false;
    const typed = trigger.length > 1 ? core.charBeforeSelection() + data : data;
    // Where the first sign went is known only as long as it stands there: into a cloze that is being written, or beside a finished one.
    const marks = trigger.length > 1 ? core.activeMarksAtLocation() : undefined;
    if (trigger.length > 1) makeDelete(core, -1);
    const isForSelection =
      trigger === triggers.reference.repeat(2) && covered?.sign === data && covered.items.every(isTextItem);
    if (isForSelection) this.selectAgain(covered.items);
    this.start(trigger, { isForSelection }, typed, isForSelection ? undefined : marks);
    return true;
  }

  /** An input method has delivered several characters at once. Those that find no command were ordinary text. */
  onCompositionEnd(): void {
    const item = this.openItem();
    if (item?.workInProgressSlashCommand && this.popup.hasResults() === false) this.cancel();
  }

  /** Whoever deletes the whole query wants to write another one. The next Backspace then ends the lookup. */
  onBeforeInput({ inputType }: InputEvent): boolean {
    const item = this.openItem();
    const { selection, text } = this.line.core;
    if (!item || item.workInProgressSlashCommand || !selection?.isCollapsed()) return false;
    const path = text.indexOf(item);
    const query = withoutPlaceholder(item.text);
    const rest =
      inputType === "deleteWordBackward" ? /^\S+\s*$/ : inputType === "deleteContentBackward" ? /^.$/su : undefined;
    if (!rest?.test(query) || selection.anchor.path !== path || selection.anchor.offset < item.text.length)
      return false;
    this.line.core.setText(text.with(path, { ...item, text: EMPTY_ITEM_PLACEHOLDER }), {
      selection: new LinearEditorSelection({ path, offset: 1 }),
    });
    return true;
  }

  onKeyDown(event: KeyboardEvent): boolean {
    if (event.key.length > 1) this.isBehindTakenQuery = false;
    if (!this.open) return false;
    this.open.isMoved ||= event.key.startsWith("Arrow");
    const isChoosing = event.key === "Enter" || event.key === "Tab";
    const isOver = event.key === "Escape" || (isChoosing && this.staysText);
    if (!isOver && this.popup.onKeyDown(event)) return true;
    // A key that the list doesn't take is for the line, which goes by its text.
    if (isOver || isChoosing) this.cancel();
    return event.key === "Escape";
  }

  /** "cd /", "Fall risk !!", "max 4 g /d": behind text, they are meant as they stand. */
  private get staysText(): boolean {
    const item = this.openItem();
    if (!item?.workInProgressSlashCommand || !this.open?.isBehindText || this.open.isMoved) return false;
    const { query, trigger } = this.lookup(item);
    return query === "" || (trigger === "/" && isOfUnits(this.open.before, query));
  }

  onSelectionChange(): void {
    if (!this.open) return;
    const item = this.openItem();
    const { selection } = this.line.core;
    const isInside = item && selection?.isCollapsed() && this.line.core.text[selection.anchor.path] === item;
    // One of the signs may have been deleted: "!!" asks for a day, "!" for nothing.
    const isWhole = !item?.workInProgressSlashCommand || item.text.startsWith(this.open.typed);
    if (!isInside || !isWhole) this.cancel();
    else this.popup.show({ ...this.lookup(item), anchor: this.anchor() });
  }

  onBlur(): void {
    this.cancel();
  }

  /** Also for buttons and menus. `typed` is what the user has typed for it, and stays when nothing is chosen. */
  start(trigger: string, purpose: LookupPurpose = {}, typed = "", marksOfSigns?: RichTextMarks): void {
    const { core } = this.line;
    const flag = flagOf(trigger, this.triggers());
    const isCommand = flag === "workInProgressSlashCommand";
    const cloze = marksOfSigns ? undefined : clozeAtSelection(core);
    const words = purpose.isForSelection ? this.takeSelectedWords() : undefined;
    const before = textBeforeCaret(core);
    const isBehindText = typed !== "" && before.trim() !== "";
    // Not all languages have blanks between words. Of brackets, only those behind a name in code are no reference.
    const isInWord = !isCommand && /\w$/.test(before);
    const text = words?.text ?? (isCommand ? typed || trigger : EMPTY_ITEM_PLACEHOLDER);
    const marks = { ...(marksOfSigns ?? core.activeMarksAtLocation()), ...(cloze && { [RichTextMark.CLOZE]: cloze }) };
    const item: TextItem = { ...textItem(text, marks), [flag]: true };
    // Of a command that begins its row nothing is to be left, also not for undo.
    const isInNote = isBehindText || !trigger.startsWith("/");
    if (typed && !words && isInNote) item.openedBy = typed;
    this.open = { ...purpose, trigger, typed, before, isInWord, isBehindText, elementId: item.elementId, words };
    if (isCommand && !item.openedBy)
      this.forgetWork = unwrittenWork.add({ has: () => true, write: async () => this.cancel() });
    insertNode(core, item);
    this.popup.show({ trigger, isInWord, isBehindText, query: words?.text ?? "", anchor: this.anchor() });
  }

  get purpose(): LookupPurpose {
    return this.open ?? {};
  }

  /** As they were when the lookup began. */
  get selectedWords(): string | undefined {
    return this.open?.words?.text;
  }

  /** The query becomes a reference with the marks of the text around it. */
  insertReference(hit: Omit<ZibElement, "i">): void {
    let cloze: string | undefined;
    this.replaceQuery((item) => {
      cloze = clozeOf(item);
      const reference = { i: RichTextElementKind.ZIB, ...hit, ...marksOnTextItem(item) };
      return [{ ...reference, elementId: nextElementId() }];
    });
    if (cloze && isBeingWritten(this.line, cloze)) applyMarkToRange(this.line.core, RichTextMark.CLOZE, cloze);
  }

  removeQuery(): void {
    this.isBehindTakenQuery = this.openItem() !== undefined;
    this.replaceQuery(() => []);
  }

  private replaceQuery(chosen: (query: TextItem) => LinearItem[]): void {
    this.line.endCurrentActiveComposition();
    const item = this.openItem();
    if (!item) return;
    const { core } = this.line;
    const start = pointToOffset(core, { path: core.text.indexOf(item), offset: 0 });
    this.close();
    let end = start + item.text.length;
    if (item.openedBy) {
      // Whoever meant the signs as they stand takes back only what became of them.
      const text = textAsTyped(item);
      replaceStretch(core, start, end, [{ ...withoutWorkInProgress(item), text }]);
      end = start + text.length;
      this.endTyping();
    }
    replaceStretch(core, start, end, chosen(item));
    this.line.focus();
  }

  /** What was typed becomes ordinary text, the trigger included. */
  cancel(): void {
    if (!this.open) return;
    const { typed, words } = this.open;
    const item = this.openItem();
    const query = item ? this.lookup(item).query : "";
    this.close();
    if (!item) return;
    const { core } = this.line;
    const path = core.text.indexOf(item);
    if (words && item.text === words.text) {
      const start = pointToOffset(core, { path, offset: 0 });
      replaceStretch(core, start, start + item.text.length, words.items);
      return;
    }
    // What a button has opened shows signs that nobody has typed.
    const isUntyped = item.workInProgressSlashCommand && !typed;
    const text = words ? item.text : isUntyped ? query : textAsTyped(item);
    const follow = (point: LinearPoint) =>
      point.path === path ? { path, offset: Math.max(0, point.offset + text.length - item.text.length) } : point;
    // An edit within the query has cut it in two.
    const ended = core.text.map((each) => (isWorkInProgress(each) ? withoutWorkInProgress(each) : each));
    core.setText(ended.with(path, { ...withoutWorkInProgress(item), text }), {
      selection:
        core.selection && new LinearEditorSelection(follow(core.selection.anchor), follow(core.selection.focus)),
    });
  }

  private selectAgain(items: readonly LinearItem[]): void {
    const { core, commands } = this.line;
    const start = core.selectionOffsets()!.focus;
    commands.insertNodes(items);
    setSelectionOffset(core, start, core.selectionOffsets()!.focus);
  }

  private takeSelectedWords(): Words {
    const { core, commands } = this.line;
    const selected = textInSelection(core);
    // A double click takes the blank behind a word along.
    if (selected.trim()) {
      const { anchor, focus } = core.selectionOffsets()!;
      const from = Math.min(anchor, focus) + selected.length - selected.trimStart().length;
      setSelectionOffset(core, from, Math.max(anchor, focus) - selected.length + selected.trimEnd().length);
    }
    const items = commands.selectedItems;
    const text = textInSelection(core);
    deleteRange(core, core.selection!);
    return { text, items };
  }

  private close(): void {
    this.open = undefined;
    this.forgetWork?.();
    this.forgetWork = undefined;
    this.popup.show(undefined);
  }

  /** Before a character that shows that nothing was to be looked up. It is typed behind the signs. */
  private endBefore(typed: string): boolean {
    const item = this.openItem();
    if (!item || !this.open?.typed || !isTextAfterAll(this.open.trigger, this.lookup(item).query, typed)) return false;
    this.cancel();
    return true;
  }

  /** People write "[[Name]]" without a look at the menu. */
  private completeName(typed: string): boolean {
    const item = this.openItem();
    if (!item || !this.popup.chooseNamed) return false;
    const { query } = this.lookup(item);
    if (!closesName(this.open!.trigger, query, typed)) return false;
    makeDelete(this.line.core, -1);
    this.popup.chooseNamed(query.slice(0, -1), typed.repeat(2));
    return true;
  }

  /** Answers false always: the character is typed, in the lookup or after it. */
  private noticeMiss(typed: string): false {
    const item = this.openItem();
    if (!item || !this.open) return false;
    const { query } = this.lookup(item);
    const hasResults = this.popup.hasResults();
    if (hasResults) this.open.missedAt = undefined;
    // "2029-05-03" is a day only once it is whole, as is the year of "27 July 1914".
    const isHalfDay = this.open.trigger === "!!" && (/^[\d-]*$/.test(query) || /\D\d{1,4}$/.test(query + typed));
    if (hasResults !== false || isHalfDay) return false;
    this.open.missedAt ??= query.length;
    if ((typed === " " && query !== "") || query.length + 1 >= this.open.missedAt + PATIENCE) this.cancel();
    return false;
  }

  private lookup(item: TextItem): Omit<Lookup, "anchor"> {
    const { isBehindText, isInWord, trigger } = this.open!;
    const text = withoutPlaceholder(item.text);
    return {
      trigger,
      isInWord,
      isBehindText,
      query: item.workInProgressSlashCommand ? text.slice(trigger.length) : text,
    };
  }

  private openItem(): TextItem | undefined {
    const item = this.line.core.text.find(({ elementId }) => elementId === this.open?.elementId);
    return isTextItem(item) && isWorkInProgress(item) ? item : undefined;
  }

  private anchor(): DOMRect {
    const path = this.line.core.text.findIndex(({ elementId }) => elementId === this.open?.elementId);
    return this.line.element.children[path].getBoundingClientRect();
  }
}

function flagOf(trigger: string, { reference, tag }: LookupTriggers): WorkInProgressFlag {
  if (trigger === reference + reference) return "workInProgressZib";
  if (trigger === tag + tag) return "workInProgressTag";
  return trigger === "((" ? "workInProgressPortal" : "workInProgressSlashCommand";
}

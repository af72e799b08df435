import { RichTextElementKind } from "#client/records/rich_text.ts";
import {
  EMPTY_ITEM_PLACEHOLDER,
  isTextItem,
  isWorkInProgress,
  type LinearPoint,
  marksOnTextItem,
  nextElementId,
  type TextItem,
  textItem,
  type WorkInProgressFlag,
  withoutPlaceholder,
  withoutWorkInProgress,
} from "./items.ts";
import type { LineEditor } from "./line_editor.ts";
import type { LineEditorPlugin } from "./line_inputs.ts";
import { pointToOffset } from "./points.ts";
import { LinearEditorSelection } from "./selection.ts";
import { deleteNode, insertNode, insertText, makeDelete, replaceStretch } from "./transforms.ts";
import { isInCode } from "./typing_shortcuts.ts";

/** What is being looked up in the text itself, at the caret. */
export interface Lookup {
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
}

/** Read at every trigger, since the user may choose others at any time. */
export interface LookupTriggers {
  reference: string;
  tag: string;
  doubleSlash: boolean;
  /** A search box has no commands. */
  blockSlashCommands?: boolean;
}

/** A lookup without results that is typed on for this many characters was ordinary text. */
const PATIENCE = 3;

/** Enough of an address to know it by. */
const LONGEST_LOOK_BACK = 80;

/** Turns a typed trigger into a lookup, and its result into what was chosen. One for each live line. */
export class InlineLookup implements LineEditorPlugin {
  private open?: { trigger: string; elementId: string; missedAt?: number };

  constructor(
    private readonly line: LineEditor,
    private readonly popup: LookupPopup,
    private readonly triggers: () => LookupTriggers,
  ) {}

  onBeforeInputText(_: InputEvent, { data }: { data: string }): boolean {
    const { core } = this.line;
    if (this.open) return this.noticeMiss(data);
    if (!core.selection?.isCollapsed() || isInCode(this.line)) return false;
    const trigger = triggerTyped(core.charBeforeSelection(LONGEST_LOOK_BACK), data, this.triggers());
    if (!trigger) return false;
    if (trigger.length > 1) makeDelete(core, -1);
    this.start(trigger);
    return true;
  }

  onKeyDown(event: KeyboardEvent): boolean {
    if (!this.open) return false;
    if (event.key !== "Escape") return this.popup.onKeyDown(event);
    this.cancel();
    return true;
  }

  onSelectionChange(): void {
    if (!this.open) return;
    const item = this.openItem();
    const { selection } = this.line.core;
    const isInside = item && selection?.isCollapsed() && this.line.core.text[selection.anchor.path] === item;
    if (!isInside) this.cancel();
    else this.popup.show({ ...this.lookup(item), anchor: this.anchor() });
  }

  onBlur(): void {
    this.cancel();
  }

  /** Opens as if the trigger had been typed: for buttons and menus. */
  start(trigger: string): void {
    const flag = flagOf(trigger, this.triggers());
    const isCommand = flag === "workInProgressSlashCommand";
    const item: TextItem = {
      ...textItem(isCommand ? trigger : EMPTY_ITEM_PLACEHOLDER, this.line.core.activeMarksAtLocation()),
      [flag]: true,
    };
    this.open = { trigger, elementId: item.elementId };
    insertNode(this.line.core, item);
    this.popup.show({ trigger, query: "", anchor: this.anchor() });
  }

  /** The query becomes a reference with the marks of the text around it. */
  insertReference(hit: { _id: string; aliasId?: string }): void {
    this.line.endCurrentActiveComposition();
    const item = this.openItem();
    if (!item) return;
    const { core } = this.line;
    const start = pointToOffset(core, { path: core.text.indexOf(item), offset: 0 });
    const alias = hit.aliasId === undefined ? {} : { aliasId: hit.aliasId };
    const reference = { i: RichTextElementKind.ZIB, _id: hit._id, ...alias, ...marksOnTextItem(item) };
    this.close();
    replaceStretch(core, start, start + item.text.length, [{ ...reference, elementId: nextElementId() }]);
    this.line.focus();
  }

  /** The query goes, and the text without it is written, so that a command or a tag can act on the stored line. */
  async take(replacement = ""): Promise<void> {
    this.line.endCurrentActiveComposition();
    const item = this.openItem();
    if (!item) return;
    const { core } = this.line;
    this.close();
    deleteNode(core, core.text.indexOf(item));
    if (replacement) insertText(core, replacement);
    this.line.focus();
    await this.line.inputs.forceClearSurroundingCaches?.();
  }

  /** What was typed becomes ordinary text, the trigger included. */
  cancel(): void {
    if (!this.open) return;
    const { trigger } = this.open;
    const item = this.openItem();
    this.close();
    if (!item) return;
    const { core } = this.line;
    const text = item.workInProgressSlashCommand ? item.text : trigger + withoutPlaceholder(item.text);
    const path = core.text.indexOf(item);
    const follow = (point: LinearPoint) =>
      point.path === path ? { path, offset: Math.max(0, point.offset + text.length - item.text.length) } : point;
    core.setText(core.text.with(path, { ...withoutWorkInProgress(item), text }), {
      selection:
        core.selection && new LinearEditorSelection(follow(core.selection.anchor), follow(core.selection.focus)),
    });
  }

  private close(): void {
    this.open = undefined;
    this.popup.show(undefined);
  }

  /** Answers false always: the character is typed, in the lookup or after it. */
  private noticeMiss(typed: string): false {
    const item = this.openItem();
    if (!item || !this.open) return false;
    const { query } = this.lookup(item);
    const hasResults = this.popup.hasResults();
    if (hasResults) this.open.missedAt = undefined;
    if (hasResults !== false) return false;
    this.open.missedAt ??= query.length;
    if ((typed === " " && query !== "") || query.length + 1 >= this.open.missedAt + PATIENCE) this.cancel();
    return false;
  }

  private lookup(item: TextItem): Pick<Lookup, "trigger" | "query"> {
    const { trigger } = this.open!;
    const text = withoutPlaceholder(item.text);
    return { trigger, query: item.workInProgressSlashCommand ? text.slice(trigger.length) : text };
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

/** Dates, emoji and formulas have popups of their own, but are found like commands. */
const doubledTriggers: ReadonlySet<string> = new Set(["((", "$$", "!!", "%%"]);
const halfWidth: Readonly<Record<string, string>> = {
  "（": "(",
  "￥": "$",
  "！": "!",
  "％": "%",
  "【": "[",
  "＃": "#",
  "、": "/",
};

function triggerTyped(textBefore: string, typed: string, triggers: LookupTriggers): string | undefined {
  const before = textBefore.slice(-1);
  const [first, second] = [halfWidth[before] ?? before, halfWidth[typed] ?? typed];
  if (second === "/" && !triggers.blockSlashCommands) {
    if (triggers.doubleSlash) return first === "/" ? "//" : undefined;
    // Addresses, dates, fractions and closing tags hold slashes too.
    return /(?:[.:/]\S+|[\d:/<])$/.test(textBefore) ? undefined : "/";
  }
  if (first !== second) return undefined;
  const isTrigger = second === triggers.reference || second === triggers.tag || doubledTriggers.has(first + second);
  return isTrigger ? first + second : undefined;
}

function flagOf(trigger: string, { reference, tag }: LookupTriggers): WorkInProgressFlag {
  if (trigger === reference + reference) return "workInProgressZib";
  if (trigger === tag + tag) return "workInProgressTag";
  return trigger === "((" ? "workInProgressPortal" : "workInProgressSlashCommand";
}

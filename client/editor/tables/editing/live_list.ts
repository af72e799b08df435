import { heldByLinesInCells } from "#client/editor/line/text_place.ts";
import { type MountedOutline, mountOutline } from "#client/editor/outline/mount_outline.ts";
import { getZibNotes } from "#client/editor/outline/notes/zib_notes.ts";
import type { OutlineOnScreen } from "#client/editor/outline/outlines_on_screen.ts";
import { endListOfOne } from "#client/model/tables/list_cells.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import { FocusContext } from "#client/ui/focus/focus_id.ts";
import { holdingKeys } from "#client/ui/focus/held_keys.ts";
import type { CellPlace } from "../cell_places.ts";
import { make } from "../view/cell_drawing.ts";

export interface LiveListOptions {
  place: CellPlace;
  /** Holds the lines as they are drawn while nobody types in them. */
  element: HTMLElement;
  cellId: string;
  /** The line that gets the caret. */
  lineId?: string;
  /** At the start of that line, or of the first one; else at the end of that or the last one. */
  isAtStart?: boolean;
  /** A letter that was pressed on the selected cell. */
  typed?: string;
  /** An arrow key has led out of the lines. */
  onLeave(direction: "up" | "down", left: number): boolean;
  /** Backspace in front of the only line. Answers whether the cell can hold a text. */
  onJoin(): boolean;
  /** The line that was left is the text of the cell now. The caret was at this place in it. */
  onBecameText(caret: number): void;
  onEscape(): void;
}

/** The lines in a cell while somebody writes in them: an outline like any other, with all its keys. */
export class LiveList {
  private readonly mounted: MountedOutline;
  private readonly host = make("div", "outline outline-table-list is-opening");
  private readonly listening = new AbortController();

  constructor(
    outline: OutlineOnScreen,
    readonly options: LiveListOptions,
  ) {
    const { element, cellId } = options;
    const { controller, view } = outline;
    element.append(this.host);
    this.mounted = mountOutline(this.host, {
      notes: getZibNotes(controller.notes.knowledgeBaseId),
      rootId: cellId,
      scroller: view.scroller,
      focusId: [...controller.focus.pathToBlock, { type: FocusContext.TableCellList }],
      readOnly: controller.readOnly,
      documentId: controller.documentId ?? null,
      holds: heldByLinesInCells,
      isPart: true,
      afterTaking: () => this.endListOfOne(),
      onLeave: (direction, left) => options.onLeave(direction > 0 ? "down" : "up", left),
    });
    const { signal } = this.listening;
    this.host.addEventListener("keydown", (event) => this.onKeyDown(event), { signal, capture: true });
    this.takeCaret(options);
  }

  /** Hold on to the keys: they are meant for the line. */
  takeCaret(place: Pick<LiveListOptions, "lineId" | "isAtStart" | "typed">): void {
    void holdingKeys(() => this.open(place));
  }

  dispose(): void {
    this.listening.abort();
    this.mounted.dispose();
    this.host.remove();
  }

  /** The lines that were there before stay until those of the outline are. */
  private async open({ lineId, isAtStart, typed }: Parameters<LiveList["takeCaret"]>[0]): Promise<void> {
    const { controller, opened } = this.mounted;
    await opened;
    await controller.grower.whenDone();
    if (this.listening.signal.aborted) return;
    for (const line of this.options.element.querySelectorAll(":scope > .outline-table-list-line")) line.remove();
    this.host.classList.remove("is-opening");
    // Undo may have led to one of them already.
    if (controller.focus.isInOutline) return;
    const [wanted] = controller.tree.nodesOf(lineId);
    if (wanted) controller.focus.focusOn(wanted, isAtStart ? 0 : undefined);
    else if (isAtStart) controller.focus.focusOn(controller.nodesAsList[1] ?? controller.tree.root, 0);
    else controller.focus.focusNear(controller.nodesAsList.length - 1);
    if (typed) controller.focus.editor?.commands.insertText(typed);
  }

  private onKeyDown(event: KeyboardEvent): void {
    const { controller } = this.mounted;
    const isPlain = !event.isComposing && !event.ctrlKey && !event.metaKey && !event.altKey && !event.shiftKey;
    if (!isPlain) return;
    // The browser tells late of a caret that has just moved.
    if (event.key === "Backspace") controller.focus.editor?.captureSelection();
    const isAtStart = controller.focus.caretLine?.end === 0 && controller.nodesAsList.length === 2;
    const hasPopup = document.querySelector("[role=listbox], [role=menu]") !== null;
    if (event.key === "Backspace" && isAtStart && this.options.onJoin()) event.preventDefault();
    else if (event.key === "Escape" && !hasPopup) this.options.onEscape();
    else return;
    event.stopPropagation();
  }

  /** Of two lines one may be left. What is typed in it meanwhile goes along. */
  private async endListOfOne(): Promise<void> {
    const { cellId, onBecameText } = this.options;
    const { focus, notes, texts, writes } = this.mounted.controller;
    const [lineId, ...others] = notes.allChildren(cellId).zibIds;
    const cell = getZibCollection(notes.knowledgeBaseId).findOne(cellId, { reactive: false });
    if (!cell || !lineId || others.length > 0) return;
    const caret = focus.caretLine?.end;
    const turning = texts
      .writeOfNow(lineId)()
      .then(() => endListOfOne(cell));
    const isText = turning.catch(() => false);
    void holdingKeys(async () => {
      if (!(await isText) || caret === undefined) return;
      await writes.whenIdle();
      onBecameText(caret);
    });
    await turning;
  }

  takeStoredText(): void {}

  takeEditedText(): void {}

  /** Answers nothing when all of its edits are written. */
  get writing(): Promise<void> | undefined {
    const { writes } = this.mounted.controller;
    return writes.isIdle ? undefined : writes.whenIdle();
  }

  /** What was typed in it counts before anything else is done with the cell. */
  endTyping(): void {
    this.mounted.controller.texts.endTyping();
  }
}

/*
 * Mounts a document's outline in an element of the canvas and switches it between being looked at
 * and being written in. Entering marks the element as a control of the canvas and listens for
 * presses elsewhere and for Escape; leaving undoes both. One AbortController stands for the
 * entered state: it is kept from enter to leave, and its signal takes off the listeners.
 */
import { type MountedOutline, mountOutline } from "#client/editor/outline/mount_outline.ts";
import { getZibNotes } from "#client/editor/outline/notes/zib_notes.ts";
import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import { FocusContext } from "#client/records/focus_id.ts";
import { sourceViews } from "#client/ui/registries/source_views.ts";
import { CANVAS_CONTROL } from "../canvas/pointer_input.ts";

/** Sharp at twice the size, too. */
const PICTURE_WIDTH = 900;

/** A document that lies on the canvas as a card. It is only looked at until somebody enters it to write. */
export class DocumentEmbed {
  private readonly title = document.createElement("div");
  private readonly lines = document.createElement("div");
  private readonly outline: MountedOutline;
  private listening?: AbortController;

  constructor(
    private readonly element: HTMLElement,
    zibId: string,
    knowledgeBaseId: string,
  ) {
    element.classList.add("drawing-embed");
    this.title.className = "outline-title";
    this.lines.className = "outline";
    element.replaceChildren(this.title, this.lines);
    this.outline = mountOutline(this.lines, {
      notes: getZibNotes(knowledgeBaseId),
      rootId: zibId,
      scroller: element,
      focusId: [{ type: FocusContext.Drawing, key: `embed:${zibId}` }],
      titleElement: this.title,
    });
    // Not waited for: the outline is mounted before the picture is there.
    void this.showPicture(zibId, knowledgeBaseId);
  }

  /** From now on presses and keys are the document's, until one falls beside it. */
  enter(canvas: HTMLElement): void {
    if (this.listening) return;
    this.listening = new AbortController();
    const { signal } = this.listening;
    const { element, outline } = this;
    element.classList.add("is-entered");
    element.setAttribute(CANVAS_CONTROL, "");
    element.dataset.canvasScrolls = "";
    const { nodesAsList, focus } = outline.controller;
    // The entry at 0 is passed over; where there is no second one, the focus is not moved.
    const first = nodesAsList[1];
    if (first) focus.focusOn(first);
    const leaveFrom = (event: Event) => !element.contains(event.target as Node) && this.leave();
    // Capture sees the press before handlers further in, which might stop it.
    document.addEventListener("pointerdown", leaveFrom, { signal, capture: true });
    element.addEventListener(
      "keydown",
      (event) => {
        // Keys typed here must not reach the canvas as well. An Escape that something inside has
        // already handled does not leave.
        event.stopPropagation();
        if (event.key !== "Escape" || event.defaultPrevented) return;
        this.leave();
        canvas.focus({ preventScroll: true });
      },
      { signal },
    );
  }

  /**
   * Leaves first: otherwise the listener on the document would outlive the embed.
   */
  dispose(): void {
    this.leave();
    this.outline.dispose();
  }

  /** A source is known by its looks: its notes stand below the first page. */
  private async showPicture(zibId: string, knowledgeBaseId: string): Promise<void> {
    const zib = await getZibCollection(knowledgeBaseId).findOneAsync(zibId);
    // Without a view, a pictureOf or a url, the notes stand alone.
    const url = zib && (await sourceViews.viewOf(zib, undefined)?.pictureOf?.(zib, PICTURE_WIDTH));
    if (!url) return;
    const picture = new Image();
    picture.src = url;
    picture.alt = "";
    picture.draggable = false;
    this.title.after(picture);
  }

  /**
   * Also runs from dispose when nobody has entered. Clearing the field lets enter work again.
   */
  private leave(): void {
    this.listening?.abort();
    this.listening = undefined;
    this.element.classList.remove("is-entered");
    this.element.removeAttribute(CANVAS_CONTROL);
    delete this.element.dataset.canvasScrolls;
  }
}

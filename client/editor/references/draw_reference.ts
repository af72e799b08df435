import { loadReferencedZibs, richTextToString } from "#client/model/rich_text/plain_text.ts";
import { zibTexts } from "#client/model/rich_text/zib_texts.ts";
import type { ZibElement } from "#client/records/rich_text.ts";
import { type Computation, Tracker } from "#client/runtime/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { CURRENT_KNOWLEDGE_BASE } from "#client/storage/ids/knowledge_base_id.ts";
import { marksOnTextItem, textItem } from "../line/items.ts";
import type { DrawItem, ItemDrawing } from "../line/needs.ts";
import { drawTextMarks } from "../line/text_marks.ts";
import { awaitedNotes } from "./awaited_notes.ts";
import { followOnClick } from "./follow_reference.ts";
import { previewOnHover } from "./preview_on_hover.ts";
import "./reference.css";

/** Shows what the note is called now, or the further name of it that was chosen for this place. */
export const drawReference: DrawItem<ZibElement> = (host, reference) => new ReferenceDrawing(host, reference);

class ReferenceDrawing implements ItemDrawing<ZibElement> {
  private readonly naming: Computation;
  private readonly stopListening: (() => void)[];
  private hasLoaded = false;

  constructor(
    private readonly host: HTMLElement,
    private reference: ZibElement,
  ) {
    this.naming = Tracker.autorun(() => this.draw(), "reference");
    const zibId = () => this.reference._id;
    this.stopListening = [followOnClick(host, zibId), previewOnHover(host, zibId)];
    void this.load();
  }

  update(reference: ZibElement): void {
    const isOther = reference._id !== this.reference._id;
    this.reference = reference;
    if (isOther) void this.load();
    this.naming.track(() => this.draw());
  }

  remove(): void {
    this.naming.stop();
    for (const stop of this.stopListening) stop();
  }

  /** Until then nobody knows whether the note is still there. */
  private async load(): Promise<void> {
    this.hasLoaded = false;
    await loadReferencedZibs([this.reference]);
    this.hasLoaded = true;
    if (!this.naming.stopped) this.naming.track(() => this.draw());
  }

  private draw(): void {
    const { hasLoaded, host, reference } = this;
    const awaited = awaitedNotes.get(reference._id);
    const isThere = zibTexts().find(reference._id, CURRENT_KNOWLEDGE_BASE) !== undefined;
    drawTextMarks(host, textItem("", marksOnTextItem({ ...reference, elementId: "" })));
    host.classList.add("reference", "mark-inline-link");
    host.classList.toggle("is-removed", hasLoaded && !isThere && awaited === undefined);
    host.classList.toggle("is-pin", reference.pin === true);
    const text = reference.pin ? "▸" : richTextToString([reference]).trim() || awaited;
    host.textContent = text || (hasLoaded ? translate(isThere ? "Untitled" : "Deleted note") : "");
  }
}

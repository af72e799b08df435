/*
 * Draws a reference within a line as the name its note has at the moment. One tracked computation,
 * naming, runs draw, so the reactive values read there bring about the next drawing; update and
 * the end of a load run it again by hand. Loading begins in the constructor, and once more when
 * the reference comes to mean another note. Until it has ended, a note that can't be found stays
 * without words instead of being called deleted. From what is known, draw then picks one of four
 * forms: a passage's page, a pin, a name with its formatting, or plain words.
 */
import { addressOfFile } from "#client/model/files/stored_files.ts";
import { textOfItem } from "#client/model/rich_text/elements.ts";
import { loadReferencedZibs, richTextToString } from "#client/model/rich_text/plain_text.ts";
import { shownText, zibTexts } from "#client/model/rich_text/zib_texts.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { type RichText, RichTextElementKind, RichTextMark, type ZibElement } from "#client/records/rich_text.ts";
import { type Computation, Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { drawFormula } from "../formulas/draw_formula.ts";
import { marksOnTextItem, textItem } from "../line/items/items.ts";
import type { DrawItem, ItemDrawing } from "../line/needs.ts";
import { drawTextMarks } from "../line/view/text_marks.ts";
import { awaitedNotes } from "./awaited_notes.ts";
import { followOnClick } from "./follow_reference.ts";
import { isHighlightedZib } from "./highlighted_references.ts";
import { passages } from "./needs.ts";
import { findReferencedZib, ownerOfReferenced } from "./open_note.ts";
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
    // A function and not the id itself: update may exchange the reference, and the listeners,
    // which are attached once, must then lead to the new note.
    const zibId = () => this.reference._id;
    this.stopListening = [followOnClick(host, zibId), previewOnHover(host, zibId)];
    void this.load();
  }

  update(reference: ZibElement): void {
    // Has to be compared before the field is overwritten in the next line.
    const isOther = reference._id !== this.reference._id;
    this.reference = reference;
    // load runs up to its first await right here, so hasLoaded is already false when the drawing
    // below begins, and the new note isn't shown as deleted.
    if (isOther) void this.load();
    this.naming.track(() => this.draw());
  }

  /**
   * Ends both what redraws the element and what listens on it; without the first, a change of the
   * name would go on drawing into an element that is no longer used.
   */
  remove(): void {
    this.naming.stop();
    for (const stop of this.stopListening) stop();
  }

  /** Until then nobody knows whether the note is still there. */
  private async load(): Promise<void> {
    this.hasLoaded = false;
    await loadReferencedZibs([this.reference], ownerOfReferenced(this.reference._id));
    this.hasLoaded = true;
    // The drawing may have been removed during the wait. Tracking again would then bring a stopped
    // computation back to work.
    if (!this.naming.stopped) this.naming.track(() => this.draw());
  }

  private draw(): void {
    const { hasLoaded, host, reference } = this;
    const awaited = awaitedNotes.get(reference._id);
    const knowledgeBaseId = ownerOfReferenced(reference._id);
    const zib = zibTexts().find(reference._id, knowledgeBaseId);
    // Read without tracking, so a change of this powerup alone doesn't redraw the reference.
    const isFile =
      zib && Tracker.nonreactive(() => findReferencedZib(reference._id)?.hasPowerup(BuiltInPowerupCode.UploadedFile));
    // A passage matters for pins alone; an ordinary reference to the same note shows its name.
    const note = reference.pin ? findReferencedZib(reference._id) : undefined;
    const passage = note && passages().pinOf(note);
    drawTextMarks(host, textItem("", marksOnTextItem({ ...reference, elementId: "" })));
    host.classList.add("reference", "mark-inline-link");
    host.dataset.names = reference._id;
    // Three things must come together: loading has ended, no note was found, and nobody is still
    // finding or making it.
    host.classList.toggle("is-removed", hasLoaded && !zib && awaited === undefined);
    host.classList.toggle("is-file", isFile === true);
    host.classList.toggle("is-pin", reference.pin === true && !isFile && !passage);
    host.classList.toggle("is-passage", passage !== undefined);
    host.classList.toggle("is-highlighted", isHighlightedZib(reference._id));
    // The note's own text comes first, then the words kept for an awaited note. If both are empty,
    // the fallback depends on loading: before it ends the name is empty, afterwards it is
    // "Untitled" for a note that is there and "Deleted note" for one that isn't.
    const words = richTextToString([reference], { knowledgeBaseId }).trim() || awaited;
    const withoutWords = isFile ? "Untitled file" : zib ? "Untitled" : "Deleted note";
    const name = words || (hasLoaded ? translate(withoutWords) : "");
    const text = shownText(zib, reference.aliasId);
    // A pin doesn't show the name in the line, so the tooltip carries it.
    host.title = reference.pin ? name : "";
    if (passage) {
      host.dataset.highlight = passage.colour;
      drawName(host, passage.page ?? translate("Source"));
    } else if (reference.pin && !isFile) drawPin(host, name);
    else if (text && !isFile && !text.every((item) => typeof item === "string"))
      drawRichName(host, text, reference._id, knowledgeBaseId);
    else drawName(host, name);
  }
}

/** A click that has begun on the words is lost when they are replaced, and the find bar marks them. */
function drawName(host: HTMLElement, name: string): void {
  if (host.textContent !== name || host.firstElementChild) host.textContent = name;
}

/** A footnote shows its label, everything else a pin. */
function drawPin(host: HTMLElement, name: string): void {
  // A name such as "[^3]: See the appendix" gives the label "3". Labels of more than 12 characters
  // don't match, and such a note gets a pin without text.
  const label = /^\[\^([^\]]{1,12})\]: /.exec(name)?.[1];
  host.classList.toggle("is-footnote", label !== undefined);
  drawName(host, label ?? "");
}

const { BOLD, INLINE_CODE, ITALIC, STRIKETHROUGH, SUBSCRIPT, SUPERSCRIPT } = RichTextMark;
/** What belongs to the name itself. Its clozes, links and colours belong to its own line. */
const marksOfNames = [BOLD, INLINE_CODE, ITALIC, STRIKETHROUGH, SUBSCRIPT, SUPERSCRIPT];

/** With its formulas and images. A reference within it is only words, and leads nowhere by itself. */
function drawRichName(host: HTMLElement, text: RichText, zibId: string, knowledgeBaseId: string): void {
  // Rebuilt from nothing at each drawing, unlike drawName, which leaves equal words in place.
  host.replaceChildren();
  for (const item of text) {
    // A hint belongs to the cloze and is no part of the name.
    if (typeof item === "object" && RichTextMark.CLOZE_HINT in item) continue;
    if (typeof item === "object" && item.i === RichTextElementKind.IMAGE) {
      host.append(
        Object.assign(new Image(), { src: addressOfFile(item.url), alt: item.title ?? "", draggable: false }),
      );
      continue;
    }
    const part = host.appendChild(document.createElement("span"));
    if (typeof item === "object" && item.i === RichTextElementKind.LATEX) {
      drawFormula(part, { i: item.i, text: richTextToString([item], { knowledgeBaseId }) });
      continue;
    }
    part.textContent = textOfItem(item) ?? richTextToString([item], { checkedZib: [zibId], knowledgeBaseId });
    // Keeps just the listed marks: an item that is bold and also a link is drawn bold, without the
    // link.
    const marks = typeof item === "string" ? [] : marksOfNames.filter((mark) => mark in item);
    drawTextMarks(part, textItem("", Object.fromEntries(marks.map((mark) => [mark, true]))));
    // The span is a piece within the reference, which is itself the item of the line, so it must
    // not carry the class of an item.
    part.classList.remove("linear-editor-item");
  }
}

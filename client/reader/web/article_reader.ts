/*
 * Lays highlights over an article that is already in the page, and turns clicks, pointer moves and
 * selections into state that the interface around it can show. Stored highlights come from an
 * index, are found again as ranges of the article and drawn as boxes measured from its corner; the
 * same boxes tell which highlight lies under the pointer. A selection goes the other way, from the
 * browser's range to a stored one that can become a highlight. Drawing runs again when the index
 * or the size of the article changes. `dispose` has to be called, because some listeners sit on
 * the document and the window.
 */
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { HighlightColorName } from "#client/records/highlight_colors.ts";
import { RemoveReason } from "#client/records/remove_reason.ts";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { translate } from "#client/runtime/translate.ts";
import { ipcOpenExternal } from "#client/runtime/window/desktop_host.ts";
import { pulseElements } from "#client/ui/controls/pulse_elements.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { decodeUri } from "#libs/shared/decode_uri.ts";
import type { HighlightIndex } from "../highlights/highlight_index.ts";
import { countNotes } from "../highlights/highlight_popup_actions.ts";
import { autoHighlightPDFs } from "../reader_settings.ts";
import { registerViewer, type SourceViewer } from "../sources/open_viewers.ts";
import type { SelectedPDFTextData } from "../text/selected_text.ts";
import type { SourceFind } from "../text/source_find.ts";
import { areaOf, mergeAdjacentSelectionRects, type Rect } from "../text/text_layout.ts";
import {
  BLOCKS,
  findRange,
  findText,
  findWithoutSigns,
  type StoredRange,
  storeRange,
  textOfRange,
  widenToDrawn,
} from "./text_ranges.ts";
import { createWebHighlight, indexWebHighlights, type WebHighlight } from "./web_highlights.ts";

export interface ArticleSelection extends SelectedPDFTextData {
  /**
   * In its stored form, so a highlight can still be made once the browser's selection is gone.
   */
  range: StoredRange;
  /** Where the bar of actions stands in the window. */
  top: number;
  left: number;
}

interface ArticleReaderOptions {
  find?: SourceFind;
  /** Of a source with several texts: the one on screen. Each has its own highlights. */
  representation?: string;
  /** Earlier versions have shown the text with its signs of Markdown. */
  hadSigns?: boolean;
  /** Somebody wants to see a highlight in another text of the source. */
  showElsewhere?(highlight: WebHighlight): void;
}

interface PlacedHighlight {
  highlight: WebHighlight;
  /** Measured from the article's corner. */
  rect: Rect;
}

/**
 * The most that is kept of the text on either side of a selection.
 */
const LETTERS_AROUND = 1000;
/**
 * This and the next two are in pixels. They keep the bar of actions inside the window.
 */
const WIDTH_OF_BAR = 485;
const HEIGHT_OF_BAR = 44;
const EDGE = 20;

/** An article on screen: what is selected in it, and its highlights. */
export class ArticleReader implements SourceViewer {
  readonly selection = new ReactiveVar<ArticleSelection | undefined>(undefined, Object.is, "selectedArticleText");
  /**
   * Its `rect` is measured in the window at the moment of the click, unlike that of
   * `PlacedHighlight`.
   */
  readonly openHighlight = new ReactiveVar<{ highlight: WebHighlight; rect: DOMRect } | undefined>(
    undefined,
    Object.is,
    "openArticleHighlight",
  );
  private readonly index: HighlightIndex<WebHighlight>;
  private readonly marks = document.createElement("div");
  private readonly notes = document.createElement("div");
  /**
   * The id of the highlight whose notes were asked for last. An answer for another one comes too
   * late and is dropped.
   */
  private pointedAt?: string;
  /** From the topmost to the lowest. */
  private rects = new Map<WebHighlight, Rect[]>();
  /** By highlight. The article stays as it is. */
  private readonly ranges = new Map<string, Range | undefined>();
  private readonly listeners = new AbortController();
  private readonly resizing: ResizeObserver;
  private readonly endings: (() => void)[];

  constructor(
    private readonly source: ZibObject,
    /** Holds the article and nothing else. */
    private readonly article: HTMLElement,
    private readonly options: ArticleReaderOptions = {},
  ) {
    this.marks.className = "article-highlights";
    this.notes.className = "article-note-count";
    this.notes.hidden = true;
    // Siblings of the article, not children: nothing drawn here becomes part of its text or of the
    // ranges found in it.
    article.before(this.marks, this.notes);
    this.index = indexWebHighlights(source);
    // Images that arrive, and another width, move the words.
    this.resizing = new ResizeObserver(() => this.draw());
    // An observer also reports when it begins to watch an element that has a size, and this makes
    // the first drawing.
    this.resizing.observe(article);
    this.endings = [this.index.changes.addListener(() => this.draw()), registerViewer(this)];
    // One signal for the listeners on the article, the document and the window, so that a single
    // `abort` ends them together.
    const { signal } = this.listeners;
    article.addEventListener("click", (event) => this.onClick(event), { signal });
    article.addEventListener("pointermove", (event) => void this.showNotesOf(this.highlightAt(event)), { signal });
    article.addEventListener("pointerleave", () => void this.showNotesOf(undefined), { signal });
    document.addEventListener("selectionchange", () => this.forgetEmptySelection(), { signal });
    // On the window, because a selection begun in the article may end with the pointer outside it.
    for (const type of ["pointerup", "keyup"]) addEventListener(type, () => this.readSelection(type), { signal });
  }

  dispose(): void {
    // Takes the marks of found words out of the sets shared with other code. The article itself
    // stays, as it belongs to whoever made the reader.
    this.find?.close();
    this.listeners.abort();
    this.resizing.disconnect();
    for (const end of this.endings) end();
    this.index.dispose();
    this.marks.remove();
    this.notes.remove();
  }

  get sourceId(): string {
    return this.source._id;
  }

  get find(): SourceFind | undefined {
    return this.options.find;
  }

  isReady(): boolean {
    return true;
  }

  hasFailed(): boolean {
    return false;
  }

  async addHighlight(selection: ArticleSelection, color?: HighlightColorName): Promise<ZibObject> {
    const { text, range } = selection;
    // Text and range were taken from the argument, so emptying the selection on screen loses
    // nothing that is needed below.
    this.clearSelection();
    return createWebHighlight(this.source, { text, range, color, representation: this.options.representation });
  }

  /** Like its making, this is a step of the notes' history. */
  async removeHighlight({ zib }: WebHighlight): Promise<void> {
    // Looks the record up anew instead of using the one in the highlight. If it is gone by now,
    // nothing happens.
    const present = await getZibCollection(zib.owner).findOneAsync(zib._id);
    await present?.remove(RemoveReason.HIGHLIGHT_POPUP, { skipLargeDeletionConfirmation: true });
  }

  clearSelection(): void {
    getSelection()?.removeAllRanges();
    // The browser tells of the change only later. Setting it here empties the state at once.
    this.selection.set(undefined);
  }

  /**
   * Takes the id of the highlight or that of its record, and waits for the index. False means that
   * nothing was scrolled to: the highlight is unknown, its passage was not found, or it belongs to
   * another text, which `showElsewhere` is then asked to show.
   */
  async scrollToHighlight(highlightId: string): Promise<boolean> {
    const highlights = await this.index.getHighlightsAsync();
    const highlight = highlights.find(({ id, zib }) => id === highlightId || zib._id === highlightId);
    if (highlight && !this.isHere(highlight)) this.options.showElsewhere?.(highlight);
    const range = highlight && this.rangeOf(highlight);
    if (!range) return false;
    // The boxes to scroll to exist only after a drawing, and the highlight may have come into the
    // index since the last one.
    this.draw();
    const elements = [...this.marks.querySelectorAll(`[data-zib-id="${highlight.zib._id}"]`)];
    elements[0]?.scrollIntoView({ block: "center" });
    pulseElements(elements);
    return true;
  }

  showWords(words: string): void {
    const element = findText(this.article, words)?.startContainer.parentElement;
    if (!element) {
      toast.info(translate("The article does not say this in these words."));
      return;
    }
    element.scrollIntoView({ block: "center" });
    pulseElements([element]);
  }

  getHeadings(): HTMLHeadingElement[] {
    return [...this.article.querySelectorAll<HTMLHeadingElement>("h1,h2,h3,h4,h5,h6")];
  }

  /**
   * Without a representation both sides are undefined, which counts as the same text.
   */
  private isHere({ representation }: WebHighlight): boolean {
    return representation === this.options.representation;
  }

  private rangeOf(highlight: WebHighlight): Range | undefined {
    if (!this.isHere(highlight)) return undefined;
    // Asks `has`, not `get`: a passage that was not found is remembered as undefined, and is not
    // searched for again at each drawing.
    if (!this.ranges.has(highlight.id)) {
      const range = findRange(this.article, highlight);
      const isOlder = !range && this.options.hadSigns;
      this.ranges.set(highlight.id, isOlder ? findWithoutSigns(this.article, highlight) : range);
    }
    return this.ranges.get(highlight.id);
  }

  /**
   * Builds the boxes anew from the ranges. As they are measured from the article's corner,
   * scrolling moves them along and needs no new drawing; a change of width does.
   */
  private draw(): void {
    const origin = this.article.getBoundingClientRect();
    const placed = this.index.getHighlights().flatMap((highlight): [WebHighlight, Rect[]][] => {
      const range = this.rangeOf(highlight);
      // The page was read anew, and has lost the passage.
      if (!range) return [];
      const rects = mergeAdjacentSelectionRects(
        [...range.getClientRects()].map(({ left, top, width, height }) => ({
          left: left - origin.left,
          top: top - origin.top,
          width,
          height,
        })),
      );
      return [[highlight, rects]];
    });
    // The smallest area first. If a highlight of one word lies within one of a whole paragraph,
    // `highlightAt` meets the word first, so it can still be clicked.
    placed.sort(([, a], [, b]) => areaOf(a) - areaOf(b));
    this.rects = new Map(placed);
    // Reversed for the page, where later elements are painted over earlier ones: the smallest ends
    // up on top, in agreement with the order in which `highlightAt` searches.
    const elements = placed.toReversed().flatMap(([highlight, rects]) =>
      rects.map(({ left, top, width, height }) => {
        const element = document.createElement("div");
        element.style.cssText = `left:${left}px;top:${top}px;width:${width}px;height:${height}px`;
        Object.assign(element.dataset, { highlight: highlight.color, zibId: highlight.zib._id });
        return element;
      }),
    );
    this.marks.replaceChildren(...elements);
  }

  /**
   * A link wins over a highlight that covers it. Otherwise the click counts only without selected
   * text, since dragging over words also ends in a click and should not open anything.
   */
  private onClick(event: MouseEvent): void {
    const link = (event.target as Element).closest("a[href]");
    if (link) this.follow(link, event);
    else if (getSelection()?.isCollapsed) this.openHighlightAt(event);
  }

  private follow(link: Element, event: MouseEvent): void {
    // Comes first, for both kinds of links: following one here would replace the application with
    // the page.
    event.preventDefault();
    const href = link.getAttribute("href")!;
    if (!href.startsWith("#")) {
      void ipcOpenExternal(href);
      return;
    }
    // The part after “#” is decoded before it is compared with ids, and escaped so that quotes or
    // backslashes in it cannot break the selector. With no such element, the click does nothing.
    const target = this.article.querySelector(`[id="${CSS.escape(decodeUri(href.slice(1)))}"]`);
    target?.scrollIntoView({ block: "center" });
    if (target) pulseElements([target]);
  }

  private openHighlightAt(event: MouseEvent): void {
    const found = this.highlightAt(event);
    if (!found) return;
    const origin = this.article.getBoundingClientRect();
    const { left, top, width, height } = found.rect;
    // From the article's corner back to the window: a box at 300 in an article whose top has been
    // scrolled to -200 stands at 100.
    const rect = new DOMRect(left + origin.left, top + origin.top, width, height);
    this.openHighlight.set({ highlight: found.highlight, rect });
  }

  /**
   * Compares the pointer with the boxes of the last drawing, borders included. The boxes take the
   * article's present place into account, so this holds after scrolling too.
   */
  private highlightAt({ clientX, clientY }: MouseEvent): PlacedHighlight | undefined {
    const origin = this.article.getBoundingClientRect();
    const [x, y] = [clientX - origin.left, clientY - origin.top];
    for (const [highlight, rects] of this.rects) {
      const rect = rects.find(
        ({ left, top, width, height }) => x >= left && x <= left + width && y >= top && y <= top + height,
      );
      if (rect) return { highlight, rect };
    }
    return undefined;
  }

  /** Their number, to the right of the highlight under the pointer. */
  private async showNotesOf(found: PlacedHighlight | undefined): Promise<void> {
    // The pointer moves many times within one highlight, and the notes are counted once. It also
    // ends here if there was no highlight before and there is none now.
    if (found?.highlight.id === this.pointedAt) return;
    this.pointedAt = found?.highlight.id;
    this.notes.hidden = true;
    const count = found ? await countNotes(found.highlight.zib) : 0;
    // While the notes were counted, the pointer may have gone to another highlight. Its number
    // must not appear beside the wrong one.
    if (!found || count === 0 || this.pointedAt !== found.highlight.id) return;
    const { left, top, width } = found.rect;
    this.notes.textContent = String(count);
    this.notes.style.cssText = `left:${left + width + 4}px;top:${top}px`;
    this.notes.hidden = false;
  }

  private forgetEmptySelection(): void {
    // Compared with false so that a missing selection counts as empty too.
    if (getSelection()?.isCollapsed !== false) this.selection.set(undefined);
  }

  private readSelection(after: string): void {
    const selection = getSelection();
    const chosen =
      selection && selection.rangeCount > 0 && !selection.isCollapsed ? selection.getRangeAt(0) : undefined;
    // Both ends have to lie in the article. A selection that runs on into the title or the bars is
    // treated as none.
    const isInside =
      chosen && this.article.contains(chosen.startContainer) && this.article.contains(chosen.endContainer);
    const range = isInside ? widenToDrawn(this.article, chosen) : undefined;
    const text = range && textOfRange(range).trim();
    // Empty text, as when only spaces were selected, stops here and is never stored.
    const stored = text && storeRange(this.article, range);
    if (!stored) {
      this.selection.set(undefined);
      return;
    }
    const { left, width, top, bottom } = range.getBoundingClientRect();
    // Below a selection that begins in the upper half of the window, above one that begins lower.
    // In a window 800 high, a selection from 500 to 540 puts the bar at 500 - 44 = 456. The limits
    // below then keep it 20 from the edges; in a window too small for both, the left and upper
    // edge win.
    const topOfBar = top < innerHeight / 2 ? bottom : top - HEIGHT_OF_BAR;
    const found: ArticleSelection = {
      text,
      ...this.textAround(range),
      range: stored,
      left: Math.max(EDGE, Math.min(left + width / 3, innerWidth - WIDTH_OF_BAR - EDGE)),
      top: Math.max(EDGE, Math.min(topOfBar, innerHeight - HEIGHT_OF_BAR - EDGE)),
    };
    // What a key has selected may be the whole article. It also stays selected while somebody presses a button of the bar.
    const isByPointer = after === "pointerup" && this.selection.getNonReactive()?.text !== text;
    // A pointer released over the text already selected makes no second highlight, as the
    // comparison of texts above shows.
    if (autoHighlightPDFs.getNonReactive() && isByPointer) void this.addHighlight(found);
    else this.selection.set(found);
  }

  /** In its paragraph: a heading above has no full stop that would end its sentence. */
  private textAround(range: Range): Pick<SelectedPDFTextData, "textBefore" | "textAfter"> {
    // The nearest block around a node, or the whole article if there is none inside it. Without
    // the check for `contains`, `closest` could climb out to a block that surrounds the article.
    const blockAround = (node: Node) => {
      const block = (node instanceof Element ? node : node.parentElement)?.closest(BLOCKS);
      return block && this.article.contains(block) ? block : this.article;
    };
    const before = document.createRange();
    before.setStart(blockAround(range.startContainer), 0);
    before.setEnd(range.startContainer, range.startOffset);
    const after = document.createRange();
    after.setStart(range.endContainer, range.endOffset);
    const last = blockAround(range.endContainer);
    // The offset counts child nodes, so this is the end of the block. The text before keeps its
    // last 1000 letters and the text after its first, the ones nearest to the selection.
    after.setEnd(last, last.childNodes.length);
    return {
      textBefore: textOfRange(before).slice(-LETTERS_AROUND),
      textAfter: textOfRange(after).slice(0, LETTERS_AROUND),
    };
  }
}

import { findMatches } from "#client/editor/line/find_matches.ts";
import { partedWords, withoutParts } from "#client/runtime/values/texts.ts";
import { PromiseMap } from "#client/runtime/waiting/promise_map.ts";
import { waitOneTick } from "#client/runtime/waiting/sleep.ts";
import type { OpenedPdf } from "../canvas/opened_pdf.ts";
import { SourceFind } from "./source_find.ts";
import type { TextRange } from "./text_layout.ts";
import type { PdfTextSelectionMode } from "./text_selection_mode.ts";

interface PdfMatch extends TextRange {
  pageNumber: number;
}

/** Reading them one by one, the worker would wait for this thread after each. */
const PAGES_AT_ONCE = 8;
/** In pixels, of what lies over the pages above and below. */
const BARS_HEIGHT = 72;

/** Also of words that are parted at the end of a line. */
export function placesOf(sought: string, text: string): TextRange[] {
  const whole = findMatches(text, sought).map(({ from, to }) => ({ start: from, end: to }));
  const parts = partedWords(text);
  let removed = 0;
  const joints = parts.map(({ from, to }) => {
    const at = from - removed;
    removed += to - from;
    return { at, removed };
  });
  const removedBefore = (isBefore: (at: number) => boolean) => joints.findLast(({ at }) => isBefore(at))?.removed ?? 0;
  const parted = findMatches(withoutParts(text, parts), sought)
    .filter(({ from, to }) => joints.some(({ at }) => from < at && at < to))
    .map(({ from, to }) => ({
      start: from + removedBefore((at) => at <= from),
      end: to + removedBefore((at) => at < to),
    }));
  return [...whole, ...parted].sort((a, b) => a.start - b.start);
}

/** Finds words on the pages of a PDF, from the page in view on. */
export class PdfFind extends SourceFind<PdfMatch> {
  private readonly wordsByPage = new PromiseMap<number, string>();
  private search = new AbortController();

  constructor(
    private readonly text: PdfTextSelectionMode,
    private readonly pdf: OpenedPdf,
  ) {
    super();
  }

  override close(): void {
    this.search.abort();
    this.text.clearSelection();
    super.close();
  }

  /** Another file has taken the place of the one whose words are known. */
  forgetPages(): void {
    this.close();
    this.wordsByPage.clear();
  }

  async find(query: string): Promise<void> {
    this.search.abort();
    const { signal } = (this.search = new AbortController());
    this.text.clearSelection();
    const sought = query.trim().replace(/\s+/g, " ");
    this.state.set({ matches: [], isReading: sought !== "" });
    if (!sought) return;
    const { renderer } = this.pdf;
    const count = renderer.getPageCount();
    const first = renderer.getCurrentVisiblePDFPageNumberOneIndexed() ?? 1;
    const shown = renderer.getPDFPageNumberToWorkspaceRect();
    const all = Array.from({ length: count }, (_, i) => ((first - 1 + i) % count) + 1);
    const pages = all.filter((page) => shown.has(page));
    while (pages.length > 0) {
      const found = await Promise.all(pages.splice(0, PAGES_AT_ONCE).map((page) => this.findOnPage(page, sought)));
      // Pages whose words are known answer at once, and the next letter would have to wait for all of them.
      await waitOneTick();
      if (signal.aborted) return;
      this.add(found.flat());
    }
    this.state.set({ ...this.state.getNonReactive(), isReading: false });
  }

  protected show(match: PdfMatch): void {
    void this.text.markWords(match.pageNumber, match).then((place) => {
      if (!place || this.state.getNonReactive().current !== match) return;
      const { left: x, top, width, height } = place;
      const { zoomModule } = this.pdf.canvas;
      const room = BARS_HEIGHT / zoomModule.zoomLevel;
      zoomModule.adjustViewportToContainWorkspaceRect({ x, y: top - room, width, height: height + 2 * room });
    });
  }

  private async findOnPage(pageNumber: number, sought: string): Promise<PdfMatch[]> {
    const words = this.wordsByPage.getOrAsk(pageNumber, () => this.text.wordsOf(pageNumber));
    return placesOf(sought, await words.catch(() => "")).map((range) => ({ pageNumber, ...range }));
  }

  private add(found: readonly PdfMatch[]): void {
    if (found.length === 0) return;
    const { matches, ...state } = this.state.getNonReactive();
    this.state.set({ ...state, matches: [...matches, ...found].sort((a, b) => a.pageNumber - b.pageNumber) });
    if (!state.current) this.choose(found[0]!);
  }
}

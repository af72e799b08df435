import { findMatches } from "#client/editor/line/find_matches.ts";
import type { OpenedPdf } from "../canvas/opened_pdf.ts";
import { SourceFind } from "./source_find.ts";
import type { TextRange } from "./text_layout.ts";
import type { PdfTextSelectionMode } from "./text_selection_mode.ts";

interface PdfMatch extends TextRange {
  pageNumber: number;
}

/** In pixels, of what lies over the pages above and below. */
const BARS_HEIGHT = 72;

/** Finds words on the pages of a PDF, from the page in view on. */
export class PdfFind extends SourceFind<PdfMatch> {
  private readonly wordsByPage = new Map<number, string>();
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
    // It may be another file when it opens again.
    this.wordsByPage.clear();
    super.close();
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
    for (let i = 0; i < count; i++) {
      const pageNumber = ((first - 1 + i) % count) + 1;
      const words = this.wordsByPage.get(pageNumber) ?? (await this.text.wordsOf(pageNumber).catch(() => ""));
      if (signal.aborted) return;
      this.wordsByPage.set(pageNumber, words);
      const found = findMatches(words, sought).map(({ from, to }) => ({ pageNumber, start: from, end: to }));
      if (found.length > 0) this.add(found);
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

  private add(found: readonly PdfMatch[]): void {
    const { matches, ...state } = this.state.getNonReactive();
    const before = matches.filter(({ pageNumber }) => pageNumber < found[0]!.pageNumber);
    this.state.set({ ...state, matches: [...before, ...found, ...matches.slice(before.length)] });
    if (!state.current) this.choose(found[0]!);
  }
}

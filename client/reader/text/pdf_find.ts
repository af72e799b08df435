import { findMatches } from "#client/editor/line/find_matches.ts";
import { ReactiveVar } from "#client/runtime/reactive_var.ts";
import type { OpenedPdf } from "../canvas/opened_pdf.ts";
import type { TextRange } from "./text_layout.ts";
import type { PdfTextSelectionMode } from "./text_selection_mode.ts";

interface PdfMatch extends TextRange {
  pageNumber: number;
}

export interface PdfFindState {
  /** In the order of the pages, as far as they are read. */
  matches: readonly PdfMatch[];
  current?: PdfMatch;
  isReading: boolean;
}

/** In pixels, of what lies over the pages above and below. */
const BARS_HEIGHT = 72;

const nothingFound: PdfFindState = { matches: [], isReading: false };

/** Finds words on the pages of a PDF, from the page in view on. */
export class PdfFind {
  /** How often it was asked for since it opened: each time the field takes the caret. */
  readonly requests = new ReactiveVar(0, undefined, "PdfFind.requests");
  readonly state = new ReactiveVar<PdfFindState>(nothingFound, Object.is, "PdfFind.state");
  private readonly wordsByPage = new Map<number, string>();
  private search = new AbortController();

  constructor(
    private readonly text: PdfTextSelectionMode,
    private readonly pdf: OpenedPdf,
  ) {}

  open(): void {
    this.requests.set(this.requests.getNonReactive() + 1);
  }

  close(): void {
    this.search.abort();
    this.text.clearSelection();
    // It may be another file when it opens again.
    this.wordsByPage.clear();
    this.state.set(nothingFound);
    this.requests.set(0);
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

  /** Behind the last one comes the first. */
  step(by: 1 | -1): void {
    const { matches, current } = this.state.getNonReactive();
    if (current) this.show(matches.at((matches.indexOf(current) + by) % matches.length)!);
  }

  private add(found: readonly PdfMatch[]): void {
    const { matches, current, isReading } = this.state.getNonReactive();
    const before = matches.filter(({ pageNumber }) => pageNumber < found[0].pageNumber);
    this.state.set({ matches: [...before, ...found, ...matches.slice(before.length)], current, isReading });
    if (!current) this.show(found[0]);
  }

  private show(match: PdfMatch): void {
    this.state.set({ ...this.state.getNonReactive(), current: match });
    void this.text.markWords(match.pageNumber, match).then((place) => {
      if (!place || this.state.getNonReactive().current !== match) return;
      const { left: x, top, width, height } = place;
      const { zoomModule } = this.pdf.canvas;
      const room = BARS_HEIGHT / zoomModule.zoomLevel;
      zoomModule.adjustViewportToContainWorkspaceRect({ x, y: top - room, width, height: height + 2 * room });
    });
  }
}

import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { EventHub } from "#client/runtime/event_hub.ts";
import { highlightZibsOf, pdfIdOfHighlight } from "./highlight_zibs.ts";
import { type PdfHighlight, readPdfHighlight, rectsOfHighlight } from "./pdf_highlight.ts";

/** The highlights of an open PDF, kept up with what this window and others write. */
export class HighlightIndex {
  readonly changes = new EventHub("HighlightIndex.changes");
  private readonly highlights = new Map<string, PdfHighlight>();
  private byPage?: Map<number, PdfHighlight[]>;
  private readonly changed = new Set<string>();
  private readonly stopListening: () => void;
  private readonly loading: Promise<void>;
  private isDisposed = false;

  constructor(private readonly pdfZib: ZibObject) {
    const { ReactiveStore } = getZibCollection(pdfZib.owner);
    this.stopListening = ReactiveStore.changes.addListener(({ _id }) => this.lookAgainAt(_id));
    this.loading = this.load();
  }

  dispose(): void {
    this.isDisposed = true;
    this.stopListening();
  }

  /** Those known so far. Before `getHighlightsAsync` has answered, one that is missing may only not be loaded yet. */
  getHighlights(): PdfHighlight[] {
    return [...this.highlights.values()];
  }

  async getHighlightsAsync(): Promise<PdfHighlight[]> {
    await this.loading;
    return this.getHighlights();
  }

  ofZib(zibId: string): PdfHighlight | undefined {
    return this.highlights.get(zibId);
  }

  onPage(pageNumber: number): readonly PdfHighlight[] {
    this.byPage ??= groupByPage(this.highlights.values());
    return this.byPage.get(pageNumber) ?? [];
  }

  private async load(): Promise<void> {
    for (const zib of await highlightZibsOf(this.pdfZib)) this.read(zib);
    this.tell();
  }

  /** Each note that is written anywhere comes by here, so the first look is a short one. */
  private lookAgainAt(zibId: string): void {
    if (!this.highlights.has(zibId)) {
      const zib = getZibCollection(this.pdfZib.owner).findOne(zibId, { reactive: false });
      if (!zib?.hasPowerup(BuiltInPowerupCode.PDFHighlight)) return;
    }
    this.changed.add(zibId);
    if (this.changed.size > 1) return;
    queueMicrotask(() => {
      const collection = getZibCollection(this.pdfZib.owner);
      for (const id of this.changed) {
        const zib = collection.findOne(id, { reactive: false });
        if (zib) this.read(zib);
        else this.highlights.delete(id);
      }
      this.changed.clear();
      this.tell();
    });
  }

  private read(zib: ZibObject): void {
    const highlight = pdfIdOfHighlight(zib) === this.pdfZib._id ? readPdfHighlight(zib) : undefined;
    if (highlight) this.highlights.set(zib._id, highlight);
    else this.highlights.delete(zib._id);
  }

  private tell(): void {
    this.byPage = undefined;
    if (!this.isDisposed) this.changes.dispatchEvent();
  }
}

function groupByPage(highlights: Iterable<PdfHighlight>): Map<number, PdfHighlight[]> {
  const byPage = new Map<number, PdfHighlight[]>();
  for (const highlight of highlights) {
    for (const pageNumber of new Set(rectsOfHighlight(highlight).map((rect) => rect.pageNumber!))) {
      const onPage = byPage.get(pageNumber);
      if (onPage) onPage.push(highlight);
      else byPage.set(pageNumber, [highlight]);
    }
  }
  return byPage;
}

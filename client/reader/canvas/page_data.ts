/*
 * Answers which text boxes, texts and links stand on given pages, and remembers the answers by
 * page number. What is remembered are promises, entered as soon as a request is made, so that
 * callers who overlap share one request. Texts are made from the text boxes and so fill that cache
 * on their way, while links are asked for page by page. Boxes go to the worker in batches, one
 * after the other.
 */
import { PromiseMap } from "#client/runtime/waiting/promise_map.ts";
import type { LinkAnnotation, PageTextBoxes, SelectableTextBox, TextBox } from "../engine/pdf_types.ts";
import { textOfBoxes } from "../raster/pdf_text.ts";

const TEXT_BOXES_WORKER_BATCH_PAGE_COUNT = 20;

/** What the worker is asked for. */
export interface PageDataSource {
  getTextBoxesOnPage(pageNumbers: readonly number[], options: { cacheResults: boolean }): Promise<PageTextBoxes[]>;
  getSelectableTextBoxesOnPage(
    pageNumbers: readonly number[],
    options: { cacheResults: boolean },
  ): Promise<PageTextBoxes<SelectableTextBox>[]>;
  getLinkAnnotationsOnPage(pageNumber: number): Promise<LinkAnnotation[]>;
}

/** What stands on the pages of one PDF. Each page is asked for once, whoever wants it; a failure is not kept. */
export class PageData {
  /**
   * `getSource` is read only when a request runs, so these fields don't depend on the constructor
   * having set it before them.
   */
  readonly textBoxes = new BoxesByPage<TextBox>("text boxes", async (pageNumbers, options) =>
    (await this.getSource()).getTextBoxesOnPage(pageNumbers, options),
  );
  readonly selectableTextBoxes = new BoxesByPage<SelectableTextBox>(
    "selectable text boxes",
    async (pageNumbers, options) => (await this.getSource()).getSelectableTextBoxesOnPage(pageNumbers, options),
  );
  private readonly texts = new PromiseMap<number, string>();
  private readonly links = new PromiseMap<number, LinkAnnotation[]>();

  /** Resolves when the document is known. */
  constructor(private readonly getSource: () => Promise<PageDataSource>) {}

  getPageTextsOnPages(pageNumbers: readonly number[]): Promise<string[]> {
    // Without repeats, the place of a page in `missing` is also its place in the answer, which
    // `pages[i]` below relies on: for [3, 1, 3] that is [3, 1].
    const missing = [...new Set(pageNumbers)].filter((pageNumber) => !this.texts.has(pageNumber));
    const boxes = missing.length > 0 ? this.textBoxes.get(missing) : Promise.resolve([]);
    for (const [i, pageNumber] of missing.entries()) {
      const text = boxes.then((pages) => textOfBoxes(pages[i]!));
      this.texts.set(pageNumber, text);
    }
    return Promise.all(pageNumbers.map((pageNumber) => this.texts.get(pageNumber)!));
  }

  getLinkAnnotationsOnPage(pageNumber: number): Promise<LinkAnnotation[]> {
    return this.links.getOrAsk(pageNumber, async () => (await this.getSource()).getLinkAnnotationsOnPage(pageNumber));
  }

  clear(): void {
    for (const cache of [this.textBoxes, this.selectableTextBoxes, this.texts, this.links]) cache.clear();
  }
}

class BoxesByPage<Box extends TextBox> {
  private readonly boxes = new PromiseMap<number, Box[]>();

  constructor(
    private readonly name: string,
    private readonly ask: (
      pageNumbers: readonly number[],
      options: { cacheResults: boolean },
    ) => Promise<PageTextBoxes<Box>[]>,
  ) {}

  /** One list for each page asked for, repeats included. */
  get(pageNumbers: readonly number[], { cacheResults = true } = {}): Promise<Box[][]> {
    // Also with `cacheResults` off, what is already known is used and not asked for again.
    const missing = [...new Set(pageNumbers)].filter((pageNumber) => !this.boxes.has(pageNumber));
    // Holds the promises of this call: with `cacheResults` off they are in no other place, and the
    // answer is put together from here first.
    const asked = new Map<number, Promise<Box[]>>();
    // One batch after the other: what the user looks at meanwhile comes in between.
    let before: Promise<unknown> = Promise.resolve();
    for (let i = 0; i < missing.length; i += TEXT_BOXES_WORKER_BATCH_PAGE_COUNT) {
      const batch = missing.slice(i, i + TEXT_BOXES_WORKER_BATCH_PAGE_COUNT);
      // When a batch fails, those behind it fail with the same error and are not sent.
      const answer = before.then(() => this.ask(batch, { cacheResults }));
      before = answer;
      for (const pageNumber of batch) {
        const boxes = answer.then((pages) => {
          // Found by its number, so the order in which the worker answers doesn't matter.
          const page = pages.find((found) => found.pageNumber === pageNumber);
          if (!page) throw new Error(`PDF raster worker returned no ${this.name} for page ${pageNumber}.`);
          return page.textBoxes;
        });
        asked.set(pageNumber, boxes);
        // Entered before the answer is there: a call that comes meanwhile finds the page and waits
        // for the same request.
        if (cacheResults) this.boxes.set(pageNumber, boxes);
      }
    }
    return Promise.all(pageNumbers.map((pageNumber) => asked.get(pageNumber) ?? this.boxes.get(pageNumber)!));
  }

  delete(pageNumber: number): void {
    this.boxes.delete(pageNumber);
  }

  clear(): void {
    this.boxes.clear();
  }
}

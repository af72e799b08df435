import { findFigureForPage } from "#client/ai_agent/tools/pdf_figures.ts";
import { uploadPipelineImage } from "#client/ai_calls/runs/pipeline_images.ts";
import { addPersistedLog } from "#client/diagnostics/persisted_logs.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { failures } from "#client/runtime/needs.ts";
import { translate } from "#client/runtime/translate.ts";
import { toDataUrl } from "#client/runtime/values/data_url.ts";
import { PromiseMap } from "#client/runtime/waiting/promise_map.ts";
import { orAfter } from "#client/runtime/waiting/sleep.ts";
import { someAtOnce } from "#client/runtime/waiting/some_at_once.ts";
import { isDarkMode } from "#client/ui/theme/dark_mode.ts";
import { type PagePictures, type PageWords, pagePictures } from "../../needs.ts";
import { LESSON_PIPELINE } from "../run/lesson_run.ts";
import { figureCaptionOn, linesOfWords, type PageRect } from "./page_items.ts";

const QUALITY = 0.85;
const AT_ONCE = 4;
/** More would take minutes to send. */
const MOST_PAGES = 40;
const MOST_FIGURE_PAGES = 16;
const LONGEST_CAPTION = 1999;
const TIME_LIMIT_MS = 60_000;
/** Wide enough to read what is printed small. A part of a page has its own size from "large". */
const sizes = { thumbnail: [480, 600], page: [1520, 2000], large: [2400, 3200] } as const;

/** A page as the backend has it. */
export interface SentPage {
  pageNumber: number;
  imageId: string;
}

/**
 * The pages of a lesson's source as pictures. The file opens with the first of them and stays open until the lesson closes; a picture
 * that could not be drawn is tried again the next time. Sources without pages have none.
 */
export class LessonPdfPages {
  private opening?: Promise<PagePictures | undefined>;
  private readonly pictures = new PromiseMap<string, string | undefined>();
  private isClosed = false;

  constructor(private readonly source: ZibObject) {}

  /** As an address. Nothing for a page that the source doesn't have. Small ones have the colours in which the source is read. */
  pictureOf(page: number, size: keyof typeof sizes): Promise<string | undefined> {
    const isThemed = size === "thumbnail";
    const key = isThemed && isDarkMode() ? `${size}:${page}:dark` : `${size}:${page}`;
    return this.pictures.getOrAsk(key, () => this.draw(page, size, isThemed));
  }

  /** Part of a page, in the colours of the file. */
  figure(page: number, crop: PageRect): Promise<string | undefined> {
    return this.pictures.getOrAsk(JSON.stringify([page, crop]), async () => {
      const whole = await this.pictureOf(page, "large");
      return whole && (await cut(whole, crop));
    });
  }

  async wordsOn(page: number): Promise<PageWords[]> {
    return (await (await this.open())?.wordsOn(page)) ?? [];
  }

  /** Pages with a drawing that has a name, by which a lesson can speak of it. */
  async figurePages(pageNumbers: readonly number[]): Promise<{ page: number; figure: string }[]> {
    const found: { page: number; figure: string }[] = [];
    try {
      for (const page of pageNumbers) {
        if (found.length === MOST_FIGURE_PAGES) break;
        const caption = figureCaptionOn(linesOfWords(await this.wordsOn(page)));
        if (caption) found.push({ page, figure: caption.slice(0, LONGEST_CAPTION) });
      }
    } catch (error) {
      failures().report(error, "PDF figure pages failed");
    }
    return found;
  }

  /** The page whose drawing has this name, as `figurePages` tells it. */
  async pictureNamed(name: string, pageNumbers: readonly number[]): Promise<string | undefined> {
    const found = findFigureForPage(await this.figurePages(pageNumbers), name);
    return found && this.pictureOf(found.page, "page");
  }

  /** Sends the pages to the backend, and answers the names by which a run has them. */
  async upload(pageNumbers: readonly number[], signal: AbortSignal, pipeline = LESSON_PIPELINE): Promise<SentPage[]> {
    const sent = await someAtOnce(AT_ONCE, pageNumbers.slice(0, MOST_PAGES), async (pageNumber) => {
      // The outline tells the run what the page says.
      const address = await this.pictureOf(pageNumber, "page").catch(() => undefined);
      const imageId = address && (await uploadPipelineImage(pipeline, address, [this.source], pageNumber, signal));
      signal.throwIfAborted();
      return imageId ? [{ pageNumber, imageId }] : [];
    });
    return sent.flat();
  }

  close(): void {
    this.isClosed = true;
    // Also a file that is only opening.
    void this.opening?.then(
      (pages) => pages?.close(),
      () => {},
    );
  }

  private async draw(page: number, size: keyof typeof sizes, isThemed: boolean): Promise<string | undefined> {
    const pages = await this.open();
    const [width, height] = sizes[size];
    const startedAt = performance.now();
    let timedOut = false;
    try {
      const picture = pages?.pictureOf(page, width, height, QUALITY, { isThemed });
      return await orAfter(TIME_LIMIT_MS, picture, () => {
        timedOut = true;
        throw new Error(translate("Could not render PDF page {{page, number}} in time.", { page }));
      });
    } catch (error) {
      // What was on its way when the lesson closed is no failure.
      if (!this.isClosed) {
        const facts = { page, timedOut, width, height, elapsedMs: Math.round(performance.now() - startedAt) };
        addPersistedLog("interactive_learn", "Lesson PDF page render failed", facts);
        failures().report(error, "PDF page render failed");
      }
      throw error;
    }
  }

  private async open(): Promise<PagePictures | undefined> {
    if (this.isClosed) throw new DOMException(translate("The lesson PDF has been closed."), "AbortError");
    this.opening ??= pagePictures()
      .open(this.source)
      .catch((error) => {
        this.opening = undefined;
        throw error;
      });
    return this.opening;
  }
}

async function cut(address: string, [left, top, width, height]: PageRect): Promise<string> {
  const page = await createImageBitmap(await (await fetch(address)).blob());
  try {
    const [w, h] = [width * page.width, height * page.height].map((side) => Math.max(1, Math.round(side)));
    const canvas = new OffscreenCanvas(w!, h!);
    canvas.getContext("2d")!.drawImage(page, left * page.width, top * page.height, w!, h!, 0, 0, w!, h!);
    return await toDataUrl(await canvas.convertToBlob({ type: "image/jpeg", quality: QUALITY }));
  } finally {
    page.close();
  }
}

import { uploadPipelineImage } from "#client/ai_calls/runs/pipeline_images.ts";
import { type PagePictures, pagePictures } from "#client/learning/summary/needs.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { failures } from "#client/runtime/needs.ts";
import { translate } from "#client/runtime/translate.ts";
import { LESSON_PIPELINE } from "../run/lesson_run.ts";

const QUALITY = 0.85;
const AT_ONCE = 4;
/** More would take minutes to send. */
const MOST_PAGES = 40;
/** Wide enough to read what is printed small. */
const sizes = { thumbnail: [480, 600], page: [1520, 2000] } as const;

/**
 * The pages of a lesson's source as pictures. The file opens with the first of them and stays open until the lesson closes; a picture
 * that could not be drawn is tried again the next time. Sources without pages have none.
 */
export class LessonPdfPages {
  private opening?: Promise<PagePictures | undefined>;
  private readonly pictures = new Map<string, Promise<string | undefined>>();
  private isClosed = false;

  constructor(private readonly source: ZibObject) {}

  /** As an address. Nothing for a page that the source doesn't have. */
  pictureOf(page: number, size: keyof typeof sizes): Promise<string | undefined> {
    const key = `${size}:${page}`;
    let picture = this.pictures.get(key);
    if (!picture) {
      picture = this.draw(page, size).catch((error) => {
        this.pictures.delete(key);
        throw error;
      });
      this.pictures.set(key, picture);
    }
    return picture;
  }

  /** Sends the pages to the backend, and answers the names by which a run has them. */
  async upload(
    pageNumbers: readonly number[],
    signal: AbortSignal,
  ): Promise<{ pageNumber: number; imageId: string }[]> {
    const sent: { pageNumber: number; imageId: string }[] = [];
    const wanted = pageNumbers.slice(0, MOST_PAGES);
    for (let from = 0; from < wanted.length; from += AT_ONCE) {
      const group = await Promise.all(
        wanted.slice(from, from + AT_ONCE).map(async (pageNumber) => {
          const address = await this.pictureOf(pageNumber, "page").catch((error) => {
            // The outline tells the run what the page says.
            failures().report(error, "PDF page render failed");
          });
          const imageId = address && (await uploadPipelineImage(LESSON_PIPELINE, address, pageNumber, signal));
          return imageId ? [{ pageNumber, imageId }] : [];
        }),
      );
      signal.throwIfAborted();
      sent.push(...group.flat());
    }
    return sent;
  }

  close(): void {
    this.isClosed = true;
    // Also a file that is only opening.
    void this.opening?.then(
      (pages) => pages?.close(),
      () => {},
    );
  }

  private async draw(page: number, size: keyof typeof sizes): Promise<string | undefined> {
    const pages = await this.open();
    const [width, height] = sizes[size];
    return pages?.pictureOf(page, width, height, QUALITY);
  }

  private open(): Promise<PagePictures | undefined> {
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

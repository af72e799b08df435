/*
 * Brings together what a lesson on screen needs (its source, storage, run and page pictures) and
 * closes it all in one go. A lesson joins the module's set of opened ones when its run has opened,
 * and leaves it on closing; reports are made from that set. The settings live in the storage of
 * the lesson as JSON, where planning merges new ones into the old.
 */
import { z } from "zod";
import { parseIfJson } from "#libs/shared/http_request.ts";
import { LessonReviewAnswers } from "../review/review_answers.ts";
import { InteractiveLearnLessonRun } from "../run/lesson_run.ts";
import { type LessonSettings, type LessonSource, loadLessonSource } from "../run/lesson_source.ts";
import { InteractiveLearnLessonStorage } from "../saved/lesson_storage.ts";
import { getLessonKey } from "./lesson_key.ts";
import { LessonPdfPages } from "./lesson_pdf_pages.ts";

const SETTINGS = "set-up";
const Settings = z.object({
  simpleEnglish: z.boolean(),
  skippedLines: z.array(z.string()),
  isChosen: z.boolean().optional(),
});
const noSettings: LessonSettings = { simpleEnglish: false, skippedLines: [] };

const opened = new Set<OpenedLesson>();

/** For reports, without a word of what is taught. */
export const describeOpenedLessons = () =>
  [...opened].map(({ run, source }) => {
    const { isBeingReplaced, stage, status } = run.state.getNonReactive();
    return { source: source.zib._id, section: source.section.sectionId, status, stage, isBeingReplaced };
  });

/** A lesson while it is on screen. */
export class OpenedLesson {
  readonly reviews: LessonReviewAnswers;

  /**
   * Private because opening has to wait for several things; `open` is the way in.
   */
  private constructor(
    readonly source: LessonSource,
    readonly storage: InteractiveLearnLessonStorage,
    readonly run: InteractiveLearnLessonRun,
    readonly pages: LessonPdfPages,
    readonly lessonKey: string,
  ) {
    this.reviews = new LessonReviewAnswers(source);
    opened.add(this);
  }

  static async open(
    knowledgeBaseId: string,
    zibId: string,
    sectionId: string,
    options?: { fillsGaps?: boolean },
  ): Promise<OpenedLesson> {
    const source = await loadLessonSource(knowledgeBaseId, zibId, sectionId, options);
    const storage = await InteractiveLearnLessonStorage.open(source.zib, sectionId);
    const lessonKey = getLessonKey({ knowledgeBaseId, zibId, sectionId });
    const pages = new LessonPdfPages(source.zib);
    const upload = async (signal: AbortSignal) => {
      const { pageNumbers = [] } = source.section;
      // Both go side by side. The search for figures reports its own errors and answers what it
      // has found so far, so it doesn't stop the upload.
      const [pdfPages, figures] = await Promise.all([
        pages.upload(pageNumbers, signal),
        pages.figurePages(pageNumbers),
      ]);
      // A figure needs the image of its page, so one whose page wasn't sent is dropped. With pages
      // 3 and 5 sent and figures on 4 and 5, only that on 5 remains.
      const figurePages = figures.flatMap(({ page, figure }) => {
        const sent = pdfPages.find(({ pageNumber }) => pageNumber === page);
        return sent ? [{ page, figure, imageId: sent.imageId }] : [];
      });
      const hasFigure = new Set(figurePages.map(({ page }) => page));
      return { pdfPages, figurePages, occlusionPages: pdfPages.filter(({ pageNumber }) => hasFigure.has(pageNumber)) };
    };
    const run = new InteractiveLearnLessonRun({ source, storage, settings: readSettings(storage), lessonKey, upload });
    // Comes before the constructor, so that a lesson whose run fails to open is never listed as
    // opened.
    await run.open();
    return new OpenedLesson(source, storage, run, pages, lessonKey);
  }

  get settings(): LessonSettings {
    return readSettings(this.storage);
  }

  generate(settings: LessonSettings): void {
    // Saved before the run starts, so the choices are there the next time even if the run fails.
    planLesson(this.storage, settings);
    void this.run.generate(settings);
  }

  close(): void {
    // The run is closed before the pages and the storage that it was given.
    opened.delete(this);
    this.run.close();
    this.pages.close();
    void this.storage.close();
  }
}

/** What the page suggests the next time that a lesson is to be written. */
export function planLesson(storage: InteractiveLearnLessonStorage, settings: Partial<LessonSettings>): void {
  // What isn't given keeps its saved value: planning only `skippedLines` leaves `simpleEnglish` as
  // it was.
  storage.setItem(SETTINGS, JSON.stringify({ ...readSettings(storage), ...settings }));
}

/**
 * Settings count as a whole: if one field doesn't fit, all of them fall back to the defaults.
 */
const readSettings = (storage: InteractiveLearnLessonStorage): LessonSettings =>
  Settings.safeParse(parseIfJson(storage.getItem(SETTINGS) ?? "")).data ?? noSettings;

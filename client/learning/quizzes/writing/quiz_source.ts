import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { pagePictures } from "../../needs.ts";
import type { PageText } from "../../plan/source_text/source_places.ts";
import {
  getFileTextForSourceFile,
  getUploadedPdfPageTextEntries,
  joinPages,
  readWholePdf,
} from "../../plan/source_text/source_text.ts";

/** What questions are written from. */
export interface QuizSource {
  text: string;
  /** Pages as pictures, as data. */
  imageUrls: string[];
  textOfPages?(pages: readonly number[]): string;
}

interface QuizSourceRequest {
  source: ZibObject;
  /** Nothing for the whole source. */
  pages?: readonly number[];
  /** Where the source has no text of its own. */
  outline: string;
  /** These go along as pictures too, for what only they show. */
  picturePages?: readonly number[];
}

/** All of a book would be tens of megabytes. */
const MOST_PICTURES = 20;
const PICTURE = { width: 1000, height: 1400, quality: 0.7 };

/** Nothing when there is no text at all. */
export async function readQuizSource(request: QuizSourceRequest): Promise<QuizSource | undefined> {
  const { outline, pages, picturePages = [], source } = request;
  try {
    if (source.hasPowerup(BuiltInPowerupCode.UploadedFile)) {
      const { pages: texts } = pages?.length
        ? await getUploadedPdfPageTextEntries(source, pages)
        : await readWholePdf(source);
      const imageUrls = await picturesOf(source, picturePages);
      if (texts.some(({ text }) => text) || imageUrls.length > 0) return { ...fromPages(texts), imageUrls };
    } else if (source.isLearningSourceFile()) {
      const text = await getFileTextForSourceFile(source, {
        ...{ htmlMode: "readable", includePageNumbers: true },
        pagesToInclude: pages?.length ? pages : undefined,
      });
      if (text.trim()) return { text, imageUrls: [] };
    }
  } catch (error) {
    // The outline was written from it, and says enough to ask about.
    console.warn("The source of a quiz could not be read", error);
  }
  return outline.trim() ? { text: outline, imageUrls: [] } : undefined;
}

/** For a quiz on a source that nobody has analyzed yet. */
export async function picturesOfBeginning(source: ZibObject): Promise<string[]> {
  if (!source.hasPowerup(BuiltInPowerupCode.UploadedFile)) return [];
  const { pages } = await readWholePdf(source);
  return picturesOf(
    source,
    pages.slice(0, MOST_PICTURES).map(({ page }) => page),
  );
}

/** Without them there is still the text. */
async function picturesOf(source: ZibObject, pages: readonly number[]): Promise<string[]> {
  try {
    return await drawPages(source, pages);
  } catch (error) {
    console.warn("The pages of a source could not be drawn for a quiz", error);
    return [];
  }
}

async function drawPages(source: ZibObject, pages: readonly number[]): Promise<string[]> {
  const opened = pages.length > 0 ? await pagePictures().open(source) : undefined;
  if (!opened) return [];
  try {
    const { height, quality, width } = PICTURE;
    const count = Math.min(pages.length, MOST_PICTURES);
    // From all parts of what is asked about.
    const wanted = Array.from({ length: count }, (_, n) => pages[Math.floor((n * pages.length) / count)]!);
    const pictures = await Promise.all(
      wanted.map((page) => opened.pictureOf(page, width, height, quality, { isThemed: false })),
    );
    return pictures.filter((picture) => picture !== undefined);
  } finally {
    opened.close();
  }
}

function fromPages(texts: readonly PageText[]): QuizSource {
  return {
    text: joinPages(texts, true),
    imageUrls: [],
    textOfPages: (pages) =>
      joinPages(
        texts.filter(({ page }) => pages.includes(page)),
        true,
      ),
  };
}

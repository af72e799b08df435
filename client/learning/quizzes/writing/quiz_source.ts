import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import {
  getFileTextForSourceFile,
  getUploadedPdfPageTextEntries,
  joinPages,
  type PageText,
  readWholePdf,
} from "../../source_text/source_text.ts";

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
}

/** Nothing when there is no text at all. */
export async function readQuizSource({ outline, pages, source }: QuizSourceRequest): Promise<QuizSource | undefined> {
  try {
    if (source.hasPowerup(BuiltInPowerupCode.UploadedFile)) {
      const { pages: texts } = pages?.length
        ? await getUploadedPdfPageTextEntries(source, pages)
        : await readWholePdf(source);
      if (texts.some(({ text }) => text)) return fromPages(texts);
    } else if (source.isLearningSourceFile()) {
      const text = await getFileTextForSourceFile(source, { htmlMode: "readable", includePageNumbers: true });
      if (text.trim()) return { text, imageUrls: [] };
    }
  } catch (error) {
    // The outline was written from it, and says enough to ask about.
    console.warn("The source of a quiz could not be read", error);
  }
  return outline.trim() ? { text: outline, imageUrls: [] } : undefined;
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

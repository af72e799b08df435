import { failures } from "#client/runtime/needs.ts";
import { translate } from "#client/runtime/translate.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { sourceReading } from "../../needs.ts";
import type { LessonInPlay } from "../player/lesson_in_play.tsx";

/** Leads to the page of the section that says these words, or most of them, and marks them there. */
export async function showInPdf({ pages, source }: LessonInPlay, words: string): Promise<void> {
  const { pageNumbers = [] } = source.section;
  try {
    const texts = await Promise.all(
      pageNumbers.map(async (page) => (await pages.wordsOn(page)).map(({ text }) => text).join(" ")),
    );
    await sourceReading().openAtPage(source.zib, pageNumbers[placeOfWords(words, texts)] ?? 1, words);
  } catch (error) {
    failures().report(error, "Showing words of a lesson in the PDF failed");
    toast.error(translate("Could not open the source PDF"));
  }
}

/** The text that has them as they stand, or else most of them. The first where none has any. */
export function placeOfWords(words: string, texts: readonly string[]): number {
  const sought = wordsOf(words);
  const found = texts.map((text) => {
    const own = wordsOf(text);
    const isWhole = ` ${own.join(" ")} `.includes(` ${sought.join(" ")} `);
    return isWhole ? Number.POSITIVE_INFINITY : sought.filter((word) => own.includes(word)).length;
  });
  return Math.max(0, found.indexOf(Math.max(...found)));
}

const wordsOf = (text: string): string[] => text.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? [];

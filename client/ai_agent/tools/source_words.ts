import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { firstWords, MOST_WORDS } from "../contexts/context_text.ts";
import { pdfPages, sourceWords } from "../needs.ts";

/** What a source says by itself, beside the notes on it: all pages of a PDF, an article, a transcript. Empty for notes. */
export async function wordsByPage(source: ZibObject): Promise<string> {
  // A recording may have no words yet.
  return source.isLearningSourceFile()
    ? sourceWords()
        .read(source)
        .catch(() => "")
    : "";
}

/** Nothing of it is in the text: read_handwritten_or_visual_pdf reads it. So short a line gets no number as a sentence. */
const DRAWN = "(has handwriting)";

export async function markDrawnPages(pdf: ZibObject, pages: string): Promise<string> {
  const drawn = new Set(await pdfPages().drawnPages(pdf));
  return pages.replace(/^PAGE (\d+):$/gm, (line, page) => (drawn.has(Number(page)) ? `${line}\n${DRAWN}` : line));
}

/** Pages of a PDF, under the names that results of tools give them. */
export async function readPages(pdf: ZibObject, from: number, to: number) {
  const read = await pdfPages().read(pdf, from, to);
  const { text, isCut } = firstWords(read.text, MOST_WORDS);
  // Of what was cut off, the pages are still to be read.
  const lastPage = isCut && [...text.matchAll(/^PAGE (\d+):/gm)].at(-1)?.[1];
  const endPage = lastPage ? Number(lastPage) : read.endPage;
  return {
    start_page: Math.max(1, from),
    end_page: endPage,
    total_pages: read.pageCount,
    pdf_text: await markDrawnPages(pdf, text),
    ...((isCut || read.isCut) && { guidance: `The text was cut on page ${endPage}. Read on from there.` }),
  };
}

/*
 * Finds the page of a sentence, first by a plain search on the calling thread and, if that fails,
 * by a fuzzy search of all pages in a worker. The message is the argument list of the search
 * function itself, so both sides share its types.
 */
import { findPagesForSentences } from "./sentence_finder.ts";

type Request = Parameters<typeof findPagesForSentences>;
type Answer = ReturnType<typeof findPagesForSentences>;

function startPDFSentencePageFinderWorker(): Worker {
  return new Worker(new URL("../../../workers/pdf_sentence_page_finder/main.ts", import.meta.url), {
    type: "module",
    name: "pdf_sentence_page_finder",
  });
}

/** In a worker of its own: a long document would hold up the window for seconds. */
async function findPagesInWorker(...request: Request): Promise<Answer> {
  const worker = startPDFSentencePageFinderWorker();
  try {
    return await new Promise<Answer>((resolve, reject) => {
      worker.onmessage = ({ data }: MessageEvent<Answer>) => resolve(data);
      worker.onerror = ({ message }) => reject(new Error(message));
      worker.postMessage(request);
    });
  } finally {
    // Runs after a failure too, since each request starts a worker that nothing else would end.
    worker.terminate();
  }
}

/** From 1. Nothing when no page has anything like it. */
export async function findPageOfSentence(texts: readonly string[], sentence: string): Promise<number | undefined> {
  // Of several pages the last is taken, as the finder does with exact matches; index 2 is page 3.
  const exact = texts.findLastIndex((text) => text.includes(sentence));
  if (exact !== -1) return exact + 1;
  const pages = texts.map((text, i) => ({ page: i + 1, text }));
  return (await findPagesInWorker(pages, [sentence], undefined, { fuzzySearchAllPages: true }))[0];
}

/** The worker's side. */
export function answerSentencePageRequests(): void {
  addEventListener("message", ({ data }: MessageEvent<Request>) => postMessage(findPagesForSentences(...data)));
}

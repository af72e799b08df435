/*
 * Turns a sample of a PDF's text into a short description by a model. The whole text is read
 * first, then the beginnings of its pages are joined within a fixed budget of letters that they
 * share evenly. A reading or a call that fails rejects to the caller.
 */
import { getLanguageSpecForConfiguredUserDataStoreLanguage } from "#client/ai_calls/calls/language_spec.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { readWholePdf } from "../source_text/source_text.ts";
import { runLearningPrompt } from "./learning_prompt.ts";

const MOST_LETTERS = 40_000;
const LEAST_OF_PAGE = 100;
const BETWEEN_PAGES = "\n\n";
/**
 * Between n pages stand n - 1 separators, so one more is added to the budget: 40,002 / 102 gives
 * 392 pages.
 */
const MOST_PAGES = Math.floor((MOST_LETTERS + BETWEEN_PAGES.length) / (LEAST_OF_PAGE + BETWEEN_PAGES.length));

/** What a PDF is about, in a sentence. */
export async function describeLearnPdfContents(pdf: ZibObject, signal: AbortSignal): Promise<string> {
  const { pages } = await readWholePdf(pdf);
  // The reading is not given the signal, so an abort during it takes effect here, before a model
  // is asked.
  signal.throwIfAborted();
  const { output } = await runLearningPrompt(pdf, {
    promptName: "learn_pdf_describe_contents",
    promptVersion: 1,
    args: {
      text: sampleOfPages(pages.map(({ text }) => text)),
      languageSpec: Tracker.nonreactive(() => getLanguageSpecForConfiguredUserDataStoreLanguage()),
    },
    signal,
  });
  return output.trim();
}

/** The beginning of each page. Of a long book not every page is there, but the first and the last are. */
export function sampleOfPages(texts: readonly string[]): string {
  const count = Math.min(texts.length, MOST_PAGES);
  // Of 1000 texts, n from 0 to 391 is spread over 0 to 999, which takes 0, 2, 5 and so on. A
  // single text goes by its own index, so count - 1 is not zero where it divides.
  const taken = Array.from({ length: count }, (_, n) =>
    count === texts.length ? n : Math.floor((n * (texts.length - 1)) / (count - 1)),
  );
  const share = Math.floor((MOST_LETTERS - BETWEEN_PAGES.length * (count - 1)) / count);
  return taken.map((n) => texts[n]!.slice(0, share)).join(BETWEEN_PAGES);
}

/*
 * Asks a model which words of a slide cover a missing point, and cuts its plain-text reply into a
 * short list of phrases. The call gets clipped input, a time limit and no second try. A failure is
 * reported and becomes an empty list, so the promise does not reject because of it.
 */
import { silentAiErrors } from "#client/ai_calls/calls/ai_call_error.ts";
import { runAIPromptCallAsync } from "#client/ai_calls/calls/prompt_runner.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { failures } from "#client/runtime/needs.ts";

/**
 * Both lengths are cut from the front of the text, so what stands beyond them does not reach the
 * model.
 */
const LONGEST_SLIDE = 12_000;
const LONGEST_POINT = 6000;
const TIME_LIMIT_MS = 5000;
const MOST_PHRASES = 3;

/** The words of a slide that say what the student has left out. None when nobody can tell. */
export async function selectRepeatBackSlideHighlights(
  source: ZibObject,
  slideText: string,
  missingPoint: string,
): Promise<string[]> {
  try {
    const { output } = await runAIPromptCallAsync({
      ...{ promptName: "learn_interactive_repeat_back_slide_highlights", promptVersion: 1, aiArea: "LearnPdf" },
      args: { slideText: slideText.slice(0, LONGEST_SLIDE), missingPoint: missingPoint.slice(0, LONGEST_POINT) },
      ...{ about: [source], errorHandlers: silentAiErrors, numRetries: 0, apiTimeoutMs: TIME_LIMIT_MS },
    });
    return readPhrases(output);
  } catch (error) {
    failures().report(error, "Slide highlight selection failed");
    return [];
  }
}

/** Without the marks and numbers that models like to add. */
export const readPhrases = (output: string): string[] =>
  output
    .split("\n")
    .map((line) =>
      line
        .replace(/^\s*(?:[-*•]|\d+[.)])\s*/, "")
        .replace(/[*_`]/g, "")
        .trim()
        .replace(/^["“](.*)["”]$/, "$1")
        .trim(),
    )
    .filter((phrase) => phrase.length > 2)
    .slice(0, MOST_PHRASES);

/*
 * Asks a model which headers of a summary deal with the chosen topics, and matches its reply
 * against the headers the summary really has. The request goes through the shared asking hook,
 * which drops late answers and reports failures.
 */
import { runAIPromptCallAsync } from "#client/ai_calls/calls/prompt_runner.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { normalizeHeaderKey } from "../../../plan/outline/outline_lines.ts";
import { pickFocusedHeaders } from "../text/enrichment_replies.ts";
import { splitSummaryIntoHeaderSections } from "../text/summary_markdown.ts";
import { useAsked } from "./use_asked.ts";

/** Which parts of a summary are about the chosen topics. Without an answer those that are called like them. */
export function useFocusedHeaders(
  source: ZibObject,
  summary: string,
  topics: readonly string[],
  isReady: boolean,
): readonly string[] | undefined {
  // Source, text and topics are all in the key, so a change in one of them asks anew.
  const key = isReady && summary && topics.length > 0 ? JSON.stringify([source._id, summary, topics]) : undefined;
  const { answer, error } = useAsked("Summary focused topic preparation failed", key, async (signal) => {
    const { output } = await runAIPromptCallAsync({
      promptName: "learn_page_identify_prose_headers_to_focus_on",
      promptVersion: 1,
      args: { prose_with_headers: summary, topics: topics.join("\n") },
      about: [source],
      signal,
    });
    return pickFocusedHeaders(output, splitSummaryIntoHeaderSections(summary.split("\n")), normalizeHeaderKey);
  });
  // Undefined means that nothing was asked or the answer is still pending; a failure gives the
  // topics themselves.
  return error ? topics : answer;
}

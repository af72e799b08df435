/*
 * Turns recorded AI calls into plain text, either a short state for a list or a full report for
 * reading and copying. A report is built from optional header lines and titled sections; helpers
 * return undefined for what is not known, and `formatCall` drops those entries at the end. Nothing
 * here reads the clock, so the caller passes the present moment to `describeCall`.
 */
import dayjs from "dayjs";
import type { AiUsage } from "#client/ai_calls/calls/ai_call.ts";
import type { AiCallDebugRecord } from "#client/ai_calls/calls/call_records.ts";

const jsonOf = (value: unknown) => JSON.stringify(value, null, 2);

export function formatAiCallsAsText(records: readonly AiCallDebugRecord[]): string {
  return records.map((record, i) => formatCall(record, `${i + 1} of ${records.length}`)).join("\n\n");
}

/** How a call stands: a second before the next attempt counts down, and one that runs counts up. */
export function describeCall({ fromCache, outcome, timestamp }: AiCallDebugRecord, now: number): string {
  // For a call that waits, `timestamp` is the moment of its next attempt, so the difference is
  // negative until then: -4.4 becomes "Retrying in 4s".
  const seconds = Math.round((now - timestamp) / 1000);
  if (outcome.status === "waiting-to-retry") return seconds < 0 ? `Retrying in ${-seconds}s` : "Starting retry";
  // Held at 0 so that a timestamp slightly ahead of `now` doesn't show negative seconds.
  if (outcome.status === "in-flight") return `In flight for ${Math.max(0, seconds)}s`;
  if (outcome.status === "aborted") return "Aborted";
  if (outcome.status !== "error") return fromCache ? "Cache hit" : "Done";
  return `Error${outcome.retried ? " (retried)" : outcome.handledByCaller ? " (handled by caller)" : ""}`;
}

function formatCall(record: AiCallDebugRecord, place: string): string {
  const { aiCallAttempt, aiCallId, fromCache, model, outcome, payload, promptName, requestType, response } = record;
  // Whatever came back from a call that hasn't succeeded is titled as partial, and its status gets
  // a line of its own.
  const isWhole = outcome.status === "success";
  const lines = [
    `===== AI Call ${place} =====`,
    `Timestamp: ${dayjs(record.timestamp).format("YYYY-MM-DD HH:mm:ss")}`,
    `Prompt:    ${promptName}`,
    `Model:     ${model}`,
    fromCache && "From cache: true",
    requestType && `Request type: ${requestType}`,
    aiCallId && `AI call ID: ${aiCallId} (attempt ${aiCallAttempt})`,
    record.usage && tokensText(record.usage),
    record.usage && costText(record.usage),
    !isWhole && `Status:    ${outcome.status}`,
  ];
  const sections: [title: string, text: string | undefined][] = [
    ["Parameters", jsonOf(payload)],
    ["Input Messages", record.promptText],
    ["Thinking", record.thinking],
    ["Error", outcome.status === "error" ? errorText(outcome) : undefined],
    [isWhole ? "Response" : "Partial Response", typeof response === "string" ? response : jsonOf(response)],
  ];
  // Empty text counts as missing, so no title stands without a body. `jsonOf` gives undefined for
  // an undefined response, which removes that section too. Each section brings its own blank line
  // before the title.
  const written = sections.flatMap(([title, text]) =>
    text === undefined || text === "" ? [] : ["", `--- ${title} ---`, text],
  );
  // The conditions above leave undefined, false or "" behind, and this filter keeps them out of
  // the text.
  return [...lines.filter((line) => typeof line === "string" && line !== ""), ...written].join("\n");
}

function tokensText({ completion_tokens: written, prompt_tokens: read }: AiUsage): string | undefined {
  if (!read && !written) return undefined;
  // The two input counts are added, so `cached` must not be included in `uncached`: 20 and 100
  // give "120 in (20 cached)". A missing count is taken as 0.
  const { cached = 0, uncached = 0 } = read ?? {};
  const { content = 0, reasoning = 0 } = written ?? {};
  return `Tokens:    ${cached + uncached} in (${cached} cached), ${content + reasoning} out (${reasoning} thinking)`;
}

const MILLICENTS_IN_DOLLAR = 100_000;

function costText({ cost_breakdown: cost }: AiUsage): string | undefined {
  if (!cost) return undefined;
  const millicents = cost.inputCostInMillicents + cost.outputCostInMillicents + cost.thinkingCostInMillicents;
  // Four decimals keep small calls visible, yet a cost below 5 millicents still reads "$0.0000".
  return `Cost:      $${(millicents / MILLICENTS_IN_DOLLAR).toFixed(4)}`;
}

function errorText(outcome: Extract<AiCallDebugRecord["outcome"], { status: "error" }>): string {
  const note = outcome.retried
    ? "This attempt was retried.\n"
    : outcome.handledByCaller
      ? "The caller handled this error type itself.\n"
      : "";
  // The spread copies the error's own enumerable fields into a plain object, so a `toJSON`
  // inherited from its class can't change what is printed.
  return note + jsonOf({ ...outcome.error });
}

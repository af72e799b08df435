/*
 * Checks the wording of a call's state at a fixed moment, and the usage and prompt in the full
 * text. The records hold only the fields that the formatter reads, hence the casts.
 */
import { expect, test } from "vitest";
import type { AiCallDebugRecord } from "#client/ai_calls/calls/call_records.ts";
import { describeCall, formatAiCallsAsText } from "./ai_call_text.ts";

// With the clock at 10,000, a timestamp of 14,400 is 4.4 seconds ahead and rounds to 4, while
// 7,500 is 2.5 seconds back and rounds up to 3. The last case has both error flags set, and
// `retried` wins.
test.each<[string, Partial<AiCallDebugRecord>]>([
  ["Retrying in 4s", { timestamp: 14_400, outcome: { status: "waiting-to-retry" } }],
  ["Starting retry", { timestamp: 10_000, outcome: { status: "waiting-to-retry" } }],
  ["In flight for 3s", { timestamp: 7_500, outcome: { status: "in-flight" } }],
  ["Cache hit", { fromCache: true, outcome: { status: "success" } }],
  ["Error (retried)", { outcome: { status: "error", retried: true, handledByCaller: true } as never }],
])("%s", (text, record) => {
  expect(describeCall(record as AiCallDebugRecord, 10_000)).toBe(text);
});

test("tells what a call has used and sent", () => {
  const record = {
    ...{ timestamp: 0, promptName: "explain", model: "m", payload: {}, response: "It" },
    outcome: { status: "success" },
    promptText: "Explain this.",
    usage: {
      prompt_tokens: { cached: 20, uncached: 100 },
      completion_tokens: { content: 30, reasoning: 5 },
      cost_breakdown: { inputCostInMillicents: 1000, outputCostInMillicents: 200, thinkingCostInMillicents: 50 },
    },
  };
  const text = formatAiCallsAsText([record as unknown as AiCallDebugRecord]);
  // The cost is 1000 + 200 + 50 = 1250 millicents, and 1250 / 100,000 is 0.0125 dollars.
  expect(text).toContain("Tokens:    120 in (20 cached), 35 out (5 thinking)\nCost:      $0.0125\n");
  expect(text).toContain("--- Input Messages ---\nExplain this.");
});

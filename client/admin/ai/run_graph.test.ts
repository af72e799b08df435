/*
 * Checks the run graph helpers with small hand-made times in milliseconds; the builders fill in
 * the required fields, so a test states only those it is about.
 */
import { expect, test } from "vitest";
import {
  type AiRunNode,
  type AiStreamTiming,
  classifyEarlyStarts,
  getAiRunNodeMetric,
  getAiStreamPhases,
} from "./run_graph.ts";

// Every request lasts from 0 to 3000. In the first row 500 tokens streamed in 1000 ms make 2 ms
// each, so 300 thinking tokens take 600 ms and begin at 1400. In the second, 1000 tokens fill all
// 2000 ms and leave no waiting.
test.each<[string, AiStreamTiming, string[]]>([
  [
    "thinking without a word",
    { firstOutputAt: 2000, lastChunkAt: 3000, reasoningTokens: 300, outputTokens: 500 },
    ["waiting 0–1400", "hiddenThinking 1400–2000", "streaming 2000–3000"],
  ],
  [
    "thinking all the time",
    { firstOutputAt: 2000, lastChunkAt: 3000, reasoningTokens: 1000, outputTokens: 500 },
    ["hiddenThinking 0–2000", "streaming 2000–3000"],
  ],
  [
    "thinking aloud",
    { firstThinkingAt: 500, firstOutputAt: 2000, lastChunkAt: 2900, providerFirstThinkingMs: 300 },
    ["connecting 0–200", "waiting 200–500", "thinking 500–2000", "streaming 2000–2900", "finishing 2900–3000"],
  ],
  ["nothing", {}, []],
])("the phases of a request with %s", (_, timing, phases) => {
  expect(getAiStreamPhases(0, 3000, timing).map(({ phase, start, end }) => `${phase} ${start}–${end}`)).toEqual(phases);
});

const node = (id: string, fields: Partial<AiRunNode>): AiRunNode => ({
  id,
  kind: "step",
  dependsOn: [],
  requests: [],
  ...fields,
});
const request = (startedAt: number, finishedAt: number, firstOutputAt?: number) => ({
  ...{ label: "", input: "", output: "", startedAt, finishedAt },
  streamTiming: { firstOutputAt },
});

// The lengths 10 and 7 sum to 17, but 5 to 10 is shared, so the busy time is 10 + 2.
test("requests side by side take their time once", () => {
  const both = node("a", { requests: [request(0, 10), request(5, 12)] });
  const metrics = ["summedTime", "longestRequest", "span", "busyTime"] as const;
  expect(metrics.map((metric) => getAiRunNodeMetric(both, metric, 99))).toEqual([17, 10, 12, 12]);
});

// Output begins at 4 and ends at 10: a start at 5 streams, one at 3 is early, and one at exactly
// 10 counts as after the end.
test("a step that begins before the one below has ended is marked", () => {
  const steps = [
    node("first", { requests: [request(0, 10, 4)] }),
    node("streams", { dependsOn: ["first"], startedAt: 5 }),
    node("early", { dependsOn: ["first"], startedAt: 3 }),
    node("late", { dependsOn: ["first"], startedAt: 10 }),
  ];
  expect([...classifyEarlyStarts(steps)]).toEqual([
    ["streams", "streams"],
    ["early", "early"],
  ]);
});

import { expect, test } from "vitest";
import type { AiCallDebugRecord } from "#client/ai_calls/calls/call_records.ts";
import { describeCall } from "./ai_call_text.ts";

test.each<[string, Partial<AiCallDebugRecord>]>([
  ["Retrying in 4s", { timestamp: 14_400, outcome: { status: "waiting-to-retry" } }],
  ["Starting retry", { timestamp: 10_000, outcome: { status: "waiting-to-retry" } }],
  ["In flight for 3s", { timestamp: 7_500, outcome: { status: "in-flight" } }],
  ["Cache hit", { fromCache: true, outcome: { status: "success" } }],
  ["Error (retried)", { outcome: { status: "error", retried: true, handledByCaller: true } as never }],
])("%s", (text, record) => {
  expect(describeCall(record as AiCallDebugRecord, 10_000)).toBe(text);
});

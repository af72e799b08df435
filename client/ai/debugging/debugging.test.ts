/*
 * Checks the text, the key and the redaction of call records in one test, all without a model.
 */
import { expect, test } from "vitest";
import { type AiCallDebugRecord, formatAiCallsAsText, getAiCallRecordKey, redactInlineImages } from "./call_records.ts";

test("calls are written down without pictures, and told apart by what they asked", () => {
  const record: AiCallDebugRecord = {
    ...{ timestamp: 0, promptName: "explain", model: "m", fromCache: false, response: "It" },
    payload: { b: 1, a: [2] },
    outcome: { status: "aborted" },
  };
  const text = formatAiCallsAsText([record]);
  for (const part of ["AI Call 1 of 1", "Status:    aborted", "--- Partial Response ---\nIt"])
    expect(text).toContain(part);
  // Only the order of the arguments differs here, and the key must not.
  expect(getAiCallRecordKey({ ...record, payload: { a: [2], b: 1 } })).toBe(getAiCallRecordKey(record));
  // The count takes in the prefix: 5 characters of "data:" and 1195 more make 1200.
  const imageUrls = [`data:${"x".repeat(1195)}`, "https://a.example/a.png"];
  expect(redactInlineImages({ imageUrls }).imageUrls).toEqual(["[inline image: 1200 characters]", imageUrls[1]]);
});

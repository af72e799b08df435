/*
 * Checks the functions that build, accept and shape log queries, with plain values and without a
 * page or server. The tables pair an input with its expected result, mostly at the edges.
 */
import { expect, test } from "vitest";
import {
  changeRequestLogMetric,
  makeRequestLogFilter,
  normalizeRequestLogQuery,
  parseRequestLogQuery,
  type RequestLogQuery,
} from "./request_log_query.ts";

// The empty list and the empty text must go. The filter without a value and the one with `false`
// must stay, since both say something.
test("what is sent: a range in numbers, filters that say something, and the options of the mode", () => {
  const query: RequestLogQuery = {
    range: { lastMs: 1000 },
    filters: [
      { field: "model", op: "in", value: [] },
      { field: "model", op: "eq", value: "" },
      { field: "userId", op: "exists" },
      { field: "fromCache", op: "eq", value: false },
    ],
    mode: "distribution",
    breakdown: { groupBy: ["model"], metrics: [] },
    distribution: { field: "durationMs" },
    explain: false,
  };
  // With 5000 as now, the last 1000 ms begin at 4000. The trip through JSON drops keys that are
  // undefined, as sending does.
  expect(JSON.parse(JSON.stringify(normalizeRequestLogQuery(query, 5000)))).toEqual({
    range: { since: 4000, until: 5000 },
    filters: [
      { field: "userId", op: "exists" },
      { field: "fromCache", op: "eq", value: false },
    ],
    mode: "distribution",
    distribution: { field: "durationMs" },
  });
});

/**
 * The least that is accepted; most cases below change one thing about it.
 */
const query = { range: { since: 5 }, mode: "rows" };
const filter = { field: "model", op: "eq" };
// A range of `lastMs` is refused, because a copied query carries fixed times.
test.each([
  [query, true],
  [{ ...query, range: { since: "2026-12-01", until: "2026-12-02T10:00Z" } }, true],
  [{ ...query, range: { since: "soon" } }, false],
  [{ ...query, range: { lastMs: 5 } }, false],
  [{ ...query, mode: "delete" }, false],
  [{ ...query, calls: "mine" }, false],
  [{ ...query, filters: Array(20).fill(filter) }, true],
  [{ ...query, filters: Array(21).fill(filter) }, false],
  [{ ...query, promptNames: Array(51).fill("x") }, false],
  [{ ...query, breakdown: { groupBy: ["model", "userId"], metrics: [{ kind: "count" }] } }, true],
  [{ ...query, breakdown: { groupBy: [], metrics: [] } }, false],
  [{ ...query, breakdown: { groupBy: ["a", "b", "c"], metrics: [] } }, false],
  [{ ...query, distribution: { field: "durationMs", thresholds: ["5"] } }, false],
  ["nonsense", false],
])("a query from elsewhere: %o", (given, isAccepted) => {
  expect(parseRequestLogQuery(given)).toEqual(isAccepted ? { ...(given as object), calls: "billed" } : null);
});

// An operator the field lacks gives way to its first one: `gt` on `model` becomes `eq`.
test.each([
  ["userId", "exists", "x", "exists", undefined],
  ["model", "in", "a", "in", ["a"]],
  ["model", "in", undefined, "in", []],
  ["model", "gt", undefined, "eq", ""],
  ["fromCache", "neq", "x", "neq", true],
  ["inputTokens", "eq", "", "eq", 0],
  ["inputTokens", "exists", "7", "gte", 7],
])("a filter of %s with %s and %o", (field, op, value, expectedOp, expectedValue) => {
  // `toEqual` treats an undefined value like a missing one, which the `exists` case relies on.
  expect(makeRequestLogFilter(field, op, value)).toEqual({ field, op: expectedOp, value: expectedValue });
});

test("a metric keeps what its new kind can use, and a percentile stays between 0 and 100", () => {
  const percentile = changeRequestLogMetric({ kind: "count" }, { kind: "percentile" });
  // The field is the first numeric one in `logFields`, so reordering those changes this result.
  expect(percentile).toEqual({ kind: "percentile", field: "costInMillicents", p: 95 });
  expect([150, "x", -1].map((p) => changeRequestLogMetric(percentile, { p }).p)).toEqual([100, 0, 0]);
  expect(changeRequestLogMetric(percentile, { kind: "count" })).toEqual({ kind: "count" });
  expect(() => makeRequestLogFilter("unknown", "eq", "")).toThrow("No filter shape for unknown");
});

/*
 * Checks how stored usage statistics become the request count and prompts of one class of users,
 * and how those prompts are summed, priced and sorted. Both tests read one fixture, where
 * malformed entries sit beside good ones.
 */
import { expect, test } from "vitest";
import { promptsByCost, sumPromptUsage, toDollars, usageOfClass } from "./ai_usage.ts";

const stats = {
  numFreeRequestsByTimeBucket: { 1: 5, 7: 50 },
  numProAiRequestsByTimeBucket: { 1: 3 },
  topFreePromptsByTimeBucket: {
    1: { cheap: { costInMillicents: 50_000, count: 1 }, dear: { costInMillicents: 100_000 }, broken: "nonsense" },
    7: {},
  },
  topLoggedOutPromptsByTimeBucket: "nonsense",
};

test("each class of users has its own figures, and those without a plan share theirs", () => {
  const requests = (userType: string, days = 1) => usageOfClass(stats, userType, days).numRequests;
  // "team" has a field name of its own, which the fixture lacks, hence 0 and not the 5 of the
  // free.
  expect([requests("pro_ai"), requests("free"), requests("student"), requests("free", 7), requests("team")]).toEqual([
    3, 5, 5, 50, 0,
  ]);
});

test("what prompts cost", () => {
  const { prompts = {} } = usageOfClass(stats, "free", 1);
  expect(toDollars(sumPromptUsage(prompts).costInMillicents)).toBe(1.5);
  expect(promptsByCost(prompts).map(([name]) => name)).toEqual(["dear", "cheap"]);
  expect(usageOfClass(stats, "free", 7).prompts).toEqual({});
  expect(usageOfClass(stats, "loggedOut", 1).prompts).toBeUndefined();
});

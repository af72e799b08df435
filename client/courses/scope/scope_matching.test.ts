/*
 * Tests which rules cover a question and which categories are offered, with a mock in place of the
 * AI call. Results are cached for as long as the module lives, so each test asks questions of its
 * own.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { categoriesToOffer } from "./scope_categories.ts";
import { matchCourseScopeRules } from "./scope_matching.ts";

/**
 * Hoisted because vi.mock runs before the imports and needs this function by then.
 */
const ask = vi.hoisted(() => vi.fn());
vi.mock("#client/ai_calls/calls/decisions.ts", () => ({ runAIDecisionCallAsync: ask }));
beforeEach(() => {
  ask.mockReset();
});

const own = { text: "Who found it", sourceQuestion: " Who found penicillin? " };
const other = { text: "Years", sourceQuestion: "" };
/**
 * The rule made from the question comes second, so its index is 1.
 */
const match = (question: string) => matchCourseScopeRules({ question, answer: "x" }, [other, own], "no note");

test("the rule that was made from a question covers it, also when AI fails, which is then asked again", async () => {
  ask.mockRejectedValueOnce(new Error("offline"));
  expect(await match("Who found penicillin?")).toEqual([1]);
  ask.mockResolvedValueOnce({ answers: { covered: { noul: 0.75 } } });
  expect(await match("Who found penicillin?")).toEqual([0, 1]);
  // Answered from the cache. The failed first round was not kept, which makes two calls in all.
  expect(await match("Who found penicillin?")).toEqual([0, 1]);
  expect(ask).toHaveBeenCalledTimes(2);
});

test("a question that is nearly covered is asked, and no answer is no match", async () => {
  // Just below the 0.75 that counts as covered.
  ask.mockResolvedValue({ answers: { covered: { noul: 0.74 } } });
  expect(await match("When?")).toEqual([]);
  ask.mockRejectedValue(new Error("offline"));
  await expect(match("Where?")).rejects.toThrow("offline");
});

test("of 30 rules six are checked at a time", async () => {
  let [running, most] = [0, 0];
  ask.mockImplementation(async () => {
    most = Math.max(most, ++running);
    // Waiting lets the calls overlap. Without it each would end before the next began, and the
    // most would be 1.
    await new Promise((resolve) => setTimeout(resolve));
    running--;
    return { answers: {} };
  });
  const rules = Array.from({ length: 30 }, (_, index) => ({ text: `${index}`, sourceQuestion: "" }));
  await matchCourseScopeRules({ question: "Many?", answer: "" }, rules, "no note");
  expect([most, ask.mock.calls.length]).toEqual([6, 30]);
});

// Examples push out complete lists only when they are more probable, so at 0.8 each both stay. A
// core question loses names and dates, and of five candidates the weakest, numbers at 0.6, is cut.
test.each([
  [{ fullLists: 0.8, examples: 0.9 }, ["examples"]],
  [{ fullLists: 0.8, examples: 0.8 }, ["examples", "fullLists"]],
  [{ core: 0.7, names: 0.9, numbers: 0.5, dates: 0.9 }, ["numbers"]],
  [
    { numbers: 0.6, names: 0.9, derivations: 0.7, dates: 0.8, methods: 0.65 },
    ["names", "dates", "derivations", "methods"],
  ],
])("of %j it offers %j", (probabilities, offered) => {
  const answers = Object.fromEntries(Object.entries(probabilities).map(([id, noul]) => [id, { noul }]));
  expect(categoriesToOffer(answers)).toEqual(offered);
});

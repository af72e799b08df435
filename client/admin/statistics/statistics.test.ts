/*
 * Checks the arithmetic behind the statistics screens without rendering any of them. Data from the
 * server is imitated by parsing rough input through the same schemas that the screens use, so
 * tolerance of bad entries is tested along with the sums. The expected values are small enough to
 * work out by hand. The revenue tests share one set of parsed rows, which must not be changed by a
 * test.
 */
import { expect, test } from "vitest";
import { chanceOfAllocation, isAllocationMismatch, logGamma } from "./allocation.ts";
import { activationSeries, compareWeeks, retentionSquares, userTypeLabel } from "./cohorts.ts";
import { columnsOfNodes, flowGraphFromSteps } from "./flow_graph.ts";
import { funnelMetric, landingPages } from "./funnel.ts";
import { type BillingFilter, type PlanFilter, revenueMetric, revenueRows, sumRevenueRows } from "./revenue.ts";
import {
  hasMatchingTutorial,
  keyStatisticCards,
  platformsAtSignUp,
  versionsInUse,
  withPercent,
} from "./usage_record.ts";

/**
 * Fields that are left out count as 0. The unknown plan must not add its 1000 payers, the second
 * row must still bring its 100 sign-ups although its plans are unreadable, and the bare string
 * must add nothing.
 */
const rows = revenueRows.parse([
  {
    signups: 100,
    activated: 40,
    firstDayEligible: 50,
    plans: {
      pro: {
        paid: 4,
        priced: 2,
        pricedMonthly: 1,
        pricedOneTime: 1,
        firstDay: 5,
        monthly: 2,
        oneTime: 2,
        ltvMonthly: 10,
        ltvOneTime: 100,
      },
      team: { paid: 1, priced: 1, pricedYearly: 1, yearly: 1, ltvYearly: 50 },
      unknownPlan: { paid: 1000 },
    },
  },
  { signups: 100, plans: "nonsense" },
  "nonsense",
]);

// For all plans, `ltv` is 110 of pro and 50 of team. For the averages, the 100 paid once in pro
// counts twice, as one of two priced payers made it: 10 + 200 + 50 = 260. Filtered to one-time
// payments, nothing is scaled and it stays 100.
test.each<[PlanFilter, BillingFilter, object]>([
  ["all", "all", { signups: 200, paid: 5, ltv: 160, ltvForAverages: 260, ltvPayers: 5, ltvPricedPayers: 3 }],
  ["pro", "all", { signups: 200, paid: 4, ltv: 110, ltvForAverages: 210, ltvPayers: 4, ltvPricedPayers: 2 }],
  ["all", "oneTime", { signups: 200, paid: 5, ltv: 100, ltvForAverages: 100, ltvPayers: 2, ltvPricedPayers: 1 }],
  ["pro_ai", "monthly", { signups: 200, paid: 0, ltv: 0, ltvForAverages: 0, ltvPayers: 0, ltvPricedPayers: 0 }],
])("what the plan %s brings, billed %s", (plan, billing, expected) => {
  expect(sumRevenueRows(rows, plan, billing)).toMatchObject(expected);
});

test("the average of priced payers stands for all payers, and says nothing where no price is known", () => {
  const totals = sumRevenueRows(rows, "pro");
  const metrics = ["perPayer", "perSignup", "firstDay", "conversion", "activation"] as const;
  // From the totals of pro: 210 / 2 = 105 per payer; 105 * 4 / 200 = 2.1 per sign-up; 5 of 50
  // eligible is 10 percent; 4 and 40 of 200 sign-ups are 2 and 20 percent.
  expect(metrics.map((metric) => revenueMetric(totals, metric))).toEqual([105, 2.1, 10, 2, 20]);
  // Four payers remain but none has a price, so the result has to be unknown and not 0.
  const unpriced = { ...totals, ltv: 0, ltvPricedPayers: 0 };
  expect(revenueMetric(unpriced, "perSignup")).toBeUndefined();
  expect(revenueMetric(unpriced, "total")).toBeUndefined();
  // Without payers nothing is unknown: the sign-ups brought 0.
  expect(revenueMetric({ ...unpriced, ltvPayers: 0 }, "perSignup")).toBe(0);
});

test("the funnel of several pages on one kind of device", () => {
  const counts = (views: number, signedUp: number) => ({
    viewsByWindow: { week: views },
    signedUpByWindow: { week: signedUp },
  });
  // The last entry holds a list where counts by window belong; it has to count as 0 without
  // spoiling the other devices.
  const pages = landingPages.parse([
    { id: "home", countsByDevice: { phone: counts(10, 1), computer: counts(30, 9) } },
    { id: "law", countsByDevice: { phone: counts(10, 4), computer: { viewsByWindow: ["nonsense"] } } },
  ]);
  expect(funnelMetric("views", pages, "all", "week")).toBe(50);
  // On phones, 1 + 4 signed up of 10 + 10 views. The rate comes from the sums, not from the mean
  // of both pages' rates.
  expect(funnelMetric("conversion_rate", pages, "phone", "week")).toBe(0.25);
  // A window that nobody counted has 0 views, and the division must not give NaN.
  expect(funnelMetric("conversion_rate", pages, "phone", "month")).toBe(0);
});

test("the share of each cohort that was active on its first day, where somebody signed up", () => {
  const cohort = { startDateString: "", signups: 10, retentionHistory: [4, 2], payingHistory: [] };
  // The keys differ in length on purpose: compared as text, "1000" would come before "900". The
  // cohort without sign-ups must drop out.
  const cohorts = {
    "900": { ...cohort, startDateString: "older", firstDayActivated: 5 },
    "1000": { ...cohort, startDateString: "newer" },
    "1100": { ...cohort, signups: 0, firstDayActivated: 1 },
  };
  const labels = (granularity: "daily" | "weekly") =>
    activationSeries(cohorts, "activation", granularity).map(({ label, percent }) => `${label} ${percent}`);
  // The newer cohort has no first-day count, so its 40 percent comes from the first entry of its
  // history, 4 of 10.
  expect(labels("daily")).toEqual(["newer 40", "older 50"]);
  // By weeks that entry does not stand in for the first day, so the newer cohort is left out.
  expect(labels("weekly")).toEqual(["older 50"]);
});

test.each([
  [{ period: "day", firstDay: 5 }, ["Within the first 24 hours after signup 5 0.5", "1 days after signup 2 0.2"]],
  [
    { period: "week", firstDay: undefined },
    ["During days 0–6 after signup 4 0.4", "During days 7–13 after signup 2 0.2"],
  ],
] as const)("who came back: %o", (given, expected) => {
  // By days, a given first-day count replaces the first entry of the history: 5, not 4. By weeks
  // the history is used as it is.
  const squares = retentionSquares({ ...given, history: [4, 2], periods: [0, 1], signups: 10 });
  expect(squares.map(({ label, count, share }) => `${label} ${count} ${share}`)).toEqual(expected);
});

test("the change from week to week, and answers that the survey did not have before", () => {
  // Pairs of this week and the week before. Growth from 0 has no percentage and gets words
  // instead, but 0 after 0 is no change.
  const weeks = [
    [5, undefined],
    [5, 0],
    [0, 0],
    [15, 10],
    [2, 3],
  ] as const;
  expect(weeks.map(([now, before]) => compareWeeks(now, before).note)).toEqual([
    "No prior week",
    "New vs prior week",
    "0.0% vs prior week",
    "50% vs prior week",
    "-33.3% vs prior week",
  ]);
  expect(["med_student", "self-taught__writer"].map(userTypeLabel)).toEqual(["Med Student", "Self Taught Writer"]);
});

test("a flow becomes a graph from each step to the next", () => {
  const step = (trackable: string) => ({ trackable, name: trackable, actionsToTrack: [] });
  const flow = { id: "f", name: "F", steps: [step("a"), step("b"), step("c")], completed: "done", errorTrackables: [] };
  const graph = flowGraphFromSteps(flow, ["a"]);
  expect(graph.edges.map(({ from, to }) => from + to)).toEqual(["ab", "bc"]);
  // An edge that leads back makes a cycle; the columns must still come out finite and in the order
  // of the steps.
  const wayBack = { from: "c", to: "b", label: undefined };
  expect([...columnsOfNodes({ ...graph, edges: [...graph.edges, wayBack] }).values()]).toEqual([0, 1, 2]);
  expect(graph.sessionRecordings?.startEventTag).toBe("a");
  expect(flowGraphFromSteps({ ...flow, steps: [] }, ["a"])).toMatchObject({
    nodes: [],
    edges: [],
    startTrackable: undefined,
  });
});

// With an expected share of 0, a single user is already a mismatch, and with a share of 1 a single
// one missing is. Without an expected share there is nothing to compare.
test.each([
  [500, 0.5, false],
  [600, 0.5, true],
  [1, 0, true],
  [0, 0, false],
  [999, 1, true],
  [0, 0.01, true],
  [1000, undefined, false],
])("%i of 1000 users in a group that should have a share of %s", (groupSize, targetRatio, expected) => {
  expect(isAllocationMismatch({ groupSize, total: 1000, targetRatio, numGroups: 2 })).toBe(expected);
});

test("how likely chance alone is", () => {
  expect(logGamma(1)).toBeCloseTo(0, 12);
  expect(logGamma(0.5)).toBeCloseTo(Math.log(Math.sqrt(Math.PI)), 12);
  // This is the logarithm of 170!, the largest factorial that a double can hold.
  expect(logGamma(171)).toBeCloseTo(706.5730622457874, 9);
  // 8, 9 or 10 heads of 10, and as many tails.
  expect(chanceOfAllocation(8, 10, 0.5)).toBeCloseTo(112 / 1024, 10);
  expect(chanceOfAllocation(2, 10, 0.5)).toBeCloseTo(112 / 1024, 10);
  // The split is exactly the expected one, so no outcome is more likely, and the sum must be 1
  // even with a million users.
  expect(chanceOfAllocation(500_000, 1_000_000, 0.5)).toBe(1);
  expect(chanceOfAllocation(600, 1000, 0.5)).toBeLessThan(1e-8);
});

test("platforms and versions of the users, among them entries that are neither", () => {
  // The 2 users of "watch" are in the total of 10 but in none of the rows, which add up to 8.
  const { total, summary } = platformsAtSignUp({ a_phone: 3, b_phone: 1, c_web: 4, watch: 2 });
  expect([total, ...summary.map(({ users }) => users)]).toEqual([10, 0, 4, 4, 0]);
  // Versions compare by number, so 1.10.0 is newer than 1.9.0. The counts add up from the oldest:
  // 1, then 1 + 2. Names that are no version come last and have no such sum.
  const versions = versionsInUse({ unknown: 7, "1.9.0": 1, "1.10.0": 2, "": 1 });
  expect(versions.map(({ version, usersUpToIt }) => [version, usersUpToIt])).toEqual([
    ["1.10.0", 3],
    ["1.9.0", 1],
    ["", undefined],
    ["unknown", undefined],
  ]);
  expect(withPercent(1, 0)).toBe("0% (1)");
});

test("key figures: the most important first, and none without anybody to count", () => {
  const statistic = (name: string, format: "percent" | "ratio", isTop = false) => ({ name, format, isTop });
  const statistics = [statistic("a", "percent"), statistic("b", "ratio", true), statistic("c", "percent")];
  // Counts belong to the statistics by position, so the third has none and shows a dash. The
  // pairing has to happen before the top one moves to the front.
  const counts = [
    { numerator: 1, denominator: 3 },
    { numerator: 5, denominator: 2 },
  ];
  expect(keyStatisticCards(statistics, counts).map(({ name, value }) => name + value)).toEqual(["b2.5", "a33%", "c–"]);
  expect(hasMatchingTutorial("  Highlight ", ["Headings, Make parts", "A highlighted line"])).toBe(true);
});

/*
 * Adds up payment figures of sign-up cohorts and turns the sums into the figures that a table
 * shows. Parsed rows go through sumRevenueRows, which narrows them to a plan and a kind of
 * billing, and its totals then go to revenueMetric, which picks or divides them. Both steps are
 * pure and share no state, so the same rows can be summed together or one at a time. The price of
 * some payers is unknown, so averages are taken over the priced ones and then extended to the
 * rest.
 */
import { z } from "zod";
import { count, tolerantList, tolerantMap } from "../answer_forms.ts";
import { type PaidPlanCode, paidPlans } from "../paid_plans.ts";

export type PlanFilter = "all" | PaidPlanCode;
export type BillingFilter = "all" | "monthly" | "yearly" | "oneTime";
export type RevenueMetric =
  "signups" | "paid" | "total" | "perPayer" | "perSignup" | "firstDay" | "conversion" | "activation";

/** Payers of one plan among the sign-ups of a cohort. Of some the price is not known: only the others have a lifetime value. */
const planPayers = z.object({
  paid: count,
  estimatedPayment: count,
  priced: count,
  pricedMonthly: count,
  pricedYearly: count,
  pricedOneTime: count,
  firstDay: count,
  monthly: count,
  yearly: count,
  oneTime: count,
  ltvMonthly: count,
  ltvYearly: count,
  ltvOneTime: count,
});

const revenueRow = z.object({
  startDateString: z.string().catch(""),
  signups: count,
  activated: count,
  /** The sign-ups that the rate of the first day counts. */
  firstDayEligible: count,
  capturedCountry: count,
  estimatedCountry: count,
  plans: tolerantMap(planPayers),
});
export type RevenueRow = z.output<typeof revenueRow>;
export const revenueRows = tolerantList(revenueRow);

/**
 * The plan narrows the figures of payers but not sign-ups or activations, so rates keep the whole
 * cohort as their base. The billing narrows only the lifetime values and the two counts that go
 * with them: `paid`, `firstDay` and the counts by billing stay the same.
 */
export function sumRevenueRows(rows: readonly RevenueRow[], plan: PlanFilter, billing: BillingFilter = "all") {
  const totals = {
    firstDayEligible: 0,
    capturedCountry: 0,
    estimatedCountry: 0,
    estimatedPayment: 0,
    ltvPricedPayers: 0,
    signups: 0,
    activated: 0,
    paid: 0,
    firstDay: 0,
    monthly: 0,
    yearly: 0,
    oneTime: 0,
    ltv: 0,
    /** In it, one-time payments weigh as much as if all priced payers had made one: their average is that of those who did. */
    ltvForAverages: 0,
    ltvPayers: 0,
  };
  const pricedPayers = { all: "priced", monthly: "pricedMonthly", yearly: "pricedYearly", oneTime: "pricedOneTime" };
  for (const row of rows) {
    const ofRow = ["signups", "activated", "firstDayEligible", "capturedCountry", "estimatedCountry"] as const;
    for (const field of ofRow) totals[field] += row[field];
    // Going by the known plans, not by the keys of the row, leaves out payers under a code that is
    // not in the list.
    for (const { code } of paidPlans) {
      const payers = row.plans[code];
      if (!payers || (plan !== "all" && plan !== code)) continue;
      const ofPlan = ["paid", "estimatedPayment", "firstDay", "monthly", "yearly", "oneTime"] as const;
      for (const field of ofPlan) totals[field] += payers[field];
      totals.ltvPricedPayers += payers[pricedPayers[billing] as "priced"];
      totals.ltvPayers += payers[billing === "all" ? "paid" : billing];
      const bills = (period: BillingFilter) => billing === "all" || billing === period;
      const recurring = (bills("monthly") ? payers.ltvMonthly : 0) + (bills("yearly") ? payers.ltvYearly : 0);
      const oneTime = bills("oneTime") ? payers.ltvOneTime : 0;
      // With 2 priced payers, 1 of them one-time, the share is 2 / 1: a one-time value of 100
      // weighs 200, and dividing by 2 payers gives back 100.
      const share = billing === "all" && payers.pricedOneTime !== 0 ? payers.priced / payers.pricedOneTime : 1;
      totals.ltv += recurring + oneTime;
      totals.ltvForAverages += recurring + oneTime * share;
    }
  }
  return totals;
}

export type RevenueTotals = ReturnType<typeof sumRevenueRows>;

/** Rates are percentages. Nothing where there is nobody to divide by, or where no price is known. */
export function revenueMetric(totals: RevenueTotals, metric: RevenueMetric): number | undefined {
  const { ltv, ltvForAverages, ltvPayers, ltvPricedPayers, signups } = totals;
  // There are payers, but none with a known price: a value of 0 would then mean "unknown", not
  // "nothing earned".
  const isUnpriced = ltvPayers > 0 && ltvPricedPayers === 0;
  const percentOfSignups = (value: number) => (signups === 0 ? undefined : (100 * value) / signups);
  switch (metric) {
    case "signups":
    case "paid":
      return totals[metric];
    case "total":
      return isUnpriced && ltv === 0 ? undefined : ltv;
    case "perPayer":
      return ltvPricedPayers === 0 ? undefined : ltvForAverages / ltvPricedPayers;
    case "perSignup":
      if (signups === 0 || isUnpriced) return undefined;
      // The average of the priced payers is taken for all payers: 210 over 2 priced, times 4
      // payers, over 200 sign-ups makes 2.1.
      return ltvPayers === 0 ? 0 : (ltvForAverages * ltvPayers) / ltvPricedPayers / signups;
    case "firstDay":
      return totals.firstDayEligible === 0 ? undefined : (100 * totals.firstDay) / totals.firstDayEligible;
    case "conversion":
      return percentOfSignups(totals.paid);
    default:
      return percentOfSignups(totals.activated);
  }
}

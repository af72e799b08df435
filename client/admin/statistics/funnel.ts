import { z } from "zod";
import { countsByName, tolerantList, tolerantMap } from "../answer_forms.ts";

export type FunnelMetric =
  "landing_views" | "views" | "sign_up_visits" | "signed_up" | "sign_up_rate" | "conversion_rate";

/** By the key of a window of time, such as "last_7_days". */
const funnelCounts = z.object({
  landingViewsByWindow: countsByName,
  viewsByWindow: countsByName,
  signUpVisitsByWindow: countsByName,
  signedUpByWindow: countsByName,
});
type FunnelCounts = z.output<typeof funnelCounts>;

const landingPage = z.object({
  id: z.string(),
  name: z.string().optional().catch(undefined),
  /** "computer", "phone" and so on. */
  countsByDevice: tolerantMap(funnelCounts),
});
export type LandingPage = z.output<typeof landingPage>;
export const landingPages = tolerantList(landingPage);

const fieldByMetric = {
  landing_views: "landingViewsByWindow",
  views: "viewsByWindow",
  sign_up_visits: "signUpVisitsByWindow",
  signed_up: "signedUpByWindow",
} as const;

/** A count or a rate from 0 to 1 of these pages together. `device` is "all" or one of those that the pages count. */
export function funnelMetric(
  metric: FunnelMetric,
  pages: readonly LandingPage[],
  device: string,
  window: string,
): number {
  const sumOf = (field: keyof FunnelCounts) => {
    const counted = pages.flatMap(({ countsByDevice }) => Object.entries(countsByDevice));
    const admitted = counted.filter(([name]) => device === "all" || device === name);
    return admitted.reduce((sum, [, counts]) => sum + (counts[field][window] ?? 0), 0);
  };
  if (metric in fieldByMetric) return sumOf(fieldByMetric[metric as keyof typeof fieldByMetric]);
  const views = sumOf("viewsByWindow");
  const reached = sumOf(metric === "sign_up_rate" ? "signUpVisitsByWindow" : "signedUpByWindow");
  return views === 0 ? 0 : reached / views;
}

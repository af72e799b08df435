/** What people can pay for. The codes are those of the backend. */
export const paidPlans = [
  { code: "pro", name: "Pro" },
  { code: "pro_ai", name: "Pro with AI" },
  { code: "team", name: "Team" },
] as const;
export type PaidPlanCode = (typeof paidPlans)[number]["code"];

import { z } from "zod";
import { count, countsByName, tolerantMap } from "../answer_forms.ts";
import { paidPlans } from "../paid_plans.ts";

/** The prompts of the backend, each with the feature that it serves. */
export const promptObjects = tolerantMap(
  z.object({
    promptName: z.string(),
    metadata: z
      .object({ feature: z.string().catch(""), useDescription: z.string().catch("") })
      .catch({ feature: "", useDescription: "" }),
  }),
);
export type PromptObject = z.output<typeof promptObjects>[string];

const promptUsage = z.object({
  count,
  inputTokens: count,
  outputTokens: count,
  totalTokens: count,
  costInMillicents: count,
});
type PromptUsage = z.output<typeof promptUsage>;
const promptUsageMap = tolerantMap(promptUsage);
export type PromptUsageMap = Readonly<Record<string, PromptUsage>>;

const promptsByWindow = tolerantMap(promptUsageMap);

/** The stored statistics name a field for each class of users: "numFreeRequestsByTimeBucket". */
export const aiUsageStats = z.record(z.string(), z.unknown());
export type AiUsageStats = z.output<typeof aiUsageStats>;

const LOGGED_OUT = "loggedOut";
export const userClasses: readonly { userType: string; name: string }[] = [
  { userType: LOGGED_OUT, name: "Logged-Out" },
  { userType: "free", name: "Free" },
  ...paidPlans.map(({ code, name }) => ({ userType: code, name })),
];

/** How the fields name the class. Who has no plan is free, whatever else they are. */
function classNameOf(userType: string): string {
  if (userType === LOGGED_OUT) return "LoggedOut";
  if (!paidPlans.some(({ code }) => code === userType)) return "Free";
  return userType.replace(/(?:^|_)(\w)/g, (_, letter: string) => letter.toUpperCase());
}

/** What a class has asked for in so many days. Without `prompts` nothing is known of them. */
export function usageOfClass(
  stats: AiUsageStats,
  userType: string,
  days: number,
): { numRequests: number; prompts: PromptUsageMap | undefined } {
  const name = classNameOf(userType);
  return {
    numRequests: countsByName.parse(stats[`num${name}RequestsByTimeBucket`])[days] ?? 0,
    prompts: promptsByWindow.parse(stats[`top${name}PromptsByTimeBucket`])[days],
  };
}

const MILLICENTS_IN_DOLLAR = 100_000;
export const toDollars = (millicents: number): number => millicents / MILLICENTS_IN_DOLLAR;

export function sumPromptUsage(prompts: PromptUsageMap = {}): PromptUsage {
  const sumOf = (field: keyof PromptUsage) => Object.values(prompts).reduce((sum, usage) => sum + usage[field], 0);
  return {
    count: sumOf("count"),
    inputTokens: sumOf("inputTokens"),
    outputTokens: sumOf("outputTokens"),
    totalTokens: sumOf("totalTokens"),
    costInMillicents: sumOf("costInMillicents"),
  };
}

/** The most expensive first. */
export function promptsByCost(prompts: PromptUsageMap): [promptName: string, usage: PromptUsage][] {
  return Object.entries(prompts).sort(([, a], [, b]) => b.costInMillicents - a.costInMillicents);
}

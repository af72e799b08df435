import { GENERAL_FLOW } from "../onboarding_flow.ts";
import type { OnboardingPage, PhoneOnboardingDefinition } from "../onboarding_step.ts";

interface CanvasFlow {
  key: string;
  pages: readonly { page: OnboardingPage; label: string }[];
}

/** The general flow, and after it those with the given keys. One that a version lacks is left out. */
export function canvasFlows({ flows }: PhoneOnboardingDefinition, keys: readonly string[]): CanvasFlow[] {
  return [...new Set([GENERAL_FLOW, ...keys])]
    .filter((key) => Object.hasOwn(flows, key))
    .map((key) => ({ key, pages: flows[key]!.pages.map((page) => ({ page, label: labelOf(page.componentName) })) }));
}

/** "RecordFromPlusSlide" is "Record from plus", and "GpaGoalStep" "Gpa goal". */
function labelOf(componentName: string): string {
  const words = componentName.replace(/(Slide|Step)$/, "").split(/(?=[A-Z])/);
  return [words[0], ...words.slice(1).map((word) => word.toLowerCase())].join(" ");
}

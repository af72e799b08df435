/** The key of the flow that everybody begins with. Each of the others belongs to a topic. */
export const GENERAL_FLOW = "general";

/** Which page is shown. */
export interface PhoneOnboardingRoutingState {
  /** Null in the general flow. */
  readonly flow: string | null;
  readonly flowProgress: number;
}

interface Flows {
  readonly flows: Readonly<Record<string, { readonly pages: readonly unknown[] }>>;
}

/** The page so many pages on. After the general flow come the chosen topics, one after the other, and then nothing. */
export function pageAfter(
  { flows }: Flows,
  { flow, flowProgress }: PhoneOnboardingRoutingState,
  selectedFlows: readonly string[],
  numPages = 1,
): PhoneOnboardingRoutingState | undefined {
  const next = flowProgress + numPages;
  if (next < flows[flow ?? GENERAL_FLOW]!.pages.length) return { flow, flowProgress: next };
  const nextFlow = selectedFlows[flow === null ? 0 : selectedFlows.indexOf(flow) + 1];
  return nextFlow === undefined ? undefined : firstPageOf(nextFlow);
}

export function firstPageOf(flow: string): PhoneOnboardingRoutingState {
  return { flow, flowProgress: 0 };
}

/** What usage records call a page. */
export function getOnboardingPageKey({
  componentName,
  flow,
  flowProgress,
  trackable,
}: PhoneOnboardingRoutingState & { trackable?: string; componentName?: string }): string {
  return trackable || componentName || `${flow ?? GENERAL_FLOW}:${flowProgress}`;
}

/** The slide about syncing puts the way to the computer on the clipboard only where somebody has just chosen to take notes. */
export function copiesDownloadLink({ flow, flowProgress }: PhoneOnboardingRoutingState): boolean {
  return flow === "Notes" && flowProgress === 4;
}

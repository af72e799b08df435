import { Accounts } from "#client/settings/account/accounts.ts";
import { localStorageIfAny, readLocalStorage } from "#libs/shared/local_storage.ts";
import type { InteractiveOnboardingState } from "./flow.ts";
import { onboardingPageOrder } from "./page_order.ts";

const storedKey = () => `onboardingProgress.${Accounts.userId()}`;

/** Where somebody was who has closed the window in the middle. A PDF is among the notes by then, and nobody with notes comes back here. */
export function readProgress(demoFirst: boolean): InteractiveOnboardingState | undefined {
  try {
    const state = JSON.parse(readLocalStorage(storedKey()) ?? "null");
    return onboardingPageOrder(state, demoFirst).includes(state.page) ? state : undefined;
  } catch {
    return undefined;
  }
}

export function keepProgress(state: InteractiveOnboardingState): void {
  if (!state.uploaded) localStorageIfAny()?.setItem(storedKey(), JSON.stringify(state));
}

export const forgetProgress = (): void => localStorageIfAny()?.removeItem(storedKey());

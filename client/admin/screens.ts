import type { FunctionComponent } from "react";
import { isMcatModerator } from "#client/settings/account/account_facts.ts";
import { hasRight } from "#client/settings/account/accounts.ts";
import { SignInStore } from "#client/storage/backend/sign_in.ts";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import type { AdminRight } from "./rights.ts";

export interface AdminScreenProps {
  /** From the address: whose record is asked for. */
  userId?: string;
}

export interface AdminScreen {
  /** `panel` in the address. */
  id: string;
  title: string;
  group: "Users" | "Tools" | "Statistics" | "AI" | "Content";
  /** Without it the screen is not listed, its code does not load and it sends nothing. */
  right: AdminRight | "moderator";
  Screen: FunctionComponent<AdminScreenProps>;
}

/** Every page for the people who run the backend, in the order of the menu. */
export const adminScreens: readonly AdminScreen[] = [
  {
    id: "globalKeys",
    title: "Global keys",
    group: "Tools",
    right: "ADMIN_GLOBAL_KEYS",
    Screen: lazyComponent(async () => (await import("./tools/global_keys.tsx")).GlobalKeys),
  },
  {
    id: "usage",
    title: "Usage",
    group: "Statistics",
    right: "ADMIN_STATS",
    Screen: lazyComponent(async () => (await import("./statistics/usage_page.tsx")).UsagePage),
  },
  {
    id: "signUps",
    title: "Sign-ups and revenue",
    group: "Statistics",
    right: "ADMIN_STATS",
    Screen: lazyComponent(async () => (await import("./statistics/sign_ups_page.tsx")).SignUpsPage),
  },
  {
    id: "flows",
    title: "Flows and experiments",
    group: "Statistics",
    right: "ADMIN_STATS",
    Screen: lazyComponent(async () => (await import("./statistics/flows_page.tsx")).FlowsPage),
  },
];

/**
 * Whether the signed-in account may open the screen. Reactive. It only decides what is offered: the backend asks again at
 * every request, since a person can change what this device knows of the account.
 */
export function mayOpen({ right }: AdminScreen): boolean {
  if (!SignInStore.get()) return false;
  return right === "moderator" ? isMcatModerator() : hasRight(right);
}

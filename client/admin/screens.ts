/*
 * Holds the menu of the admin pages as data and decides which of its entries the signed-in account
 * is offered. Each entry ties an id from the address to a title, a group, the right it needs and a
 * component that loads on demand. mayOpen takes such an entry and compares its right with what the
 * device knows of the account. A new page therefore needs an entry here and a module that exports
 * its component, but no change to the check.
 */
import type { FunctionComponent } from "react";
import { isMcatModerator } from "#client/settings/account/account_facts.ts";
import { hasRight } from "#client/settings/account/accounts.ts";
import { SignInStore } from "#client/storage/backend/sign_in.ts";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import type { AdminRight } from "./rights.ts";

/**
 * Each screen gets the same props, whether it uses them or not. Both are optional, since a screen
 * can also be opened from the menu without naming a record, so a screen must cope with either one
 * missing.
 */
export interface AdminScreenProps {
  /** From the address: whose record is asked for. */
  userId?: string;
  /** The same for a run of AI. */
  runId?: string;
}

/**
 * The id is part of addresses, so changing one breaks links that people have kept. It has to be
 * unique in the list, or an address would fit two screens. The entry for finding a user takes its
 * id from USER_PANEL, which keeps it equal to the panel that an address with only a user leads to.
 */
export interface AdminScreen {
  /** `panel` in the address. */
  id: string;
  /**
   * For people only: unlike the id, it can be reworded without touching any address.
   */
  title: string;
  /**
   * Entries of one group needn't stand together in the list: "auditLogs" belongs to "Statistics"
   * but comes after the entries of "Content". Whoever draws the groups has to gather them by this
   * field and not by their neighbours.
   */
  group: "Users" | "Tools" | "Statistics" | "AI" | "Content";
  /** Without it the screen is not listed, its code does not load and it sends nothing. */
  right: AdminRight | "moderator";
  /**
   * Wrapped in lazyComponent with an import inside a function, so listing the screens doesn't load
   * their code. Several screens may share a module: ZibOwner, UserLists and UserTable all come
   * from user_lists.tsx, and each entry picks its own export. A static import of such a module
   * here would pull its code in together with the menu.
   */
  Screen: FunctionComponent<AdminScreenProps>;
}

/** An address that names a user and no panel leads there. */
export const USER_PANEL = "userAndKbLookup";

/** Every page for the people who run the backend, in the order of the menu. */
export const adminScreens: readonly AdminScreen[] = [
  {
    id: USER_PANEL,
    title: "Find a user",
    group: "Users",
    right: "ADMIN_LOOKUP_USER",
    Screen: lazyComponent(async () => (await import("./users/user_page.tsx")).UserPage),
  },
  {
    id: "zibOwner",
    title: "Owner of a bullet",
    group: "Users",
    right: "ADMIN_LOOKUP_USER",
    Screen: lazyComponent(async () => (await import("./users/user_lists.tsx")).ZibOwner),
  },
  {
    id: "bulkSettings",
    title: "Settings of many users",
    group: "Users",
    right: "ADMIN_SET_SYNCED_USER_DATA",
    Screen: lazyComponent(async () => (await import("./users/bulk_settings.tsx")).BulkSettings),
  },
  {
    id: "userLists",
    title: "Lists of users",
    group: "Users",
    right: "ADMIN_USER_LISTS",
    Screen: lazyComponent(async () => (await import("./users/user_lists.tsx")).UserLists),
  },
  {
    id: "userTable",
    title: "Table of all users",
    group: "Users",
    right: "ADMIN_USER_DOWNLOAD",
    Screen: lazyComponent(async () => (await import("./users/user_lists.tsx")).UserTable),
  },
  {
    id: "globalKeys",
    title: "Global keys",
    group: "Tools",
    right: "ADMIN_GLOBAL_KEYS",
    Screen: lazyComponent(async () => (await import("./tools/global_keys.tsx")).GlobalKeys),
  },
  {
    id: "fixTickets",
    title: "Fix tickets",
    group: "Tools",
    right: "ADMIN_FIX_TICKETS",
    Screen: lazyComponent(async () => (await import("./tools/fix_tickets.tsx")).FixTickets),
  },
  {
    id: "feedback",
    title: "Feedback",
    group: "Tools",
    right: "ADMIN_FEEDBACK",
    Screen: lazyComponent(async () => (await import("./tools/feedback.tsx")).Feedback),
  },
  {
    id: "notifications",
    title: "Notifications",
    group: "Tools",
    right: "ADMIN_NOTIFICATIONS",
    Screen: lazyComponent(async () => (await import("./tools/notifications.tsx")).Notifications),
  },
  {
    id: "emails",
    title: "E-mails",
    group: "Tools",
    right: "ADMIN_EMAILS",
    Screen: lazyComponent(async () => (await import("./tools/emails.tsx")).Emails),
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
  {
    id: "catalogue",
    title: "Community catalogue",
    group: "Content",
    right: "ADMIN_CONTENT_SHARING",
    Screen: lazyComponent(async () => (await import("./catalogue/catalogue_page.tsx")).CataloguePage),
  },
  {
    id: "curriculum",
    title: "Curriculum",
    group: "Content",
    right: "moderator",
    Screen: lazyComponent(async () => (await import("./curriculum/moderator_home.tsx")).MCATAdminHome),
  },
  {
    id: "pipelineRuns",
    title: "Pipeline runs of lessons",
    group: "Content",
    right: "moderator",
    Screen: lazyComponent(async () => (await import("./curriculum/lesson_pages.tsx")).PipelineRunsPage),
  },
  {
    id: "auditLogs",
    title: "Audit log",
    group: "Statistics",
    right: "ADMIN_AUDIT_LOGS",
    Screen: lazyComponent(async () => (await import("./statistics/audit_log_page.tsx")).AdminAuditLogPage),
  },
  {
    id: "aiUsage",
    title: "Usage and costs",
    group: "AI",
    right: "ADMIN_AI",
    Screen: lazyComponent(async () => (await import("./ai/prompt_pages.tsx")).AiUsagePage),
  },
  {
    id: "aiRequests",
    title: "Request log",
    group: "AI",
    right: "ADMIN_AI",
    Screen: lazyComponent(async () => (await import("./ai/request_log_page.tsx")).RequestLogPage),
  },
  {
    id: "aiPrompts",
    title: "Prompts of features",
    group: "AI",
    right: "ADMIN_AI",
    Screen: lazyComponent(async () => (await import("./ai/prompt_pages.tsx")).PromptMapPage),
  },
  {
    id: "aiConsole",
    title: "Console",
    group: "AI",
    right: "ADMIN_AI",
    Screen: lazyComponent(async () => (await import("./ai/ai_console.tsx")).AiConsolePage),
  },
  {
    id: "aiDebugInfo",
    title: "Debug records",
    group: "AI",
    right: "ADMIN_AI_PROMPT_TEXT",
    Screen: lazyComponent(async () => (await import("./ai/debug_info_page.tsx")).AiDebugInfoDisplay),
  },
  {
    id: "promptPipelines",
    title: "Pipeline runs",
    group: "AI",
    right: "ADMIN_AI",
    Screen: lazyComponent(async () => (await import("./ai/pipeline_page.tsx")).PromptPipelinePage),
  },
  {
    id: "imageLookup",
    title: "Image lookup",
    group: "AI",
    right: "ADMIN_AI",
    Screen: lazyComponent(async () => (await import("./ai/image_lookup_page.tsx")).AiImageLookup),
  },
];

/**
 * Whether the signed-in account may open the screen. Reactive. It only decides what is offered: the backend asks again at
 * every request, since a person can change what this device knows of the account.
 */
export function mayOpen({ right }: AdminScreen): boolean {
  // Signed out, nothing is offered, and neither of the checks below is asked. After that
  // "moderator" goes its own way, because it is no AdminRight that hasRight could look up:
  // "curriculum" asks isMcatModerator, while "usage" asks for ADMIN_STATS.
  if (!SignInStore.get()) return false;
  return right === "moderator" ? isMcatModerator() : hasRight(right);
}

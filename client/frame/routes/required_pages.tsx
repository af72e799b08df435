import type { ComponentType } from "react";
import { Tracker } from "#client/runtime/tracker.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { TabSyncedSession } from "#client/storage/worker/tab_synced_session.ts";
import { MigrationPage } from "../screen/migration_page.tsx";
import { mount } from "./mount.tsx";
import { router } from "./page_router.ts";

interface RequiredPage {
  /** Reactive. */
  isRequired(): boolean;
  screen: ComponentType;
}

/** What comes before everything else while its state lasts; the first one counts. */
const requiredPages: readonly RequiredPage[] = [
  { isRequired: () => TabSyncedSession.migrationPageProgress.get() !== undefined, screen: MigrationPage },
];

let shown: RequiredPage | undefined;

/**
 * Asked by every route before it shows something: true when a required page has the window. Such a page has no address, so
 * the window stands where the user wanted to go, and shows that as soon as the state is over.
 */
export function checkRedirects(): boolean {
  const required = findRequired();
  if (required && required !== shown) mount(required.screen, {});
  shown = required;
  return required !== undefined;
}

/** Called once, before the router starts. */
export function installRequiredPageRedirects(): void {
  const read = () => {
    currentKnowledgeBaseId();
    for (const page of requiredPages) page.isRequired();
  };
  Tracker.runOnDepsChange(read, () => setTimeout(showWhatIsDue), "required-page-redirects");
}

/** Resolves when the window shows what the user wanted to see. */
export async function waitUntilNoPageIsRequired(): Promise<void> {
  await new Promise<void>((resolve) => {
    Tracker.autorun((wait) => {
      if (requiredPages.some((page) => page.isRequired())) return;
      wait.stop("over");
      resolve();
    }, "waitUntilNoPageIsRequired");
  });
  showWhatIsDue();
}

function showWhatIsDue(): void {
  const hadRequiredPage = shown !== undefined;
  if (!checkRedirects() && hadRequiredPage) router.reload();
}

function findRequired(): RequiredPage | undefined {
  return Tracker.nonreactive(() => requiredPages.find((page) => page.isRequired()));
}

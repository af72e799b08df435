import { isOnboardingDue, onboardingSettings } from "#client/pages/account/onboarding_state.ts";
import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { isSignedOut } from "#client/settings/account/accounts.ts";
import { FastSession } from "#client/settings/fast_session.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { TabSyncedSession } from "#client/storage/worker/tab_synced_session.ts";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import { requiredPages } from "#client/window/needs.ts";
import { router } from "#client/window/routes/page_router.ts";
import { mount } from "#client/window/screen/mount.tsx";
import { provide } from "#libs/shared/service.ts";
import { isInitialSyncDoneForDisplay, migrationProgress } from "./loading_notes.ts";
import { RequiredPages } from "./required_pages.ts";
import { followEndOfSession, isSignInDue } from "./sign_in_due.ts";

const screens = () => import("./waiting_screens.tsx");
const MigrationPage = lazyComponent<object>(async () => (await screens()).MigrationPage, null);
const Syncing = lazyComponent<object>(async () => (await screens()).Syncing, null);

/** What the first screen lists can be shown: an empty frame after the notes have been prepared would look like none. */
export const areListsRead = new ReactiveVar(false, undefined, "areListsRead");

/** There the same is asked. */
const isWithTutor = () => Tracker.nonreactive(() => router.current().name === "ZibbyOnboarding");

const pages = new RequiredPages(router, [
  {
    isRequired: (isShown) => migrationProgress() !== undefined || (isShown && !areListsRead.get()),
    show: () => mount(MigrationPage, {}),
  },
  {
    isRequired: (isShown) =>
      Boolean(TabSyncedSession.initialLoginDownload(currentKnowledgeBaseId()).get()) ||
      (isShown && !isInitialSyncDoneForDisplay()),
    show: () => mount(Syncing, {}),
  },
  {
    // Who has logged out since then goes on alone.
    isRequired: () => (isSignInDue.get() && !isSignedOut()) || TabSyncedSession.loggingOut.get(),
    route: "SignIn",
  },
  { isRequired: () => FastSession.redirectToPrivacyConsentPage.get(), route: "PrivacyHub" },
  { isRequired: () => onboardingSettings.warnUserAboutExistingPassword.get(), route: "ExistingPasswordWarning" },
  { isRequired: () => isOnboardingDue() && !isWithTutor(), route: "Dec2025OnboardingExperiment3" },
]);

/** Asked by every route before it shows something, but those of the required pages: true when one of them has the window. */
export const checkRedirects = (): boolean => pages.check();

/** Called once, when the routes are registered and before the router starts. */
export function installRequiredPageRedirects(): void {
  provide(requiredPages, pages);
  followEndOfSession();
  pages.watch();
}

export const waitUntilNoPageIsRequired = (): Promise<void> => pages.waitUntilNoneIsRequired();

/** Resolves when it can be drawn. */
export async function waitUntilPageIsRequired(): Promise<void> {
  await pages.waitUntilOneIsRequired();
  await Promise.all([MigrationPage.load(), Syncing.load()]);
}

/*
 * Builds the route table for the ways in: the home page, the welcome screens of new accounts and
 * the links to community tags. The screens themselves are provided through onboardingScreens, and
 * a route is disabled while its own is missing. Visitors who are signed out are sent to the notes
 * from the welcome addresses, and asked to sign in at those of community tags.
 */
import { openSignInPopup } from "#client/frame/account/ways_in.ts";
import { translate } from "#client/runtime/translate.ts";
import { Accounts, isSignedOut } from "#client/settings/account/accounts.ts";
import { enableOct2026PDFAITutorRightSidebar } from "#client/settings/experiments/feature_switches.ts";
import { UserDataStoreUtils } from "#client/settings/user_data_store.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import { CenteredSpinner } from "#client/ui/controls/spinner.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import { backendBaseUrl, Env } from "#libs/shared/env.ts";
import { onboardingScreens } from "../needs.ts";
import { mount } from "./mount.tsx";
import { router } from "./page_router.ts";
import { checkRedirects } from "./required/check_redirects.ts";
import { makeRouteDefinitionTable } from "./route_table.ts";
import { showScreen } from "./show_screen.tsx";

const withoutSidebars = { hideLeftSidebar: true, hideRightSidebar: true };
/**
 * Gives back a function, so the lookup happens when the route is asked about, not when the table
 * is built. The non-null assertions on these screens rely on it.
 */
const isMissing = (name: keyof ReturnType<typeof onboardingScreens>) => () => !onboardingScreens()[name];

export const routes = makeRouteDefinitionTable()
  .route({
    name: "HomePageExperiment",
    path: "/home",
    disabled: isMissing("HomePageNov2025Experiment"),
    action: () => mount(onboardingScreens().HomePageNov2025Experiment!, {}),
  })
  .route({
    name: "Dec2025OnboardingExperiment3",
    path: "/welcome",
    title: "Welcome",
    disabled: () => !backendBaseUrl,
    async action() {
      if (isSignedOut()) router.redirect(router.pathFor("Notes"));
      else (await import("./first_steps.ts")).showFirstSteps();
    },
  })
  .route({
    name: "ZibbyOnboarding",
    path: "/zibby",
    title: "Welcome",
    disabled: () => !backendBaseUrl,
    action: beginWithTutor,
  })
  .route({
    name: "TryOnboardingRoute",
    path: "/onboarding_versions",
    // Open when the screen is provided and the deployment is one for development; either one
    // lacking disables it.
    disabled: () => !onboardingScreens().TryOnboarding || !Env.deploy.isDevelopment,
    action() {
      const { TryOnboarding } = onboardingScreens();
      showScreen(TryOnboarding && <TryOnboarding />, withoutSidebars);
    },
  })
  .route({
    name: "CommunityTag",
    path: "/community_tag/:id",
    disabled: isMissing("openCommunityTag"),
    action({ id }) {
      if (isSignedOut()) openSignInPopup();
      else openCommunityTag(id);
    },
  })
  .route({
    name: "CommunityTags",
    path: "/community_tags",
    disabled: isMissing("openCommunityTag"),
    action() {
      if (!isSignedOut()) return openCommunityTag();
      toast.info(translate("Sign up first, and then use that link again!"));
      openSignInPopup();
    },
  });

/** For new accounts only, like the other way. Their settings have to be there: the answers are written into them. */
async function beginWithTutor(): Promise<void> {
  if (checkRedirects()) return;
  // Both are remembered before the first wait, to be compared at the end.
  const [{ context }, userId] = [router.current(), Accounts.userId()];
  if (isSignedOut() || !enableOct2026PDFAITutorRightSidebar()) return router.redirect(router.pathFor("Notes"));
  await UserDataStoreUtils.waitUntilLoaded({ stores: [SettingSyncType.Sync] });
  const { areFirstStepsWanted, showZibbyOnboarding } = await import("./first_steps.ts");
  const areWanted = await areFirstStepsWanted();
  // During the waits the user may have opened another address or changed the account. The answer
  // then belongs to a visit or a user that is gone, and nothing is shown.
  if (router.current().context !== context || Accounts.userId() !== userId) return;
  if (areWanted) showZibbyOnboarding();
  else router.redirect(router.pathFor("Notes"));
}

/**
 * Called without an id from /community_tags. The spinner comes first, so that whatever the
 * provided function shows can replace it.
 */
function openCommunityTag(id?: string): void {
  showScreen(<CenteredSpinner />);
  onboardingScreens().openCommunityTag!(id);
}

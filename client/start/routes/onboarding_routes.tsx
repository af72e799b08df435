/*
 * Defines the two addresses where new accounts begin, both disabled without a server. /welcome
 * leads signed-out visitors to the notes and others to their first steps; /zibby goes through
 * beginWithTutor, which also waits for synced settings and asks whether first steps are wanted.
 */
import { Accounts, isSignedOut } from "#client/settings/account/accounts.ts";
import { enableOct2026PDFAITutorRightSidebar } from "#client/settings/experiments/feature_switches.ts";
import { UserDataStoreUtils } from "#client/settings/user_data_store.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import { router } from "#client/window/routes/page_router.ts";
import { makeRouteDefinitionTable } from "#client/window/routes/route_table.ts";
import { backendBaseUrl } from "#libs/shared/env.ts";
import { checkRedirects } from "./required/check_redirects.ts";

export const routes = makeRouteDefinitionTable()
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
  });

/** For new accounts only, like the other way. Their settings have to be there: the answers are written into them. */
async function beginWithTutor(): Promise<void> {
  if (checkRedirects()) return;
  // Read before the first await, as the mark of this visit and this account.
  const [{ context }, userId] = [router.current(), Accounts.userId()];
  if (isSignedOut() || !enableOct2026PDFAITutorRightSidebar()) return router.redirect(router.pathFor("Notes"));
  await UserDataStoreUtils.waitUntilLoaded({ stores: [SettingSyncType.Sync] });
  const [{ areFirstStepsWanted }, { showZibbyOnboarding }] = await Promise.all([
    import("./required/prepare_onboarding.ts"),
    import("./first_steps.ts"),
  ]);
  const areWanted = await areFirstStepsWanted();
  // During the waits the user may have gone elsewhere or changed accounts. Without this test a
  // late answer would cover the new page or redirect away from it.
  if (router.current().context !== context || Accounts.userId() !== userId) return;
  if (areWanted) showZibbyOnboarding();
  else router.redirect(router.pathFor("Notes"));
}

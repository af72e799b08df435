/*
 * Starts the first steps on a phone and gives developers pages to look at them. Both phone
 * addresses call begin with their version; it asks for redirects, the device, the settings and
 * whether the steps are wanted, and only then mounts PhoneOnboarding. After its waits it compares
 * the context of the visit, so that a late answer does not replace a page opened meanwhile.
 * Finishing writes a status, and turnOnReminders stores the chosen schedule.
 */
import type { ReactElement } from "react";
import { onboardingSettings } from "#client/pages/account/onboarding_state.ts";
import { NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { type StudyReminderSchedule, studyReminders } from "#client/settings/study_reminders.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { UserDataStoreUtils } from "#client/settings/user_data_store.ts";
import { RouteLink } from "#client/ui/controls/route_link.tsx";
import { CenteredSpinner } from "#client/ui/controls/spinner.tsx";
import { router } from "#client/window/routes/page_router.ts";
import { makeRouteDefinitionTable } from "#client/window/routes/route_table.ts";
import { mount } from "#client/window/screen/mount.tsx";
import { showScreen } from "#client/window/screen/show_screen.tsx";
import { Env } from "#libs/shared/env.ts";
import { checkRedirects } from "./required/check_redirects.ts";

/**
 * These are also the names that onboarding_pages.tsx exports, since begin reads
 * definitions[version]. Both have to be renamed together.
 */
type Version = "march2026Onboarding" | "v2Onboarding";

/** The first steps on a phone, in two versions, and all their pages side by side for developers. */
export const phoneOnboardingRoutes = makeRouteDefinitionTable()
  .route({
    name: "NewMobileOnboarding",
    path: "/mobile_onboarding",
    action: () => begin("v2Onboarding"),
  })
  .route({
    name: "March2026PhoneOnboardingExperiment1",
    path: "/mobile_onboarding_march",
    action: () => begin("march2026Onboarding"),
  })
  .route({
    name: "MobileOnboardingCanvasDev",
    path: "/mobile_onboarding_canvas",
    title: "Phone onboarding",
    async action() {
      const { OnboardingCanvas } = await import("#client/onboarding/phone/canvas/onboarding_canvas.tsx");
      return () => showScreen(<OnboardingCanvas />, { hideLeftSidebar: true, hideRightSidebar: true });
    },
  })
  .route({
    name: "TryOnboardingRoute",
    path: "/onboarding_versions",
    disabled: () => !Env.deploy.isDevelopment,
    action: () => showScreen(<OnboardingVersions />, { hideLeftSidebar: true, hideRightSidebar: true }),
  });

/** For who builds them. Each begins only where there are no notes. */
function OnboardingVersions(): ReactElement {
  // The keys are names of routes. One that the router does not have leaves an empty item in the
  // list, where a link would lead nowhere.
  const versions = {
    Dec2025OnboardingExperiment3: "First steps",
    ZibbyOnboarding: "First steps with the tutor",
    NewMobileOnboarding: "On a phone",
    March2026PhoneOnboardingExperiment1: "On a phone, March 2026",
    MobileOnboardingCanvasDev: "All pages of the phone side by side",
  };
  return (
    <ul className="flex flex-col gap-2 p-10 text-ui">
      {Object.entries(versions).map(([routeName, text]) => (
        <li key={routeName}>{router.has(routeName) && <RouteLink routeName={routeName}>{text}</RouteLink>}</li>
      ))}
    </ul>
  );
}

async function begin(version: Version): Promise<void> {
  if (checkRedirects()) return;
  if (!Env.mobile.mode.isPhone) return router.redirect(router.pathFor("Root"));
  const { context } = router.current();
  // Covers the waits that follow, for the settings and for the answer about the first steps.
  mount(CenteredSpinner, {});
  await UserDataStoreUtils.waitUntilLoaded();
  const { areFirstStepsWanted } = await import("./required/prepare_onboarding.ts");
  const areWanted = await areFirstStepsWanted();
  // Another context means that the user has gone on, so neither the redirect nor the pages may
  // follow.
  if (router.current().context !== context) return;
  if (!areWanted) return router.redirect(router.pathFor("MobileHome"));
  const [{ PhoneOnboarding }, definitions] = await Promise.all([
    import("#client/onboarding/phone/phone_onboarding.tsx"),
    import("#client/onboarding/phone/onboarding_pages.tsx"),
  ]);
  // Asked again, since loading the pages was one more wait.
  if (router.current().context !== context) return;
  // void: the pages do not wait until the usage is recorded.
  void recordUsage("StartOnboarding_MobileV2");
  const onFinish = (how: "COMPLETED" | "SKIPPED") => onboardingSettings.status.set(how, NOT_FOR_UNDO);
  // A component of its own for each visit, so that each begins at the first page.
  mount(() => <PhoneOnboarding definition={definitions[version]} onFinish={onFinish} onRemind={turnOnReminders} />, {});
}

async function turnOnReminders({ days, hour, minute }: StudyReminderSchedule): Promise<void> {
  // The writes run one after the other with isOn last, so reminders are turned on only once days,
  // hour and minute are stored. A write that fails ends the function before that.
  await studyReminders.days.set(days, NOT_FOR_UNDO);
  await studyReminders.hour.set(hour, NOT_FOR_UNDO);
  await studyReminders.minute.set(minute, NOT_FOR_UNDO);
  await studyReminders.isOn.set(true, NOT_FOR_UNDO);
  // Loaded only here, for those who chose reminders.
  const { registerPushNotifications } = await import("#client/pages/phone/push_permission.ts");
  await registerPushNotifications({ displayMode: "none" });
}

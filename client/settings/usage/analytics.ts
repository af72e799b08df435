import { getPlatformType, getServerType } from "#client/diagnostics/release_name.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { joinServerUrl, requestFromBackend } from "#client/storage/backend/backend_request.ts";
import { SignInStore } from "#client/storage/backend/sign_in.ts";
import { AppVersion } from "#libs/shared/app_version.ts";
import { backendBaseUrl, Env } from "#libs/shared/env.ts";
import { localStorageIfAny, readLocalStorage } from "#libs/shared/local_storage.ts";
import { AB_N_TESTS, getLocalExperimentVisitorId, getLocalTestGroup } from "../experiments/ab_tests.ts";
import { ExperimentStorageKind } from "../experiments/experiment_definitions.ts";
import { Trackables } from "./trackables.ts";

/*
 * Tells a backend, without naming the account, which arms of the local tests a device is in and how far it came on the way to
 * an account. Each thing is sent once and never again, even if that failed. Without a backend nothing is sent or noted.
 */

/** No other event leaves the device in this way. */
const TrackableEvents: ReadonlySet<string> = new Set([
  Trackables.OnboardingSlideshowStarted,
  Trackables.OnboardingSlideshowCompleted,
  Trackables.SignUp,
  Trackables.SignIn,
  Trackables.ClickSignUpThenSignedUp,
  Trackables.ClickSignUpThenSignedIn,
]);

export async function captureAnalyticsEvent(event: string): Promise<void> {
  if (!TrackableEvents.has(event) || !isFirstTime(`event.${event}`)) return;
  await registerAnalyticsGroup();
  await send("/analytics/capture", { _id: getLocalExperimentVisitorId(), event });
}

export async function registerAnalyticsGroup(): Promise<void> {
  if (SignInStore.get() || !isFirstTime("SENT_LOCAL_RANDOM_GROUP_TO_SERVER")) return;
  const visitorId = getLocalExperimentVisitorId();
  const localTests = Object.keys(AB_N_TESTS).filter((name) => AB_N_TESTS[name].type === ExperimentStorageKind.Local);
  const infos = {
    _id: visitorId,
    signUpVersion: AppVersion,
    isPhoneShell: Env.app.isPhoneShell,
    isDesktop: Env.app.isDesktop,
    Platform_Type: getPlatformType(),
    Server_Type: getServerType(),
    Created_At: currentTimeMs(),
    ...Object.fromEntries(localTests.map((name) => [`abGroup.${name}`, getLocalTestGroup(name, visitorId)])),
  };
  await send("/analytics/register", { infos });
}

function isFirstTime(marker: string): boolean {
  const storage = localStorageIfAny();
  if (!backendBaseUrl || !storage || readLocalStorage(marker)) return false;
  storage.setItem(marker, "true");
  return true;
}

async function send(path: string, data: object): Promise<void> {
  await requestFromBackend(joinServerUrl(path), { method: "POST", data }).catch((error) =>
    console.warn(`Nothing was sent to ${path}`, error),
  );
}

import { useTrackerReactive } from "#client/runtime/signals/tracker_hook.ts";
import { Env } from "#libs/shared/env.ts";
import { type ExperimentKey, ExperimentKeys } from "./experiment_keys.ts";
import { isInExperiment, type MembershipOptions } from "./experiments.ts";

const INTERACTIVE_LEARN: ExperimentKey[] = [
  ExperimentKeys.Sep2026InteractiveLearn,
  ExperimentKeys.Oct2026InteractiveLearnAndInteractiveOnboarding,
  ExperimentKeys.Oct2026InteractiveLearnVideoOnboarding,
  ExperimentKeys.Oct2026InteractiveLearnShortZibbyDemoFirstOnboarding,
];

const INTERACTIVE_LEARN_AND_TUTOR: ExperimentKey[] = [
  ...INTERACTIVE_LEARN,
  ExperimentKeys.Oct2026AITutorAndBeautifulQueue,
  ExperimentKeys.Oct2026AITutorBeautifulQueueAndInteractiveOnboarding,
];

const LATER_ONBOARDING: ExperimentKey[] = [
  ExperimentKeys.Dec2025OnboardingExperiment4TabToAddDelimiter,
  ExperimentKeys.Dec2025OnboardingExperiment5Streamlined,
  ExperimentKeys.Jan2026OnboardingExperiment3LongerSurvey,
  ExperimentKeys.Feb2026OnboardingExperiment1AllPDF,
  ExperimentKeys.Jan2026OnboardingExperiment4ClozeCards,
  ExperimentKeys.Jan2026OnboardingExperiment1ClassesExamsOnboarding,
  ExperimentKeys.Jan2026OnboardingExperiment2Video,
];

const NEW_ONBOARDING: ExperimentKey[] = [
  ExperimentKeys.Dec2025OnboardingExperiment2,
  ExperimentKeys.Dec2025OnboardingExperiment3,
  ...LATER_ONBOARDING,
];

// Interactive learning is there for everybody: nobody assigns accounts to its groups when there is no backend.

export function enableOct2026PDFAITutorRightSidebar(): boolean {
  return true;
}

export function isInteractiveLearnOn(): boolean {
  return true;
}

export function useInteractiveLearnOn(): boolean {
  return useTrackerReactive(isInteractiveLearnOn, [], "useInteractiveLearnOn");
}

// Bundles whose trials are decided: they answer the same for everybody.

export const inStudentOnboardingExperimentBundle = (): boolean => true;
export const inSurveySlidesExperimentBundle = (): boolean => true;
export const inSlidesOnboardingBundle = (): boolean => true;
export const inResurrectionSlidesBundle = (): boolean => true;
export const inFrozenBundleOn = (): boolean => true;
export const inFrozenBundleOff = (): boolean => false;

/** The versions of the onboarding on computers that lead into interactive learning. */
export const INTERACTIVE_LEARN_DESKTOP_VERSIONS: ReadonlySet<string> = new Set([
  "October2026InteractiveLearnDesktopV6",
  "October2026InteractiveLearnDesktopV7",
  "October2026InteractiveLearnDesktopV8",
]);

// All that follows is reactive and asks for the signed-in account, unless it is given another one.

export function isUserInInteractiveLearnExperiment(userId?: string): boolean {
  return isInAny(INTERACTIVE_LEARN, userId);
}

export function isUserInMobileInteractiveLearn(userId?: string): boolean {
  return (
    isInAny(INTERACTIVE_LEARN_AND_TUTOR, userId, { anyDevice: true }) ||
    isInExperiment(ExperimentKeys.Aug2026MobileInteractiveLearnSlides2, userId)
  );
}

/** On a phone the tools for learning have a screen of their own, in place of the right sidebar. */
function isMobileLearnScreenOn(): boolean {
  return Env.mobile.mode.isPhone && isUserInMobileInteractiveLearn();
}

export function useMobileInteractiveLearnOn(): boolean {
  return useTrackerReactive(isMobileLearnScreenOn, [], "useMobileInteractiveLearnOn");
}

/** Whether what is published for a class can be found by everybody, not only by who has the link. */
export function shareClassContentPublicly(): boolean {
  return isInAny(INTERACTIVE_LEARN_AND_TUTOR);
}

export function isUserInBeautifulQueueExperiment(userId?: string): boolean {
  return isInAny([...INTERACTIVE_LEARN_AND_TUTOR, ExperimentKeys.Oct2026BeautifulQueueOnly], userId);
}

/** Whether the practice queue opens in its "beautiful" form while the user has not chosen one. */
export function isBeautifulQueueDefault(): boolean {
  return isUserInBeautifulQueueExperiment();
}

export function isInLaterOnboardingExperiments(): boolean {
  return isInAny(LATER_ONBOARDING);
}

export function isInNewOnboardingExperiments(): boolean {
  return isInAny(NEW_ONBOARDING);
}

export function inShortenedOnboardingBundle(): boolean {
  return isInExperiment(ExperimentKeys.Dec2025OnboardingExperiment1Shortened);
}

function isInAny(keys: ExperimentKey[], userId?: string, options?: MembershipOptions): boolean {
  return keys.some((key) => isInExperiment(key, userId, options));
}

import { messageOf } from "#client/runtime/values/message_of.ts";
import { NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { reportOnboardingFailure } from "./failure_reports.ts";
import { forgetProgress } from "./interactive/saved_progress.ts";
import { firstSteps } from "./needs.ts";
import { onboardingDec2025SkippedAtPage } from "./survey.ts";

/** Leaves at once. What is stored counts from the moment on at which it is said, so nobody waits for the disk. */
export function skipOnboarding(step = "loading"): void {
  markAsOver(step);
  void recordUsage("OnboardingSlideshowSkipped");
  firstSteps().openNotes();
}

/** Whatever ends the first steps, they never come again. Open something right after it: this page is about to close. */
export function markAsOver(step: string): void {
  forgetProgress();
  Promise.all([firstSteps().complete(), onboardingDec2025SkippedAtPage.set(null, NOT_FOR_UNDO)]).catch((error) => {
    void recordUsage("InteractiveOnboardingRecoveryActionFailed", { step, source: "setup", action: "skip" });
    reportOnboardingFailure({ step, source: "setup" }, error, "skip");
    toast.error(messageOf(error));
  });
}

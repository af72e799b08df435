/*
 * Mails a link to somebody who is going through onboarding on a phone, so that they can go on at a
 * computer. Each action has a `run` that sends one server request and catches its failure, so that
 * a failed request ends in a recorded event or a message and not in a rejected promise. The
 * sign-in action moves to the next page itself, while the other two answer true or false. When one
 * of those two fails, it shows the web address that the mail would have led to.
 */
import type { ReactNode } from "react";
import { translate } from "#client/runtime/translate.ts";
import { callServerApi } from "#client/storage/backend/backend_request.ts";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import type { OnboardingAction, OnboardingStep } from "../onboarding_step.ts";

/**
 * Posts an empty object as the body. A rejection is not caught here, so a caller must handle it.
 */
const send = (path: string) => callServerApi(path, { method: "POST", data: {} });

/** On a computer it opens the account without a password. */
export const signInLinkEmail: OnboardingAction = {
  label: "Email Me a Sign-In Link",
  trackable: "ClickedEmailSignInLink_MobileV2",
  async run(step) {
    // Only the request stands inside the `try`. An error thrown by the steps after it is therefore
    // not reported as a mail that failed.
    try {
      await callServerApi("/auth/send_login_otp", { method: "POST" });
    } catch (error) {
      step.recordUsage("OnboardingError");
      step.recordUsage("CrossDeviceError");
      console.error("Failed to send sign in link email:", error);
      toast.error(translate("Something went wrong. Please try again."));
      // Leaves before the page advances, so the same page stays open and the button can be tried
      // again.
      return;
    }
    step.recordUsage("SentLoginOtpEmail_MobileV2");
    toast.success(translate("Sign in link sent!"));
    step.advanceOnboardingPage();
  },
};

/**
 * Builds the action anew for each place that offers it. `toastId` becomes the id of the success
 * toast, and a failure is recorded only if the caller names an event for it.
 */
export function downloadLinkEmail(toastId: string, failureEvent?: string): OnboardingAction {
  return {
    label: "Email Me the Download Link",
    doneLabel: "Download link sent!",
    async run(step) {
      try {
        await send("/auth/send_download_link_email");
      } catch (error) {
        if (failureEvent) step.recordUsage(failureEvent);
        console.error("Failed to send download link email:", error);
        // Waited for, so that `run` does not answer false until the dialog has been dealt with.
        await showAddressInstead(
          step,
          "/download",
          "Something went wrong. Visit <link>{{address}}</link> to get the desktop app.",
        );
        return false;
      }
      toast.success(translate("Download link sent!"), { id: toastId });
      return true;
    },
  };
}

export const importEmail: OnboardingAction = {
  label: "Email Me the Instructions",
  doneLabel: "Import email sent!",
  async run(step) {
    try {
      await send("/auth/send_import_email");
    } catch (error) {
      step.recordUsage("OnboardingError");
      console.error("Failed to send import email:", error);
      await showAddressInstead(
        step,
        "/import",
        "Something went wrong. Visit <link>{{address}}</link> to start the importer.",
      );
      return false;
    }
    toast.success(translate("Import email sent!"));
    return true;
  },
};

/** Resolves once that has been read. */
async function showAddressInstead({ webSite }: OnboardingStep, path: string, text: string): Promise<void> {
  // No address can be built without a base, so a plain toast has to do and nothing is waited for.
  if (!webSite) {
    toast.error(translate("Something went wrong. Please try again."));
    return;
  }
  // Both paths begin with a slash, so they replace whatever path `webSite` has. The shown text is
  // host plus path without the protocol, while the link uses the full `href`.
  const { host, href } = new URL(path, webSite);
  await confirmUser(translate("The email could not be sent"), {
    acceptButtonLabel: translate("Okay"),
    hasCancelButton: false,
    overrideDialogMainSection: (
      <p className="text-ui zq-clr-content-secondary">
        {translate<ReactNode>(text, {
          address: host + path,
          link: (part) => (
            <a className="font-semibold underline" href={href} target="_blank" rel="noopener noreferrer">
              {part}
            </a>
          ),
        })}
      </p>
    ),
  });
}

import { signUpAndComeBack } from "#client/queue/practice_screens/guest/sign_up_slide.tsx";
import { translate } from "#client/runtime/translate.ts";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";

/** For what the server does for accounts only. Whoever makes one, or has one, comes back to this page. */
export async function openSignUpToContinue(): Promise<void> {
  const wantsTo = await confirmUser(
    translate("The tutor answers everybody who has an account. What you have written here stays."),
    {
      title: translate("Sign up to continue"),
      acceptButtonLabel: translate("Sign up or sign in"),
      cancelButtonLabel: translate("Not now"),
    },
  );
  if (wantsTo) signUpAndComeBack("Tutor");
}

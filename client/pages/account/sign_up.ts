/*
 * Makes an account with an email address and then signs this device in to it. The request comes
 * first, then the notes about the new account, then completeSignIn, which may reload the window.
 * Every outcome the form must show is returned as a text.
 */
import { translate } from "#client/runtime/translate.ts";
import { noteNewAccount } from "#client/settings/experiments/experiment_overrides.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { callServerApi } from "#client/storage/backend/backend_request.ts";
import type { SignIn } from "#client/storage/backend/sign_in.ts";
import { onlineFlag } from "#client/storage/sync/online.ts";
import { localStorageIfAny } from "#libs/shared/local_storage.ts";
import { failureText } from "./failure_text.ts";
import { preparePasswordForServer } from "./passwords.ts";
import { nameFrom } from "./person_names.ts";
import { completeSignIn, signInAnswer } from "./session.ts";

export interface SignUpValues {
  email: string;
  displayName?: string;
  password: string;
}

/** Answers what went wrong, in words for the person, or nothing: the window then begins anew with the account. */
export async function submitSignUp({ email, displayName, password }: SignUpValues): Promise<string | undefined> {
  // Asked before the request, so that being offline gets its own sentence.
  if (!onlineFlag.triggered) return translate("You need an internet connection to sign up.");
  try {
    const answer = await callServerApi("/auth/register", {
      method: "POST",
      data: {
        email: email.trim(),
        displayName: displayName && nameFrom(displayName),
        password: preparePasswordForServer(password),
      },
      schema: signInAnswer,
      omitRequestBodyFromDebugLog: true,
    });
    // From here on the account exists on the server, whatever happens next. These notes come
    // before completeSignIn, since nothing after a reload would run.
    localStorageIfAny()?.setItem("signedUpOnThisDevice", "true");
    noteNewAccount(answer.user._id);
    await recordUsage("SignedUpWithEmail");
    // False means that the person kept the windows as they are: the account is made, but nobody is
    // signed in. That text reaches the form the same way as a failure.
    if (await completeSignIn(answer as SignIn)) return undefined;
    return translate("Your account has been made. Sign in to it when you are ready.");
  } catch (error) {
    return failureText(error);
  }
}

/*
 * Shows the form for signing in with an email address, and above it a notice when a sign-in is
 * still stored on this device. What is typed goes through signInWithPassword, and the answer goes
 * on to completeSignIn, which stores it and lets the windows begin anew. Failures come back as a
 * text in the form. The typed texts are held under the same names as those of the sign-up form, so
 * they survive the way from one to the other. While signOut runs, a shared flag replaces the page
 * with a spinner.
 */
import { type FormEvent, type ReactElement, useState } from "react";
import { translate } from "#client/runtime/translate.ts";
import { isUnauthorizedError } from "#client/storage/backend/failed_response.ts";
import { SignInStore } from "#client/storage/backend/sign_in.ts";
import { TabSyncedSession } from "#client/storage/worker/tab_synced_session.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { RouteLink } from "#client/ui/controls/route_link.tsx";
import { CenteredSpinner } from "#client/ui/controls/spinner.tsx";
import { TextField } from "#client/ui/controls/text_field.tsx";
import { useAsyncAction } from "#client/ui/hooks/use_async.ts";
import { router } from "#client/window/routes/page_router.ts";
import { AccountPage, FormError } from "./account_page.tsx";
import { EmailField } from "./email_field.tsx";
import { useEmailCheck } from "./email_problem.ts";
import { failureText } from "./failure_text.ts";
import { oauthErrorMessage } from "./oauth_errors.ts";
import { ProviderButtons } from "./provider_buttons.tsx";
import { completeSignIn, signInWithPassword, signOut } from "./session.ts";
import { useTypedSignIn } from "./typed_sign_in.ts";

/** `error`: the code with which a sign-in elsewhere has sent the person back. */
export function SignInPage({ error: code }: { error?: string }): ReactElement {
  // signOut sets this flag and takes it back in a finally, so the form returns even when signing
  // out fails.
  const isSigningOut = TabSyncedSession.loggingOut.useHook();
  const [email, setEmail] = useTypedSignIn("email");
  const [password, setPassword] = useTypedSignIn("password");
  // The code gives only the first text: useState ignores it in later renders, and the next attempt
  // clears it. A code that oauthErrorMessage has no words for gets the general sentence.
  const [error, setError] = useState(
    code && (oauthErrorMessage(code) ?? translate("Login failed. Try signing in again.")),
  );
  const earlier = SignInStore.get()?.user;
  const { isLoading, run } = useAsyncAction(async () => {
    setError(undefined);
    try {
      // signInWithPassword stores nothing; only completeSignIn changes this device. Its answer
      // false, for somebody who would rather not end open work, is no error: the form just stays
      // as it is.
      await completeSignIn(await signInWithPassword({ email, password }));
    } catch (failure) {
      setError(isUnauthorizedError(failure) ? translate("Wrong email or password.") : failureText(failure));
    }
  });
  const emailCheck = useEmailCheck(email);
  const submit = (event: FormEvent) => {
    event.preventDefault();
    // The same condition that disables the button. The email is trimmed and the password is not,
    // since spaces may belong to it: three spaces count as a password, but not as an address.
    if (!(email.trim() && password)) return;
    // The address is checked when the form is sent, and a problem keeps the request from starting;
    // EmailField then shows it.
    if (emailCheck.check()) void run();
  };
  // Must stay below the hooks: React needs the same ones in every render, and this page changes
  // between spinner and form while it is mounted.
  if (isSigningOut) return <CenteredSpinner label={translate("Logging out…")} />;
  return (
    <AccountPage title={translate("Sign in")} backRoute="Notes" hideBackButton={earlier !== undefined}>
      {earlier && <SwitchAccountsNotice email={earlier.email ?? earlier.displayName ?? ""} />}
      <ProviderButtons />
      <form noValidate onSubmit={submit} className="flex flex-col gap-4">
        <EmailField value={email} problem={emailCheck.problem} onChange={setEmail} />
        <TextField
          type="password"
          autoComplete="current-password"
          label={translate("Password")}
          value={password}
          onChange={setPassword}
        />
        <FormError>{error}</FormError>
        <Button kind="primary" size="large" type="submit" isLoading={isLoading} disabled={!email.trim() || !password}>
          {translate("Sign in")}
        </Button>
      </form>
      <p className="flex justify-between text-ui zq-clr-content-secondary">
        <SignUpLink />
        <RouteLink routeName="ForgotPassword">{translate("Forgot your password?")}</RouteLink>
      </p>
    </AccountPage>
  );
}

/** Takes along where the person wanted to go. On pointer-down: the field that loses the focus may move what stands below it. */
function SignUpLink(): ReactElement {
  // Serves both handlers of the button. The keyboard sends a click without a pointer-down, so the
  // click handler cannot go. Parameters without a value are left out: with only a source, the
  // query is { source } and has no empty redirectTo.
  const go = () => {
    const { redirectTo, source } = router.current().query;
    router.go("SignUp", {}, { ...(redirectTo && { redirectTo }), ...(source && { source }) });
  };
  return (
    <button
      type="button"
      className="zq-clr-content-accent underline underline-offset-2"
      onPointerDown={(event) => {
        event.stopPropagation();
        event.preventDefault();
        go();
      }}
      onClick={go}
    >
      {translate("Create an account")}
    </button>
  );
}

/** The backend asks an account that is signed in here to prove itself again. */
function SwitchAccountsNotice({ email }: { email: string }): ReactElement {
  // Signing out takes two presses: the first only changes the text and the button, the second runs
  // signOut. That one may ask once more about open work, and if the person declines, it returns
  // and this notice stays.
  const [isSure, setSure] = useState(false);
  const { isLoading, run } = useAsyncAction(signOut);
  return (
    <div className="flex flex-col gap-3 rounded-md bg-(--warning-soft) px-4 py-3 text-ui">
      <p>
        {isSure
          ? translate(
              "Are you sure you want to log out of this account and switch to a different account? You might have un-synced local changes.",
            )
          : translate(
              "You were previously logged in with your {{email}} account. You might have un-synced local changes. Please log back in to that account.",
              { email },
            )}
      </p>
      {isSure ? (
        <Button className="self-start" isLoading={isLoading} onClick={run}>
          {translate("Confirm and Log Out")}
        </Button>
      ) : (
        <Button className="self-start" onClick={() => setSure(true)}>
          {translate("Switch to a Different Acccount Instead")}
        </Button>
      )}
    </div>
  );
}

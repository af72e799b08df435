/*
 * Asks for an address and has the backend send a link to a new password. Submitting checks the
 * address, then runs the request. Success replaces the form with a notice; failure shows its
 * reason above the button and leaves the form for another try.
 */
import { type FormEvent, type ReactElement, useState } from "react";
import { translate } from "#client/runtime/translate.ts";
import { FastSession } from "#client/settings/fast_session.ts";
import { callServerApi } from "#client/storage/backend/backend_request.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { useAsyncAction } from "#client/ui/hooks/use_async.ts";
import { AccountPage, FormError } from "./account_page.tsx";
import { EmailField } from "./email_field.tsx";
import { useEmailCheck } from "./email_problem.ts";
import { failureText } from "./failure_text.ts";

export function ForgotPasswordPage(): ReactElement {
  // The initial function runs at the first render only, so a stored address fills the field once
  // and never overwrites what is typed.
  const [email, setEmail] = useState(() => FastSession.signIn.email.getNonReactive() ?? "");
  const [isSent, setSent] = useState(false);
  const [error, setError] = useState<string>();
  const { isLoading, run } = useAsyncAction(async () => {
    // Otherwise the message of an earlier try would stand there during the new one.
    setError(undefined);
    try {
      await callServerApi("/auth/forgot_password", { method: "POST", data: { email: email.trim() } });
      setSent(true);
    } catch (failure) {
      setError(failureText(failure));
    }
  });
  const emailCheck = useEmailCheck(email);
  const submit = (event: FormEvent) => {
    event.preventDefault();
    if (!email.trim()) return;
    if (emailCheck.check()) void run();
  };
  return (
    <AccountPage title={translate("Forgot your password?")} backRoute="SignIn">
      {isSent ? (
        // The same for an address that has no account: nobody learns who has one.
        <p role="status" className="text-ui zq-clr-content-secondary">
          {translate("If {{email}} has an account, a link to a new password is on its way.", { email: email.trim() })}
        </p>
      ) : (
        <form noValidate onSubmit={submit} className="flex flex-col gap-4">
          <EmailField value={email} problem={emailCheck.problem} onChange={setEmail} />
          <FormError>{error}</FormError>
          <Button kind="primary" size="large" type="submit" isLoading={isLoading} disabled={!email.trim()}>
            {translate("Send a link")}
          </Button>
        </form>
      )}
    </AccountPage>
  );
}

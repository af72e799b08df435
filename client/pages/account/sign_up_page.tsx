/*
 * Shows the form for making an account, for people who come on their own, by an invitation or from
 * a sign-in with an unknown address. The fields keep their texts in the session shared with the
 * sign-in form. On submit they go to submitSignUp, which answers a text to show or nothing. An
 * invitation can fix the address, and then the buttons of the providers are missing as well.
 */
import { type FormEvent, type ReactElement, useState } from "react";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { RouteLink } from "#client/ui/controls/route_link.tsx";
import { TextField } from "#client/ui/controls/text_field.tsx";
import { useAsyncAction } from "#client/ui/hooks/use_async.ts";
import { AccountPage, FormError } from "./account_page.tsx";
import { EmailField } from "./email_field.tsx";
import { useEmailCheck } from "./email_problem.ts";
import { nameOfInviter } from "./inviters.ts";
import { hintForPassword, SHORTEST_PASSWORD } from "./passwords.ts";
import { nameProblem } from "./person_names.ts";
import { ProviderButtons } from "./provider_buttons.tsx";
import { submitSignUp } from "./sign_up.ts";
import { useTypedSignIn } from "./typed_sign_in.ts";

export interface SignUpPageProps {
  email?: string;
  /** An invitation counts for one address. */
  disableEmailField?: boolean;
  /** The person has tried to sign in with an address that nobody has. */
  redirectedFromSignInOfMissingEmail?: boolean;
}

export function SignUpPage({
  email: givenEmail,
  disableEmailField,
  redirectedFromSignInOfMissingEmail,
}: SignUpPageProps): ReactElement {
  // A text that is already in the session wins over the given address, which only fills a field
  // nobody has typed in.
  const [typedEmail, setEmail] = useTypedSignIn("email", givenEmail);
  // With a locked field the invited address wins over what the session holds. If "a@x" was typed
  // earlier and the invitation is for "b@x", the form shows and sends "b@x". Without a given
  // address, the typed one counts even when the field is locked.
  const email = (disableEmailField && givenEmail) || typedEmail;
  const [displayName, setDisplayName] = useTypedSignIn("displayName");
  const [password, setPassword] = useTypedSignIn("password");
  const [error, setError] = useState<string>();
  const { isLoading, run } = useAsyncAction(async () => {
    setError(undefined);
    // No try is needed around the request: submitSignUp catches its failures and answers them as
    // text. Undefined leaves the error line empty.
    setError(await submitSignUp({ email, displayName, password }));
  });
  // The button and the submit handler share this condition. Only the address is trimmed; the
  // spaces in a password count towards its length. The name is judged by nameProblem alone, which
  // also words the error below its field.
  const canSubmit = email.trim() !== "" && password.length >= SHORTEST_PASSWORD && !nameProblem(displayName);
  const emailCheck = useEmailCheck(email);
  const submit = (event: FormEvent) => {
    event.preventDefault();
    if (!canSubmit) return;
    // Kept apart from canSubmit, so that a doubtful address leaves the button usable and is
    // reported only when the form is sent.
    if (emailCheck.check()) void run();
  };
  const inviterName = nameOfInviter();
  return (
    <AccountPage title={translate("Create an account")}>
      <p className="text-ui zq-clr-content-secondary">
        {redirectedFromSignInOfMissingEmail
          ? translate("Nobody has an account with this address yet. You can make one now.")
          : translate(
              "Notes in your account are the same on all your devices. What you have written here stays, only on this computer.",
            )}
      </p>
      {inviterName && <p className="text-ui">{translate("{{name}} has invited you.", { name: inviterName })}</p>}
      {/* An invitation counts for one address, and a provider may know another one. */}
      {!disableEmailField && <ProviderButtons />}
      <form noValidate onSubmit={submit} className="flex flex-col gap-4">
        <EmailField value={email} problem={emailCheck.problem} disabled={disableEmailField} onChange={setEmail} />
        <TextField
          autoComplete="name"
          label={translate("Name")}
          value={displayName}
          error={nameProblem(displayName)}
          onChange={setDisplayName}
        />
        <TextField
          type="password"
          autoComplete="new-password"
          label={translate("Password")}
          hint={hintForPassword()}
          value={password}
          onChange={setPassword}
        />
        <FormError>{error}</FormError>
        <Button kind="primary" size="large" type="submit" isLoading={isLoading} disabled={!canSubmit}>
          {translate("Create an account")}
        </Button>
      </form>
      <p className="text-ui">
        <RouteLink routeName="SignIn">{translate("I have an account")}</RouteLink>
      </p>
    </AccountPage>
  );
}

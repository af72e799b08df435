import { isSignedOut } from "#client/settings/account/accounts.ts";
import { router } from "./page_router.ts";

export interface SignUpOptions {
  email?: string;
  /** Where the person was asked. */
  source?: string;
  /** An invitation counts for its own address only. */
  disableEmailField?: boolean;
  invitedResourceType?: string;
  redirectedFromSignInOfMissingEmail?: boolean;
}

/** To the page on which somebody signs in who has an account. */
export function openSignInPopup(forceShow = false, importWarning?: boolean): void {
  router.go("SignIn", {}, queryOf({ forceShow, importWarning }));
}

/** Whoever has an account already goes to the notes, and so does everybody where there is no backend. */
export function openSignUpPopup({ email, ...options }: SignUpOptions = {}): void {
  if (!isSignedOut()) router.go("Notes");
  else router.go("SignUp", email ? { email } : {}, queryOf({ ...options }));
}

function queryOf(options: Record<string, string | boolean | undefined>): Record<string, string> {
  const given = Object.entries(options).filter(([, value]) => value !== undefined && value !== false);
  return Object.fromEntries(given.map(([name, value]) => [name, String(value)]));
}

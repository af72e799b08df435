/*
 * Turns what the backend reports about a failed Google or Apple sign-in into a translated text. A
 * short code is looked up in a table, and a whole sentence passes only when it stands in a fixed
 * set. Anything else gives undefined, so arbitrary text handed in as a code is not shown by way of
 * this function.
 */
import { translate } from "#client/runtime/translate.ts";

const EXPIRED = "This sign-in request has expired. Please start sign-in again.";

const textByCode: Readonly<Record<string, string>> = {
  OAuthStateMismatch: EXPIRED,
  OAuthCallbackOnStart: EXPIRED,
};

/** The backend sends some failures as the whole sentence. */
const knownTexts = new Set([
  "Google hasn't verified the email address on this Google account, so it can't be used to sign up for or connect to Kessaro. Verify the address with Google, or sign up with email instead.",
  "Apple hasn't verified the email address on this Apple account, so it can't be used to sign up for or connect to Kessaro. Sign up with email or Google instead.",
  "A Kessaro account already uses this email address. To add Google to it, sign in to that account in a web browser with your current login method, then choose Add Google Login in Settings.",
  "A Kessaro account already uses this email address. To add Apple to it, sign in to that account in a web browser with your current login method, then choose Add Apple Login in Settings.",
  "Kessaro team accounts must use Continue with Google.",
  "Kessaro team accounts must use the Kessaro Google Workspace account.",
]);

/** Nothing for a code that is not known: whoever shows it has a text of its own. */
export function oauthErrorMessage(code: string | undefined): string | undefined {
  // Object.hasOwn keeps inherited names out: "toString" would otherwise find a function on the
  // prototype. A known sentence is its own text.
  const text =
    code !== undefined && (Object.hasOwn(textByCode, code) ? textByCode[code] : knownTexts.has(code) && code);
  return text ? translate(text) : undefined;
}

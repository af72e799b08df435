import { isSignedOut } from "#client/settings/account/accounts.ts";
import { localStorageIfAny, readLocalStorage } from "#libs/shared/local_storage.ts";
import { isOwnPath } from "./router.ts";

/* Where somebody wanted to go who had to sign in first. Signing in reloads the page, so it is stored. */
const KEY = "pathToRedirectToAfterLogin";
/** Where somebody was who was asked to make an account. Who thought better of it is led nowhere. */
const AFTER_SIGN_UP = "redirectPathAfterSignUp";

/** Never an address of another host, whatever link the visitor came by. */
export function getPathToRedirectToAfterLogin(): string | undefined {
  const path = readLocalStorage(KEY) ?? (isSignedOut() ? null : readLocalStorage(AFTER_SIGN_UP));
  return path && isOwnPath(path) ? path : undefined;
}

export function setPathToRedirectToAfterLogin(path: string): void {
  localStorageIfAny()?.setItem(KEY, path);
}

export function clearPathToRedirectToAfterLogin(): void {
  localStorageIfAny()?.removeItem(KEY);
  localStorageIfAny()?.removeItem(AFTER_SIGN_UP);
}

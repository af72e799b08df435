import { localStorageIfAny, readLocalStorage } from "#libs/shared/local_storage.ts";
import { isOwnPath } from "./router.ts";

/* Where somebody wanted to go who had to sign in first. Signing in reloads the page, so it is stored. */
const KEY = "pathToRedirectToAfterLogin";

/** Never an address of another host, whatever link the visitor came by. */
export function getPathToRedirectToAfterLogin(): string | undefined {
  const path = readLocalStorage(KEY);
  return path && isOwnPath(path) ? path : undefined;
}

export function setPathToRedirectToAfterLogin(path: string): void {
  localStorageIfAny()?.setItem(KEY, path);
}

export function clearPathToRedirectToAfterLogin(): void {
  localStorageIfAny()?.removeItem(KEY);
}

import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { webAppBaseUrl } from "#libs/shared/env.ts";
import { oauthCallbackPaths } from "./oauth_callback_paths.ts";

/* After a sign-in with Google or Apple, the backend sends the browser back with the session in this cookie. */
const NAME = "x-auth-cookie";
const KEPT_SECONDS = 3600;

/** For all hosts of the product's web domain. */
export function removeOauthSessionCookie(): void {
  if (typeof document === "undefined" || !webAppBaseUrl) return;
  const domain = new URL(webAppBaseUrl).hostname.replace(/^www\./, "");
  removeCookie(`; domain=.${domain}`);
}

/** Answers it once. */
export function takeOauthSessionCookie(): string | undefined {
  const value = readCookie();
  removeCookie();
  removeOauthSessionCookie();
  return value;
}

/** One that nobody has taken within the hour. On the way back from a sign-in it is needed. */
export function removeStaleOauthSessionCookie(path = location.pathname): void {
  if (oauthCallbackPaths.includes(path)) return;
  const value = readCookie();
  if (value && !isFresh(value)) {
    removeCookie();
    removeOauthSessionCookie();
  }
}

function isFresh(session: string, now = currentTimeMs()): boolean {
  const issuedAt = issueTimeOf(session);
  return issuedAt !== undefined && now / 1000 - issuedAt < KEPT_SECONDS;
}

/** In seconds. */
function issueTimeOf(session: string): number | undefined {
  try {
    const payload = session.split(".")[1].replaceAll("-", "+").replaceAll("_", "/");
    const { iat } = JSON.parse(atob(payload));
    return typeof iat === "number" ? iat : undefined;
  } catch {
    return undefined;
  }
}

function readCookie(): string | undefined {
  const entry = document.cookie.split("; ").find((each) => each.startsWith(`${NAME}=`));
  return entry ? decodeURIComponent(entry.slice(NAME.length + 1)) || undefined : undefined;
}

function removeCookie(domain = ""): void {
  // biome-ignore lint/suspicious/noDocumentCookie: its successor works asynchronously, and not everywhere
  document.cookie = `${NAME}=; path=/; max-age=0${domain}`;
}

/*
 * Checks when a session cookie is removed as stale, and that taking it empties it. Each test puts
 * a stub in place of the global document, runs the real functions on it and looks at what is left.
 */
import { afterEach, expect, test, vi } from "vitest";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { removeStaleOauthSessionCookie, takeOauthSessionCookie } from "./oauth_session_cookie.ts";

const now = currentTimeMs() / 1000;
/**
 * Only the middle part is read for the time, so the other two can be any words.
 */
const session = (payload: unknown) => `head.${btoa(JSON.stringify(payload)).replaceAll("=", "")}.signature`;

/** As far as it matters here: one cookie for this host. */
function stubCookie(value: string): { cookie: string } {
  const document = {
    stored: `x-auth-cookie=${value}`,
    get cookie() {
      return this.stored;
    },
    set cookie(text: string) {
      // The removal for the whole domain is ignored here, so the one without a domain has to do
      // the work.
      if (text.includes("max-age=0") && !text.includes("domain")) this.stored = "";
    },
  };
  vi.stubGlobal("document", document);
  return document;
}

afterEach(() => vi.unstubAllGlobals());

// The limit is 3600 seconds: 3500 stays and 3601 goes. "nonsense" has no second part to decode, so
// it counts as stale, except on a callback path, where the cookie is not even read.
test.each([
  ["just made", session({ iat: now }), "/notes", true],
  ["almost an hour old", session({ iat: now - 3500 }), "/notes", true],
  ["an hour old", session({ iat: now - 3601 }), "/notes", false],
  ["without a time", session({}), "/notes", false],
  ["that is no session", "nonsense", "/notes", false],
  ["on its way into the application", "nonsense", "/apple_callback", true],
])("a session cookie %s", (_case, value, path, stays) => {
  const document = stubCookie(value);
  removeStaleOauthSessionCookie(path);
  expect(document.cookie !== "").toBe(stays);
});

test("a session is taken once", () => {
  stubCookie("a.b.c");
  expect([takeOauthSessionCookie(), takeOauthSessionCookie()]).toEqual(["a.b.c", undefined]);
});

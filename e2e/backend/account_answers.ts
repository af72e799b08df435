/*
 * Plays the account side of the backend for tests, with the accounts in memory. `accountAnswers`
 * gives a table from path to handler; a handler takes the call and returns either a `body` or a
 * refusal. The handlers share one map of accounts by id, while tokens and sessions stay with the
 * `backend` that is passed in. A path that signs somebody in gets its token from there through
 * `signInOf`.
 */
import { randomUUID } from "node:crypto";
import type { SignedInUser, SignIn } from "#client/storage/backend/sign_in.ts";
import type { Answer, Answers, Call } from "./answers.ts";

interface Account {
  user: SignedInUser;
  password?: string;
  getsNews?: boolean;
}

interface Accounts {
  /** Makes another token for the account. */
  addAccount(userId: string, user: Omit<SignedInUser, "_id">): SignIn;
  endOtherSessions(userId: string): void;
}

/** Asked by whoever has no account yet, or no way into it. */
export const accountPathsWithoutSignIn =
  /^\/auth\/(register|login|forgot_password|generated_account)$|^\/invite_friend\/resolve_partner_path$/;

/** Making accounts, and what belongs to one. */
export function accountAnswers(backend: Accounts): Answers {
  const accountsById = new Map<string, Account>();
  // Compares exactly, so an address in other capitals counts as another one.
  const accountWith = (email: string) => [...accountsById.values()].find(({ user }) => user.email === email);
  const signInOf = ({ user: { _id, ...user } }: Account): Answer => ({ body: backend.addAccount(_id, user) });
  const make = (user: Omit<SignedInUser, "_id">, password?: string): Answer => {
    const _id = randomUUID();
    const account = { user: { _id, createdAt: new Date().toISOString(), ...user }, password };
    accountsById.set(_id, account);
    return signInOf(account);
  };
  const unauthorized: Answer = { refuse: "UNAUTHORIZED", message: "Wrong email or password" };
  /** An account that a test has added by hand has no password. */
  const ofCaller = ({ userId }: Call): Account => accountsById.get(userId!) ?? { user: { _id: userId! } };
  const disconnect =
    (provider: string) =>
    (call: Call): Answer => {
      // For a caller unknown to the map, `ofCaller` builds an object that is not kept: what is
      // changed on it shows in this answer and is gone at the next call.
      const { user } = ofCaller(call);
      user.providers = user.providers?.filter((each) => each !== provider);
      return { body: { user } };
    };

  return {
    "/auth/register"({ body: { displayName, email, password } }) {
      if (accountWith(email))
        return { refuse: "CUSTOM_ERROR_MESSAGE", message: "This address has an account already." };
      return make({ email, displayName, providers: ["email"] }, password);
    },
    "/auth/login"({ body: { email, password } }) {
      const account = accountWith(email);
      // An unknown address and a wrong password get the same refusal.
      return account && account.password === password ? signInOf(account) : unauthorized;
    },
    "/auth/generated_account": () => make({ displayName: "Guest" }),
    "/auth/forgot_password": () => ({ body: {} }),
    "/auth/session": (call) => ({ body: { user: ofCaller(call).user, token: String(call.headers["x-auth-token"]) } }),
    "/auth/check_password": (call) => (ofCaller(call).password === call.body.password ? { body: {} } : unauthorized),
    "/auth/set_password"(call) {
      const account = ofCaller(call);
      account.password = call.body.password;
      // The set keeps "email" from appearing twice: `["google"]` becomes `["google", "email"]`,
      // and a second call leaves that as it is.
      account.user.providers = [...new Set([...(account.user.providers ?? []), "email"])];
      return { body: { user: account.user } };
    },
    "/auth/change_email"(call) {
      const { user } = ofCaller(call);
      // `email` itself stays, so login still goes by the old address.
      user.new_email_pending_verification = call.body.email;
      return { body: { user } };
    },
    "/auth/change_profile"(call) {
      const { user } = ofCaller(call);
      user.displayName = call.body.displayName;
      return { body: { user } };
    },
    "/auth/verify_email": () => ({ body: {} }),
    "/invite_friend/send_invite": ({ body: { toEmail } }) =>
      accountWith(toEmail) ? { refuse: "INVITE_CANT_CREATE" } : { body: {} },
    "/invite_friend/accept": () => ({ body: { userId: "userZ", name: "Grace" } }),
    "/invite_friend/resolve_partner_path": ({ body: { partnerPath } }) => ({
      body: partnerPath === "grace" ? { userId: "userZ", info: { name: "Grace" } } : {},
    }),
    "/auth/marketing_emails": (call) => {
      const account = ofCaller(call);
      // Without `subscribed` the call only asks. A stored `false` stays `false`, as `??` passes
      // over null and undefined alone; an account that has never chosen gets `false` as well.
      account.getsNews = call.body.subscribed ?? account.getsNews ?? false;
      return { body: { subscribed: account.getsNews } };
    },
    "/auth/send_login_otp": () => ({ body: {} }),
    "/auth/send_download_link_email": () => ({ body: {} }),
    "/auth/send_import_email": () => ({ body: {} }),
    "/auth/google/disconnect_google_account": disconnect("google"),
    "/auth/apple/disconnect_apple_account": disconnect("apple"),
    "/auth/invalidate_other_sessions"(call) {
      // Comes before `signInOf`, which makes a new token: the caller goes on with that one.
      backend.endOtherSessions(call.userId!);
      return signInOf(ofCaller(call));
    },
    "/auth/delete_account"(call) {
      // From here on `accountWith` no longer finds the address, so login is refused and it can be
      // registered again.
      accountsById.delete(call.userId!);
      backend.endOtherSessions(call.userId!);
      return { body: {} };
    },
  };
}

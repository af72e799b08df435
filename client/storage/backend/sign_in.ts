import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { localStorageIfAny, readLocalStorage } from "#libs/shared/local_storage.ts";
import { KnowledgeBaseKind, type KnowledgeBaseRecord } from "../ids/knowledge_base_forms.ts";

/** Who is signed in to the backend on this device. */
export interface SignIn {
  user: SignedInUser;
  /** Proves it to the backend. It must not reach a log. */
  token: string;
}

/** What the backend tells of the account. */
export interface SignedInUser {
  _id: string;
  displayName?: string;
  createdAt?: string;
  /** What the account may do that others may not. */
  rights?: string[];
  /** "admin", "staff" or "support": what the person is to those who run the backend. */
  roles?: string[];
  experiments?: string[];
  email?: string;
  /** The ways in which the user can sign in: "email", "google", "apple". */
  providers?: string[];
  /** Of the public profile. */
  username?: string;
  avatar?: string;
  /** The user's school. */
  institutionId?: string;
  /** Until it is confirmed, `email` is the old one. */
  new_email_pending_verification?: string;
}

const STORAGE_KEY = "signIn";
const current = new ReactiveVar<SignIn | undefined>(parse(readLocalStorage(STORAGE_KEY)), undefined, STORAGE_KEY);

/** Windows keep it in the local storage and tell the heavy worker. Empty without a backend. */
export const SignInStore = {
  /** Reactive. */
  get: (): SignIn | undefined => current.get(),

  set(signIn: SignIn | undefined): void {
    current.set(signIn);
    if (signIn) localStorageIfAny()?.setItem(STORAGE_KEY, JSON.stringify(signIn));
    else localStorageIfAny()?.removeItem(STORAGE_KEY);
  },
};

/**
 * In windows: another one may have got a new token, which ends the one that is known here. A change of the account itself
 * reloads all windows.
 */
export function followSignInOfOtherWindows(): void {
  addEventListener("storage", ({ key, newValue }) => {
    const told = key === STORAGE_KEY ? parse(newValue) : undefined;
    if (told && told.user._id === current.getNonReactive()?.user._id) current.set(told);
  });
}

/** Takes what the backend answers to a sign-in or registration. */
export function storeLoginFromResponse({ data }: { data: SignIn }): void {
  SignInStore.set({ user: data.user, token: data.token });
}

/** The knowledge bases that the backend keeps for the account: one that has the account's own id. */
export function accountKnowledgeBases(): KnowledgeBaseRecord[] {
  const signIn = SignInStore.get();
  return signIn ? [{ _id: signIn.user._id, name: signIn.user.displayName, type: KnowledgeBaseKind.SYNCED }] : [];
}

function parse(text: string | null): SignIn | undefined {
  if (!text) return undefined;
  try {
    const stored = JSON.parse(text);
    return typeof stored?.token === "string" && typeof stored.user?._id === "string" ? stored : undefined;
  } catch {
    return undefined;
  }
}

import { ReactiveVar } from "#client/runtime/reactive_var.ts";
import { localStorageIfAny, readLocalStorage } from "#libs/shared/local_storage.ts";

/** Who is signed in to the backend on this device. */
export interface SignIn {
  user: { _id: string; createdAt?: string; rights?: string[]; experiments?: string[] };
  /** Proves it to the backend. It must not reach a log. */
  token: string;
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

function parse(text: string | null): SignIn | undefined {
  if (!text) return undefined;
  try {
    const stored = JSON.parse(text);
    return typeof stored?.token === "string" && typeof stored.user?._id === "string" ? stored : undefined;
  } catch {
    return undefined;
  }
}

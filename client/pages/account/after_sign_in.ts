import { localStorageIfAny, readLocalStorage } from "#libs/shared/local_storage.ts";

/** What waits for the next start. Signing in or out reloads the window, so it is stored. */
class Reminder {
  constructor(private readonly key: string) {}
  get = (): string | null => readLocalStorage(this.key);
  set = (value: string): void => void localStorageIfAny()?.setItem(this.key, value);
  clear = (): void => void localStorageIfAny()?.removeItem(this.key);
}

export const afterSignIn = {
  /** The id of the account that gets the settings of whoever has worked here alone. */
  bringsSettingsTo: new Reminder("bringsSettingsTo"),
  /** The knowledge base of this computer that was shown when somebody signed in. Who sees it again learns that it is no part of the account. */
  tellsOfOtherNotes: new Reminder("tellsOfOtherNotes"),
  /** The account that was signed in is no more. */
  tellsOfDeletion: new Reminder("tellsOfDeletion"),
  /** Of an invitation that led to the sign-up. */
  invitationToken: new Reminder("INVITE_RESOURCE_TOKEN"),
};

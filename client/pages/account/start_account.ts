/*
 * Connects accounts to the rest of the app at start: it follows sign-ins of other windows, offers
 * the way to sign up, and adds the settings pane. Once the app has started, it works through the
 * notes that signing in or out left in afterSignIn before the windows began anew. They are how one
 * page load tells the next what to show or finish.
 */
import { signUp } from "#client/queue/needs.ts";
import { translate } from "#client/runtime/translate.ts";
import { onAppStarted } from "#client/runtime/window/app_start.ts";
import { isSignedOut } from "#client/settings/account/accounts.ts";
import { followSignInOfOtherWindows, SignInStore } from "#client/storage/backend/sign_in.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { UserIcon } from "#client/ui/icons/icons.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { addSettings } from "#client/ui/registries/settings_rows.ts";
import { switchKnowledgeBase } from "#client/window/open_knowledge_base.ts";
import { openSignUpPopup } from "#client/window/routes/ways_in.ts";
import { provide } from "#libs/shared/service.ts";
import { afterSignIn } from "./after_sign_in.ts";
import { removeStaleOauthSessionCookie } from "./oauth_session_cookie.ts";

/** Where there is a backend. */
export function startAccount(): void {
  followSignInOfOtherWindows();
  provide(signUp, { isOffered: isSignedOut, open: (source) => openSignUpPopup({ source }) });
  addSettings({
    pane: "Account",
    paneLook: { name: translate("Account"), icon: UserIcon, order: 60 },
    // A function, not a value: the sign-in may come and go after this row has been added.
    isShown: () => SignInStore.get() !== undefined,
    load: async () => (await import("./account_settings.tsx")).accountSettings(),
  });
  onAppStarted(async () => {
    removeStaleOauthSessionCookie();
    const { bringsSettingsTo, invitationToken, tellsOfDeletion, tellsOfOtherNotes } = afterSignIn;
    const userId = SignInStore.get()?.user._id;
    // completeSignIn left the id of the notes that were open then. The notice appears only while
    // those same notes are open, and the note is cleared first, so that it is shown once.
    if (userId && tellsOfOtherNotes.get() === currentKnowledgeBaseId()) {
      tellsOfOtherNotes.clear();
      const run = () => void switchKnowledgeBase(userId);
      toast.info(translate("These notes are only on this computer. Those in your account are on all your devices."), {
        autoClose: false,
        action: { label: translate("Open the notes of my account"), run },
      });
    }
    if (tellsOfDeletion.get()) {
      tellsOfDeletion.clear();
      toast.success(translate("Your account is deleted."), { autoClose: false });
    }
    // Not awaited: the steps below must not wait for the server.
    if (userId && !SignInStore.get()?.user.providers) void askForProviders();
    // The settings are awaited before the invitation is taken up, so the two don't run at the same
    // time.
    if (bringsSettingsTo.get()) await (await import("./brought_settings.ts")).bringSettings();
    if (invitationToken.get()) await (await import("./invitations.ts")).acceptStoredInvitation();
  });
}

/** Earlier versions have stored a sign-in without them. What may be done with the account depends on it. */
async function askForProviders(): Promise<void> {
  const { readSession } = await import("./browser_sign_in.ts");
  const { token } = SignInStore.get()!;
  const providers = (await readSession(token))?.user.providers;
  // Read again, because the person may have signed out or changed accounts during the request. If
  // the token is another one now, the answer belongs to somebody else and is dropped. Spreading
  // the present sign-in keeps what has changed in it meanwhile.
  const now = SignInStore.get();
  if (providers && now?.token === token) SignInStore.set({ ...now, user: { ...now.user, providers } });
}

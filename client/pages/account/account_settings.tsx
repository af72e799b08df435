/*
 * Builds the account section of the settings and carries out what its buttons do. accountSettings
 * returns plain descriptions of rows, whose isShown functions and actions read the current sign-in
 * when they are called. A typical action asks the person, sends a request, writes the returned
 * user into SignInStore and confirms with a toast. That store is the shared state: the profile
 * card, the visible rows and the need for a password all follow from it. Failures end in
 * tellOfFailure, either through telling or through an action's own catch.
 */
import type { ReactElement } from "react";
import { captureException } from "#client/diagnostics/error_reporter.ts";
import { translate } from "#client/runtime/translate.ts";
import { ipcOpenExternal } from "#client/runtime/window/desktop_host.ts";
import { callServerApi } from "#client/storage/backend/backend_request.ts";
import { isUnauthorizedError } from "#client/storage/backend/failed_response.ts";
import { type SignedInUser, type SignIn, SignInStore } from "#client/storage/backend/sign_in.ts";
import { Avatar } from "#client/ui/controls/avatar.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { settingsPage } from "#client/ui/needs.ts";
import { askForWord, confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { showContactSupportToast } from "#client/ui/popups/contact_support.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import type { SettingsButton, SettingsGroup, SettingsOption } from "#client/ui/registries/settings_rows.ts";
import { router } from "#client/window/routes/page_router.ts";
import type { RouteParams } from "#client/window/routes/route_table.ts";
import { webAppBaseUrl } from "#libs/shared/env.ts";
import { problemWithEmail } from "./email_problem.ts";
import { failureText } from "./failure_text.ts";
import { sendFriendInvite } from "./invitations.ts";
import { askForNewPassword, checkPassword, confirmByWord, preparePasswordForServer } from "./passwords.ts";
import { reminderSettings } from "./reminder_settings.ts";
import { signInAnswer, signOut } from "./session.ts";

/**
 * The values are used in request paths as well as in the sign-in's list of providers, so they
 * can't be reworded; providerNames has the words for people.
 */
type Provider = "google" | "apple";
const providerNames: Record<Provider, string> = { google: "Google", apple: "Apple" };

/**
 * Asks the store at each call instead of keeping a user, so that a row built earlier still judges
 * by the present sign-in. Undefined when nobody is signed in.
 */
const userNow = (): SignedInUser | undefined => SignInStore.get()?.user;
/** An older sign-in doesn't say it until the server has been asked: most accounts have a password. */
const hasProvider = (name: string) => userNow()?.providers?.includes(name) ?? name === "email";

/**
 * Texts are translated when the list is built, while visibility is decided later through isShown.
 * An action without a catch of its own is wrapped in telling where its failures should be told;
 * changePassword and deleteAccount tell of theirs themselves.
 */
export function accountSettings(): SettingsGroup[] {
  return [
    {
      key: "profile",
      options: [
        { kind: "view", title: translate("Profile"), View: ProfileCard, isWide: true },
        {
          kind: "buttons",
          title: translate("Shared Profile"),
          description: translate("What others see of you."),
          // Both buttons depend on this: showSharedProfile takes the username for granted.
          isShown: () => Boolean(userNow()?.username),
          buttons: [
            { settingButtonName: translate("Show"), action: () => showSharedProfile() },
            { settingButtonName: translate("Edit Profile"), action: () => showSharedProfile({ editMode: "true" }) },
          ],
        },
      ],
    },
    {
      key: "signIn",
      title: translate("Ways to sign in"),
      options: [
        {
          kind: "buttons",
          title: translate("Email"),
          description: translate("Where you sign in, and where a lost password is replaced."),
          buttons: [{ settingButtonName: translate("Change…"), action: telling(changeEmail) }],
        },
        {
          kind: "buttons",
          title: translate("Verify your Email"),
          description: translate("A link in our email confirms your new address."),
          // Appears while a new address still waits for its confirmation, as after changeEmail.
          isShown: () => Boolean(userNow()?.new_email_pending_verification),
          buttons: [{ settingButtonName: translate("Send it again"), action: telling(sendVerification) }],
        },
        ...passwordRows(),
        ...(["google", "apple"] as const).flatMap(providerRows),
        {
          kind: "buttons",
          title: translate("Other devices"),
          description: translate("You will need to log in to those devices again."),
          keywords: translate("logout sessions"),
          buttons: [{ settingButtonName: translate("Log out other devices"), action: telling(logOutOtherDevices) }],
        },
      ],
    },
    ...reminderSettings(),
    {
      key: "friends",
      options: [
        {
          kind: "buttons",
          title: translate("Invite a friend"),
          description: translate("They get an email with a link."),
          keywords: translate("share email"),
          buttons: [{ settingButtonName: translate("Invite…"), action: inviteFriend }],
        },
      ],
    },
    {
      key: "end",
      options: [
        {
          kind: "buttons",
          title: translate("This computer"),
          description: translate("Your notes stay on it, and come back when you sign in again."),
          keywords: translate("logout sign out"),
          buttons: [{ settingButtonName: translate("Log out"), action: () => signOut() }],
        },
        {
          kind: "buttons",
          title: translate("Delete the account"),
          description: translate("With all notes that it keeps on the server."),
          keywords: translate("remove close"),
          buttons: [{ settingButtonName: translate("Delete…"), action: deleteAccount }],
        },
      ],
    },
  ];
}

/**
 * Needs a signed-in user with a username, which the row's isShown has made sure of.
 */
async function showSharedProfile(query?: RouteParams): Promise<void> {
  // The settings are closed first, and the profile opens only when that is done.
  await settingsPage().close();
  router.go("Community.profile", { username: userNow()!.username! }, query);
}

function ProfileCard(): ReactElement {
  // Follows the store, so a change of the user shows here without reopening the settings.
  const user = useReactive(userNow, [], "ProfileCard");
  const name = user?.displayName || translate("Guest");
  return (
    <div className="flex items-center gap-3 px-4 py-3 text-ui">
      <Avatar name={name} pictureUrl={user?.avatar} size={40} />
      <span className="min-w-0">
        <span className="block truncate font-medium">{name}</span>
        <span className="block truncate text-sm zq-clr-content-tertiary">
          {user?.username ? `@${user.username}` : user?.email}
        </span>
      </span>
    </div>
  );
}

/** The same row with other words, as the account has a password or none. */
function passwordRows(): SettingsOption[] {
  // Both rows lead to changePassword, which finds out for itself whether there is a current
  // password to ask for.
  const row = (description: string, settingButtonName: string, isShown: () => boolean): SettingsOption => ({
    kind: "buttons",
    title: translate("Password"),
    description,
    isShown,
    buttons: [{ settingButtonName, action: changePassword }],
  });
  // The two conditions are opposites, so one row shows at a time. While the list of providers is
  // unknown, hasProvider says yes to "email", and the row for changing the password appears.
  return [
    row(translate("Logging in with email address and password is enabled."), translate("Change Password"), () =>
      hasProvider("email"),
    ),
    row(
      translate("Password login is disabled, log in through Google or Apple."),
      translate("Set Password"),
      () => !hasProvider("email"),
    ),
  ];
}

/**
 * Gives two rows of which one shows at most. With "email" and "google" in the list, Google offers
 * to disconnect. With "google" alone neither row shows for it, as it is connected but must not be
 * removed.
 */
function providerRows(provider: Provider): SettingsOption[] {
  const providerName = providerNames[provider];
  // Takes a whole button, since here the two rows differ in what they do and not only in their
  // words.
  const row = (description: string, button: SettingsButton, isShown: () => boolean): SettingsOption => ({
    kind: "buttons",
    title: providerName,
    description,
    isShown,
    buttons: [button],
  });
  return [
    row(
      translate("You can sign in with your {{providerName}} account.", { providerName }),
      { settingButtonName: translate("Disconnect"), action: telling(() => disconnectLoginProvider(provider)) },
      // Only beside another way to sign in: without one, the account would be closed for good.
      () => hasProvider(provider) && (userNow()?.providers?.length ?? 0) > 1,
    ),
    row(
      translate("Your browser opens these settings. Sign in there, and connect it."),
      {
        settingButtonName: translate("Add {{providerName}} Login", { providerName }),
        // A provider sends people back to a page of the web, where the account has to be signed in.
        action: () => ipcOpenExternal(`${webAppBaseUrl}/settings/Account`),
      },
      () => !hasProvider(provider) && webAppBaseUrl !== "",
    ),
  ];
}

async function disconnectLoginProvider(provider: Provider): Promise<void> {
  const providerName = providerNames[provider];
  const question = translate(
    "Are you sure you want to disconnect your {{providerName}} account? You will only be able to log in with your username and password.",
    { providerName },
  );
  // Nothing has been sent so far, so declining leaves the account as it was.
  if (!(await confirmUser(question, { acceptButtonLabel: translate("Disconnect") }))) return;
  // The provider's name goes into the path twice. Of the usual answer only the user is asked for,
  // and the schema is cut down to that.
  const { user } = await callServerApi(`/auth/${provider}/disconnect_${provider}_account`, {
    method: "POST",
    data: {},
    schema: signInAnswer.pick({ user: true }),
  });
  // Only the user is replaced; the other fields of the sign-in are carried over. From here on
  // hasProvider works with the new list of providers.
  SignInStore.set({ ...SignInStore.get()!, user: user as SignedInUser });
  toast.success(translate("Successfully disconnected your {{providerName}} account.", { providerName }));
}

/**
 * Shared by the invitation and the change of address, which differ in the question and the button.
 * Nothing comes back when no word was given, and both callers stop then.
 */
async function askForEmail(question: string, acceptButtonLabel: string): Promise<string | undefined> {
  // Wraps the check in an async function, so that askForWord gets a promise.
  const problemWith = async (typed: string) => problemWithEmail(typed);
  // Spaces around the address are cut off only here, so the check above still sees them.
  return (await askForWord(question, { acceptButtonLabel, problemWith }))?.trim();
}

async function inviteFriend(): Promise<void> {
  const question = translate("What is your friend's email address?");
  const email = await askForEmail(question, translate("Invite"));
  // Without an address nothing is sent, and nothing is said about it either.
  if (email) await sendFriendInvite(email);
}

async function logOutOtherDevices(): Promise<void> {
  const hint = translate(
    "Invalidates the login session on all your devices except this one. You will need to log in to those devices again.",
  );
  const isMeant = await confirmUser(translate("Do you want to log out all other devices?"), {
    hint,
    acceptButtonLabel: translate("Log out other devices"),
  });
  // Stops before the request, so the other devices stay signed in.
  if (!isMeant) return;
  const answer = await callServerApi("/auth/invalidate_other_sessions", {
    method: "POST",
    data: {},
    schema: signInAnswer,
  });
  // The answer is a whole sign-in and takes the place of the stored one. The other requests here
  // return just a user and keep the rest, but this one has to take over everything that the server
  // sends for the session that remains.
  SignInStore.set(answer as SignIn);
  toast.success(translate("Logged out other devices."));
}

/**
 * Asks for the address first and the password second, and sends both in one request. Leaving
 * either question ends it with nothing changed.
 */
async function changeEmail(): Promise<void> {
  const email = await askForEmail(translate("What is your new address?"), translate("Change"));
  if (!email) return;
  // An account that signs in only through a provider has no password to check, so it isn't asked
  // for one.
  const password = hasProvider("email") ? await checkPassword() : undefined;
  // Password is undefined in two cases. Only for an account that has one does that mean the person
  // gave up; without one the request goes out and carries none.
  if (hasProvider("email") && !password) return;
  // The body holds a password, which is why it is left out of the debug log.
  const { user } = await callServerApi("/auth/change_email", {
    method: "POST",
    data: { email, password },
    schema: signInAnswer.pick({ user: true }),
    omitRequestBodyFromDebugLog: true,
  });
  // The returned user can carry the pending address, which is what makes the row for verifying it
  // appear.
  SignInStore.set({ ...SignInStore.get()!, user: user as SignedInUser });
  // Worded as a notice and not as a success, because the new address still has to be confirmed.
  toast.info(translate("Verify to change your email to {{email}}", { email }));
}

async function sendVerification(): Promise<void> {
  // The answer isn't used, so no schema is given. A failure goes to telling, and the toast below
  // is then not reached.
  await callServerApi("/auth/verify_email", { method: "POST", data: {} });
  toast.success(translate("It is on its way."));
}

/**
 * Serves both password rows: it changes a password that exists and sets a first one where there is
 * none. It has a catch of its own, so its rows pass it on without telling.
 */
async function changePassword(): Promise<void> {
  try {
    const currentPassword = hasProvider("email") ? await checkPassword() : undefined;
    // Tells giving up from having no password: only an account with one must have entered it by
    // now.
    if (hasProvider("email") && !currentPassword) return;
    const password = await askForNewPassword();
    // Leaving the second question ends it as well, and the old password stays in force.
    if (!password) return;
    // The new password goes through preparePasswordForServer before it is sent, while the current
    // one is sent as checkPassword returned it. For a first password currentPassword is undefined.
    const { user } = await callServerApi("/auth/set_password", {
      method: "POST",
      data: { password: preparePasswordForServer(password), currentPassword },
      schema: signInAnswer.pick({ user: true }),
      omitRequestBodyFromDebugLog: true,
    });
    // Setting a first password changes how the account can sign in. Storing the returned user lets
    // hasProvider and the rows judge by what the server now says.
    SignInStore.set({ ...SignInStore.get()!, user: user as SignedInUser });
    toast.success(translate("Your new password counts from now on."));
  } catch (error) {
    tellOfFailure(error);
  }
}

/**
 * Two hurdles stand before the request: a plain confirmation, then the password or a typed word.
 * After the server has agreed, this device is signed out too.
 */
async function deleteAccount(): Promise<void> {
  const question = translate("Are you sure you want to delete your account?");
  const hint = translate("This CANNOT be undone. The knowledge bases that are only on this computer stay.");
  if (!(await confirmUser(question, { hint, acceptButtonLabel: translate("Continue") }))) return;
  try {
    // Kept in a constant so that the two lines below decide by the same answer, even if the
    // sign-in changes while the person is typing.
    const hasPassword = hasProvider("email");
    const password = hasPassword ? await checkPassword() : undefined;
    // With a password, a missing one ends it. Without one the person has to type a word instead,
    // and anything but a confirmation ends it, so no account is deleted on a single click.
    if (hasPassword ? !password : !(await confirmByWord("delete", translate("Delete")))) return;
    await callServerApi("/auth/delete_account", {
      method: "POST",
      data: { password },
      omitRequestBodyFromDebugLog: true,
    });
    // Only after the server has deleted the account: if the request fails, this line isn't reached
    // and the person stays signed in. The flag tells signOut what kind of end this is.
    await signOut({ isAccountDeleted: true });
  } catch (error) {
    // Has to come before the general case below, whose text speaks of an invalid password. An
    // account without one couldn't make sense of that and is told to set one first.
    if (isUnauthorizedError(error) && !hasProvider("email")) {
      toast.error(translate("The account needs a password for that. Choose “Set Password” first."));
      return;
    }
    // What remains here is an account with a password, so the refusal is told as a wrong one.
    if (isUnauthorizedError(error)) return tellOfFailure(error);
    // Anything else is unexpected. It is logged and reported, and the person is pointed to support
    // instead of being shown the error's own text.
    console.error("Error deleting account:\n", error);
    captureException(error);
    showContactSupportToast(translate("Something went wrong. Please try again later or contact support."));
  }
}

/**
 * Reads a refused request as a wrong password, since the actions here send one with what they ask.
 * Other errors get their words from failureText.
 */
function tellOfFailure(error: unknown): void {
  if (isUnauthorizedError(error)) toast.error(translate("Invalid password."), { id: "settings-invalid-password" });
  else toast.error(failureText(error));
}

/** The button that was pressed stands still again, and the person learns why. */
function telling(action: () => Promise<void>): () => Promise<void> {
  // The action starts at the press, not when the row is built. Its failure is caught here, so the
  // promise handed to the button resolves once the toast is shown.
  return () => action().catch(tellOfFailure);
}

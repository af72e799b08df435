import { z } from "zod";
import { holdsNotes } from "#client/import_export/backup/listed_notes.ts";
import { translate } from "#client/runtime/translate.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { orAfter } from "#client/runtime/waiting/sleep.ts";
import { ipcReadDir } from "#client/runtime/window/desktop_host.ts";
import { refreshOtherTabs } from "#client/runtime/window/refresh_other_tabs.ts";
import { unwrittenWork } from "#client/runtime/window/unwritten_work.ts";
import { noteNewAccount } from "#client/settings/experiments/experiment_overrides.ts";
import { FastSession } from "#client/settings/fast_session.ts";
import { knowledgeBaseListSettings } from "#client/settings/knowledge_base_list_settings.ts";
import { callServerApi } from "#client/storage/backend/backend_request.ts";
import { type SignIn, SignInStore } from "#client/storage/backend/sign_in.ts";
import { getDatabaseCache } from "#client/storage/documents/database_cache.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { databaseNamePrefix, getKnowledgeBaseIdFromDatabaseName } from "#client/storage/ids/database_name.ts";
import { getDatabasesFolderPath } from "#client/storage/ids/knowledge_base_folder.ts";
import { isUserKnowledgeBase } from "#client/storage/ids/knowledge_base_id.ts";
import { TabSyncedSession } from "#client/storage/worker/tab_synced_session.ts";
import { waitUntilChangesAreStored } from "#client/storage/worker/window_hand_over.ts";
import { takeDraftsAlong } from "#client/ui/hooks/use_kept_draft.ts";
import { settingsPage } from "#client/ui/needs.ts";
import { makeKnowledgeBase } from "#client/window/knowledge_base_folders.ts";
import { mayEndWorkEverywhere } from "#client/window/leaving/leaving.ts";
import { storeEverything } from "#client/window/leaving/put_away.ts";
import { reloadPage } from "#client/window/leaving/reload.ts";
import { beginAnewWith, lostKnowledgeBases } from "#client/window/open_knowledge_base.ts";
import { Env } from "#libs/shared/env.ts";
import { localStorageIfAny } from "#libs/shared/local_storage.ts";
import { afterSignIn } from "./after_sign_in.ts";
import { removeOauthSessionCookie } from "./oauth_session_cookie.ts";
import { preparePasswordForServer } from "./passwords.ts";

/** Somebody who signs out in a train must not wait for the server. */
const LONGEST_LAST_SYNC_MS = 10_000;

/** What a backend answers to whoever signs in. Nonsense in its place is a failure, and nothing of it is stored. */
export const signInAnswer = z.object({
  user: z.looseObject({ _id: z.string().min(1) }),
  token: z.string().min(1),
});

export interface Credentials {
  email: string;
  password: string;
}

export async function signInWithPassword({ email, password }: Credentials): Promise<SignIn> {
  return callServerApi("/auth/login", {
    method: "POST",
    data: { email: email.trim(), password: preparePasswordForServer(password) },
    schema: signInAnswer,
    omitRequestBodyFromDebugLog: true,
  }) as Promise<SignIn>;
}

/** An account that was made just now by way of Google or Apple. Their pages don't say whether it was there before. */
const NEW_FOR_MS = 600_000;

/** The end of a sign-in with Google or Apple, which also makes accounts. */
export async function completeProviderSignIn(signIn: SignIn): Promise<void> {
  const { _id, createdAt = "" } = signIn.user;
  if (Date.parse(createdAt) > currentTimeMs() - NEW_FOR_MS) noteNewAccount(_id);
  await completeSignIn(signIn);
}

/**
 * From now on this device is that account's. All windows begin anew: each of them, and the heavy worker, remembers who was
 * signed in. Who has notes here goes on with them, and the account's own knowledge base joins the list. Who has none begins
 * with those of the account: that is where new ones are meant to go. Answers false for somebody who stays signed out, since
 * something would end with the windows.
 */
export async function completeSignIn({ user, token }: SignIn): Promise<boolean> {
  if (!(await mayEndWorkEverywhere(translate("Sign in")))) return false;
  const isFirst = !SignInStore.get();
  // Somebody may be in the middle of a first line when the browser hands the sign-in over.
  await storeEverything("completeSignIn");
  const goesToOwn = isFirst && !(await holdsNotes(currentKnowledgeBaseId()));
  if (isFirst) {
    afterSignIn.tellsOfOtherNotes.set(currentKnowledgeBaseId());
    if (!(await wasAnAccountHere())) afterSignIn.bringsSettingsTo.set(user._id);
  }
  // Another account may have left what this one has.
  lostKnowledgeBases.keep([]);
  SignInStore.set({ user, token });
  FastSession.signIn.password.set(undefined);
  TabSyncedSession.needToReAuthenticate.set(false);
  if (!goesToOwn) {
    reloadPage("completeSignIn", { alsoOtherWindows: true });
    return true;
  }
  refreshOtherTabs("completeSignIn");
  takeDraftsAlong(user._id);
  await beginAnewWith(user._id, "/", { force: false });
  return true;
}

/** Several people may sign in on one computer. The settings of its signed-out user belong to the first of them at most. */
async function wasAnAccountHere(): Promise<boolean> {
  const names = await ipcReadDir(getDatabasesFolderPath());
  return names.some(
    (name) =>
      name.startsWith(`${databaseNamePrefix}-`) && isUserKnowledgeBase(getKnowledgeBaseIdFromDatabaseName(name)),
  );
}

/** The shorter list of phones goes out with the last sync: else its reminders would still come here. */
async function forgetPhone(): Promise<void> {
  if (!Env.mobile.mode.isPhone) return;
  const { forgetDevicePushToken } = await import("../phone/shell/device.ts");
  await forgetDevicePushToken().catch((error) => console.error("Failed to forget the push token:", error));
}

async function endSignIn(isAccountDeleted: boolean): Promise<void> {
  if (isAccountDeleted) afterSignIn.tellsOfDeletion.set("yes");
  else {
    const lastSync = forgetPhone().then(() => getDatabaseCache().waitForSync("signOut"));
    // What could not be sent stays on this device.
    await orAfter(LONGEST_LAST_SYNC_MS, lastSync).catch(() => {});
  }
  await waitUntilChangesAreStored("signOut");
  removeOauthSessionCookie();
  localStorageIfAny()?.removeItem("signedUpOnThisDevice");
  SignInStore.set(undefined);
  TabSyncedSession.needToReAuthenticate.set(false);
}

/** What could not be sent stays on this device, and goes out when the account signs in here again. */
export async function signOut({ isAccountDeleted = false } = {}): Promise<void> {
  // Of an account that is gone nothing could be kept.
  if (!isAccountDeleted && !(await mayEndWorkEverywhere(translate("Log out")))) return;
  await settingsPage().close();
  TabSyncedSession.loggingOut.set(true);
  const { localKnowledgeBases } = knowledgeBaseListSettings;
  const staying = localKnowledgeBases.getNonReactive();
  let next = staying.find(({ _id }) => _id === currentKnowledgeBaseId());
  const isShownOneStaying = next !== undefined;
  try {
    // Before the windows begin anew: each of them would make one.
    next ??= staying[0] ?? (await makeKnowledgeBase(translate("My notes")));
    // Who closes the window meanwhile would be signed in again at the next start.
    await unwrittenWork.during(endSignIn(isAccountDeleted));
  } finally {
    TabSyncedSession.loggingOut.set(false);
  }
  if (isShownOneStaying) return reloadPage("signOut", { alsoOtherWindows: true });
  refreshOtherTabs("signOut");
  await beginAnewWith(next._id, "/", { force: false });
}

import { translate } from "#client/runtime/translate.ts";
import { hasRight } from "#client/settings/account/accounts.ts";
import { type ConfirmOptions, confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import { adminPost } from "../requests.ts";
import type { LookedUpUser, RolloutVersions } from "./user_record.ts";

/* What staff can do to an account. Each asks first, and only what has worked loads the record anew. */

type Reload = () => unknown;

export function toggleMcatEmails({ _id }: LookedUpUser, reload: Reload): Promise<void> {
  return changeAccount({
    question: `Toggle MCAT daily question emails for user ${_id}?`,
    path: "/admin/toggle_mcat_emails",
    body: { userIdToModify: _id },
    done: "Toggled MCAT emails successfully!",
    failureText: () => "Failed to toggle MCAT emails, see console error.",
    reload,
  });
}

export function scheduleDeletion({ _id, email }: LookedUpUser, reload: Reload): Promise<void> {
  return changeAccount({
    question:
      "Is only allowed if the user has <500 zib - otherwise they need to do it themselves. " +
      "For now only one designated admin account may do this, and the backend rejects everyone else.",
    look: {
      title: "Schedule account deletion?",
      hint: email ?? _id,
      buttonKind: "danger",
      acceptButtonLabel: "Schedule deletion",
    },
    path: "/admin/delete_account",
    body: { userIdToModify: _id },
    done: "Scheduled for deletion and emailed user",
    failureText: (message) => message || "Server error",
    reload,
  });
}

export async function changeToRecoveryEmail({ _id, recoveryEmail }: LookedUpUser, reload: Reload): Promise<void> {
  if (!hasRight("ADMIN_USERS_AND_USAGE")) {
    toast.error(
      "Guarded action to avoid mistakes. Ask in support_team channel for someone with users-and-usage access to run this.",
    );
  } else if (!recoveryEmail?.trim()) toast.error("No recovery email set for this user.");
  else {
    await changeAccount({
      question: `Change this user's login email to their recovery email (${recoveryEmail})? This will send a verification email. Currently requires to only have password, no oauth.`,
      path: "/admin/change_email_to_recovery_email",
      body: { userId: _id },
      done: "Initiated email change to recovery email.",
      failureText: (message) => message || "Failed to change email to recovery email.",
      reload,
    });
  }
}

/** Answers which versions the user's applications are offered from now on, or nothing when that stays as it was. */
export async function pinLatestProductionVersion({ _id, email }: LookedUpUser): Promise<RolloutVersions | undefined> {
  if (!(await confirmUser("Offer this user the latest production version?", { hint: email ?? _id }))) return undefined;
  const path = "/admin/pin_latest_production_version";
  const { rolloutVersions } = await adminPost<{ rolloutVersions: RolloutVersions }>(path, { userIdToModify: _id });
  toast.success(
    translate(
      "Production target is now {{version}}. The beta pin was cleared; running clients are never downgraded or switched between same-version channels.",
      { version: String(rolloutVersions.effectiveProductionVersion) },
    ),
  );
  return rolloutVersions;
}

interface AccountChange {
  question: string;
  look?: ConfirmOptions;
  path: string;
  body: object;
  done: string;
  /** Gets what the backend says. */
  failureText(message?: string): string;
  reload: Reload;
}

async function changeAccount({ question, look, path, body, done, failureText, reload }: AccountChange): Promise<void> {
  if (!(await confirmUser(question, look))) return;
  try {
    await adminPost(path, body);
  } catch (error) {
    console.error(error);
    toast.error(failureText((error as Error).message));
    return;
  }
  toast.success(done);
  await reload();
}

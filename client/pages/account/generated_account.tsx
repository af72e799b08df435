import { translate } from "#client/runtime/translate.ts";
import { noteNewAccount } from "#client/settings/experiments/experiment_overrides.ts";
import { callServerApi } from "#client/storage/backend/backend_request.ts";
import type { SignIn } from "#client/storage/backend/sign_in.ts";
import { SignInStore } from "#client/storage/backend/sign_in.ts";
import { RouteLink } from "#client/ui/controls/route_link.tsx";
import { CenteredSpinner } from "#client/ui/controls/spinner.tsx";
import { FullWindow } from "#client/ui/display/full_window.tsx";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { router } from "#client/window/routes/page_router.ts";
import { mount } from "#client/window/screen/mount.tsx";
import { localStorageIfAny } from "#libs/shared/local_storage.ts";
import { RANDOM_ACCOUNT_RECORDER_USER_ID, RANDOM_ACCOUNT_SKIP_ONBOARDING_USER_ID } from "./generated_account_keys.ts";
import { offerRecording } from "./offered_recording.ts";
import { completeSignIn, signInAnswer } from "./session.ts";

interface Trial {
  /** The account begins with its notes. */
  skipsOnboarding?: boolean;
  /** Somebody wants to see how people get on, and has asked them for it. */
  recordsScreen?: boolean;
}

/** For links by which people try the application before they say who they are. */
export async function startWithGeneratedAccount(
  experimentKey?: string,
  { recordsScreen = false, skipsOnboarding = false }: Trial = {},
): Promise<void> {
  const present = SignInStore.get();
  if (present) {
    router.redirect("/");
    if (recordsScreen) await offerRecording();
    return;
  }
  // Any web page can open such a link, and what is written from then on belongs to that account.
  const isMeant = await confirmUser(translate("Do you want to begin with a new account?"), {
    acceptButtonLabel: translate("Begin"),
  });
  if (!isMeant) return router.redirect("/");
  mount(CenteredSpinner, { label: translate("Creating account...") });
  try {
    const answer = await callServerApi("/auth/generated_account", {
      method: "POST",
      data: { experimentKey },
      schema: signInAnswer,
    });
    const { _id } = answer.user;
    noteNewAccount(_id);
    if (skipsOnboarding) localStorageIfAny()?.setItem(RANDOM_ACCOUNT_SKIP_ONBOARDING_USER_ID, _id);
    if (recordsScreen) localStorageIfAny()?.setItem(RANDOM_ACCOUNT_RECORDER_USER_ID, _id);
    router.redirect("/");
    await completeSignIn(answer as SignIn);
  } catch (error) {
    const message = error instanceof Error ? error.message : "";
    mount(FullWindow, {
      title: message || translate("Failed to create account."),
      children: <RouteLink routeName="Notes">{translate("Back")}</RouteLink>,
    });
  }
}

import { translate } from "#client/runtime/translate.ts";
import { callServerApi } from "#client/storage/backend/backend_request.ts";
import type { SignIn } from "#client/storage/backend/sign_in.ts";
import { SignInStore } from "#client/storage/backend/sign_in.ts";
import { RouteLink } from "#client/ui/controls/route_link.tsx";
import { CenteredSpinner } from "#client/ui/controls/spinner.tsx";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { mount } from "../routes/mount.tsx";
import { router } from "../routes/page_router.ts";
import { FullWindow } from "../screen/full_window.tsx";
import { completeSignIn, signInAnswer } from "./session.ts";

/** For links by which people try the application before they say who they are. */
export async function startWithGeneratedAccount(experimentKey?: string): Promise<void> {
  if (SignInStore.get()) return router.redirect("/");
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

import { CommunityEntityKind } from "#client/community/requests/server_collections.ts";
import { translate } from "#client/runtime/translate.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { trackSignificantEvent } from "#client/settings/usage/significant_events.ts";
import { callServerApi } from "#client/storage/backend/backend_request.ts";
import { SignInStore } from "#client/storage/backend/sign_in.ts";
import { getDatabaseCache } from "#client/storage/documents/database_cache.ts";
import { confirmUser } from "#client/ui/popups/confirm_user.tsx";
import { toast } from "#client/ui/popups/toast.ts";
import { lostKnowledgeBases } from "#client/window/open_knowledge_base.ts";
import { router } from "#client/window/routes/page_router.ts";
import { openSignUpPopup } from "#client/window/routes/ways_in.ts";
import { DomainError } from "#libs/shared/domain_error.ts";
import { afterSignIn } from "./after_sign_in.ts";
import { failureText } from "./failure_text.ts";

/** What people can be invited to. */
const resourceTypes: readonly string[] = [CommunityEntityKind.Group, "knowledgebase"];
const HAS_ACCOUNT = "INVITE_CANT_CREATE";

export async function sendFriendInvite(email: string, setBusy?: (isBusy: boolean) => void): Promise<void> {
  setBusy?.(true);
  try {
    await callServerApi("/invite_friend/send_invite", { method: "POST", data: { toEmail: email } });
    toast.success(translate("Send invite"));
    for (const event of ["InviteSentEmail", "InviteFriendCTASentEmail"]) void recordUsage(event);
    trackSignificantEvent("INVITED_FRIEND");
  } catch (error) {
    if (error instanceof DomainError && error.code === HAS_ACCOUNT) {
      toast.error(translate("Your friend is already on Kessaro"));
      return;
    }
    void recordUsage("InviteError");
    toast.error(translate("Something went wrong. Please try again later."));
  } finally {
    setBusy?.(false);
  }
}

/** Somebody has followed the link of an invitation. Without an account they make one first. */
export async function followInvitation(token: string, email?: string, resourceType?: string): Promise<void> {
  if (SignInStore.get()) {
    // Any web page can open such a link, and whoever has sent it then sees who has come.
    const isMeant = await confirmUser(translate("Do you want to accept this invitation?"), {
      acceptButtonLabel: translate("Accept"),
    });
    router.redirect("/");
    if (isMeant) await acceptInvitation(token);
    return;
  }
  router.redirect("/");
  if (email) afterSignIn.invitationToken.set(token);
  openSignUpPopup({
    email,
    source: "InviteResource",
    disableEmailField: Boolean(email),
    invitedResourceType: resourceTypes.find((each) => each === resourceType),
  });
}

/** After the sign-up to which an invitation has led. */
export async function acceptStoredInvitation(): Promise<void> {
  const token = afterSignIn.invitationToken.get();
  if (!token || !SignInStore.get()) return;
  afterSignIn.invitationToken.clear();
  await acceptInvitation(token);
}

async function acceptInvitation(token: string): Promise<void> {
  try {
    await callServerApi("/invite_friend/accept", { method: "POST", data: { token } });
    // It may lead back to a knowledge base that the account has left since the last start.
    lostKnowledgeBases.keep([]);
    await getDatabaseCache().waitForSync("acceptInvitation");
    toast.success(translate("You have accepted the invitation."));
  } catch (error) {
    toast.error(failureText(error));
  }
}

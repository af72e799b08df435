import { z } from "zod";
import { callServerApi } from "#client/storage/backend/backend_request.ts";
import { router } from "#client/window/routes/page_router.ts";
import { localStorageIfAny, readLocalStorage } from "#libs/shared/local_storage.ts";

const NAME_KEY = "INVITE_SENDER_NAME";
const LAST_PARTNER_KEY = "mcat_affiliate_backup";

/** Whose link has led here. It counts when an account is made on this device. */
export function loadInviteUserDataPage(userId: string, name = ""): void {
  localStorageIfAny()?.setItem("INVITE_SENDER_ID", userId);
  localStorageIfAny()?.setItem(NAME_KEY, name);
}

export const nameOfInviter = (): string => readLocalStorage(NAME_KEY) ?? "";

const partnerAnswer = z.object({
  userId: z.string().optional(),
  info: z.object({ name: z.string().optional() }).optional(),
});

/** Nobody waits for the answer: to the visitor, a partner that is not known makes no difference. */
export async function followPartnerLink(partnerPath: string): Promise<void> {
  router.redirect(router.coerce("MCATLandingPage"));
  localStorageIfAny()?.setItem(LAST_PARTNER_KEY, partnerPath);
  const { userId, info } = await callServerApi("/invite_friend/resolve_partner_path", {
    method: "POST",
    data: { partnerPath },
    schema: partnerAnswer,
  });
  if (!userId) return;
  localStorageIfAny()?.setItem(LAST_PARTNER_KEY + userId, "true");
  loadInviteUserDataPage(userId, info?.name);
}

/*
 * Tells the user when the open knowledge base is no longer among the known ones, and offers the
 * way out that fits: switching to the first known one, or support if it is the account's own.
 */
import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { Accounts } from "#client/settings/account/accounts.ts";
import { UserDataStoreUtils } from "#client/settings/user_data_store.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { Banner } from "#client/ui/controls/banner.tsx";
import { Button } from "#client/ui/controls/button.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { AlertTriangleIcon } from "#client/ui/icons/icons.ts";
import { contactSupport, isSupportOffered } from "#client/ui/popups/contact_support.tsx";
import { knownKnowledgeBases, switchKnowledgeBase } from "#client/window/open_knowledge_base.ts";
import { useHeld } from "./use_held.ts";

const LISTS_SETTLE_MS = 1000;

/** The knowledge base of this window has left the lists, through another window or device. */
export function MissingKnowledgeBaseBanner(): ReactElement | null {
  const { isMissing, isOwn, primaryId } = useReactive(read, [], "missingKnowledgeBase");
  // The absence has to last a second, so that lists which are being rebuilt do not make the banner
  // flash.
  if (!useHeld(isMissing, LISTS_SETTLE_MS)) return null;
  // At most one of these two is true, since one needs isOwn and the other its opposite. Both can
  // be false, and then the banner has no button.
  const canSwitch = !isOwn && primaryId !== undefined;
  const canAsk = isOwn && isSupportOffered();
  return (
    <Banner
      theme="error"
      icon={AlertTriangleIcon}
      text={
        isOwn
          ? translate("Your account is disconnected locally. Feel free to continue working offline.")
          : translate("Can't find this knowledge base.")
      }
      action={
        (canSwitch && (
          <Button size="small" onClick={() => void switchKnowledgeBase(primaryId)}>
            {translate("Switch back to your primary knowledge base")}
          </Button>
        )) ||
        (canAsk && (
          <Button size="small" onClick={contactSupport}>
            {translate("Contact support")}
          </Button>
        ))
      }
      dataTest="missing-knowledge-base-banner"
    />
  );
}

/**
 * Until the user's data has loaded nothing counts as missing, because a list that is still empty
 * would lack each knowledge base. primaryId is simply the first in the list, or undefined if that
 * is empty.
 */
function read() {
  const [id, known] = [currentKnowledgeBaseId(), knownKnowledgeBases()];
  return {
    isMissing: UserDataStoreUtils.hasLoaded() && !known.some(({ _id }) => _id === id),
    isOwn: id === Accounts.userId(),
    primaryId: known.at(0)?._id,
  };
}

import type { ReactElement } from "react";
import { hasRight, isStaffAccount, isSupportStaff } from "#client/settings/account/accounts.ts";
import { storesLoadState } from "#client/storage/documents/settings_stores.ts";
import { LoadingPlace, lazyComponent } from "#client/ui/controls/lazy_component.ts";
import { CenteredSpinner } from "#client/ui/controls/spinner.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";

const UserRecord = lazyComponent(async () => (await import("./user_page.tsx")).UserRecord);

/**
 * What is known of the user in a conversation, shown within the inbox of the support chat. The inbox opens it with the id
 * or e-mail address of that user.
 */
export function AdminPageIntercomEmbed({ user = "" }: { user?: string }): ReactElement {
  const { hasLoaded, isAllowed } = useReactive(
    () => ({
      hasLoaded: storesLoadState.hasLoaded(),
      isAllowed: (isStaffAccount() || isSupportStaff()) && hasRight("ADMIN_LOOKUP_USER"),
    }),
    [],
    "AdminPageIntercomEmbed",
  );
  return (
    <section
      aria-label="Intercom admin lookup"
      className="@container flex h-full select-text flex-col gap-4 overflow-y-auto overflow-x-hidden p-4 text-ui"
    >
      {!hasLoaded ? (
        <div className="h-40">
          <CenteredSpinner />
        </div>
      ) : !isAllowed ? (
        "Access denied."
      ) : user ? (
        <LoadingPlace fallback={<CenteredSpinner />}>
          <UserRecord key={user} query={user} />
        </LoadingPlace>
      ) : (
        "Open a conversation to see its user."
      )}
    </section>
  );
}

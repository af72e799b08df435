/*
 * Gives the account forms their common frame: a narrow centered column with a title, a way back
 * and the form below. AccountPage takes the header's settings along with its own and hands them on
 * to AccountPageHeader. It also watches for a database error and puts a request to refresh in the
 * form's place. FormError is the matching block for messages, placed by the forms themselves.
 */
import type { ReactElement, ReactNode } from "react";
import { translate } from "#client/runtime/translate.ts";
import { hasDatabaseError } from "#client/storage/jobs/database_error.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { ArrowLeftIcon } from "#client/ui/icons/icons.ts";
import { router } from "#client/window/routes/page_router.ts";
import { Env } from "#libs/shared/env.ts";

interface AccountPageHeaderProps {
  /** Where the way back leads. Without it, to the page before. */
  backRoute?: string;
  /**
   * Matters only on computers, since phones and tablets don't get the button in any case.
   */
  hideBackButton?: boolean;
  className?: string;
  children: ReactNode;
}

/** Phones have a way back of their own. */
function AccountPageHeader({
  backRoute,
  hideBackButton = false,
  className = "",
  children,
}: AccountPageHeaderProps): ReactElement {
  // A given route goes through router.coerce before it is opened. Without one, or with an empty
  // one, this is a step back in the history.
  const goBack = () => (backRoute ? router.goToPath(router.coerce(backRoute)) : router.back());
  return (
    <header className={`flex items-center gap-2 ${className}`}>
      {!hideBackButton && !Env.mobile.isPhoneOrTablet && (
        <IconButton icon={ArrowLeftIcon} label={translate("Back")} className="-ml-2" onClick={goBack} />
      )}
      {children}
    </header>
  );
}

/**
 * The header's children are left out because the page fills them with its title; children here
 * means the form.
 */
interface AccountPageProps extends Omit<AccountPageHeaderProps, "children"> {
  title: string;
  children: ReactNode;
}

/** A window with one form. While the notes cannot be stored, nobody can sign in. */
export function AccountPage({ title, children, ...header }: AccountPageProps): ReactElement {
  // Read reactively, so an error that comes up later replaces a form already on screen. The form
  // is unmounted then, and its own state goes with it.
  const hasError = useReactive(hasDatabaseError, [], "hasDatabaseError");
  return (
    <main className="grid h-full overflow-y-auto px-6 py-[max(24px,env(safe-area-inset-top))] [place-items:safe_center]">
      <div className="flex w-full max-w-[360px] flex-col gap-5">
        <AccountPageHeader {...header}>
          <h1 className="font-bold text-xl">{title}</h1>
        </AccountPageHeader>
        {hasError ? translate("Please refresh the page.") : children}
      </div>
    </main>
  );
}

/** What a form says went wrong. */
export function FormError({ children }: { children: ReactNode }): ReactElement | null {
  // Forms can place this at all times and pass their message, as an empty one renders nothing. The
  // alert role lets screen readers announce a message when it appears.
  if (!children) return null;
  return (
    <p role="alert" className="rounded-sm bg-(--danger-soft) px-3 py-2 text-ui zq-clr-content-danger">
      {children}
    </p>
  );
}

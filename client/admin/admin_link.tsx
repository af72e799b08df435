import type { ReactElement, ReactNode } from "react";
import { surroundingWindow } from "#client/ui/needs.ts";

interface AdminLinkProps {
  query: { panel?: string; userId?: string };
  isCurrent?: boolean;
  /** Else only with a key held. */
  inNewTab?: boolean;
  className?: string;
  children: ReactNode;
}

/** Leads to another admin page. */
export function AdminLink({ query, isCurrent, inNewTab = false, className, children }: AdminLinkProps): ReactElement {
  const path = `${surroundingWindow().pathForRouteName("Admin")}?${new URLSearchParams(query)}`;
  return (
    <a
      href={path}
      aria-current={isCurrent ? "page" : undefined}
      className={className}
      onClick={(event) => {
        event.preventDefault();
        surroundingWindow().goToPath(path, { inNewTab: inNewTab || event.ctrlKey || event.metaKey });
      }}
    >
      {children}
    </a>
  );
}

/** From wherever a user is named, to what is known of that account. */
export function UserLink({ userId, children = "user record" }: { userId: string; children?: ReactNode }): ReactElement {
  return (
    <AdminLink inNewTab query={{ userId }} className="zq-clr-content-accent underline underline-offset-2">
      {children}
    </AdminLink>
  );
}

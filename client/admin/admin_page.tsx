/*
 * Draws the admin area: a list of the screens that the account may open, and next to it the one
 * that the address asks for. The screens are filtered by `mayOpen` once, and both the list and the
 * choice work from that result, so a screen that is not allowed is neither listed nor drawn.
 */
import type { ReactElement } from "react";
import { storesLoadState } from "#client/storage/documents/settings_stores.ts";
import { EmptyState } from "#client/ui/controls/empty_state.tsx";
import { LoadingPlace } from "#client/ui/controls/lazy_component.ts";
import { CenteredSpinner } from "#client/ui/controls/spinner.tsx";
import { PageHeading } from "#client/ui/display/text.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { AdminLink } from "./admin_link.tsx";
import { type AdminScreen, type AdminScreenProps, adminScreens, mayOpen, USER_PANEL } from "./screens.ts";

interface AdminPageProps extends AdminScreenProps {
  /** The id of a screen. */
  panel?: string;
}

/** The pages for people who run the backend: on the left those that the account may open, beside them one of them. */
export function AdminPage({ panel, userId, runId }: AdminPageProps): ReactElement {
  // Read together in one reactive function, so the page is drawn again when either the loading
  // state or what the account may open changes.
  const [hasLoaded, allowed] = useReactive(
    () => [storesLoadState.hasLoaded(), adminScreens.filter(mayOpen)] as const,
    [],
    "AdminPage",
  );
  // Rights are not judged before the stores have loaded; otherwise "Access denied." could appear
  // for a moment to somebody who has them.
  if (!hasLoaded) return <CenteredSpinner />;
  // A named panel comes first, then the user screen if there is just a user id, then the first
  // allowed screen. An address with no panel and `userId` "u1" thus opens `USER_PANEL`.
  const wanted = panel ?? (userId ? USER_PANEL : allowed[0]?.id);
  // Looked up among the allowed screens, so an unknown id and a forbidden one end the same way,
  // with "Access denied." There is no falling back to another screen.
  const shown = allowed.find(({ id }) => id === wanted);
  // The user's id is the key of the screen: going from one user to another mounts it afresh, and
  // no state of the first user is carried over.
  return (
    <div className="flex h-full">
      {allowed.length > 0 && <ScreenList screens={allowed} current={shown} />}
      <div className="min-w-0 flex-1 select-text overflow-y-auto px-8 py-6">
        {shown ? (
          <div className="@container max-w-[1100px] pb-12">
            <PageHeading className="mb-5">{shown.title}</PageHeading>
            <div className="flex flex-col gap-5">
              <LoadingPlace fallback={<CenteredSpinner />}>
                <shown.Screen key={userId} userId={userId} runId={runId} />
              </LoadingPlace>
            </div>
          </div>
        ) : (
          <EmptyState className="pt-16" title="Access denied.">
            These pages are for people who run Kessaro.
          </EmptyState>
        )}
      </div>
    </div>
  );
}

function ScreenList({ screens, current }: { screens: readonly AdminScreen[]; current?: AdminScreen }): ReactElement {
  // A `Set` keeps the order of first appearance, so groups stand in the order of their first
  // screen, and a group without an allowed screen has no heading.
  const groups = [...new Set(screens.map(({ group }) => group))];
  return (
    <nav
      aria-label="Admin"
      className="flex w-52 shrink-0 flex-col gap-4 overflow-y-auto border-e zq-clr-background-secondary px-2 py-4 text-ui"
    >
      {groups.map((group) => (
        <div key={group} className="flex flex-col gap-0.5">
          <h3 className="px-2 pb-1 text-sm zq-clr-content-tertiary">{group}</h3>
          {screens
            .filter((screen) => screen.group === group)
            .map((screen) => (
              <AdminLink
                key={screen.id}
                query={{ panel: screen.id }}
                isCurrent={screen === current}
                className="rounded-sm px-2 py-1 hover:zq-clr-background-tertiary aria-[current]:zq-clr-background-tertiary aria-[current]:font-medium"
              >
                {screen.title}
              </AdminLink>
            ))}
        </div>
      ))}
    </nav>
  );
}

/*
 * Lays out the window around the screen passed in as `main`, with the top bar and the notices
 * above it. Whether the left sidebar is collapsed lives in the local store, which the button in
 * the top bar also writes, so a click there brings the sidebar back without a callback between the
 * two.
 */
import { type ReactElement, type ReactNode, Suspense } from "react";
import { LocalReactiveDataStore } from "#client/settings/local_reactive_data_store.ts";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { router } from "../routes/page_router.ts";
import { LeftSidebar } from "../sidebar/left_sidebar.tsx";
import { ErrorBoundary } from "./error_boundary.tsx";
import { PageNotices } from "./page_notices.tsx";
import { TopBar } from "./top_bar.tsx";

export interface AppContainerProps {
  /** The screen. */
  main: ReactNode;
  /** What the screen offers at the right end of the top bar. */
  actions?: ReactNode;
  hideLeftSidebar?: boolean;
  hideTopToolbarNavigation?: boolean;
}

/**
 * Loaded apart from the frame. The `Suspense` around it confines any waiting to this part.
 */
const RightSidebar = lazyComponent(async () => (await import("../sidebar/right_sidebar.tsx")).RightSidebar);

/** The application's frame around a screen: the sidebar, the bar with the tabs, and the screen below it. */
export function AppContainer({
  main,
  actions,
  hideLeftSidebar,
  hideTopToolbarNavigation,
}: AppContainerProps): ReactElement {
  const isCollapsed = LocalReactiveDataStore.sidebar.leftSidebarCollapsed.useValue();
  // Serves as the `resetKey` of the error boundary, so the key follows the router's current visit
  // and not the renders of `main`.
  const visit = useReactive(() => router.current().context, [], "visit");
  return (
    <div className="relative flex h-full overflow-hidden">
      {!hideLeftSidebar && !isCollapsed && <LeftSidebar />}
      <div className="flex min-w-0 flex-1 flex-col">
        <TopBar actions={actions} hideNavigation={hideTopToolbarNavigation} hasSidebarToggle={isCollapsed} />
        <PageNotices />
        <main data-window-region className="min-h-0 flex-1">
          <ErrorBoundary resetKey={visit}>{main}</ErrorBoundary>
        </main>
      </div>
      <Suspense>
        <RightSidebar />
      </Suspense>
    </div>
  );
}

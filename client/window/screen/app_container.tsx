import { type ReactElement, type ReactNode, Suspense } from "react";
import { useContributions } from "#client/plugins/host/contributions.ts";
import { FastSession } from "#client/settings/fast_session.ts";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import { BreakpointWidths, useMediaQuery } from "#client/ui/hooks/breakpoints.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { useEscapeHandler } from "#client/ui/popups/escape_handlers.ts";
import { closeRightSidebar, openedRightSidebarTab } from "#client/ui/registries/right_sidebar_tabs.ts";
import { backendBaseUrl, Env } from "#libs/shared/env.ts";
import { ErrorBoundary } from "../errors/error_boundary.tsx";
import { learning, partsOfPages } from "../needs.ts";
import { router } from "../routes/page_router.ts";
import { ExpectedRightSidebar, isRightSidebarExpected } from "../sidebar/expected_right_sidebar.tsx";
import { LeftSidebar } from "../sidebar/left_sidebar.tsx";
import { leftSidebarCollapse } from "../sidebar/left_sidebar_collapse.ts";
import { TopBar } from "./top_bar.tsx";

export interface AppContainerProps {
  /** The screen. It gets all the room there is, and has its own margins and scrolling. */
  main: ReactNode;
  /** What the screen offers at the right end of the top bar. */
  actions?: ReactNode;
  hideLeftSidebar?: boolean;
  hideRightSidebar?: boolean;
  /** Without the way back and forward, and without the tabs. */
  hideTopToolbarNavigation?: boolean;
}

const PageBanners = lazyComponent<object>(() => partsOfPages().PageBanners());
const PhoneFrame = lazyComponent(() => partsOfPages().PhoneFrame());
const StudySessionTutorPlace = lazyComponent(
  async () => (await import("./study_session_tutor_place.tsx")).StudySessionTutorPlace,
  null,
);
const RightSidebar = lazyComponent(
  async () => (await import("../sidebar/right_sidebar.tsx")).RightSidebar,
  <ExpectedRightSidebar />,
);

/** The application's frame around a screen. */
export function AppContainer(props: AppContainerProps): ReactElement {
  if (!Env.mobile.mode.isPhone) return <ComputerFrame {...props} />;
  return (
    <Suspense>
      <PhoneFrame main={props.main} actions={props.actions} />
      {backendBaseUrl && <StudySessionTutorPlace />}
    </Suspense>
  );
}

/** The sidebars, the bar with the tabs, and the screen below it. */
function ComputerFrame({ main, actions, ...hidden }: AppContainerProps): ReactElement {
  const hideTopToolbar = FastSession.hideTopToolbar.useHook();
  const hasRoomForBoth = useMediaQuery(`(min-width: ${BreakpointWidths.lg})`);
  const { visit, inLearningSession, isCollapsed, isRightOpen } = useReactive(
    () => ({
      visit: router.current().context,
      inLearningSession: learning().isInLearningSession(),
      isRightOpen: openedRightSidebarTab() !== undefined || isRightSidebarExpected.get(),
      isCollapsed: leftSidebarCollapse().get(),
    }),
    [],
    "visit",
  );
  // Who takes a test sees nothing but that. The sidebars come back with the bar, as they were.
  const isAlone = hideTopToolbar;
  const hasLeftSidebar = !hidden.hideLeftSidebar && !isAlone;
  // In a learning session it lies over the page, until one has chosen something.
  const isLaidOver = inLearningSession && hasLeftSidebar && !isCollapsed;
  // In a small window the left one makes room for as long as the right one is open.
  const makesRoom = isRightOpen && !hidden.hideRightSidebar && !hasRoomForBoth;
  const isLeftShown = hasLeftSidebar && !inLearningSession && !isCollapsed && !makesRoom;
  const hideLaidOver = () => leftSidebarCollapse().set(true);
  useEscapeHandler(isLaidOver ? hideLaidOver : undefined);
  const showLeftSidebar = () => {
    leftSidebarCollapse().set(false);
    if (makesRoom && !inLearningSession) closeRightSidebar();
  };
  return (
    <div className="relative flex h-full overflow-clip">
      {isLeftShown && <LeftSidebar />}
      {isLaidOver && (
        <div className="absolute inset-0 z-30 flex">
          <LeftSidebar onHide={hideLaidOver} />
          <button type="button" tabIndex={-1} aria-hidden className="flex-1 cursor-default" onClick={hideLaidOver} />
        </div>
      )}
      <div className="flex min-w-0 flex-1 flex-col">
        {!hideTopToolbar && (
          <TopBar
            actions={actions}
            hideNavigation={hidden.hideTopToolbarNavigation}
            onShowSidebar={hasLeftSidebar && !isLeftShown ? showLeftSidebar : undefined}
            hasRightSidebarToggle={!hidden.hideRightSidebar}
          />
        )}
        <div className="contents print:hidden">
          <Suspense>
            <PageBanners />
          </Suspense>
        </div>
        <main data-window-region className="min-h-0 flex-1">
          <ErrorBoundary resetKey={visit}>{main}</ErrorBoundary>
        </main>
        <PluginStatusBar />
        {backendBaseUrl && <StudySessionTutorPlace />}
      </div>
      <Suspense>{!hidden.hideRightSidebar && !isAlone && <RightSidebar />}</Suspense>
    </div>
  );
}

const PluginStatusItems = lazyComponent(
  async () => (await import("#client/plugins/host/status_items.tsx")).StatusItems,
);

/** There only while a plugin has something to say. */
function PluginStatusBar(): ReactElement | null {
  const hasItems = useContributions("StatusBarItem").length > 0;
  return hasItems ? (
    <Suspense>
      <PluginStatusItems />
    </Suspense>
  ) : null;
}

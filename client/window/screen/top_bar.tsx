/*
 * Lays out the bar above a screen: navigation and tabs in one block, indicators and the screen's
 * own buttons in another, which wraps below the first when there is too little room. `TopBar` gets
 * from its caller what depends on the screen, and reads what depends on the window, such as the
 * router's history and the setting for tabs, by itself. The container it sets up is what the
 * narrow-bar styles in `TabRow` measure.
 */
import type { ReactElement, ReactNode } from "react";
import { translate } from "#client/runtime/translate.ts";
import { UserDataStore } from "#client/settings/user_data_store.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { lazyComponent } from "#client/ui/controls/lazy_component.ts";
import { keepFocus } from "#client/ui/focus/keep_focus.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { ChevronLeftIcon, ChevronRightIcon, PanelLeftIcon } from "#client/ui/icons/icons.ts";
import { PageActionPlace } from "#client/ui/registries/page_action.tsx";
import { router } from "../routes/page_router.ts";
import { RightSidebarToggle } from "../sidebar/right_sidebar_toggle.tsx";
import { LongJobIndicator } from "./long_job_indicator.tsx";
import { TabRow } from "./tab_row.tsx";
import { WriteLockIndicator } from "./write_lock_indicator.tsx";

/**
 * Loaded by an import of its own, so that the bar can be drawn before the timer's code has
 * arrived.
 */
const RunningStudyTimer = lazyComponent<object>(
  async () => (await import("./running_study_timer.tsx")).RunningStudyTimer,
  null,
);

interface TopBarProps {
  actions?: ReactNode;
  /**
   * Takes away the tabs too, not just the arrows.
   */
  hideNavigation?: boolean;
  /** Given while the sidebar, which has the button otherwise, is hidden. */
  onShowSidebar?(): void;
  hasRightSidebarToggle: boolean;
}

export function TopBar({ actions, hideNavigation, onShowSidebar, hasRightSidebarToggle }: TopBarProps): ReactElement {
  // Copied out of the router inside a reactive function, so that the arrows are enabled and
  // disabled as the history changes.
  const { canGoBack, canGoForward } = useReactive(
    () => ({ canGoBack: router.canGoBack, canGoForward: router.canGoForward }),
    [],
    "navigation",
  );
  // Compared with false, so that a setting without a value counts as tabs being on.
  const hasTabs = UserDataStore.enableTabs.useHook() !== false;
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only keeps the buttons in it from taking the focus
    <header
      data-window-region
      data-prevent-editor-refocus
      // What the screen offers goes below the tabs where it would leave them no room.
      className="@container flex shrink-0 flex-wrap items-center justify-end gap-x-1 border-b px-3 text-ui zq-clr-content-secondary print:hidden"
      onMouseDown={keepFocus}
    >
      <div className="flex h-[43px] min-w-0 flex-[1_1_260px] items-center gap-1">
        {onShowSidebar && <IconButton icon={PanelLeftIcon} label={translate("Show sidebar")} onClick={onShowSidebar} />}
        {!hideNavigation && (
          <>
            <IconButton
              icon={ChevronLeftIcon}
              className="rtl:-scale-x-100"
              label={translate("Back")}
              shortcut="Alt+ArrowLeft"
              disabled={!canGoBack}
              onClick={() => router.back()}
            />
            <IconButton
              icon={ChevronRightIcon}
              className="rtl:-scale-x-100 @max-[400px]:disabled:hidden"
              label={translate("Forward")}
              shortcut="Alt+ArrowRight"
              disabled={!canGoForward}
              onClick={() => router.forward()}
            />
            {hasTabs && <TabRow />}
          </>
        )}
      </div>
      <div className="flex min-h-9 min-w-0 flex-wrap items-center justify-end gap-1 py-0.5">
        <LongJobIndicator />
        <WriteLockIndicator />
        <RunningStudyTimer />
        {actions}
        <PageActionPlace />
        {hasRightSidebarToggle && <RightSidebarToggle />}
      </div>
    </header>
  );
}

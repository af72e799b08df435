/*
 * Draws the bar above the screen: on the left the sidebar button, back and forward, and the tabs;
 * on the right the lock indicator, the screen's own actions and the right sidebar's toggle. The
 * buttons act directly on the router and the local store, and what they change comes back through
 * reactive reads.
 */
import type { ReactElement, ReactNode } from "react";
import { translate } from "#client/runtime/translate.ts";
import { LocalReactiveDataStore } from "#client/settings/local_reactive_data_store.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { ChevronLeftIcon, ChevronRightIcon, PanelLeftIcon } from "#client/ui/icons/icons.ts";
import { router } from "../routes/page_router.ts";
import { RightSidebarToggle } from "../sidebar/right_sidebar_toggle.tsx";
import { TabRow } from "../tabs/tab_row.tsx";
import { keepFocus } from "./keep_focus.ts";
import { WriteLockIndicator } from "./write_lock_indicator.tsx";

interface TopBarProps {
  actions?: ReactNode;
  /**
   * Takes away the tabs as well as the back and forward buttons.
   */
  hideNavigation?: boolean;
  /** The sidebar, which has the button otherwise, is hidden. */
  hasSidebarToggle: boolean;
}

export function TopBar({ actions, hideNavigation, hasSidebarToggle }: TopBarProps): ReactElement {
  // Both are read inside the reactive function, so the buttons are enabled and disabled as the
  // history changes.
  const { canGoBack, canGoForward } = useReactive(
    () => ({ canGoBack: router.canGoBack, canGoForward: router.canGoForward }),
    [],
    "navigation",
  );
  // The empty `flex-1` span takes up the free width and pushes what follows to the right end.
  // `data-window-region` makes the bar one of the stops of `focusNextRegion`.
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only keeps the buttons in it from taking the focus
    <header
      data-window-region
      data-prevent-editor-refocus
      className="flex h-11 shrink-0 items-center gap-1 border-b px-3 text-ui zq-clr-content-secondary"
      onMouseDown={keepFocus}
    >
      {hasSidebarToggle && (
        <IconButton
          icon={PanelLeftIcon}
          label={translate("Show sidebar")}
          onClick={() => LocalReactiveDataStore.sidebar.leftSidebarCollapsed.set(false)}
        />
      )}
      {!hideNavigation && (
        <>
          <IconButton
            icon={ChevronLeftIcon}
            label={translate("Back")}
            shortcut="Alt+ArrowLeft"
            disabled={!canGoBack}
            onClick={() => router.back()}
          />
          <IconButton
            icon={ChevronRightIcon}
            label={translate("Forward")}
            shortcut="Alt+ArrowRight"
            disabled={!canGoForward}
            onClick={() => router.forward()}
          />
          <TabRow />
        </>
      )}
      <span className="flex-1" />
      <WriteLockIndicator />
      {actions}
      <RightSidebarToggle />
    </header>
  );
}

import { type ReactElement, useLayoutEffect } from "react";
import { translate } from "#client/runtime/translate.ts";
import { LocalReactiveDataStore } from "#client/settings/local_reactive_data_store.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { LoadingPlace, lazyComponent } from "#client/ui/controls/lazy_component.ts";
import { CenteredSpinner } from "#client/ui/controls/spinner.tsx";
import { keepFocus } from "#client/ui/focus/keep_focus.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { CloseIcon } from "#client/ui/icons/icons.ts";
import {
  chosenTabId,
  closeRightSidebar,
  listedRightSidebarTabs,
  openedRightSidebarTab,
  registerRightSidebarTab,
} from "#client/ui/registries/right_sidebar_tabs.ts";
import { ErrorBoundary } from "../errors/error_boundary.tsx";
import { noteRightSidebar } from "./expected_right_sidebar.tsx";
import { ResizeHandle } from "./resize_handle.tsx";
import { sideDocumentTab } from "./side_document_tab.tsx";

const SidebarTabs = lazyComponent(
  async () => (await import("./sidebar_tabs.tsx")).SidebarTabs,
  <div className="flex-1" />,
);

registerRightSidebarTab(sideDocumentTab);

const { rightSidebarWidth } = LocalReactiveDataStore.sidebar;
const clampWidth = (width: number) => Math.max(280, Math.min(640, width));

/** Beside any screen. Its tabs show only when there are several. */
export function RightSidebar(): ReactElement | null {
  const { listed, opened } = useReactive(
    () => ({ listed: listedRightSidebarTabs(), opened: openedRightSidebarTab() }),
    [],
    "rightSidebar",
  );
  const width = clampWidth(rightSidebarWidth.useValue());
  // What was looked up beside the screen is not there after a reload.
  const comesBack = opened !== undefined && listed.some(({ id }) => id !== sideDocumentTab.id && id !== "CardSource");
  useLayoutEffect(() => noteRightSidebar(comesBack), [comesBack]);
  if (!opened) return null;
  const close = () => {
    closeRightSidebar();
    opened.onClose?.();
  };
  return (
    <aside
      data-window-region
      aria-label={opened.title()}
      // In a very small window it lies over the screen, which keeps its width.
      className="relative flex max-w-[calc(100%-48px)] shrink-0 flex-col border-s zq-clr-background-primary max-sm:absolute max-sm:inset-y-0 max-sm:end-0 max-sm:z-10 max-sm:shadow-50 sm:max-w-[45%] print:hidden"
      style={{ width }}
    >
      {/* biome-ignore lint/a11y/noStaticElementInteractions: it only keeps its buttons from taking the focus */}
      <div className="flex h-11 shrink-0 items-center gap-0.5 border-b ps-3 pe-2" onMouseDown={keepFocus}>
        {listed.length > 1 ? (
          <SidebarTabs listed={listed} openedId={opened.id} />
        ) : (
          <div className="flex min-w-0 flex-1">{opened.Heading && <opened.Heading />}</div>
        )}
        {opened.Actions && <opened.Actions />}
        <IconButton icon={CloseIcon} label={translate("Close")} onClick={close} />
      </div>
      {/* Who works in a tab keeps it when others come: a transcript brings some. */}
      {/* biome-ignore lint/a11y/noStaticElementInteractions: it only hears where the focus is */}
      <div className="@container min-h-0 flex-1" onFocus={() => chosenTabId.set(opened.id)}>
        <ErrorBoundary key={opened.id}>
          <LoadingPlace fallback={<CenteredSpinner />}>
            <opened.View />
          </LoadingPlace>
        </ErrorBoundary>
      </div>
      <ResizeHandle
        edge="start"
        label={translate("Width of the sidebar")}
        width={width}
        onResize={(next) => rightSidebarWidth.set(clampWidth(next))}
        onReset={() => rightSidebarWidth.set(rightSidebarWidth.defaultValue)}
      />
    </aside>
  );
}

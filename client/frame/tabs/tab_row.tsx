/*
 * Draws the tabs of the window as a row that can be switched, dragged, renamed, locked and closed,
 * with a button for a new one. The list and the current id come reactively from the shared tab
 * store, and every action goes back to that store, whose change then redraws the row. Only the id
 * of the tab being renamed is kept here; while it is set, a text field takes the place of that
 * tab. Each tab gets its title and icon from lookOfTab and hands the title back to the store.
 */
import { type PointerEvent, type ReactElement, useEffect, useRef, useState } from "react";
import { followPointer } from "#client/editor/outline/pointer_gesture.ts";
import { translate } from "#client/runtime/translate.ts";
import { FastSession } from "#client/settings/fast_session.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { useWindowInnerWidth } from "#client/ui/hooks/window_size.ts";
import { CloseIcon, LockIcon, PlusIcon } from "#client/ui/icons/icons.ts";
import { showContextMenu } from "#client/ui/popups/context_menu.tsx";
import type { MenuEntry } from "#client/ui/popups/menu.tsx";
import { lookOfTab } from "./tab_look.ts";
import { TabRenameField } from "./tab_rename_field.tsx";
import type { Tab } from "./tab_store.ts";
import { tabs } from "./window_tabs.ts";

export function TabRow(): ReactElement {
  const shown = useReactive(() => ({ list: tabs.tabs, currentId: tabs.currentId }), [], "tabs");
  // Undefined while no tab is being renamed. A double click, the context menu and the session flag
  // below all set it, and the field clears it when done.
  const [renamedId, setRenamedId] = useState<string>();
  const isRenameAsked = FastSession.triggerRenameCurrentTab.useHook();
  useEffect(() => {
    // The flag is a request, not a state: it is lowered at once so that it can be raised again.
    // Lowering it runs this effect a second time, which ends here.
    if (!isRenameAsked) return;
    FastSession.triggerRenameCurrentTab.set(false);
    setRenamedId(tabs.currentId);
  }, [isRenameAsked]);
  const row = useRef<HTMLDivElement>(null);
  /** The dragged tab stands behind all those whose middle the pointer has passed. */
  const drag = (press: PointerEvent, tabId: string) => {
    followPointer(press.nativeEvent, row.current!, {
      begin: () => true,
      move(x) {
        // Measured anew on each move, because the previous move may have changed the order. The
        // dragged tab is left out, so that the count below is its place among the others.
        const others = [...row.current!.querySelectorAll<HTMLElement>(`[data-tab-id]:not([data-tab-id="${tabId}"])`)];
        const middles = others.map((tab) => tab.getBoundingClientRect()).map(({ left, width }) => left + width / 2);
        // With the other middles at 50, 150 and 250 and the pointer at 180, two are passed, so the
        // tab goes to index 2, between the second and the third. At the far left the count is 0.
        tabs.move(tabId, middles.filter((middle) => middle < x).length);
        return false;
      },
      // Nothing is left to do on release: the order was already changed during the moves.
      end() {},
    });
  };
  return (
    <>
      <div
        ref={row}
        role="tablist"
        className="flex min-w-0 items-center gap-1 overflow-x-auto py-1 [scrollbar-width:none]"
      >
        {shown.list.map((tab) =>
          tab.id === renamedId ? (
            <TabRenameField key={tab.id} tab={tab} onDone={() => setRenamedId(undefined)} />
          ) : (
            <TabView
              key={tab.id}
              tab={tab}
              isCurrent={tab.id === shown.currentId}
              isOnly={shown.list.length === 1}
              onPress={(event) => drag(event, tab.id)}
              onRename={() => setRenamedId(tab.id)}
            />
          ),
        )}
      </div>
      <IconButton
        icon={PlusIcon}
        label={translate("New tab")}
        shortcut="Mod+T"
        data-test="Add tab button"
        onClick={openNewTab}
      />
    </>
  );
}

export function openNewTab(): void {
  // What create returns goes straight to switchTo, so the new tab is also the current one.
  tabs.switchTo(tabs.create());
}

interface TabViewProps {
  tab: Tab;
  isCurrent: boolean;
  isOnly: boolean;
  onPress(event: PointerEvent): void;
  onRename(): void;
}

function TabView({ tab, isCurrent, isOnly, onPress, onRename }: TabViewProps): ReactElement {
  const { title, icon: TabIcon } = useReactive(() => lookOfTab(tab), [tab], "tabLook");
  // lookOfTab falls back to the cached title when it finds no document, so the title last shown is
  // stored for that case. It is the derived title that is cached, not the custom one.
  useEffect(() => tabs.cacheTitle(tab.id, title), [tab.id, title]);
  const shownTitle = tab.customTitle ?? title;
  const box = useRef<HTMLDivElement>(null);
  const windowWidth = useWindowInnerWidth();
  // Runs when the tab becomes current and again when the window changes its width, since either
  // can leave it outside the scrolled row. With "nearest" a tab that is fully visible does not
  // move.
  useEffect(() => {
    if (isCurrent && windowWidth) box.current!.scrollIntoView({ block: "nearest", inline: "nearest" });
  }, [isCurrent, windowWidth]);
  // The close button stands beside the tab's button, not in it, because buttons must not be
  // nested. It is left out for the only tab and for locked ones. Only the primary mouse button
  // starts a drag; the middle one closes.
  return (
    <div
      ref={box}
      data-tab-id={tab.id}
      className={`group/tab relative flex h-[30px] items-center rounded-sm transition-colors ${isCurrent ? "flex-none zq-clr-background-tertiary zq-clr-content-primary" : "min-w-9 max-w-max flex-[1_1_0] zq-clr-content-secondary hover:zq-clr-background-secondary"}`}
    >
      <button
        type="button"
        role="tab"
        aria-selected={isCurrent}
        title={shownTitle}
        className="flex h-full min-w-0 max-w-[200px] items-center gap-[7px] rounded-sm px-2.5 font-medium focus-visible:-outline-offset-2"
        onPointerDown={(event) => event.button === 0 && onPress(event)}
        onClick={() => tabs.switchTo(tab.id)}
        onDoubleClick={onRename}
        onAuxClick={(event) => event.button === 1 && tabs.close(tab.id)}
        onContextMenu={(event) => showContextMenu(event, menuOf(tab, onRename))}
      >
        <TabIcon size={15} />
        <span className="truncate">{shownTitle}</span>
        {tab.isLocked && <LockIcon size={12} />}
      </button>
      {!isOnly && !tab.isLocked && (
        <button
          type="button"
          aria-label={translate("Close tab")}
          className="absolute right-1 grid size-[22px] place-items-center rounded-xs zq-clr-background-tertiary opacity-0 hover:zq-clr-content-primary focus-visible:opacity-100 group-hover/tab:opacity-100"
          onClick={() => tabs.close(tab.id)}
        >
          <CloseIcon size={12} />
        </button>
      )}
    </div>
  );
}

function menuOf(tab: Tab, onRename: () => void): MenuEntry[] {
  // Built when the menu is opened, so the lock entry names the opposite of the state the tab has
  // then.
  return [
    { label: translate("Rename"), action: onRename },
    {
      label: tab.isLocked ? translate("Unlock") : translate("Lock"),
      description: tab.isLocked ? undefined : translate("What is opened from it gets a tab of its own"),
      action: () => tabs.setLocked(tab.id, !tab.isLocked),
    },
    "divider",
    { label: translate("Close"), shortcut: "Mod+W", action: () => tabs.close(tab.id) },
    { label: translate("Close others"), action: () => tabs.closeOthers(tab.id) },
    { label: translate("Close to the right"), action: () => tabs.closeToTheRight(tab.id) },
  ];
}

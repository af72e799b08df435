/*
 * Draws the row of tabs with the buttons beside it, and turns presses, drags and keys into calls
 * on `tabs`. That store owns the order and the current tab: a drag or a key changes them there,
 * and `TabRow`, which reads them reactively, renders again. The row itself holds only which tab is
 * being renamed and on which sides tabs are out of sight. Places and hidden sides are measured
 * from the elements on screen, so code that changes the tabs and then looks for a button has to
 * let the row render first.
 */
import { dequal } from "dequal/lite";
import {
  type KeyboardEvent,
  type PointerEvent,
  type ReactElement,
  useCallback,
  useEffect,
  useRef,
  useState,
} from "react";
import { flushSync } from "react-dom";
import { keyHintOf, useKeyHint } from "#client/editor/keys/key_bindings.ts";
import { followPointer } from "#client/editor/outline/pointer/pointer_gesture.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { FastSession } from "#client/settings/fast_session.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { useDelayedFlag } from "#client/ui/hooks/use_delayed_flag.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { ChevronDownIcon, CloseIcon, LockIcon, PlusIcon } from "#client/ui/icons/icons.ts";
import { showContextMenu } from "#client/ui/popups/context_menu.tsx";
import { Menu, type MenuEntry } from "#client/ui/popups/menu.tsx";
import { lookOfTab } from "../looks/tab_look.ts";
import { writeInOpened } from "../panes/pane_carets.ts";
import type { Tab } from "../tabs/tab_store.ts";
import { isUnawareOfTabs, openNewTab, panes, tabs } from "../tabs/window_tabs.ts";
import { TabRenameField } from "./tab_rename_field.tsx";

export function TabRow(): ReactElement {
  const shown = useReactive(() => ({ list: tabs.tabs, currentId: tabs.currentId }), [], "tabs");
  const [renamedId, setRenamedId] = useState<string>();
  const isRenameAsked = FastSession.triggerRenameCurrentTab.useHook();
  // The request can come from elsewhere through `FastSession`. It is set back at once, so that the
  // next one is a change again, and it goes to the tab that is current at that time.
  useEffect(() => {
    if (!isRenameAsked) return;
    FastSession.triggerRenameCurrentTab.set(false);
    setRenamedId(tabs.currentId);
  }, [isRenameAsked]);
  const row = useRef<HTMLDivElement>(null);
  const [hidden, setHidden] = useState({ atLeft: false, atRight: false, fade: FADE });
  const noteHiddenTabs = useCallback(() => {
    const { left, right } = row.current!.getBoundingClientRect();
    const boxes = visibleIn(row.current!).map((tab) => tab.getBoundingClientRect());
    // One pixel of tolerance absorbs fractions of a pixel. With a row that starts at 100, a tab at
    // 98 counts as hidden and one at 99.5 does not.
    const [atLeft, atRight] = [boxes.some((box) => box.left < left - 1), boxes.some((box) => box.right > right + 1)];
    const next = { atLeft, atRight, fade: fadeOf(row.current!) };
    // Keeps the old object where nothing has changed, so that scrolling does not render the row
    // with every event.
    setHidden((before) => (dequal(before, next) ? before : next));
  }, []);
  // The current tab stays in view, whatever takes room from the row.
  useEffect(() => {
    const current = row.current!.querySelector(`[data-tab-id="${CSS.escape(shown.currentId ?? "")}"]`);
    // An observer also reports once when it starts to observe, so this runs after a change of the
    // current tab too, not just when sizes change.
    const sizes = new ResizeObserver(() => {
      // Makes `scrollIntoView` stop short of the faded edge, so that the current tab is not left
      // under it.
      row.current!.style.scrollPaddingInline = `${fadeOf(row.current!)}px`;
      current?.scrollIntoView({ block: "nearest", inline: "nearest" });
      noteHiddenTabs();
    });
    for (const element of [row.current, current]) if (element) sizes.observe(element);
    return () => sizes.disconnect();
  }, [shown.currentId, noteHiddenTabs]);
  /** The dragged tab stands behind all those whose middle the pointer has passed. */
  const drag = (press: PointerEvent, tabId: string) => {
    followPointer(press.nativeEvent, row.current!, {
      // The places below count every tab, so a narrow bar, which shows one of them, allows no
      // drag: with three tabs, 1 is not 3.
      begin: () => visibleIn(row.current!).length === tabs.tabs.length,
      move(x) {
        const others = [...row.current!.querySelectorAll<HTMLElement>(`[data-tab-id]:not([data-tab-id="${tabId}"])`)];
        const middles = others.map((tab) => tab.getBoundingClientRect()).map(({ left, width }) => left + width / 2);
        // With other tabs whose middles are at 50, 150 and 250, a pointer at 160 has passed two,
        // so the place is 2. From right to left it counts the middles that are not below 160, just
        // the one at 250, and the place is 1.
        tabs.move(tabId, middles.filter((middle) => middle < x === (document.dir !== "rtl")).length);
        return false;
      },
      end() {},
    });
  };
  return (
    <>
      <div
        ref={row}
        role="tablist"
        className="flex min-w-0 items-center gap-1 overflow-x-auto py-1 [scrollbar-width:none]"
        style={{ maskImage: fadingEdges(hidden) }}
        onScroll={noteHiddenTabs}
        onWheel={({ currentTarget, deltaY }) => currentTarget.scrollBy({ left: deltaY })}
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
      <AllTabsButton isNeeded={hidden.atLeft || hidden.atRight} />
      <AddTabButton />
    </>
  );
}

/** In a narrow bar only the current tab is. */
function visibleIn(row: HTMLElement): Element[] {
  // Tabs that are only scrolled out of the row still count; those taken out by `display: none` do
  // not.
  return [...row.children].filter((tab) => tab.checkVisibility());
}

/** Leads to the tabs that have no room. In a narrow bar it also stands for the button of a new tab. */
function AllTabsButton({ isNeeded }: { isNeeded: boolean }): ReactElement {
  const options = (): MenuEntry[] => [
    ...tabs.tabs.map(asMenuEntry),
    "divider",
    { label: translate("New tab"), artwork: PlusIcon, shortcut: keyHintOf("AddTabDesktop"), action: openNewTab },
  ];
  return (
    <span className={isNeeded ? "contents" : "hidden @max-[400px]:contents"}>
      <Menu options={options} placement="bottom-end">
        <IconButton icon={ChevronDownIcon} label={translate("All tabs")} />
      </Menu>
    </span>
  );
}

function asMenuEntry(tab: Tab): MenuEntry {
  const { title, icon } = lookOfTab(tab);
  return {
    label: tab.customTitle ?? title,
    artwork: icon,
    isSelected: tab.id === tabs.currentId,
    action: () => tabs.switchToTab(tab.id),
  };
}

const FADE = 24;

/** None where it would cover the current tab. */
function fadeOf(row: HTMLElement): number {
  // `aria-selected` is on the button inside, and its parent is the whole tab. While the current
  // tab is being renamed there is none, and the edge fades as usual.
  const current = row.querySelector("[aria-selected=true]")?.parentElement;
  // In a row of 200, a tab of 160 needs 160 + 48 = 208 and gets no fade; one of 150 needs 198 and
  // does.
  return current && current.clientWidth + 2 * FADE > row.clientWidth ? 0 : FADE;
}

/** Tells that there are more tabs on that side. */
function fadingEdges({ atLeft, atRight, fade }: { atLeft: boolean; atRight: boolean; fade: number }) {
  if (fade === 0 || (!atLeft && !atRight)) return undefined;
  // A side with nothing hidden gets 0px, so its black begins at the very edge. Left and right are
  // those of the screen in both directions of writing, just as `noteHiddenTabs` measures them.
  return `linear-gradient(to right, transparent, #000 ${atLeft ? fade : 0}px, #000 calc(100% - ${atRight ? fade : 0}px), transparent)`;
}

/** As long as the dot pulses. */
const HINT_MS = 7000;

function AddTabButton(): ReactElement {
  // The dot pulses three times for two seconds, 6 seconds in all, and goes after the 7 of
  // `HINT_MS`, even if the user is still unaware of tabs.
  const isUnaware = useReactive(isUnawareOfTabs, [], "tabs.showPulsingBlueDot");
  // A dot that stays would look like news.
  const hasBeenSeen = useDelayedFlag(HINT_MS);
  return (
    <span className="relative @max-[400px]:hidden">
      <IconButton
        icon={PlusIcon}
        label={translate("New tab")}
        shortcut={useKeyHint("AddTabDesktop")}
        data-test="Add tab button"
        onClick={openNewTab}
        onAuxClick={(event) => event.button === 1 && openNewTab()}
      />
      {isUnaware && !hasBeenSeen && (
        <span className="pointer-events-none absolute end-1 top-1 size-1.5 rounded-full bg-(--content-accent) motion-safe:animate-[pulse_2s_ease-in-out_3]" />
      )}
    </span>
  );
}

/** The row is one stop for the Tab key. Arrows lead through it and, with Shift, take the tab along. */
function onTabKey(event: KeyboardEvent<HTMLElement>, tab: Tab, onRename: () => void): void {
  const { currentTarget, key, shiftKey } = event;
  if (event.altKey || event.ctrlKey || event.metaKey) return;
  const row = currentTarget.closest("[role=tablist]")!;
  // Asked anew each time, since closing or moving changes the buttons and their order.
  const all = () => [...row.querySelectorAll<HTMLElement>("[role=tab]")];
  const [at, last] = [all().indexOf(currentTarget), all().length - 1];
  // From right to left the next tab is at the left: at place 2, ArrowLeft gives 2 - (-1) = 3.
  const onward = currentTarget.matches(":dir(rtl)") ? -1 : 1;
  const goal = { ArrowLeft: at - onward, ArrowRight: at + onward, Home: 0, End: last }[key];
  const changeAndFocus = (change: () => void, place: number) => {
    // The store and React both have to finish before a button gets the focus, or it would go by
    // the old row.
    flushSync(() => {
      change();
      Tracker.flush();
    });
    // After closing, the tab that moved up into the place gets the focus, or the new last one
    // where the closed tab was at the end.
    (all()[place] ?? all().at(-1))?.focus();
  };
  if (key === "F2") onRename();
  else if (key === "Delete") changeAndFocus(() => tabs.closeTab(tab.id), at);
  else if (goal === undefined || goal < 0 || goal > last) return;
  else if (shiftKey) changeAndFocus(() => tabs.move(tab.id, goal), goal);
  else all()[goal].focus();
  // Only keys handled above come here; the others keep their usual effect.
  event.preventDefault();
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
  // Cached even where a custom title hides it, because `TabRenameField` offers it as the
  // placeholder.
  useEffect(() => tabs.cacheTitle(tab.id, title), [tab.id, title]);
  const shownTitle = tab.customTitle ?? title;
  // Neither the only tab nor a locked one gets the close button, the room for it or the announced
  // Delete key.
  const canClose = !isOnly && !tab.isLocked;
  return (
    <div
      role="presentation"
      data-tab-id={tab.id}
      className={`group/tab relative flex h-[30px] items-center rounded-sm transition-colors ${isCurrent ? "max-w-full flex-none zq-clr-background-tertiary zq-clr-content-primary" : "min-w-[120px] max-w-max flex-[1_1_0] zq-clr-content-secondary hover:zq-clr-background-secondary @max-[400px]:hidden"}`}
    >
      <button
        type="button"
        role="tab"
        aria-selected={isCurrent}
        aria-keyshortcuts={canClose ? "Delete" : undefined}
        tabIndex={isCurrent ? 0 : -1}
        title={shownTitle}
        className={`flex h-full min-w-0 max-w-[200px] items-center gap-[7px] rounded-sm ps-2.5 font-medium focus-visible:-outline-offset-2 ${canClose && isCurrent ? "pe-7" : "pe-2.5"}`}
        onPointerDown={(event) => event.button === 0 && onPress(event)}
        onClick={({ detail }) => {
          tabs.switchToTab(tab.id);
          // Who chose it by a key goes on in its text.
          if (detail === 0) void writeInOpened(panes.focusedPaneId);
        }}
        onDoubleClick={onRename}
        onKeyDown={(event) => onTabKey(event, tab, onRename)}
        onAuxClick={(event) => event.button === 1 && tabs.closeTab(tab.id)}
        onContextMenu={(event) => showContextMenu(event, menuOf(tab, onRename))}
      >
        <TabIcon size={15} className="@max-[400px]:hidden" />
        <span className="truncate">{shownTitle}</span>
        {tab.isLocked && <LockIcon size={12} />}
      </button>
      {canClose && (
        // A list of tabs holds nothing else. By keyboard, Delete does the same.
        <button
          type="button"
          aria-hidden
          title={translate("Close tab “{{title}}”", { title: shownTitle })}
          tabIndex={-1}
          className={`absolute end-1 grid size-[22px] place-items-center rounded-xs zq-clr-content-secondary hover:zq-clr-background-tertiary hover:zq-clr-content-primary ${isCurrent ? "" : "zq-clr-background-secondary opacity-0 group-hover/tab:opacity-100"}`}
          onClick={() => tabs.closeTab(tab.id)}
        >
          <CloseIcon size={12} />
        </button>
      )}
    </div>
  );
}

/**
 * Acts on the tab that was pressed, which need not be the current one.
 */
function menuOf(tab: Tab, onRename: () => void): MenuEntry[] {
  return [
    { label: translate("Rename"), action: onRename },
    {
      label: tab.isLocked ? translate("Unlock") : translate("Lock"),
      description: tab.isLocked ? undefined : translate("What is opened from it gets a tab of its own"),
      action: () => tabs.lockTab(tab.id, !tab.isLocked),
    },
    "divider",
    { label: translate("Close"), shortcut: keyHintOf("CloseTabDesktop"), action: () => tabs.closeTab(tab.id) },
    { label: translate("Close others"), action: () => tabs.closeOtherTabs(tab.id) },
    { label: translate("Close to the right"), action: () => tabs.closeRightTabs(tab.id) },
  ];
}

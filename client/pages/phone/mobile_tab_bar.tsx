/*
 * Shows the row of tabs at the bottom of the phone and marks the one that fits the present place.
 * currentPlace derives that place from the open popups, the route and the focused pane, so no tab
 * keeps a state of its own, and pressing one merely navigates or opens something. Search differs
 * from the others: it reacts to the finger going down, and the click that follows must not open it
 * a second time.
 */
import { type ReactElement, useEffect, useRef } from "react";
import { searchFor } from "#client/finder/lazy_screens.ts";
import { isTodaysDocument } from "#client/model/daily/daily_documents.ts";
import { translate } from "#client/runtime/translate.ts";
import { editingSettings } from "#client/settings/editing_settings.ts";
import { FastSession } from "#client/settings/fast_session.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { CalendarAltIcon, HouseIcon, LayersIcon, SidebarSearchIcon } from "#client/ui/icons/icons.ts";
import type { Icon } from "#client/ui/icons/make_icon.tsx";
import { openPopups, PopupHostId } from "#client/ui/popups/popup_hosts.ts";
import { openToday } from "#client/window/documents/open_document.ts";
import { findZib } from "#client/window/looks/note_look.ts";
import { isFlashcardsRoute } from "#client/window/routes/current_route.ts";
import { router } from "#client/window/routes/page_router.ts";
import { panes } from "#client/window/tabs/window_tabs.ts";
import { MobileAddMenu } from "./mobile_add_menu.tsx";
import { recordingBar } from "./shell/recording_bar.ts";

type Place = "home" | "today" | "flashcards" | "search";

/** The ways around, for the thumb. */
export function MobileTabBar(): ReactElement | null {
  const place = useReactive(currentPlace, [], "MobileTabBar");
  const hasCards = editingSettings.enableFlashcardFeatures.useHook();
  const isHidden = useReactive(isPlaceNeeded, [], "isTabBarHidden");
  // Stays below the hooks, since React needs the same hooks in the same order on every render.
  if (isHidden) return null;
  return (
    <nav
      aria-label={translate("Tabs")}
      className="flex h-16 shrink-0 items-center justify-around border-t zq-clr-background-primary pb-[env(safe-area-inset-bottom)] print:hidden"
    >
      <TabButton
        icon={HouseIcon}
        label={translate("Home")}
        isActive={place === "home"}
        onPress={() => router.go("MobileHome")}
      />
      <SearchButton isActive={place === "search"} />
      <MobileAddMenu />
      <TabButton
        icon={CalendarAltIcon}
        label={translate("Today's Document")}
        isActive={place === "today"}
        onPress={() => void openToday()}
      />
      {hasCards && (
        <TabButton
          icon={LayersIcon}
          label={translate("Flashcards tab")}
          isActive={place === "flashcards"}
          onPress={() => router.go(router.has("Flashcards.home") ? "Flashcards.home" : "Flashcards")}
        />
      )}
    </nav>
  );
}

interface TabButtonProps {
  icon: Icon;
  label: string;
  isActive?: boolean;
  onPress(): void;
}

function TabButton({ icon: TabIcon, label, isActive = false, onPress }: TabButtonProps): ReactElement {
  return (
    <button
      type="button"
      aria-label={label}
      aria-current={isActive ? "page" : undefined}
      onClick={onPress}
      className={`grid size-11 place-items-center rounded-full transition-colors ${isActive ? "zq-clr-background-tertiary zq-clr-content-primary" : "zq-clr-content-secondary"}`}
    >
      <TabIcon size={22} />
    </button>
  );
}

/** On pointer-down: the keyboard of a phone only comes up while the finger is still there. */
function SearchButton({ isActive }: { isActive: boolean }): ReactElement {
  // True between a pointer-down that opened the search and its click. A ref is enough, because
  // nothing drawn depends on it.
  const hasOpened = useRef(false);
  const button = useRef<HTMLSpanElement>(null);
  useEffect(() => {
    const element = button.current;
    const open = (event: PointerEvent) => {
      // Cancelling a pointer-down holds back the mouse events after it, so the press doesn't move
      // the focus to the button. The click still arrives, which is why onClick looks at the flag.
      event.preventDefault();
      hasOpened.current = true;
      searchFor();
    };
    element?.addEventListener("pointerdown", open);
    return () => element?.removeEventListener("pointerdown", open);
  }, []);
  // The keyboard has no pointer-down, and the click behind one has nothing left to do.
  const onClick = () => {
    // A tap sets the flag and opens the search, then its click finds true and only resets it.
    // Enter on the keyboard finds false and opens the search here.
    if (!hasOpened.current) searchFor();
    hasOpened.current = false;
  };
  // The span has no box of its own, so the button is laid out as a direct child of the bar, while
  // its pointer events still bubble through the span to the listener.
  return (
    <span ref={button} className="contents">
      <TabButton icon={SidebarSearchIcon} label={translate("Search")} isActive={isActive} onPress={onClick} />
    </span>
  );
}

/** Reactive. For what is done with several selected lines, or by the recorder. */
const isPlaceNeeded = () => FastSession.isMultiSelectModeActiveOnDocument.get() || recordingBar().hidesTabs();

/** Reactive. */
function currentPlace(): Place | undefined {
  // Asked first, because the popup can lie over any route, and the route below would otherwise
  // light its own tab.
  if (openPopups.get(PopupHostId.LOOKUP)) return "search";
  const { name = "" } = router.current();
  if (name === "MobileHome") return "home";
  if (isFlashcardsRoute()) return "flashcards";
  // Falsy on other routes, without a focused pane or when the document isn't found. In these cases
  // no tab is lit.
  const shown = name.endsWith("DocumentTree.show") && panes.focusedPane && findZib(panes.focusedPane.zibId);
  return shown && isTodaysDocument(shown) ? "today" : undefined;
}

/*
 * Draws the tabs of the right sidebar in one row and moves those that do not fit into a menu.
 * After each layout and each change of size, the tabs are measured in the page, tabsWithoutRoom()
 * picks the ids to hide, and the next render takes these out of the row. Hidden tabs stay in the
 * page, because their width is needed to decide when they may return.
 */
import { type ReactElement, useLayoutEffect, useRef, useState } from "react";
import { translate } from "#client/runtime/translate.ts";
import { Button, IconButton } from "#client/ui/controls/button.tsx";
import { ChevronDownIcon } from "#client/ui/icons/icons.ts";
import { Menu } from "#client/ui/popups/menu.tsx";
import { openRightSidebar, type RightSidebarTab } from "#client/ui/registries/right_sidebar_tabs.ts";

/**
 * In pixels, as the gap-0.5 class of the tab list. Change both together, or the sum of the widths
 * is off.
 */
const GAP = 2;
/**
 * Room kept free for the menu button as soon as one tab has to go.
 */
const MENU_WIDTH = 32;

/** Those that have no room wait in a menu at the end. The open one is always seen. */
export function SidebarTabs({
  listed,
  openedId,
}: {
  listed: readonly RightSidebarTab[];
  openedId: string;
}): ReactElement {
  const row = useRef<HTMLDivElement>(null);
  // One string instead of an array: measuring again with the same outcome gives an equal value,
  // and React then has nothing to render. An empty string means that all tabs fit.
  const [hiddenIds, setHiddenIds] = useState("");
  const hidden = hiddenIds.split("\n");
  const ids = listed.map(({ id }) => id).join("\n");
  // biome-ignore lint/correctness/useExhaustiveDependencies: other tabs are other elements
  useLayoutEffect(() => {
    const tabs = [...row.current!.querySelectorAll<HTMLElement>("[role=tab]")];
    const fit = () => setHiddenIds(tabsWithoutRoom(tabs, row.current!.clientWidth, openedId).join("\n"));
    const sizes = new ResizeObserver(fit);
    // An observer reports each element once when it starts to watch it, so the first fit needs no
    // call of its own. The tabs are watched too, since a title can change its width while the row
    // keeps its own.
    for (const element of [row.current!, ...tabs]) sizes.observe(element);
    return () => sizes.disconnect();
  }, [ids, openedId]);
  return (
    <div ref={row} className="relative flex min-w-0 flex-1 overflow-hidden">
      <div role="tablist" className="flex gap-0.5">
        {listed.map(({ id, title, Heading }) => (
          <Button
            key={id}
            kind="quiet"
            role="tab"
            data-tab={id}
            aria-selected={id === openedId}
            className={`px-1.5! aria-selected:zq-clr-background-tertiary aria-selected:zq-clr-content-primary ${hidden.includes(id) ? "invisible absolute" : ""}`}
            onClick={() => openRightSidebar(id)}
          >
            {Heading ? <Heading isTab /> : title()}
          </Button>
        ))}
      </div>
      {hiddenIds && (
        <Menu
          placement="bottom-end"
          options={() =>
            listed
              .filter(({ id }) => hidden.includes(id))
              .map(({ id, title }) => ({ label: title(), action: () => openRightSidebar(id) }))
          }
        >
          <IconButton icon={ChevronDownIcon} label={translate("More tabs")} />
        </Menu>
      )}
    </div>
  );
}

function tabsWithoutRoom(tabs: readonly HTMLElement[], room: number, openedId: string): string[] {
  const widthOf = (tab: HTMLElement) => tab.offsetWidth + GAP;
  const isOpened = ({ dataset }: HTMLElement) => dataset.tab === openedId;
  // Each tab is counted with a gap, but the last has none after it, so one gap is added to the
  // room. Three tabs of 60 need 3 × 62 = 186; in a room of 180 that leaves 182 - 186 = -4, so they
  // do not fit.
  let left = room + GAP - tabs.reduce((sum, tab) => sum + widthOf(tab), 0);
  if (left >= 0) return [];
  // The open tab gets its room before all others, wherever it stands. In the same example, 180 -
  // 32 - 62 leaves 86: the next tab brings it to 24 and stays, the one after it to -38 and goes.
  left = room - MENU_WIDTH - tabs.filter(isOpened).reduce((sum, tab) => sum + widthOf(tab), 0);
  return tabs.flatMap((tab) => {
    if (isOpened(tab)) return [];
    // Also subtracted for a tab that goes, so after the first one without room all later ones go
    // too, even narrow ones. The menu thus continues the row in order.
    left -= widthOf(tab);
    return left < 0 ? tab.dataset.tab! : [];
  });
}

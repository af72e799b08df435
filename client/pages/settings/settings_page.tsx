/*
 * Draws the settings page from the panes that have loaded so far, with a list, a search and one
 * open pane. The measured width decides whether list and pane stand side by side or take turns. A
 * search that is not blank takes the place of the open pane, and opening a pane clears the search.
 * Panes and search results draw their groups through the same component, so a row looks alike in
 * both.
 */
import { type ReactElement, useEffect, useMemo, useRef, useState } from "react";
import { translate } from "#client/runtime/translate.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { EmptyState } from "#client/ui/controls/empty_state.tsx";
import { SettingGroup } from "#client/ui/controls/setting_row.tsx";
import { TextField } from "#client/ui/controls/text_field.tsx";
import { SectionHeading } from "#client/ui/display/text.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { useElementSize } from "#client/ui/hooks/use_resize_observer.ts";
import { ArrowLeftIcon, CloseIcon, SidebarSearchIcon } from "#client/ui/icons/icons.ts";
import type { SettingsGroup } from "#client/ui/registries/settings_rows.ts";
import { Env } from "#libs/shared/env.ts";
import { OptionRow } from "./option_row.tsx";
import { allSettingsSources, type SettingsPane, settingsPanes, useSettingsGroups } from "./settings_panes.ts";
import { useSettingsScrolling } from "./settings_scrolling.ts";
import { findOptions } from "./settings_search.ts";

export interface SettingsPageProps {
  /**
   * Read only when the page mounts, as is the search below. Later changes of these props do not
   * move a page that is already up.
   */
  pane?: string;
  /** The group with which the pane begins. */
  state?: { group?: string };
  search?: string;
  /** Only where there is something to close. */
  onClose?(): void;
  /**
   * Called for a pane the user opens, not for the first one and not on the way back to the list.
   */
  onOpenPane?(pane: string): void;
}

/** Narrower than this, the list and a pane take turns. */
const NARROW = 560;

/** More groups than these are worth a way to each. */
const GROUPS_WITHOUT_TABS = 2;

/** All settings: on the left the panes and the search, on the right what was chosen or found. */
export function SettingsPage({
  pane: initialPane,
  state,
  search = "",
  onClose,
  onOpenPane,
}: SettingsPageProps): ReactElement {
  const [frame, { width }] = useElementSize<HTMLDivElement>();
  // A width of 0 counts as wide, so an unmeasured frame does not flash the narrow form. 559 is
  // narrow, 560 is not.
  const isNarrow = width > 0 && width < NARROW;
  const loaded = useSettingsGroups();
  const panes = useReactive(() => settingsPanes(loaded), [loaded], "settingsPanes");
  // A source that failed has an empty list in the map and so counts as loaded. Otherwise one
  // broken feature would keep the page loading for good.
  const isLoading = useReactive(() => allSettingsSources().some((each) => !loaded.has(each)), [loaded], "isLoading");
  const [openKey, setOpenKey] = useState(initialPane ?? null);
  // The open pane is looked up by key on each render, so a key whose pane is missing falls back to
  // the first pane, or to the list on a narrow page.
  const [searchQuery, setSearchQuery] = useState(search);
  // A narrow one begins with the list.
  const open = panes.find(({ key }) => key === openKey) ?? (isNarrow ? undefined : panes[0]);
  // Spaces alone are no search and leave the pane open.
  const isSearching = searchQuery.trim() !== "";

  // Null means back to the list and is passed only on a narrow page. On a wide one it would lead
  // to the first pane.
  const openPane = (key: string | null) => {
    setOpenKey(key);
    setSearchQuery("");
    if (key) onOpenPane?.(key);
  };
  const closeButton = onClose && <IconButton icon={CloseIcon} label={translate("Close")} onClick={onClose} />;
  const list = (
    <nav
      className={`flex flex-col gap-0.5 px-2 py-4 text-ui ${isNarrow ? "h-full w-full overflow-y-auto" : "w-52 shrink-0 border-e zq-clr-background-secondary"}`}
    >
      {/* The bar of a phone has the title already. */}
      {(onClose || !Env.mobile.mode.isPhone) && (
        <div className="flex h-6 items-center justify-between px-2">
          <h2 className="font-semibold text-base">{translate("Settings")}</h2>
          {isNarrow && closeButton}
        </div>
      )}
      <TextField
        autoFocus={!isNarrow}
        className="mt-3 mb-2.5"
        icon={SidebarSearchIcon}
        aria-label={translate("Search settings")}
        placeholder={translate("Search settings")}
        value={searchQuery}
        onChange={setSearchQuery}
      />
      {isNarrow && isSearching ? (
        <FoundSettings panes={panes} query={searchQuery} isLoading={isLoading} />
      ) : (
        panes.map(({ key, icon: PaneIcon, name }) => {
          // During a search no pane is marked, although the open key is kept for afterwards.
          const isOpen = !isSearching && open?.key === key;
          return (
            <button
              key={key}
              type="button"
              aria-current={isOpen || undefined}
              data-test={`settings-pane-${key}`}
              onClick={() => openPane(key)}
              className={`flex h-[30px] pointer-coarse:h-11 shrink-0 items-center gap-2 rounded-sm px-2 text-start font-medium transition-colors ${isOpen ? "zq-clr-background-tertiary zq-clr-content-primary" : "zq-clr-content-secondary hover:zq-clr-background-tertiary"}`}
            >
              <PaneIcon size={16} />
              <span className="truncate">{name}</span>
            </button>
          );
        })
      )}
    </nav>
  );
  // On a narrow page the results appear inside the list, because the search field is there and has
  // to stay in reach while typing.
  const showsListAlone = isNarrow && (!open || isSearching);
  // The pane is keyed, so changing panes mounts a new one with its own scroll position and its own
  // first group. Coming back to the initial pane therefore begins at the asked group again.
  return (
    <div ref={frame} className="flex h-full">
      {(!isNarrow || showsListAlone) && list}
      {showsListAlone ? null : isSearching ? (
        <section className="flex min-w-0 flex-1 flex-col">
          <PaneHeader title={translate("Search results")}>{closeButton}</PaneHeader>
          <div className="min-h-0 flex-1 overflow-y-auto ps-6 pe-3.5 pb-6 [scrollbar-gutter:stable]">
            <FoundSettings panes={panes} query={searchQuery} isLoading={isLoading} />
          </div>
        </section>
      ) : (
        open && (
          <Pane
            key={open.key}
            pane={open}
            firstGroup={open.key === initialPane ? state?.group : undefined}
            onBack={isNarrow ? () => openPane(null) : undefined}
          >
            {closeButton}
          </Pane>
        )
      )}
    </div>
  );
}

interface PaneProps {
  pane: SettingsPane;
  firstGroup?: string;
  onBack?(): void;
  children?: React.ReactNode;
}

/**
 * Shows one pane and scrolls once to the asked group, as soon as that group exists. The joined
 * group keys tell the scrolling hook when the set of groups or their order has changed.
 */
function Pane({ pane, firstGroup, onBack, children }: PaneProps): ReactElement {
  const { groups } = pane;
  const container = useRef<HTMLDivElement>(null);
  const { activeIndex, scrollTo } = useSettingsScrolling(container, groups.map(({ key }) => key).join());
  const begin = useRef(firstGroup);
  // Runs after every render on purpose, as the rows may come later than the pane. Until the group
  // is found the index is -1 and the wish is kept.
  useEffect(() => {
    const index = groups.findIndex(({ key }) => key === begin.current);
    if (index < 0) return;
    // Cleared before scrolling, or each later render would pull the user back to this group.
    begin.current = undefined;
    scrollTo(index);
  });
  // A tab keeps the index of its group among all groups, since groups without a title get no tab
  // and the two counts can differ.
  const tabs = groups.flatMap(({ title, shortTitle = title }, index) =>
    shortTitle ? [{ title: shortTitle, index }] : [],
  );
  // With tabs for groups 0 and 2 and group 1 active, the tab of group 2 is marked. Past the last
  // tab, the last one stays marked.
  const activeTab = tabs.find(({ index }) => index >= activeIndex) ?? tabs.at(-1);
  // Two tabs are not shown, three are.
  return (
    <section className="flex min-w-0 flex-1 flex-col">
      <PaneHeader title={pane.name} onBack={onBack}>
        {children}
      </PaneHeader>
      {tabs.length > GROUPS_WITHOUT_TABS && (
        <div className="flex flex-wrap gap-1 border-b px-4 pt-1 pb-3">
          {tabs.map(({ index, title }) => (
            <button
              key={title}
              type="button"
              aria-current={index === activeTab?.index || undefined}
              onClick={() => scrollTo(index)}
              className={`h-[26px] rounded-sm px-2 font-medium text-sm transition-colors ${index === activeTab?.index ? "zq-clr-background-tertiary zq-clr-content-primary" : "zq-clr-content-secondary hover:zq-clr-background-tertiary"}`}
            >
              {title}
            </button>
          ))}
        </div>
      )}
      <div ref={container} className="min-h-0 flex-1 overflow-y-auto ps-6 pe-3.5 [scrollbar-gutter:stable]">
        {groups.map((group) => (
          <Group key={group.key} group={group} title={group.title} />
        ))}
        <div className="settings-bottom-spacer" />
      </div>
    </section>
  );
}

interface PaneHeaderProps {
  title: string;
  onBack?(): void;
  children?: React.ReactNode;
}

function PaneHeader({ title, onBack, children }: PaneHeaderProps): ReactElement {
  return (
    <header className="mt-[13px] mr-3.5 mb-1 ml-6 flex h-[30px] shrink-0 items-center">
      {onBack && <IconButton icon={ArrowLeftIcon} label={translate("Back")} className="-ml-3 mr-1" onClick={onBack} />}
      <h2 className="min-w-0 flex-1 truncate font-semibold text-base">{title}</h2>
      {children}
    </header>
  );
}

/**
 * Draws the rows of one group. The title is passed separately because search results put the name
 * of the pane before it.
 */
function Group({ group, title }: { group: SettingsGroup; title?: string }): ReactElement {
  const rows = group.options.map((option) => <OptionRow key={`${option.kind} ${option.title}`} option={option} />);
  return (
    <div data-group={group.key} className="pt-4 last-of-type:pb-6">
      {group.isFrameless ? (
        <section>
          {title && <SectionHeading>{title}</SectionHeading>}
          <div>{rows}</div>
        </section>
      ) : (
        <SettingGroup title={title}>{rows}</SettingGroup>
      )}
    </div>
  );
}

interface FoundSettingsProps {
  panes: readonly SettingsPane[];
  query: string;
  /** More rows may come. */
  isLoading: boolean;
}

/**
 * Searches the panes that have loaded, so results grow as further rows arrive.
 */
function FoundSettings({ panes, query, isLoading }: FoundSettingsProps): ReactElement | null {
  // Group keys need only be unique within a pane, so the id has the pane key in front. A group
  // "Symbols" in a pane "Writing" is headed "Writing - Symbols". Without a title, or with the
  // pane's own name, it is just "Writing".
  const found = useMemo(
    () =>
      panes.flatMap(({ groups, key, name }) =>
        findOptions(groups, query).map((group) => ({
          group,
          id: `${key} ${group.key}`,
          title: group.title && group.title !== name ? `${name} - ${group.title}` : name,
        })),
      ),
    [panes, query],
  );
  // Nothing is shown while rows may still come, so that "no results" is not claimed too early.
  if (found.length === 0) {
    return isLoading ? null : <EmptyState className="pt-16" title={translate("No search results")} />;
  }
  return (
    <>
      {found.map(({ group, id, title }) => (
        <Group key={id} group={group} title={title} />
      ))}
    </>
  );
}

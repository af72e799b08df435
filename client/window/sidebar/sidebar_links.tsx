/*
 * Defines the fixed links at the top of the sidebar, the settings that order and hide them, and
 * the row that each one draws. sidebarLinks() drops links whose feature is missing and sorts the
 * rest, isLinkShown() takes out what the user has hidden, and SidebarLinks renders the rows that
 * remain. The customization dialog uses the same functions but keeps hidden links in its list.
 * Rows find out for themselves whether they are current, and a click mostly goes through the
 * router.
 */
import type { ComponentType, ReactElement } from "react";
import { useKeyHint } from "#client/editor/keys/key_bindings.ts";
import { searchFor } from "#client/finder/lazy_screens.ts";
import { isTodaysDocument } from "#client/model/daily/daily_documents.ts";
import { getTinyGraph } from "#client/model/zib/zib_lookup.ts";
import { countAgain, type QueueCount, readQueueCount, useQueueCount } from "#client/queue/goal/queue_count.ts";
import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { translate } from "#client/runtime/translate.ts";
import { editingSettings } from "#client/settings/editing_settings.ts";
import { createSetting, NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { settingsTable } from "#client/settings/settings_table.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import {
  BookOpenTextIcon,
  CalendarAltIcon,
  LayersIcon,
  NotesIcon,
  SidebarSearchIcon,
  SquareCheckIcon,
} from "#client/ui/icons/icons.ts";
import type { Icon } from "#client/ui/icons/make_icon.tsx";
import { openToday } from "../documents/open_document.ts";
import { findZib } from "../looks/note_look.ts";
import { isFlashcardsRoute } from "../routes/current_route.ts";
import { router } from "../routes/page_router.ts";
import { panes } from "../tabs/window_tabs.ts";
import { useHasTodos } from "./has_todos.ts";
import { SidebarRow } from "./sidebar_row.tsx";

export interface SidebarLink {
  /** Stored: never change one. */
  id: string;
  /**
   * In English: it is translated where it is shown, not here, so that the list can be built as the
   * module loads.
   */
  name: string;
  icon: Icon;
  /**
   * A row may still draw nothing, as the one for to-dos does while there are none.
   */
  Row: ComponentType;
  /** Reactive. Without its feature, a link is nowhere. */
  isOffered?(): boolean;
}

const { enableTodoPage } = settingsTable;

/** In their usual order. */
const links: readonly SidebarLink[] = [
  { id: "search", name: "Search", icon: SidebarSearchIcon, Row: SearchRow },
  { id: "today", name: "Today", icon: CalendarAltIcon, Row: TodayRow },
  {
    id: "flashcards",
    name: "Flashcards",
    icon: LayersIcon,
    Row: FlashcardsRow,
    // Wrapped in a function so that the setting is read whenever the links are listed, inside the
    // reactive caller, and not once at load.
    isOffered: () => editingSettings.enableFlashcardFeatures.get(),
  },
  { id: "todos", name: "To-dos", icon: SquareCheckIcon, Row: TodosRow },
  { id: "courses", name: "Courses", icon: BookOpenTextIcon, Row: CoursesRow, isOffered: hasCourses },
  { id: "notes", name: "All notes", icon: NotesIcon, Row: NotesRow },
];

/** What the user has changed. Links that a later version brings come at the end. */
export const sidebarLinkSettings = {
  order: createSetting<readonly string[]>({
    key: "sidebarLinkOrder",
    syncType: SettingSyncType.Sync,
    defaultValue: [],
  }),
  hidden: createSetting<readonly string[]>({
    key: "hiddenSidebarLinks",
    syncType: SettingSyncType.Sync,
    defaultValue: [],
  }),
};

/** Reactive. All that the user can have, in the order of the sidebar. */
export function sidebarLinks(): SidebarLink[] {
  const order = sidebarLinkSettings.order.get();
  const placeOf = ({ id }: SidebarLink) => (order.includes(id) ? order.indexOf(id) : order.length);
  // A link without isOffered gives undefined here and stays. Only a plain false removes it.
  return links.filter((link) => link.isOffered?.() !== false).toSorted((one, other) => placeOf(one) - placeOf(other));
}

/** Reactive. The page of to-dos has a switch of its own, which is meant here too. */
export function isLinkShown({ id }: SidebarLink): boolean {
  // The id of the to-dos is not looked up among the hidden ones, so showLink has to treat it apart
  // in the same way.
  return id === "todos" ? enableTodoPage.get() : !sidebarLinkSettings.hidden.get().includes(id);
}

/**
 * Saves whether a link is shown. Hidden ids are stored rather than shown ones, so a link that
 * nobody has touched is visible.
 */
export async function showLink({ id }: SidebarLink, isShown: boolean): Promise<void> {
  if (id === "todos") return enableTodoPage.set(isShown, NOT_FOR_UNDO);
  const others = (hidden: readonly string[]) => hidden.filter((each) => each !== id);
  // The id is taken out before it is added, so hiding a link twice leaves it in the list once. The
  // new list is worked out from the value that the setting hands over, not from one read earlier.
  await sidebarLinkSettings.hidden.set((hidden) => (isShown ? others(hidden) : [...others(hidden), id]), NOT_FOR_UNDO);
}

export function SidebarLinks(): ReactElement {
  // Offered and shown are separate questions: a hidden link keeps its place in the stored order
  // and returns there when it is switched on.
  const shown = useReactive(() => sidebarLinks().filter(isLinkShown), [], "SidebarLinks");
  return (
    <>
      {shown.map(({ id, Row }) => (
        <Row key={id} />
      ))}
    </>
  );
}

function SearchRow(): ReactElement {
  const keys = useKeyHint("OpenDocument");
  return (
    <SidebarRow icon={SidebarSearchIcon} label={translate("Search")} shortcut={keys} onClick={() => searchFor()} />
  );
}

function TodayRow(): ReactElement {
  const isToday = useReactive(showsToday, [], "showsToday");
  return (
    <SidebarRow
      icon={CalendarAltIcon}
      label={translate("Today")}
      isCurrent={isToday}
      onClick={() => void openToday()}
    />
  );
}

function FlashcardsRow(): ReactElement {
  // The badge counts what is left to the goal, not all that is due. With 30 due and 10 to go, it
  // says 10 and the hint names both. With 0 to go, SidebarRow draws no badge.
  const { due, remainingToDailyTarget: toGoal } = useQueueCount();
  const isCurrent = useReactive(isFlashcardsRoute, [], "isFlashcardsRoute");
  return (
    <SidebarRow
      icon={LayersIcon}
      label={translate("Flashcards")}
      count={toGoal}
      // Without a number once the goal is reached: what comes then is for whoever likes.
      countHint={due > toGoal && translate("{{toGoal, number}} to today's goal, {{due, number}} due", { due, toGoal })}
      isCurrent={isCurrent}
      onClick={openFlashcards}
    />
  );
}

/** Once all cards are done, the overview says more than practice. That tells how to make a first one. */
async function openFlashcards(): Promise<void> {
  // A zero counts only once the counting is finished. Before that, it may just mean that nothing
  // is known yet.
  const isAllDone = ({ available, isCounted }: QueueCount) => isCounted && available === 0;
  const hasCards = getTinyGraph(currentKnowledgeBaseId()).hasNonzeroPresentCards();
  // The checks run from cheap to slow. If the count at hand still has cards, practice opens
  // without waiting; only when it says that all is done is a fresh count awaited, since cards may
  // have come due meanwhile. Without any cards, the answer is practice at once.
  const isHome = hasCards && isAllDone(Tracker.nonreactive(readQueueCount)) && isAllDone(await countAgain());
  router.go(isHome ? "Flashcards.home" : "Flashcards");
}

/** Only once there is one. */
function TodosRow(): ReactElement | null {
  // Asked before the early return, because hooks have to run in the same order in each render.
  const isCurrent = useRouteName() === "Todos";
  if (!useHasTodos()) return null;
  return (
    <SidebarRow
      icon={SquareCheckIcon}
      label={translate("To-dos")}
      isCurrent={isCurrent}
      onClick={() => router.go("Todos")}
    />
  );
}

function CoursesRow(): ReactElement {
  return (
    <SidebarRow
      icon={BookOpenTextIcon}
      label={translate("Courses")}
      isCurrent={useRouteName() === "Next.home"}
      onClick={() => router.go("Next.home")}
    />
  );
}

/** From the first one on. */
function hasCourses(): boolean {
  const graph = getTinyGraph(currentKnowledgeBaseId());
  // Read reactively, so the link appears when the graph has loaded. Until then there are no
  // courses to speak of.
  if (!graph.hasLoaded.getReactive()) return false;
  return graph.getZibIdsTaggedWithPowerupAsyncReactive(BuiltInPowerupCode.Class).length > 0;
}

function NotesRow(): ReactElement {
  return (
    <SidebarRow
      icon={NotesIcon}
      label={translate("All notes")}
      isCurrent={useRouteName() === "Notes"}
      onClick={() => router.go("Notes")}
    />
  );
}

const useRouteName = () => useReactive(() => router.current().name, [], "routeName");

function showsToday(): boolean {
  // No focused pane, or one whose document is not found, counts as not showing today.
  const shown = panes.focusedPane && findZib(panes.focusedPane.zibId);
  return shown ? isTodaysDocument(shown) : false;
}

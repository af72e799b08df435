import { ReactiveVar } from "#client/runtime/signals/reactive_var.ts";
import { sleep } from "#client/runtime/waiting/sleep.ts";
import { FastSession } from "#client/settings/fast_session.ts";
import { createSetting, NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import { currentKnowledgeBaseId, getKnowledgeBaseOrGuestForURL } from "#client/storage/ids/current_knowledge_base.ts";
import { holdingKeysUntilFocused } from "#client/ui/focus/held_keys.ts";
import { localStorageIfAny, readLocalStorage } from "#libs/shared/local_storage.ts";
import { router } from "../routes/page_router.ts";
import { PaneLayout } from "./pane_layout.ts";
import { type Tab, type TabContent, TabStore } from "./tab_store.ts";

/** In the session storage for this window over its reloads; in the local storage for the next start. */
const storedKey = () => `tabs.${currentKnowledgeBaseId()}`;
let isFirstWindow = false;

/** The panes of the current tab. */
export const panes: PaneLayout = new PaneLayout({
  navigate(windowString, { isSameVisit } = {}) {
    const path = windowString ? documentsPath(windowString) : router.pathFor("Notes");
    if (isSameVisit) router.redirect(path);
    else router.goToPath(path);
  },
});

/** The one in use first. */
export function openDocumentIds(): string[] {
  const focused = panes.focusedPane;
  return [...new Set([...(focused ? [focused.zibId] : []), ...panes.openDocumentIds])];
}

/** The tabs of this window. */
export const tabs: TabStore = new TabStore({
  knowledgeBaseId: currentKnowledgeBaseId,
  emptyTab: { windowString: "", screenPath: "/notes" },
  navigate: (tab) => router.goToPath(pathOfTab(tab), tab.id),
  leave: (close) => router.whenLeft(close),
  forgetVisits: (ids) => router.forgetVisits(({ tabId }) => tabId !== undefined && ids.has(tabId)),
  save(stored) {
    sessionStorage.setItem(storedKey(), stored);
    if (isFirstWindow) localStorageIfAny()?.setItem(storedKey(), stored);
  },
});
router.tabForNextVisit = tabs.idForNextVisit;

/** Of tabs in the background: which of their panes had the focus, counted from the first. */
const focusedPaneByTab = new Map<string | undefined, number>();

/** Reactive. Counted from the first. */
export function paneInUse(tabId: string): number {
  if (tabId !== tabs.currentId) return focusedPaneByTab.get(tabId) ?? 0;
  return Math.max(0, [...panes.panes.keys()].indexOf(panes.focusedPaneId ?? ""));
}

/** Makes tab and panes say what the address says. False, and nothing has changed, when it holds no layout. */
export function applyAddress(content: TabContent, tabId: string | undefined): boolean {
  const before = tabs.currentId;
  const focused = [...panes.panes.keys()].indexOf(panes.focusedPaneId ?? "");
  if (!panes.apply(content.windowString)) return false;
  tabs.arrive(tabId, content);
  router.setTabOfVisit(tabs.currentId);
  if (tabs.currentId === before) return true;
  focusedPaneByTab.set(before, focused);
  panes.focus([...panes.panes.keys()][focusedPaneByTab.get(tabs.currentId) ?? 0]);
  return true;
}

/** Brings back the tabs of this window, or those of the last start. */
export async function restoreTabs(): Promise<void> {
  isFirstWindow = await becomeFirstWindow();
  const stored = sessionStorage.getItem(storedKey()) ?? (isFirstWindow ? readLocalStorage(storedKey()) : null);
  tabs.restore(stored);
}

export function pathOfTab({ screenPath, windowString }: Tab): string {
  return screenPath ?? documentsPath(windowString);
}

function documentsPath(windowString: string): string {
  const knowledgeBaseId = getKnowledgeBaseOrGuestForURL() ?? "";
  return router.pathFor("WithoutTabIdDocumentTree.show", { knowledgeBaseId, windowString });
}

/** One window at a time stores its tabs for the next start; when it closes, another takes over. */
function becomeFirstWindow(): Promise<boolean> {
  return new Promise((answer) => {
    const hold = (lock: Lock | null) => {
      answer(lock !== null);
      if (!lock) return void navigator.locks.request(storedKey(), takeOver);
      return new Promise<never>(() => {});
    };
    const takeOver = () => {
      isFirstWindow = true;
      return new Promise<never>(() => {});
    };
    void navigator.locks.request(storedKey(), { ifAvailable: true }, hold);
  });
}

const hasEverAddedNewTab = createSetting({
  key: "tabs.hasEverAddedNewTab",
  syncType: SettingSyncType.Sync,
  defaultValue: false,
});

/** The next words are meant for the search among all notes, which stands there. Without notes there is none. */
export const isNewTab = new ReactiveVar<boolean>(false, Object.is, "isNewTab");
const LONGEST_OPENING_MS = 1000;

export function openNewTab(): void {
  // Its list of notes begins with all of them.
  FastSession.alzIvadoSearchQuery.set("");
  FastSession.alzIvadoRequestedFilter.set("");
  tabs.switchToTab(tabs.createTab());
  void hasEverAddedNewTab.set(true, NOT_FOR_UNDO);
  isNewTab.set(true);
  void holdingKeysUntilFocused(() => sleep(LONGEST_OPENING_MS)).then(() => isNewTab.set(false));
}

/** Reactive. */
export function isUnawareOfTabs(): boolean {
  return (
    hasEverAddedNewTab.getCollection().hasLoadedReactiveStore() && !hasEverAddedNewTab.get() && tabs.tabs.length < 2
  );
}

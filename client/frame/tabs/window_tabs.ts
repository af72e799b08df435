import { currentKnowledgeBaseId, getKnowledgeBaseOrGuestForURL } from "#client/storage/ids/current_knowledge_base.ts";
import { localStorageIfAny, readLocalStorage } from "#libs/shared/local_storage.ts";
import { PaneLayout } from "../panes/pane_layout.ts";
import { router } from "../routes/page_router.ts";
import { type Tab, TabStore } from "./tab_store.ts";

/** Of this window, over its reloads. */
const WINDOW_KEY = "tabs";
/** Of the window that was opened first, until the next start. */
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

/** The tabs of this window. */
export const tabs: TabStore = new TabStore({
  knowledgeBaseId: currentKnowledgeBaseId,
  emptyTab: { windowString: "", screenPath: "/notes" },
  navigate: (tab) => router.goToPath(pathOfTab(tab), tab.id),
  closed: (ids) => router.forgetVisits(({ tabId }) => tabId !== undefined && ids.has(tabId)),
  save(stored) {
    sessionStorage.setItem(WINDOW_KEY, stored);
    if (isFirstWindow) localStorageIfAny()?.setItem(storedKey(), stored);
  },
});
router.tabForNextVisit = tabs.idForNextVisit;

/** Brings back the tabs of this window, or those of the last start. */
export async function restoreTabs(): Promise<void> {
  isFirstWindow = await becomeFirstWindow();
  const stored = sessionStorage.getItem(WINDOW_KEY) ?? (isFirstWindow ? readLocalStorage(storedKey()) : null);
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

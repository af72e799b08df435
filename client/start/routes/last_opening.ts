import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import { translate } from "#client/runtime/translate.ts";
import { truncateTitle } from "#client/runtime/values/texts.ts";
import { orAfter, sleep } from "#client/runtime/waiting/sleep.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import type { Tab } from "#client/window/tabs/tab_store.ts";
import { fromWindowString } from "#client/window/tabs/window_string.ts";
import { panes, tabs } from "#client/window/tabs/window_tabs.ts";
import { leavesOf } from "#client/window/tabs/window_tree.ts";
import { parseIfJson } from "#libs/shared/http_request.ts";
import { localStorageIfAny, readLocalStorage } from "#libs/shared/local_storage.ts";

/** What is being opened at the start. A window that stands still with it never takes it away. */
const OPENING = "openingAtStart";
/** Who ends the application right after its start finds the document again. */
const STUCK_AFTER_MS = 5000;
const SETTLED_AFTER_MS = 1000;
const LONGEST_OPENING_MS = 10_000;

const forget = () => localStorageIfAny()?.removeItem(OPENING);
const documentsOf = ({ windowString }: Tab) => leavesOf(fromWindowString(windowString)).map(({ zibId }) => zibId);

/** Whether the last start has never come past this path. Each start would open it again, and lock people out of all their notes. */
export function stoodStillWith(path: string): boolean {
  const noted = parseIfJson(readLocalStorage(OPENING) ?? "") as { path?: unknown; at?: unknown } | undefined;
  forget();
  return noted?.path === path && Date.now() - Number(noted.at) > STUCK_AFTER_MS;
}

/** Until the documents are on screen, and have been for a moment: formulas come behind the lines. */
export async function whileOpening(path: string, tab: Tab, open: () => void): Promise<void> {
  localStorageIfAny()?.setItem(OPENING, JSON.stringify({ path, at: Date.now() }));
  addEventListener("pagehide", forget, { once: true });
  open();
  const { controllerOfPane } = await import("#client/window/panes/pane_focus.ts");
  const opened = documentsOf(tab).map(async (zibId) => {
    const paneId = panes.findShowing(zibId);
    await (paneId && controllerOfPane(paneId, zibId).then((outline) => outline?.display?.opened));
  });
  // Files and drawings have no outline. No timer runs in a window that stands still.
  await orAfter(LONGEST_OPENING_MS, Promise.all(opened));
  await sleep(SETTLED_AFTER_MS);
  forget();
}

export async function tellOfSkipped(tab: Tab): Promise<void> {
  const zib = await getZibCollection(currentKnowledgeBaseId()).findOneAsync(documentsOf(tab)[0] ?? "");
  const title = truncateTitle(zib?.getKeyAsString() || translate("Untitled document"));
  const { toast } = await import("#client/ui/popups/toast.ts");
  toast.warning(translate("“{{title}}” was not opened: the window stood still with it.", { title }), {
    autoClose: false,
    action: { label: translate("Open"), run: () => tabs.switchToTab(tab.id) },
  });
}

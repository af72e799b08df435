import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import { translate } from "#client/runtime/translate.ts";
import { truncateTitle } from "#client/runtime/values/texts.ts";
import { orAfter, sleep } from "#client/runtime/waiting/sleep.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { controllerOfPane } from "#client/window/panes/pane_focus.ts";
import type { Tab } from "#client/window/tabs/tab_store.ts";
import { fromWindowString } from "#client/window/tabs/window_string.ts";
import { panes, tabs } from "#client/window/tabs/window_tabs.ts";
import { leavesOf } from "#client/window/tabs/window_tree.ts";

const LONGEST_OPENING_MS = 10_000;
const SETTLED_AFTER_MS = 1000;

const documentsOf = ({ windowString }: Tab) => leavesOf(fromWindowString(windowString)).map(({ zibId }) => zibId);

/** And have been for a moment: formulas come behind the lines. */
export async function untilShown(tab: Tab): Promise<void> {
  const opened = documentsOf(tab).map(async (zibId) => {
    const paneId = panes.findShowing(zibId);
    await (paneId && controllerOfPane(paneId, zibId).then((outline) => outline?.display?.opened));
  });
  // Files and drawings have no outline. No timer runs in a window that stands still.
  await orAfter(LONGEST_OPENING_MS, Promise.all(opened));
  await sleep(SETTLED_AFTER_MS);
}

export async function tellOfSkipped(tab: Tab): Promise<void> {
  const zib = await getZibCollection(currentKnowledgeBaseId()).findOneAsync(documentsOf(tab)[0] ?? "");
  const title = truncateTitle(zib?.getKeyAsString() || translate("Untitled document"));
  toast.warning(translate("“{{title}}” was not opened: the window stood still with it.", { title }), {
    autoClose: false,
    action: { label: translate("Open"), run: () => tabs.switchToTab(tab.id) },
  });
}

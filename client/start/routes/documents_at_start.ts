import { getZibCollection } from "#client/model/zib/zib_collection.ts";
import { translate } from "#client/runtime/translate.ts";
import { truncateTitle } from "#client/runtime/values/texts.ts";
import { sleep } from "#client/runtime/waiting/sleep.ts";
import { currentKnowledgeBaseId } from "#client/storage/ids/current_knowledge_base.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { sourceViews } from "#client/ui/registries/source_views.ts";
import { findZib } from "#client/window/looks/note_look.ts";
import { lookOfTab } from "#client/window/looks/tab_look.ts";
import { paneControllers } from "#client/window/panes/pane_focus.ts";
import { isPractice } from "#client/window/routes/current_route.ts";
import type { Tab } from "#client/window/tabs/tab_store.ts";
import { fromWindowString, type PaneContent } from "#client/window/tabs/window_string.ts";
import { panes, tabs } from "#client/window/tabs/window_tabs.ts";
import { leavesOf } from "#client/window/tabs/window_tree.ts";

const LONGEST_OPENING_MS = 10_000;
const SETTLED_AFTER_MS = 1000;

const documentsOf = ({ windowString }: Tab) => leavesOf(fromWindowString(windowString));

/** And have been for a moment: formulas come behind the lines, and strokes behind their canvas. */
export async function untilShown(tab: Tab): Promise<void> {
  // No timer runs in a window that stands still.
  const giveUpAt = Date.now() + LONGEST_OPENING_MS;
  while (Date.now() < giveUpAt && !(isPracticeShown(tab) && documentsOf(tab).every(isShown))) await sleep(100);
  await sleep(SETTLED_AFTER_MS);
}

/** It is on screen before its first card, or the slide that says that nothing is due. */
const isPracticeShown = ({ screenPath = "" }: Tab) =>
  !isPractice(screenPath) || document.querySelector("[data-queue-scroller] :is(.queue-card, section)") !== null;

/** Files and drawings have no outline, but a pane begins with one until it knows what they are. */
function isShown({ zibId, prefix }: PaneContent): boolean {
  const paneId = panes.findShowing(zibId, prefix);
  const zib = findZib(zibId);
  if (!paneId || !zib) return false;
  const has = (what: string) => document.querySelector(`[data-pane-id="${paneId}"] ${what}`) !== null;
  if (sourceViews.viewOf(zib, prefix))
    return has(":is(canvas, iframe, video, audio, article, [data-transcript-scroller])");
  return paneControllers.get(paneId)?.tree.rootId === zibId && !has("[aria-busy]");
}

export async function tellOfSkipped(tab: Tab): Promise<void> {
  // Their titles are read from memory.
  await getZibCollection(currentKnowledgeBaseId()).findManyAsync(documentsOf(tab).map(({ zibId }) => zibId));
  const title = truncateTitle(lookOfTab(tab).title || translate("Untitled document"));
  toast.warning(translate("“{{title}}” was not opened: the window stood still with it.", { title }), {
    autoClose: false,
    action: { label: translate("Open"), run: () => tabs.switchToTab(tab.id) },
  });
}

import type { Icon } from "#client/ui/icons/make_icon.tsx";
import { sourceViews } from "#client/ui/registries/source_views.ts";
import { findZib, iconOf, titleOf } from "../documents/documents.ts";
import { fromWindowString } from "../panes/window_string.ts";
import { leavesOf } from "../panes/window_tree.ts";
import { screenOf } from "../routes/screens.ts";
import type { Tab } from "./tab_store.ts";
import { paneInUse } from "./window_tabs.ts";

/** Courses and exams have pages of their own, and are called like their notes. */
const PAGE_OF_NOTE = /^\/next\/(?:course|exam)\/([^/?]+)/;

/** Reactive. Of several panes the one in use speaks for all. */
export function lookOfTab({ id, screenPath, windowString, cachedTitle }: Tab): { title: string; icon: Icon } {
  const [, ownerId = ""] = PAGE_OF_NOTE.exec(screenPath ?? "") ?? [];
  const owner = ownerId ? findZib(ownerId) : undefined;
  if (owner) return { title: titleOf(owner), icon: iconOf(owner) };
  if (screenPath) {
    const { title, icon } = screenOf(screenPath);
    // Some routes are known only once somebody goes there.
    return { title: title || cachedTitle, icon };
  }
  const leaves = leavesOf(fromWindowString(windowString));
  const shown = leaves[paneInUse(id)] ?? leaves[0];
  const zib = shown && findZib(shown.zibId);
  const view = shown && sourceViews.viewOf(zib, shown.prefix);
  const title = zib && (view?.titleOf?.(zib, shown.slug) ?? titleOf(zib));
  return { title: title ?? cachedTitle, icon: view?.icon ?? iconOf(zib) };
}

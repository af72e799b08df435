import type { Icon } from "#client/ui/icons/make_icon.tsx";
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
  if (screenPath) return screenOf(screenPath);
  const leaves = leavesOf(fromWindowString(windowString));
  const shown = leaves[paneInUse(id)] ?? leaves[0];
  const zib = shown && findZib(shown.zibId);
  return { title: zib ? titleOf(zib) : cachedTitle, icon: iconOf(zib) };
}

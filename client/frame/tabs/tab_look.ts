import type { Icon } from "#client/ui/icons/make_icon.tsx";
import { findZib, iconOf, titleOf } from "../documents/documents.ts";
import { fromWindowString } from "../panes/window_string.ts";
import { leavesOf } from "../panes/window_tree.ts";
import { screenOf } from "../routes/screens.ts";
import type { Tab } from "./tab_store.ts";

/** Reactive. The first document speaks for all panes. */
export function lookOfTab({ screenPath, windowString, cachedTitle }: Tab): { title: string; icon: Icon } {
  if (screenPath) return screenOf(screenPath);
  const [first] = leavesOf(fromWindowString(windowString));
  const zib = first && findZib(first.zibId);
  return { title: zib ? titleOf(zib) : cachedTitle, icon: iconOf(zib) };
}

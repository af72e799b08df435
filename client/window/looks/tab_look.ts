import { titleOrUntitled } from "#client/model/zib/title_or_untitled.ts";
import { titleOrUntitledAsyncReactive } from "#client/model/zib/title_with_references.ts";
import type { Icon } from "#client/ui/icons/make_icon.tsx";
import { titlesOfScreens } from "#client/ui/registries/screen_titles.ts";
import { sourceViews } from "#client/ui/registries/source_views.ts";
import { screenOf } from "../routes/screens.ts";
import type { Tab } from "../tabs/tab_store.ts";
import { fromWindowString, type PaneContent } from "../tabs/window_string.ts";
import { paneInUse } from "../tabs/window_tabs.ts";
import { leavesOf } from "../tabs/window_tree.ts";
import { findZib, iconOf } from "./note_look.ts";

/** Courses and exams have pages of their own, and are called like their notes. */
const PAGE_OF_NOTE = /^\/next\/(?:course|exam)\/([^/?]+)/;

/** A quiz or a lesson is called like its section. Until it has been opened, like its source. */
const LEARNING = /^\/(?:next\/lesson|next\/quiz|practice_exam)\b/;
const SUBJECT = /(?:\/quiz\/|\/practice_exam\/|[?&]sectionId=)([^/?&]+)/;
const SOURCE = /[?&](?:learnPdfZ|z)ibId=([^&]+)/;

function titleOfLearning(path: string): string | undefined {
  if (!LEARNING.test(path)) return undefined;
  const source = findZib(SOURCE.exec(path)?.[1] ?? "");
  return titlesOfScreens.get(SUBJECT.exec(path)?.[1] ?? "") ?? (source && titleOrUntitled(source));
}

/** Reactive. Of several panes the one in use speaks for all. */
export function lookOfTab({ id, screenPath, windowString, cachedTitle }: Tab): { title: string; icon: Icon } {
  const [, ownerId = ""] = PAGE_OF_NOTE.exec(screenPath ?? "") ?? [];
  const owner = ownerId ? findZib(ownerId) : undefined;
  if (owner) return { title: titleOrUntitled(owner), icon: iconOf(owner) };
  if (screenPath) {
    const { title, icon } = screenOf(screenPath);
    // Some routes are known only once somebody goes there.
    return { title: titleOfLearning(screenPath) ?? (title || cachedTitle), icon };
  }
  const leaves = leavesOf(fromWindowString(windowString));
  const shown = leaves[paneInUse(id)] ?? leaves[0];
  const look = lookOfPane(shown);
  return { ...look, title: look.title ?? cachedTitle };
}

/** Reactive. Without a title until the note has been read. */
export function lookOfPane(pane: PaneContent | undefined): { title?: string; icon: Icon } {
  const zib = pane && findZib(pane.zibId);
  const view = pane && sourceViews.viewOf(zib, pane.prefix);
  return {
    title: zib && (view?.titleOf?.(zib, pane.slug) ?? titleOrUntitledAsyncReactive(zib)),
    icon: view?.icon ?? iconOf(zib),
  };
}

/*
 * Builds the button that opens a help article as a list of one or none, so that callers can spread
 * it among their other actions.
 */
import { ipcOpenExternal } from "#client/runtime/window/desktop_host.ts";
import { launchFacts } from "#libs/shared/launch_facts.ts";
import type { SlideAction } from "./queue_slide.tsx";

/** Nothing where there are no help pages. */
export function wayToHelp(label: string, article: string): SlideAction[] {
  const { helpPagesBaseUrl } = launchFacts;
  return helpPagesBaseUrl
    ? [{ label, run: () => void ipcOpenExternal(`${helpPagesBaseUrl}/en/articles/${article}`) }]
    : [];
}

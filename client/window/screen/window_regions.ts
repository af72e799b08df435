import { FocusManager } from "#client/ui/focus/focus_manager.ts";
import { goToPane, KEYS_OF_VIEW } from "../panes/pane_carets.ts";
import { SIDE_PANE } from "../panes/pane_focus.ts";
import { panes } from "../tabs/window_tabs.ts";

/** The sidebars, the bar at the top, and what is below it. */
const REGIONS = "[data-window-region]";
const PLACES_TO_BEGIN = ["[aria-current], [aria-selected=true]", "button:not(:disabled)"];

/** Leads with the keyboard from region to region. Outlines keep the Tab key for themselves, so this is the way out of them. */
export function focusNextRegion(step: 1 | -1): void {
  const regions = [...document.querySelectorAll<HTMLElement>(REGIONS)];
  const at = regions.findIndex((region) => region.contains(document.activeElement));
  const next = regions.at(at < 0 ? Math.min(0, step) : (at + step) % regions.length);
  if (!next) return;
  FocusManager.blurFocusedElement();
  const [paneId, content] = next.matches("main")
    ? [panes.focusedPaneId, `.outline, ${KEYS_OF_VIEW}`]
    : [SIDE_PANE, ".outline"];
  if (paneId && next.querySelector(content)) {
    void goToPane(paneId);
    return;
  }
  const [place] = PLACES_TO_BEGIN.flatMap((selector) => next.querySelector<HTMLElement>(selector) ?? []);
  place?.focus();
}

import type { FocusId, FocusProps } from "#client/ui/focus/focus_id.ts";
import { FocusManager } from "#client/ui/focus/focus_manager.ts";

/** The sidebar, the bar at the top, and what is below it. */
const REGIONS = "[data-window-region]";
const PLACES_TO_BEGIN = ["[aria-current], [aria-selected=true]", "button:not(:disabled)"];

let leftCaret: { path: FocusId; props?: FocusProps } | undefined;

/** Leads with the keyboard from region to region. Outlines keep the Tab key for themselves, so this is the way out of them. */
export function focusNextRegion(step: 1 | -1): void {
  const regions = [...document.querySelectorAll<HTMLElement>(REGIONS)];
  const at = regions.findIndex((region) => region.contains(document.activeElement));
  const next = regions.at((at + step) % regions.length);
  if (!next) return;
  const path = FocusManager.getFocusedElementId();
  if (path?.length) leftCaret = { path, props: FocusManager.getFocusProps() };
  FocusManager.blurFocusedElement();
  if (leftCaret && next.matches("main")) FocusManager.takeFocus(leftCaret.path, leftCaret.props);
  if (next.contains(document.activeElement)) return;
  const [place] = PLACES_TO_BEGIN.flatMap((selector) => next.querySelector<HTMLElement>(selector) ?? []);
  place?.focus();
}

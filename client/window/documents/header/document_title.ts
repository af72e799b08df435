/*
 * Runs three independent effects for the title of a document in a pane: an entrance when the pane
 * goes up to a parent, the favicon while the pane has the focus, and a usage count for the first
 * edit of the title. The last document of each pane is kept at module level, so it outlives the
 * component.
 */
import { type RefObject, useEffect, useLayoutEffect } from "react";
import type { HierarchyEditorTreeController } from "#client/editor/outline/controller.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { Tracker } from "#client/runtime/signals/tracker.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { Trackables } from "#client/settings/usage/trackables.ts";
import { findZib } from "../../looks/note_look.ts";
import { panes } from "../../tabs/window_tabs.ts";
import { updateEmojiFavicon } from "./favicon.ts";

const ENTRANCE_MS = 160;
const lastShownByPane = new Map<string, string>();

/** What the title does besides being the outline's first line. */
export function useDocumentTitle(
  element: RefObject<HTMLElement | null>,
  { paneId, zibId, controller }: { paneId: string; zibId: string; controller?: HierarchyEditorTreeController },
): void {
  useLayoutEffect(() => {
    // Read before it is overwritten. If the pane showed A and now shows A's parent, the title
    // moves in; a pane's first document has no predecessor and stays still.
    const before = lastShownByPane.get(paneId);
    lastShownByPane.set(paneId, zibId);
    if (before && Tracker.nonreactive(() => findZib(before)?.parent) === zibId) animateZoomOut(element.current!);
  }, [element, paneId, zibId]);

  useEffect(() => {
    // Holds the result of the latest run for the cleanup. Only a pane that had the icon gives it
    // back, so closing an unfocused one leaves the icon alone.
    let isShowing = false;
    const following = Tracker.autorun(() => {
      const zib = findZib(zibId);
      isShowing = zib !== undefined && panes.focusedPaneId === paneId;
      if (!zib || !isShowing) return;
      const icon = zib.getPowerupProperty(BuiltInPowerupCode.Document, PowerupSlotCodes.Document.BulletIcon);
      updateEmojiFavicon([icon ?? "", zib.getKeyAsString()]);
    }, "favicon");
    return () => {
      following.stop();
      if (isShowing) updateEmojiFavicon([]);
    };
  }, [paneId, zibId]);

  // Once a visit: counting is a write, and every pause in typing would bring one.
  useEffect(() => {
    const stop = controller?.notes.onChange((change) => {
      if (change.zibId !== zibId || !change.text || !controller.docUpdated) return;
      // Depth 0 is the root of the outline, which is the title. Edits made while the focus is
      // elsewhere are not counted.
      if (controller.focus.node?.depth !== 0) return;
      stop?.();
      void recordUsage(Trackables.titleDoc);
    });
    return stop;
  }, [controller, zibId]);
}

/** The title comes from where it stood out of sight: above the lines, and larger than they. */
function animateZoomOut(title: HTMLElement): void {
  if (matchMedia("(prefers-reduced-motion: reduce)").matches) return;
  const from = { transform: "translate(-25px, -38px) scale(1.5)", opacity: 0, transformOrigin: "left" };
  title.animate([from, { transformOrigin: "left" }], { duration: ENTRANCE_MS, easing: "ease-in-out" });
}

/*
 * Watches how long the eraser keeps running into items that its settings protect, and then offers
 * to open those settings. Each blocked attempt reaches a listener that measures the stretch of
 * rubbing; once it is long enough, a prompt opens and later closes by itself. Ignoring it is
 * remembered in the session storage for the rest of the day.
 */
import { type ReactElement, useEffect, useState } from "react";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import type { DrawingCanvasController } from "../canvas/controller.ts";

/** Whoever rubs for so long without an effect wonders why. */
const ASKS_AFTER_MS = 3000;
/**
 * A longer gap than this between two blocked attempts ends the stretch.
 */
const PAUSE_MS = 1200;
const CLOSES_AFTER_MS = 8000;
const IGNORED_ON = "drawing-eraser-prompt-ignored-on";
/**
 * The local calendar day as text. A stored value from yesterday no longer matches, so it needs no
 * clearing.
 */
const today = () => new Date().toDateString();

interface EraserPromptProps {
  controller: DrawingCanvasController;
  openFilters(): void;
}

/** Says that the eraser's own settings keep something from being erased. */
export function EraserPrompt({ controller, openFilters }: EraserPromptProps): ReactElement | null {
  const [isOpen, setOpen] = useState(false);
  const blocked = controller.eraserBlocks;
  useEffect(() => {
    let since: number | undefined;
    let last = 0;
    return blocked.addListener(() => {
      const now = performance.now();
      // Blocked attempts at 0, 1000, 2000 and 3000 ms form one stretch and open the prompt at the
      // last one. Had the second come at 1500, the count would have started again there.
      if (since === undefined || now - last > PAUSE_MS) since = now;
      last = now;
      if (now - since >= ASKS_AFTER_MS && sessionStorage.getItem(IGNORED_ON) !== today()) {
        // Another prompt takes a full new stretch.
        since = undefined;
        setOpen(true);
      }
    });
  }, [blocked]);
  useEffect(() => {
    if (!isOpen) return;
    // Blocked attempts while the prompt is open don't prolong it, as the state stays `true` and
    // the effect doesn't run again. Closing this way stores nothing, so the prompt may return the
    // same day.
    const timer = setTimeout(() => setOpen(false), CLOSES_AFTER_MS);
    return () => clearTimeout(timer);
  }, [isOpen]);
  if (!isOpen) return null;
  return (
    <div className="w-[220px] animate-appear rounded-md p-3 text-ui shadow-50 zq-clr-background-elevated">
      {translate("Your eraser settings are preventing you from erasing these objects. Would you like to adjust them?")}
      <div className="mt-3 flex gap-2">
        <Button
          size="small"
          kind="primary"
          data-test="Eraser Filter Prompt Open Filters Button"
          onClick={() => {
            setOpen(false);
            openFilters();
          }}
        >
          {translate("Open filters")}
        </Button>
        <Button
          size="small"
          data-test="Eraser Filter Prompt Ignore Button"
          onClick={() => {
            sessionStorage.setItem(IGNORED_ON, today());
            setOpen(false);
          }}
        >
          {translate("Ignore")}
        </Button>
      </div>
    </div>
  );
}

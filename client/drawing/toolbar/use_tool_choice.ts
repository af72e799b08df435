/*
 * Keeps whether the settings panel of the chosen tool is open. The mode itself stays in the
 * controller and is read reactively. `choose` sets both, while a press on the canvas or Escape
 * closes the panel and leaves the mode alone.
 */
import { useEffect, useState } from "react";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import type { DrawingCanvasController } from "../canvas/controller.ts";
import type { ToolName } from "../tools/canvas_tool.ts";
import { hasToolSettings } from "./tool_panels.tsx";

/** A press on the chosen tool opens its settings; the first stroke closes them, and so does Escape. */
export function useToolChoice(controller: DrawingCanvasController, hasSettings = hasToolSettings) {
  const mode = useReactive(() => controller.getCurrentMode(), [controller], "drawingMode");
  const [isPanelOpen, setPanelOpen] = useState(false);
  useEffect(() => {
    const close = () => setPanelOpen(false);
    controller.element.addEventListener("pointerdown", close);
    return () => controller.element.removeEventListener("pointerdown", close);
  }, [controller]);
  useEffect(() => {
    if (!isPanelOpen) return;
    const onKeyDown = (event: KeyboardEvent) => {
      // Who writes beside the canvas means something else.
      const frame = controller.element.parentElement!.parentElement!;
      const isElsewhere = event.target !== document.body && !frame.contains(event.target as Node);
      if (event.key !== "Escape" || isElsewhere) return;
      event.preventDefault();
      event.stopPropagation();
      setPanelOpen(false);
    };
    // Capturing on the window takes Escape before handlers further down see it, so it closes the
    // panel and does nothing else there.
    addEventListener("keydown", onKeyDown, { capture: true });
    return () => removeEventListener("keydown", onKeyDown, { capture: true });
  }, [controller, isPanelOpen]);
  const choose = (name: ToolName) => {
    // `mode` is still the tool from before this press. Pressing that tool again toggles the panel,
    // if it has settings; pressing another one closes it.
    setPanelOpen(name === mode && !isPanelOpen && hasSettings(name));
    controller.setMode(name);
  };
  return { mode, isPanelOpen, openPanel: () => setPanelOpen(true), choose };
}

import { useEffect, useState } from "react";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import type { DrawingCanvasController } from "../canvas/controller.ts";
import type { ToolName } from "../tools/canvas_tool.ts";
import { hasToolSettings } from "./tool_panels.tsx";

/** A press on the chosen tool opens its settings; the first stroke closes them. */
export function useToolChoice(controller: DrawingCanvasController) {
  const mode = useReactive(() => controller.getCurrentMode(), [controller], "drawingMode");
  const [isPanelOpen, setPanelOpen] = useState(false);
  useEffect(() => {
    const close = () => setPanelOpen(false);
    controller.element.addEventListener("pointerdown", close);
    return () => controller.element.removeEventListener("pointerdown", close);
  }, [controller]);
  const choose = (name: ToolName) => {
    setPanelOpen(name === mode && !isPanelOpen && hasToolSettings(name));
    controller.setMode(name);
  };
  return { mode, isPanelOpen, openPanel: () => setPanelOpen(true), choose };
}

import { type ReactElement, useEffect, useState } from "react";
import type { DrawingCanvasController } from "#client/drawing/canvas/controller.ts";
import { hasToolSettings, ToolSettingsPanel } from "#client/drawing/toolbar/tool_panels.tsx";
import type { ToolName } from "#client/drawing/tools/canvas_tool.ts";
import { translate } from "#client/runtime/translate.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import {
  DrawingOcclusionBoxIcon,
  DrawingPenIcon,
  EraserIcon,
  HighlightIcon,
  ScanIcon,
  SidebarMoreIcon,
  TextSelectModeIcon,
} from "#client/ui/icons/icons.ts";
import type { Icon } from "#client/ui/icons/make_icon.tsx";
import { showMenu } from "#client/ui/popups/context_menu.tsx";
import { readingToolsOf } from "../highlights/reading_tools.ts";
import { pdfMenuEntries } from "./pdf_menu.ts";

const tools = (): { name: ToolName; label: string; icon: Icon }[] => [
  { name: "pdf_text", label: translate("Select text"), icon: TextSelectModeIcon },
  { name: "pdf_area", label: translate("Highlight an area"), icon: ScanIcon },
  { name: "occlusion_box", label: translate("Cover a part to make a card"), icon: DrawingOcclusionBoxIcon },
  { name: "pen", label: translate("Pen"), icon: DrawingPenIcon },
  { name: "highlight", label: translate("Highlighter"), icon: HighlightIcon },
  { name: "erase", label: translate("Eraser"), icon: EraserIcon },
];

/** At the foot of the page. A press on the chosen tool opens its settings. */
export function ReadingToolbar({ controller }: { controller: DrawingCanvasController }): ReactElement {
  const mode = useReactive(() => controller.getCurrentMode(), [controller], "readingTool");
  const [isPanelOpen, setPanelOpen] = useState(false);
  useEffect(() => {
    const close = () => setPanelOpen(false);
    controller.element.addEventListener("pointerdown", close);
    return () => controller.element.removeEventListener("pointerdown", close);
  }, [controller]);
  return (
    <div className="absolute bottom-4 left-1/2 z-10 -translate-x-1/2">
      {isPanelOpen && (
        <div className="pdf-floating absolute bottom-full left-1/2 mb-2 w-48 -translate-x-1/2 animate-appear rounded-md p-3 shadow-50 zq-clr-background-elevated">
          <ToolSettingsPanel controller={controller} tool={mode} />
        </div>
      )}
      <div
        role="toolbar"
        aria-label={translate("Reading tools")}
        className="pdf-floating flex items-center rounded-md p-1 shadow-50 zq-clr-background-elevated"
      >
        {tools().map(({ name, label, icon }) => (
          <IconButton
            key={name}
            icon={icon}
            label={label}
            isActive={name === mode}
            tooltipPlacement="top"
            data-test={`Reading Tool: ${name}`}
            onClick={() => {
              setPanelOpen(name === mode && !isPanelOpen && hasToolSettings(name));
              controller.setMode(name);
            }}
          />
        ))}
        <IconButton
          icon={SidebarMoreIcon}
          label={translate("More")}
          tooltipPlacement="top"
          onClick={({ currentTarget }) => {
            const opened = readingToolsOf(controller);
            if (opened) showMenu(currentTarget, pdfMenuEntries(opened, controller));
          }}
        />
      </div>
    </div>
  );
}

import type { ReactElement } from "react";
import type { DrawingCanvasController } from "#client/drawing/canvas/controller.ts";
import { ToolSettingsPanel } from "#client/drawing/toolbar/tool_panels.tsx";
import { useToolChoice } from "#client/drawing/toolbar/use_tool_choice.ts";
import { keysOfTools, type ToolName } from "#client/drawing/tools/canvas_tool.ts";
import { keyHintOf } from "#client/editor/keys/key_bindings.ts";
import { translate } from "#client/runtime/translate.ts";
import { floatingToolbarPosition, type ToolbarPosition } from "#client/settings/toolbar_positions.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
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
import type { Placement } from "#client/ui/popups/placement.ts";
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

interface Layout {
  frame: string;
  strip: string;
  panel: string;
  tooltip: Placement;
}

const layouts: Record<ToolbarPosition, Layout> = {
  bottom: {
    frame: "bottom-4 left-1/2 -translate-x-1/2",
    strip: "",
    panel: "bottom-full left-1/2 mb-2 -translate-x-1/2",
    tooltip: "top",
  },
  top: {
    frame: "top-4 left-1/2 -translate-x-1/2",
    strip: "",
    panel: "top-full left-1/2 mt-2 -translate-x-1/2",
    tooltip: "bottom",
  },
  left: {
    frame: "top-1/2 left-4 -translate-y-1/2",
    strip: "flex-col",
    panel: "top-0 left-full ml-2",
    tooltip: "right",
  },
};

/** At the foot of the page, if the user has not put it elsewhere. */
export function ReadingToolbar({ controller }: { controller: DrawingCanvasController }): ReactElement {
  const { choose, isPanelOpen, mode } = useToolChoice(controller);
  const layout = layouts[floatingToolbarPosition.useHook()];
  return (
    <div className={`absolute z-10 ${layout.frame}`}>
      {isPanelOpen && (
        <div
          className={`pdf-floating absolute w-48 animate-appear rounded-md p-3 shadow-50 zq-clr-background-elevated ${layout.panel}`}
        >
          <ToolSettingsPanel controller={controller} tool={mode} />
        </div>
      )}
      <div
        role="toolbar"
        aria-label={translate("Reading tools")}
        className={`pdf-floating flex items-center rounded-md p-1 shadow-50 zq-clr-background-elevated ${layout.strip}`}
      >
        {tools().map(({ name, label, icon }) => (
          <IconButton
            key={name}
            icon={icon}
            label={label}
            shortcut={keysOfTools[name] && keyHintOf(keysOfTools[name])}
            isActive={name === mode}
            tooltipPlacement={layout.tooltip}
            data-test={`Reading Tool: ${name}`}
            onClick={() => choose(name)}
          />
        ))}
        <IconButton
          icon={SidebarMoreIcon}
          label={translate("More")}
          tooltipPlacement={layout.tooltip}
          onClick={({ currentTarget }) => {
            const opened = readingToolsOf(controller);
            if (opened) showMenu(currentTarget, pdfMenuEntries(opened, controller));
          }}
        />
      </div>
    </div>
  );
}

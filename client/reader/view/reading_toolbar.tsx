/*
 * Draws the floating toolbar of the PDF reader, with a button for each tool, a settings panel
 * beside it and a menu of further commands. `useToolChoice` tells which tool is chosen and whether
 * its panel is open. The two marking tools get the panel defined here, and the others get the one
 * from the drawing code. The user's toolbar position picks one set of classes, so that buttons,
 * panel and tooltips move together.
 */
import type { ReactElement } from "react";
import type { DrawingCanvasController } from "#client/drawing/canvas/controller.ts";
import { EraserPrompt } from "#client/drawing/toolbar/eraser_prompt.tsx";
import { EraserDot, hasToolSettings, ToolSettingsPanel } from "#client/drawing/toolbar/tool_panels.tsx";
import { useToolChoice } from "#client/drawing/toolbar/use_tool_choice.ts";
import { keysOfTools, type ToolName } from "#client/drawing/tools/canvas_tool.ts";
import { keyHintOf } from "#client/editor/keys/key_bindings.ts";
import { translate } from "#client/runtime/translate.ts";
import { NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { floatingToolbarPosition, type ToolbarPosition } from "#client/settings/toolbar_positions.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { Switch } from "#client/ui/controls/switch.tsx";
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
import { chooseHighlightColor, lastPDFHighlightColor } from "../highlights/highlight_zibs.ts";
import { readingToolsOf } from "../highlights/reading_tools.ts";
import { autoHighlightPDFs } from "../reader_settings.ts";
import { HighlightColours } from "./highlight_colours.tsx";
import { pdfMenuEntries } from "./pdf_menu.ts";

/**
 * A function, so that the labels are translated at each render and not once on import. The order
 * is that of the buttons.
 */
const tools = (): { name: ToolName; label: string; icon: Icon }[] => [
  { name: "pdf_text", label: translate("Select text"), icon: TextSelectModeIcon },
  { name: "pdf_area", label: translate("Highlight an area"), icon: ScanIcon },
  { name: "occlusion_box", label: translate("Cover a part to make a card"), icon: DrawingOcclusionBoxIcon },
  { name: "pen", label: translate("Pen"), icon: DrawingPenIcon },
  { name: "highlight", label: translate("Highlighter"), icon: HighlightIcon },
  { name: "erase", label: translate("Eraser"), icon: EraserIcon },
];

/**
 * The classes that depend on where the toolbar stands.
 */
interface Layout {
  /**
   * Places the toolbar as a whole. Along the edge it is centred: `left-1/2` puts its left side in
   * the middle, and `-translate-x-1/2` moves it back by half its own width.
   */
  frame: string;
  /**
   * Direction of the buttons. Empty leaves them in a row, the default of `flex`, and `flex-col`
   * stacks them.
   */
  strip: string;
  /**
   * Places the panel against the frame, on the side away from the edge. For a toolbar at the
   * bottom, `bottom-full` puts the panel's lower side at the frame's upper side, and `mb-2` keeps
   * a gap.
   */
  panel: string;
  /**
   * The same side as the panel, so that a tooltip does not run over the edge the toolbar stands
   * at.
   */
  tooltip: Placement;
}

/**
 * A `Record` over the positions, so a new position does not compile until it has a layout here.
 * The class names are written out whole because Tailwind finds them by scanning the source text;
 * names put together at run time would get no styles.
 */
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
  right: {
    frame: "top-1/2 right-4 -translate-y-1/2",
    strip: "flex-col",
    panel: "top-0 right-full mr-2",
    tooltip: "left",
  },
};

/**
 * These two tools get `MarkingPanel` and the colour bar on their button. The `highlight` tool is
 * not one of them: its settings are those of the drawing code.
 */
const isForMarking = (tool: ToolName) => tool === "pdf_text" || tool === "pdf_area";
/**
 * Handed to `useToolChoice` as the test for a tool with settings. It adds the two marking tools to
 * those that the drawing code has settings for.
 */
const hasSettings = (tool: ToolName) => isForMarking(tool) || hasToolSettings(tool);

/** At the foot of the page, if the user has not put it elsewhere. */
export function ReadingToolbar({ controller }: { controller: DrawingCanvasController }): ReactElement {
  // The eraser's prompt and the panel take the same place, so the prompt is shown only while the
  // panel is closed.
  const { choose, isPanelOpen, mode, openPanel } = useToolChoice(controller, hasSettings);
  const layout = layouts[floatingToolbarPosition.useHook()];
  return (
    <div className={`absolute z-10 ${layout.frame}`}>
      {mode === "erase" && !isPanelOpen && (
        <div className={`absolute ${layout.panel}`}>
          <EraserPrompt controller={controller} openFilters={openPanel} />
        </div>
      )}
      {isPanelOpen && (
        <div
          className={`pdf-floating absolute w-48 animate-appear rounded-md p-3 shadow-50 zq-clr-background-elevated ${layout.panel}`}
        >
          {isForMarking(mode) ? (
            <MarkingPanel tool={mode} />
          ) : (
            <ToolSettingsPanel controller={controller} tool={mode} />
          )}
        </div>
      )}
      <div
        role="toolbar"
        aria-label={translate("Reading tools")}
        className={`pdf-floating flex items-center rounded-md p-1 shadow-50 zq-clr-background-elevated ${layout.strip}`}
      >
        {tools().map(({ name, label, icon }) => (
          <span key={name} className="relative">
            <IconButton
              icon={icon}
              label={label}
              shortcut={keysOfTools[name] && keyHintOf(keysOfTools[name])}
              isActive={name === mode}
              tooltipPlacement={layout.tooltip}
              data-test={`Reading Tool: ${name}`}
              onClick={() => choose(name)}
            />
            {isForMarking(name) && <MarkBar />}
            {name === "erase" && <EraserDot controller={controller} />}
          </span>
        ))}
        <IconButton
          icon={SidebarMoreIcon}
          label={translate("More")}
          tooltipPlacement={layout.tooltip}
          onClick={({ currentTarget }) => {
            // Looked up at the click and not while rendering, so tools that became ready in
            // between are found. Until there are tools, the click opens no menu.
            const opened = readingToolsOf(controller);
            if (opened) showMenu(currentTarget, pdfMenuEntries(opened, controller));
          }}
        />
      </div>
    </div>
  );
}

/** How the next mark looks. */
function MarkingPanel({ tool }: { tool: ToolName }): ReactElement {
  const colour = lastPDFHighlightColor.useHook();
  // Read for both marking tools although only `pdf_text` shows the switch, because a hook may not
  // be called under a condition.
  const marksAtOnce = autoHighlightPDFs.useHook();
  const label = translate("Auto Highlight");
  return (
    <div className="flex flex-col gap-3 text-ui">
      <div className="flex justify-between">
        <HighlightColours chosen={colour} onChoose={(name) => void chooseHighlightColor(undefined, name)} />
      </div>
      {tool === "pdf_text" && (
        // biome-ignore lint/a11y/noLabelWithoutControl: the switch is in it
        <label className="flex items-center justify-between" title={translate("Highlight what is selected at once")}>
          {label}
          <Switch
            checked={marksAtOnce}
            onChange={(isOn) => void autoHighlightPDFs.set(isOn, NOT_FOR_UNDO)}
            aria-label={label}
          />
        </label>
      )}
    </div>
  );
}

/** The colour of the next mark. */
function MarkBar(): ReactElement {
  // The colour goes out as `data-highlight` and comes back as `--number-highlight`, so the styles
  // must set that variable for the attribute. The bar takes no pointer events, and a click on it
  // reaches the button below.
  const colour = lastPDFHighlightColor.useHook();
  return (
    <span
      data-highlight={colour}
      className="pointer-events-none absolute bottom-0.5 left-1/2 h-1 w-3.5 -translate-x-1/2 rounded-full border bg-(--number-highlight)"
    />
  );
}

/*
 * Renders the strip of drawing tools with undo, redo and a menu, along one of the four sides of
 * the canvas, and the panel of the chosen tool over the canvas. useToolChoice says which tool is
 * chosen, whether its panel is open and what a click on a tool does, while the controller decides
 * which tools can be used. The position selects one entry of layouts, which holds all that differs
 * between the sides. The marks on the buttons, such as the bar of ink, follow the tool settings by
 * themselves.
 */
import { type MouseEvent, type ReactElement, type ReactNode, useRef } from "react";
import { keyHintOf } from "#client/editor/keys/key_bindings.ts";
import { translate } from "#client/runtime/translate.ts";
import type { ToolbarPosition } from "#client/settings/toolbar_positions.ts";
import { Tooltip } from "#client/ui/controls/tooltip.tsx";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import {
  CropIcon,
  DrawingArrowIcon,
  DrawingMindMapIcon,
  DrawingOcclusionBoxIcon,
  DrawingOcclusionTapeIcon,
  DrawingPenIcon,
  DrawingSelectIcon,
  DrawingShapesIcon,
  EraserIcon,
  HighlightIcon,
  RedoIcon,
  SidebarMoreIcon,
  TextIcon,
  UndoIcon,
} from "#client/ui/icons/icons.ts";
import type { Icon } from "#client/ui/icons/make_icon.tsx";
import { showMenu } from "#client/ui/popups/context_menu.tsx";
import type { Placement } from "#client/ui/popups/placement.ts";
import type { DrawingCanvasController } from "../canvas/controller.ts";
import { getColorToUse } from "../items/colours.ts";
import { keysOfTools, type ToolName } from "../tools/canvas_tool.ts";
import { canvasMenuEntries } from "./canvas_menus.ts";
import { EraserPrompt } from "./eraser_prompt.tsx";
import { useIsInkDark } from "./ink_theme.ts";
import { EraserDot, ToolSettingsPanel } from "./tool_panels.tsx";
import { useToolChoice } from "./use_tool_choice.ts";

interface ToolLook {
  name: ToolName;
  label: string;
  icon: Icon;
}

/**
 * The inner lists become groups with a divider after each. A tool has to stand in one group only,
 * because the name of a group's first usable tool serves as the group's key.
 */
const groups = (): ToolLook[][] => [
  [
    { name: "pen", label: translate("Pen"), icon: DrawingPenIcon },
    { name: "highlight", label: translate("Highlighter"), icon: HighlightIcon },
    { name: "erase", label: translate("Eraser"), icon: EraserIcon },
    { name: "select", label: translate("Select"), icon: DrawingSelectIcon },
  ],
  [
    { name: "text", label: translate("Text"), icon: TextIcon },
    { name: "shape", label: translate("Shapes"), icon: DrawingShapesIcon },
    { name: "arrow", label: translate("Arrow"), icon: DrawingArrowIcon },
    { name: "mindmap", label: translate("Mind map"), icon: DrawingMindMapIcon },
  ],
  [
    {
      name: "occlusion_box",
      label: translate("Cover a part to make a card"),
      icon: DrawingOcclusionBoxIcon,
    },
    {
      name: "occlusion_tape",
      label: translate("Cover with tape"),
      icon: DrawingOcclusionTapeIcon,
    },
  ],
  [{ name: "crop", label: translate("Crop"), icon: CropIcon }],
];

/**
 * Strings here are class names for the parts of the toolbar; the two placements tell the tooltips
 * and the menu on which side to open.
 */
interface Layout {
  frame: string;
  strip: string;
  tools: string;
  divider: string;
  /** Of what belongs to the chosen tool: over the canvas. */
  panel: string;
  tooltip: Placement;
  menu: Placement;
}

/**
 * With "contents" the wrapper of the tools makes no box of its own, so the tools, undo and the
 * menu are all items of the one strip and wrap together when it is narrow.
 */
const level = {
  frame: "flex justify-center px-2 py-1.5",
  strip: "flex-wrap justify-center",
  tools: "contents",
  divider: "mx-1 my-1.5 h-auto border-t-0 border-l",
};
/**
 * min-h-0 on the strip and on the tools lets them become shorter than their content. Without it a
 * flex item keeps its full height, and the tools would overflow instead of scrolling.
 */
const upright = {
  frame: "flex w-[50px] flex-col px-2 pt-4 pb-2",
  strip: "min-h-0 w-[38px] flex-col",
  // In a low window they scroll, so that the menu below them stays in reach.
  tools: "-mx-1 flex min-h-0 flex-col gap-0.5 overflow-y-auto px-1 [scrollbar-width:none]",
  divider: "mx-1.5 my-1 border-t",
};
/**
 * Everything opens towards the canvas: a toolbar on the left has its tooltips on the right, and
 * its panel starts at 54px, just past the frame that is 50px wide.
 */
const layouts: Record<ToolbarPosition, Layout> = {
  left: { ...upright, panel: "top-4 left-[54px]", tooltip: "right", menu: "right-end" },
  right: { ...upright, panel: "top-4 right-[54px]", tooltip: "left", menu: "left-end" },
  top: { ...level, panel: "top-full left-1/2 mt-1 -translate-x-1/2", tooltip: "bottom", menu: "bottom-end" },
  bottom: { ...level, panel: "bottom-full left-1/2 mb-1 -translate-x-1/2", tooltip: "top", menu: "top-end" },
};

interface CanvasToolbarProps {
  controller: DrawingCanvasController;
  position: ToolbarPosition;
  /** Beside the strip. */
  children?: ReactNode;
}

/** The strip of tools. */
export function CanvasToolbar({ controller, position, children }: CanvasToolbarProps): ReactElement {
  const layout = layouts[position];
  const { choose, isPanelOpen, mode, openPanel } = useToolChoice(controller);
  // Both hooks subscribe to the history, so the two buttons are enabled and disabled as steps come
  // and go.
  const canUndo = controller.undoRedo.canUndo.useHook();
  const canRedo = controller.undoRedo.canRedo.useHook();
  const strip = useRef<HTMLDivElement>(null);
  // The argument is also the name of the method that is called on undoRedo, so it can only be one
  // of these two.
  const travel = (way: "undo" | "redo") => {
    // What somebody is writing is a step only once the caret has left it: its words would not come back.
    controller.element.focus({ preventScroll: true });
    void controller.undoRedo[way]();
  };

  // The eraser prompt and the settings panel share one place and are never there together: the
  // prompt needs a closed panel, and it is handed openPanel to get to the filters.
  return (
    <div className={`canvas-toolbar relative z-10 shrink-0 ${layout.frame}`}>
      <div
        ref={strip}
        role="toolbar"
        aria-orientation={position === "left" || position === "right" ? "vertical" : "horizontal"}
        aria-label={translate("Drawing tools")}
        className={`flex gap-0.5 rounded-md p-1 shadow-50 zq-clr-background-elevated ${layout.strip}`}
      >
        <div className={layout.tools}>
          {groups().map((tools) => {
            const usable = tools.filter(({ name }) => controller.canUse(name));
            // Leaves out the divider along with the group, so no stray lines remain where no tool
            // can be used.
            if (usable.length === 0) return null;
            // If the pen cannot be used, the first group takes "highlight" as its key. The wrapper
            // makes no box, so buttons and divider are laid out directly by the element around it.
            return (
              <div key={usable[0]!.name} className="contents">
                {usable.map(({ name, label, icon }) => (
                  <ToolButton
                    key={name}
                    {...{ label, icon }}
                    shortcut={keysOfTools[name] && keyHintOf(keysOfTools[name])}
                    tooltipPlacement={layout.tooltip}
                    isChosen={name === mode}
                    onClick={() => choose(name)}
                    data-test={`Drawing Tool: ${name}`}
                  >
                    {(name === "pen" || name === "highlight") && <InkBar controller={controller} tool={name} />}
                    {name === "erase" && <EraserDot controller={controller} />}
                  </ToolButton>
                ))}
                <hr className={layout.divider} />
              </div>
            );
          })}
        </div>
        <ToolButton
          label={translate("Undo")}
          tooltipPlacement={layout.tooltip}
          shortcut="Mod+Z"
          icon={UndoIcon}
          disabled={!canUndo}
          onClick={() => travel("undo")}
        />
        <ToolButton
          label={translate("Redo")}
          tooltipPlacement={layout.tooltip}
          shortcut="Mod+Shift+Z"
          icon={RedoIcon}
          disabled={!canRedo}
          onClick={() => travel("redo")}
        />
        <ToolButton
          label={translate("More")}
          tooltipPlacement={layout.tooltip}
          icon={SidebarMoreIcon}
          onClick={(event) => showMenu(event.currentTarget, canvasMenuEntries(controller), layout.menu)}
          data-test="Drawing Menu"
        />
      </div>
      {children}
      <div className={`absolute ${layout.panel}`}>
        {mode === "erase" && !isPanelOpen && <EraserPrompt controller={controller} openFilters={openPanel} />}
        {isPanelOpen && (
          <div className="w-48 animate-appear rounded-md p-3 shadow-50 zq-clr-background-elevated has-[[data-color]]:w-56">
            <ToolSettingsPanel controller={controller} tool={mode} />
          </div>
        )}
      </div>
    </div>
  );
}

interface ToolButtonProps {
  label: string;
  icon: Icon;
  tooltipPlacement: Placement;
  shortcut?: string;
  /**
   * Left undefined for undo, redo and the menu. React then omits aria-pressed, and they are
   * announced as plain buttons and not as toggles.
   */
  isChosen?: boolean;
  disabled?: boolean;
  /**
   * Gets the event because the menu opens at the button itself, which is its currentTarget.
   */
  onClick(event: MouseEvent<HTMLButtonElement>): void;
  /**
   * Drawn on top of the icon: the bar of ink and the dot of the eraser are placed absolutely
   * against the button, which is why it is "relative".
   */
  children?: ReactNode;
  "data-test"?: string;
}

/**
 * Disabled, onClick and data-test are not named here and reach the button through rest. The icon
 * is renamed with a capital letter because JSX would take a lowercase name for an HTML tag.
 */
function ToolButton({
  label,
  icon: Icon,
  tooltipPlacement,
  shortcut,
  isChosen,
  children,
  ...rest
}: ToolButtonProps): ReactElement {
  return (
    <Tooltip label={label} shortcut={shortcut} placement={tooltipPlacement}>
      <button
        type="button"
        aria-label={label}
        aria-pressed={isChosen}
        className={`relative grid size-[30px] shrink-0 place-items-center rounded-sm transition-colors disabled:opacity-40 ${
          isChosen
            ? "zq-clr-background-accent zq-clr-content-accent"
            : "zq-clr-content-secondary enabled:hover:zq-clr-background-tertiary enabled:hover:zq-clr-content-primary"
        }`}
        {...rest}
      >
        <Icon size={16} />
        {children}
      </button>
    </Tooltip>
  );
}

/** The colour with which the tool would draw now. */
function InkBar({ controller, tool }: { controller: DrawingCanvasController; tool: "pen" | "highlight" }) {
  const isDark = useIsInkDark();
  // Painted through the same getColorToUse and theme as the swatches in ColourChoice, so the bar
  // looks like the swatch that was chosen.
  const color = useReactive(
    () => controller.toolSettingsManager.getToolSettings(tool).color,
    [controller, tool],
    "inkBar",
  );
  return (
    <span
      className="absolute bottom-[3px] left-2 h-[3px] w-3.5 rounded-full outline-1 outline-(--border-control)"
      style={{ background: getColorToUse(color, isDark) }}
    />
  );
}

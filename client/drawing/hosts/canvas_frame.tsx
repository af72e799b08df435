import {
  type ComponentType,
  type DragEvent,
  type MouseEvent,
  type ReactElement,
  type ReactNode,
  useCallback,
  useEffect,
  useRef,
  useState,
} from "react";
import type { FocusId } from "#client/records/focus_id.ts";
import { translate } from "#client/runtime/translate.ts";
import { unwrittenWork } from "#client/runtime/window/unwritten_work.ts";
import type { ToolbarPosition } from "#client/settings/toolbar_positions.ts";
import { FocusManager } from "#client/ui/focus/focus_manager.ts";
import type { DrawingCanvasController } from "../canvas/controller.ts";
import { DCClientPoint } from "../items/points.ts";
import { BackToContent } from "../toolbar/back_to_content.tsx";
import { ConnectorMenu } from "../toolbar/connector_menu.tsx";
import { InkThemeContext } from "../toolbar/ink_theme.ts";
import { MindMapHandles } from "../toolbar/mind_map_handles.tsx";
import { PageNumber } from "../toolbar/page_number.tsx";
import { ScrollBars } from "../toolbar/scroll_bars.tsx";
import { SelectionMenu } from "../toolbar/selection_menu.tsx";
import { SnappingTip } from "../toolbar/snapping_tip.tsx";
import { CanvasToolbar } from "../toolbar/toolbar.tsx";
import { openCanvasMenu, runCanvasKey } from "./canvas_keys.ts";
import "./drawing.css";

export interface OpenedCanvas {
  controller: DrawingCanvasController;
  /** Before the canvas goes and writes what is left. */
  close?(): void;
}

interface CanvasFrameProps {
  /** Called once: another canvas wants another `key`. */
  open(element: HTMLElement): OpenedCanvas;
  focusId: FocusId;
  className?: string;
  /** Asked once, when it opens. */
  takesFocus?(): boolean;
  toolbarPosition?: ToolbarPosition;
  /** Stands on the canvas, in place of the strip of tools beside it. */
  Toolbar?: ComponentType<{ controller: DrawingCanvasController }>;
  /** What this canvas has beside what all have. */
  renderControls?(controller: DrawingCanvasController): ReactNode;
  /** What covers nothing of the canvas. */
  renderBesideTools?(controller: DrawingCanvasController): ReactNode;
}

const directionFor: Record<ToolbarPosition, string> = {
  left: "",
  right: "flex-row-reverse",
  top: "flex-col",
  bottom: "flex-col-reverse",
};

/** A canvas with its tools. It is written before the window closes, and after it was closed itself. */
export function CanvasFrame({
  open,
  focusId,
  className = "",
  takesFocus,
  toolbarPosition = "left",
  Toolbar,
  renderControls,
  renderBesideTools,
}: CanvasFrameProps): ReactElement {
  const element = useRef<HTMLDivElement>(null);
  const [controller, setController] = useState<DrawingCanvasController>();

  // biome-ignore lint/correctness/useExhaustiveDependencies: a canvas is opened once, not at each render
  useEffect(() => {
    const opened = open(element.current!);
    const { saveCoordinator } = opened.controller;
    const forgetWork = unwrittenWork.add({
      has: () => saveCoordinator.hasUnsavedWork(),
      write: () => saveCoordinator.flushPendingSaveWork(),
    });
    setController(opened.controller);
    if (takesFocus?.()) element.current!.focus();
    // For tests and for whoever looks for a fault.
    Object.assign(globalThis, { drawingCanvas: opened.controller });
    return () => {
      opened.close?.();
      // What could not be written stays on the list, and the window asks before it closes.
      opened.controller.dispose().then(forgetWork, () => {});
    };
  }, []);

  const frame = (
    // biome-ignore lint/a11y/noStaticElementInteractions: its buttons take the presses
    <div
      className={`flex ${directionFor[toolbarPosition]} zq-clr-background-secondary has-[.is-endless]:bg-(--background-primary) ${className}`}
      onMouseDown={(event) => leaveKeysToCanvas(event, element.current!)}
    >
      {!Toolbar &&
        (controller ? (
          <CanvasToolbar controller={controller} position={toolbarPosition}>
            {renderBesideTools?.(controller)}
          </CanvasToolbar>
        ) : (
          <div className="size-[50px] shrink-0" />
        ))}
      <div className="relative min-h-0 min-w-0 flex-1">
        <div
          ref={element}
          role="application"
          aria-label={translate("Drawing")}
          // biome-ignore lint/a11y/noNoninteractiveTabindex: it takes keys and the pointer itself
          tabIndex={0}
          className="size-full"
          onContextMenu={(event) => controller && openCanvasMenu(event.nativeEvent, controller)}
          onDragOver={(event) => event.dataTransfer.types.includes("Files") && event.preventDefault()}
          onDrop={(event) => controller && !controller.options.readOnly && dropFiles(event, controller)}
          onFocus={(event) => event.target === event.currentTarget && FocusManager.takeFocus(focusId)}
          onKeyDown={(event) => {
            // Who writes a text means letters.
            if (event.target !== event.currentTarget || event.defaultPrevented) return;
            if (!controller || !runCanvasKey(event.nativeEvent, controller)) return;
            event.preventDefault();
            event.stopPropagation();
          }}
        />
        {controller && <SelectionMenu controller={controller} />}
        {controller && <MindMapHandles controller={controller} />}
        {controller && <ConnectorMenu controller={controller} />}
        {controller && <PageNumber controller={controller} />}
        {controller && <ScrollBars controller={controller} />}
        {controller && <BackToContent controller={controller} />}
        {controller && <SnappingTip controller={controller} />}
        {controller && Toolbar && <Toolbar controller={controller} />}
        {controller && renderControls?.(controller)}
      </div>
    </div>
  );
  const isInkDark = useCallback(() => controller?.isDark() ?? false, [controller]);
  return <InkThemeContext value={isInkDark}>{frame}</InkThemeContext>;
}

function dropFiles(event: DragEvent, { clipboard, zoomModule }: DrawingCanvasController): void {
  const files = [...event.dataTransfer.files];
  const images = files.filter(({ type }) => type.startsWith("image/"));
  const pdfs = files.filter(({ type }) => type === "application/pdf");
  if (images.length + pdfs.length === 0) return;
  event.preventDefault();
  event.stopPropagation();
  const point = zoomModule.clientToWorkspacePoint(DCClientPoint.fromEvent(event));
  for (const image of images) void clipboard.insertImage(image, point);
  for (const pdf of pdfs) void clipboard.insertPdf(pdf, point);
}

/** After a press on a button beside the canvas the next letter still chooses a tool. */
function leaveKeysToCanvas(event: MouseEvent, canvas: HTMLElement): void {
  const pressed = event.target as Element;
  // A menu that was opened here has its own.
  if (!event.currentTarget.contains(pressed)) return;
  if (canvas.contains(pressed) || pressed.closest("input, textarea, select, [contenteditable]")) return;
  event.preventDefault();
  if (!canvas.contains(document.activeElement)) canvas.focus({ preventScroll: true });
}

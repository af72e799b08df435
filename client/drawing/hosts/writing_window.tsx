/*
 * Lets a page be written on at a larger scale through a panel at the bottom, while the page itself
 * stays in view above. The panel makes a second DrawingCanvasController from the page's own
 * options, with `viewOf` set to the page's controller, and listeners on both keep the tool and the
 * frame on the page in step. Buttons, a pen lifted near the right edge and drags on the frame move
 * that second view; where this takes it out of sight of the page, `advance` scrolls the page after
 * it. The controller exists once the first effect has run, so code that uses it checks for
 * undefined first.
 */
import { type ReactElement, type PointerEvent as ReactPointerEvent, useEffect, useRef, useState } from "react";
import { translate } from "#client/runtime/translate.ts";
import { createSetting, NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import { IconButton } from "#client/ui/controls/button.tsx";
import { Switch } from "#client/ui/controls/switch.tsx";
import { ArrowDownIcon, ArrowLeftIcon, ArrowRightIcon, CloseIcon } from "#client/ui/icons/icons.ts";
import { makeIcon } from "#client/ui/icons/make_icon.tsx";
import { Env } from "#libs/shared/env.ts";
import { DrawingCanvasController } from "../canvas/controller.ts";
import { WritingContinuationDetector } from "../canvas/writing_continuation.ts";
import { moveWritingWindow, type WritingMove } from "../canvas/writing_moves.ts";
import { hasEverConnectedStylusToDrawingCanvas } from "../drawing_settings.ts";
import { doBoxesMeet, type Point } from "../items/points.ts";
import { ConnectorMenu } from "../toolbar/connector_menu.tsx";
import { runCanvasKey } from "./canvas_keys.ts";

const ArrowUpIcon = makeIcon("drawing/arrow-up", '<path d="m5 12 7-7 7 7"/><path d="M12 19V5"/>');
const NextLineIcon = makeIcon("drawing/next-line", '<path d="M20 4v7a4 4 0 0 1-4 4H4"/><path d="m9 10-5 5 5 5"/>');
const WriteLargerIcon = makeIcon(
  "drawing/write-larger",
  '<rect x="3" y="4" width="18" height="16" rx="2"/><path d="M3 13h18"/><path d="M7 17h6"/>',
);

/**
 * The scale at opening; a drag at the frame's corner changes it afterwards.
 */
const ZOOM = 2;
/** Who lifts the pen in the last part of the window goes on writing beyond it. */
const ADVANCE_ZONE = 0.25;
/**
 * A pen that comes down again within this time cancels the move.
 */
const ADVANCE_AFTER_MS = 500;
/**
 * In units of the page, not pixels: to show a window at y 900, the page scrolls until its top is
 * at 700.
 */
const OVERVIEW_ABOVE = 200;
const GAP_BELOW_WRITING = 12;

/** Opens and closes a window in which a page is written on at twice its size. */
export function WritingWindowControl({ controller }: { controller: DrawingCanvasController }): ReactElement {
  const [isOpen, setOpen] = useState(false);
  // Called before the early return, because React needs the same hooks in each render, open or
  // closed.
  const [needsIt, forget] = useWritesOnBeyondEdge(controller);
  if (isOpen) return <WritingWindow overview={controller} onClose={() => setOpen(false)} />;
  const open = () => {
    forget();
    setOpen(true);
  };
  return (
    <div className="absolute right-4 bottom-3 flex items-center rounded-md shadow-50 zq-clr-background-elevated">
      {needsIt && (
        <button type="button" className="py-2 pl-3 text-ui zq-clr-content-accent" onClick={open}>
          {translate("Write here without moving the page")}
        </button>
      )}
      <IconButton
        icon={WriteLargerIcon}
        label={translate("Write larger")}
        tooltipPlacement="left"
        data-test="Drawing Canvas Open Zoom Writing Window"
        onClick={open}
      />
    </div>
  );
}

/** Whoever has opened the window once knows it. */
const hasCompletedDrawingWritingWindowDiscovery = createSetting<boolean>({
  key: "hasCompletedDrawingWritingWindowDiscovery",
  syncType: SettingSyncType.Sync,
  defaultValue: false,
});

/** On tablets and phones. Answers whether to point at the window, and what ends that for good. */
function useWritesOnBeyondEdge({ store, zoomModule }: DrawingCanvasController): [boolean, () => void] {
  const [isFound, setFound] = useState(false);
  const isKnown = hasCompletedDrawingWritingWindowDiscovery.useHook();
  useEffect(() => {
    // The effect runs again once `isKnown` turns true: its cleanup removes the listeners, and this
    // line keeps new ones from being added.
    if (isKnown || !matchMedia("(pointer: coarse)").matches) return;
    const detector = new WritingContinuationDetector();
    const stop = [
      zoomModule.moves.addListener(() => detector.onPan()),
      store.subscribe(({ addedItemIds, isFromStorage }) => {
        // One added item can be a stroke just drawn. Several at once, or items read from storage,
        // say nothing about how somebody writes.
        const item = addedItemIds.size === 1 ? store.getItem([...addedItemIds][0]!) : undefined;
        if (isFromStorage || item?.type !== "squiggle") return;
        // The points in `p` are relative to the item, so its position is added below: an item at x
        // 100 whose last point has x 40 ends at 140.
        const [[startX, startY], [endX, endY]] = [item.p[0]!, item.p.at(-1)!];
        const stroke = {
          zoom: zoomModule.zoomLevel,
          view: zoomModule.getVisibleWorkspaceRect(),
          start: { x: item.x + startX, y: item.y + startY },
          end: { x: item.x + endX, y: item.y + endY },
          timeMs: performance.now(),
        };
        if (detector.onStroke(stroke)) setFound(true);
      }),
    ];
    return () => {
      for (const each of stop) each();
    };
  }, [store, zoomModule, isKnown]);
  const forget = () => {
    if (!isKnown) void hasCompletedDrawingWritingWindowDiscovery.set(true, NOT_FOR_UNDO);
  };
  // `isFound` stays true once set, so it is `isKnown` that takes the hint away.
  return [isFound && !isKnown, forget];
}

/** A second view of the same items. What is written here is on the page at once, and saved with it. */
function WritingWindow({ overview, onClose }: { overview: DrawingCanvasController; onClose(): void }): ReactElement {
  const panel = useRef<HTMLDivElement>(null);
  const element = useRef<HTMLDivElement>(null);
  const frame = useRef<HTMLDivElement>(null);
  const [controller, setController] = useState<DrawingCanvasController>();
  const [advances, setAdvances] = useState(true);

  useEffect(() => {
    // Worked out before the page is made shorter and scrolled, since both change what is in view.
    const start = placeToWriteOn(overview);
    // Nobody writes by hand with a mouse.
    const hasPen = Env.mobile.isPhoneOrTablet || hasEverConnectedStylusToDrawingCanvas.getNonReactive();
    const tool = hasPen ? "pen" : "select";
    // The page's options come first so that the ones after them win. With `canChangePages` off
    // here, `advance` asks the page's own options whether it may add a page.
    const opened = new DrawingCanvasController(element.current!, {
      ...overview.options,
      canChangePages: false,
      viewOf: overview,
      initialMode: tool,
      initialView: { ...start, zoomLevel: ZOOM },
    });
    // Both views start with the same tool. The listeners that keep them so are added further down,
    // so this call does not come back through them.
    overview.setMode(tool);
    const { zoomModule, element: page } = overview;
    // The last lines of the page can be scrolled to above the window, not behind it.
    page.style.height = `calc(100% - ${panel.current!.offsetHeight}px)`;
    // The height has just changed, so the size is brought up to date before the page is scrolled
    // by it.
    zoomModule.updateCanvasSize(page);
    zoomModule.alignTopLeftOfCanvasToWorkspacePoint({
      x: zoomModule.getVisibleWorkspaceRect().x,
      y: start.y - OVERVIEW_ABOVE,
    });
    const showFrame = () => placeFrame(frame.current!, overview, opened);
    // It lies on the page, not in it.
    const scrollPage = (event: WheelEvent) => {
      event.preventDefault();
      // An event that is being dispatched cannot be dispatched a second time, so the page gets a
      // copy with the same values.
      page.dispatchEvent(new WheelEvent("wheel", event));
    };
    // Without `passive: false` the browser may ignore the `preventDefault` in `scrollPage`.
    frame.current!.addEventListener("wheel", scrollPage, { passive: false });
    // The two mode listeners feed each other, so setting the mode that is already set must not
    // announce another change.
    const stop = [
      overview.modeChanges.addListener(() => opened.setMode(overview.getCurrentMode())),
      // A key or a pen has changed the tool here: the toolbar belongs to the page.
      opened.modeChanges.addListener(() => overview.setMode(opened.getCurrentMode())),
      opened.zoomModule.moves.addListener(showFrame),
      zoomModule.moves.addListener(showFrame),
    ];
    // Rendering again with the controller brings in the connector menu and starts the effect that
    // moves the window on by itself.
    setController(opened);
    return () => {
      for (const each of stop) each();
      page.style.height = "";
      void opened.dispose();
    };
  }, [overview]);

  const move = (way: WritingMove) => controller && advance(controller, overview, way);

  useEffect(() => {
    if (!controller || !advances) return;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const { element: canvas, zoomModule } = controller;
    const onPointerUp = ({ pointerType, clientX }: PointerEvent) => {
      // In a canvas 800 pixels wide the zone begins 600 pixels from its left edge, so a pen lifted
      // at 640 is in it.
      const isInZone = clientX - zoomModule.canvasX > (1 - ADVANCE_ZONE) * zoomModule.canvasWidth;
      if (pointerType !== "pen" || !isInZone || overview.getCurrentMode() !== "pen") return;
      clearTimeout(timer);
      timer = setTimeout(() => {
        // Asked again because the tool may have changed during the wait.
        if (overview.getCurrentMode() === "pen") advance(controller, overview, "right");
      }, ADVANCE_AFTER_MS);
    };
    // A word goes on: it is not to slip away below the pen.
    const onPointerDown = () => clearTimeout(timer);
    canvas.addEventListener("pointerup", onPointerUp);
    canvas.addEventListener("pointerdown", onPointerDown);
    return () => {
      // Switching the option off or closing the window also drops a move that is still waiting.
      clearTimeout(timer);
      canvas.removeEventListener("pointerup", onPointerUp);
      canvas.removeEventListener("pointerdown", onPointerDown);
    };
  }, [controller, advances, overview]);

  // `as const` keeps each `way` a literal, so that it fits `WritingMove` when passed to `move`.
  const buttons = [
    { way: "left", icon: ArrowLeftIcon, label: translate("To the left") },
    { way: "right", icon: ArrowRightIcon, label: translate("To the right") },
    { way: "up", icon: ArrowUpIcon, label: translate("Up") },
    { way: "down", icon: ArrowDownIcon, label: translate("Down") },
    { way: "nextLine", icon: NextLineIcon, label: translate("Next line") },
  ] as const;
  return (
    <>
      <div
        ref={frame}
        className="drawing-writing-frame"
        onPointerDown={(event) => controller && dragFrame(event, overview, controller)}
      >
        <div className="drawing-writing-corner" />
      </div>
      <div ref={panel} className="absolute inset-x-0 bottom-0 z-10 border-t shadow-50 zq-clr-background-elevated">
        <div className="flex h-9 items-center gap-0.5 px-2 text-ui">
          {buttons.map(({ way, ...button }) => (
            <IconButton key={way} {...button} tooltipPlacement="top" onClick={() => move(way)} />
          ))}
          {/* biome-ignore lint/a11y/noLabelWithoutControl: the switch is in it */}
          <label className="ml-3 flex items-center gap-2 zq-clr-content-secondary">
            <span className="whitespace-nowrap @max-md:hidden">{translate("Move on by itself")}</span>
            <Switch checked={advances} onChange={setAdvances} aria-label={translate("Move on by itself")} />
          </label>
          <span className="flex-1" />
          <IconButton icon={CloseIcon} label={translate("Close")} tooltipPlacement="top" onClick={onClose} />
        </div>
        <div className="relative h-[170px]">
          <div
            ref={element}
            role="application"
            aria-label={translate("Writing window")}
            // biome-ignore lint/a11y/noNoninteractiveTabindex: it takes keys and the pointer itself
            tabIndex={0}
            className="size-full"
            onKeyDown={(event) => {
              // Keys pressed in an element inside the canvas are left to that element.
              if (!controller || event.target !== event.currentTarget) return;
              if (runCanvasKey(event.nativeEvent, controller)) event.preventDefault();
              // Stopped even when the key did nothing here, so that handlers further up do not act
              // on it for the page.
              event.stopPropagation();
            }}
          />
          {controller && <ConnectorMenu controller={controller} />}
          {advances && (
            <div
              className="pointer-events-none absolute inset-y-0 right-0 bg-(--background-accent) mix-blend-multiply dark:mix-blend-screen"
              style={{ width: `${100 * ADVANCE_ZONE}%` }}
            />
          )}
        </div>
      </div>
    </>
  );
}

/**
 * Takes the window one step. If `moveWritingWindow` finds no place and the page may grow, a page
 * is added and the window goes to its top left corner.
 */
function advance(writing: DrawingCanvasController, overview: DrawingCanvasController, way: WritingMove): void {
  const { zoomModule, store } = writing;
  const seen = zoomModule.getVisibleWorkspaceRect();
  // A function, because the list is needed again after a page has been added.
  const pages = () => writing.getBoundedPagesWorkspaceFrameRects();
  let corner = moveWritingWindow(seen, store.getBounds(), pages(), way);
  if (!corner && overview.options.canChangePages) {
    const show = async (place: Point) => zoomModule.alignTopLeftOfCanvasToWorkspacePoint(place);
    overview.addPageAtEnd();
    // Has to be read after `addPageAtEnd`, when the new page is the last in the list.
    const first = pages().at(-1)!;
    // Where the page goes, the window goes back to the line before it.
    overview.undoRedo.addForeignStep({ undo: () => show(seen), redo: () => show(first) });
    corner = first;
  }
  // At the end of all pages the pen stays where it is, and not over what was written.
  if (!corner) return;
  zoomModule.alignTopLeftOfCanvasToWorkspacePoint(corner);
  const now = zoomModule.getVisibleWorkspaceRect();
  const shown = overview.zoomModule.getVisibleWorkspaceRect();
  // While the two views still overlap the page stays still. Otherwise it scrolls up or down and
  // keeps its x.
  if (!doBoxesMeet(shown, now)) {
    overview.zoomModule.alignTopLeftOfCanvasToWorkspacePoint({ x: shown.x, y: now.y - OVERVIEW_ABOVE });
  }
}

/** A drag moves the window over the page, and one at its corner makes it show more or less. */
function dragFrame(
  press: ReactPointerEvent,
  overview: DrawingCanvasController,
  writing: DrawingCanvasController,
): void {
  const frame = press.currentTarget as HTMLElement;
  // The frame has one child, its corner, so a press whose target is not the frame itself began
  // there.
  const isSizing = press.target !== frame;
  // Each move is reckoned from this rectangle and the place of the press, so rounding does not add
  // up during a drag.
  const before = writing.zoomModule.getVisibleWorkspaceRect();
  const listeners = new AbortController();
  const { signal } = listeners;
  press.preventDefault();
  // Moves go on reaching the frame when the pointer runs ahead of it.
  frame.setPointerCapture(press.pointerId);
  const onMove = ({ clientX, clientY }: PointerEvent) => {
    const { zoomLevel } = overview.zoomModule;
    // The frame lies on the page, so the page's zoom counts: at 0.5, a drag of 30 pixels is 60
    // units.
    const [x, y] = [(clientX - press.clientX) / zoomLevel, (clientY - press.clientY) / zoomLevel];
    const { zoomModule } = writing;
    // With a canvas of 800 pixels showing 400 units, a drag of 100 units to the right gives 800 /
    // 500, a zoom of 1.6. The lower limit of 1 keeps a drag far to the left from giving a width of
    // zero or less.
    if (isSizing) zoomModule.setZoomLevel(zoomModule.canvasWidth / Math.max(1, before.width + x));
    // While sizing, the upper left corner is put back after the zoom, so the frame grows and
    // shrinks from there.
    zoomModule.alignTopLeftOfCanvasToWorkspacePoint(isSizing ? before : { x: before.x + x, y: before.y + y });
  };
  frame.addEventListener("pointermove", onMove, { signal });
  // Either end of the press aborts the signal, which removes all the listeners of this drag
  // together.
  for (const type of ["pointerup", "pointercancel"]) frame.addEventListener(type, () => listeners.abort(), { signal });
}

/** Below what is written on the page in view, at its left edge. */
function placeToWriteOn({ pageManager, zoomModule, store }: DrawingCanvasController): { x: number; y: number } {
  // Where there is no rectangle for the page, what is in view stands in for it.
  const page =
    pageManager.getPageRect(pageManager.getCurrentVisiblePageIndex()) ?? zoomModule.getVisibleWorkspaceRect();
  const bottom = page.y + page.height;
  // Anything that overlaps the page's height counts, wherever it lies sideways; an item that just
  // touches its upper or lower edge does not.
  const written = store.getItemsArray().filter(({ y, height }) => y < bottom && y + height > page.y);
  // An empty page gives its own top. On a page at 0, an item at y 40 with a height of 60 gives
  // 112.
  const lowest = Math.max(page.y, ...written.map(({ y, height }) => y + height + GAP_BELOW_WRITING));
  // Keeps the start at least 100 units above the bottom: on a page from 0 to 1000, writing that
  // ends at 980 gives 900, not 992.
  return { x: page.x, y: Math.min(lowest, bottom - 100) };
}

/** Shows on the page what the window shows of it. */
function placeFrame(frame: HTMLElement, overview: DrawingCanvasController, writing: DrawingCanvasController): void {
  const { x, y, width, height } = writing.zoomModule.getVisibleWorkspaceRect();
  const { zoomModule } = overview;
  const { canvasX, canvasY } = zoomModule.workspaceToCanvasPoint({ x, y });
  // Units of the page times the page's zoom: 400 units at 0.5 make a frame 200 pixels wide.
  const size = [width, height].map((length) => `${length * zoomModule.zoomLevel}px`);
  // Replaces the whole inline style, so another inline style on the frame would be lost with each
  // move.
  frame.style.cssText = `left:${canvasX}px;top:${canvasY}px;width:${size[0]};height:${size[1]}`;
}

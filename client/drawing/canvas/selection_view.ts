/*
 * Lays the selection frame, its handles, guides and other marks over the canvas, and finds which
 * handle or spot lies under a pointer. The show methods keep what they are given in workspace
 * coordinates and then call place, which turns it into pixels through the zoom module. Nothing
 * here listens to that module, so place has to be called again whenever the view moves or zooms.
 * Hits are worked out by arithmetic from the same stored state, not from where the elements lie.
 */
import { DCClientPoint, type DCWorkspaceFrameRect, type Point, turnAbout } from "../items/points.ts";
import type { SnapGuide } from "../tools/snapping.ts";
import type { BoxHandle } from "../tools/transforms.ts";
import type { DrawingZoomModule } from "./zoom_module.ts";

export type SelectionHandle = BoxHandle | "turn";

interface FrameOptions {
  hasHandles?: boolean;
  sides?: FrameSides;
  canTurn?: boolean;
}

export interface Spot {
  name: string;
  point: Point;
  /** In pixels of the screen. */
  offset?: Point;
  /** It offers something, and is no part of what is selected. */
  isQuiet?: boolean;
}

const corners: readonly BoxHandle[] = [
  { x: -1, y: -1 },
  { x: 1, y: -1 },
  { x: 1, y: 1 },
  { x: -1, y: 1 },
];
/** Which sides can be pulled. */
export type FrameSides = "none" | "across" | "all";
const sides: Record<FrameSides, readonly BoxHandle[]> = {
  none: [],
  across: [
    { x: -1, y: 0 },
    { x: 1, y: 0 },
  ],
  all: [
    { x: -1, y: 0 },
    { x: 1, y: 0 },
    { x: 0, y: -1 },
    { x: 0, y: 1 },
  ],
};
/** From the edge, in and out: a small item has to stay one that can be moved. */
const SIDE_REACH = { inside: 4, outside: 7 };
/**
 * Pixels of the screen from the top edge to the middle of the turn handle. handleAt divides it by
 * the zoom: at zoom 2 it is 10.5 units of the workspace.
 */
const TURN_HANDLE_ABOVE = 21;
/**
 * Radius in pixels of the screen, edge included, around corners, the turn handle and spots.
 */
const REACH = 10;

/** The outline of what is selected, with what sizes and turns it, and the lines that show alignment. In pixels at any zoom. */
export class SelectionView {
  readonly element = document.createElement("div");
  private readonly box = document.createElement("div");
  private readonly band = document.createElement("div");
  private readonly dot = document.createElement("div");
  private dotAt?: Point;
  /**
   * Runs parallel to guides: place finds the element of a guide by its index, so both have to
   * change together.
   */
  private guideElements: HTMLElement[] = [];
  private frame?: DCWorkspaceFrameRect;
  private guides: readonly SnapGuide[] = [];
  private bandFrame?: DCWorkspaceFrameRect;
  private sides: FrameSides = "none";
  private canTurn = true;
  private spots: readonly Spot[] = [];
  /**
   * Same length and order as spots, for the same reason.
   */
  private spotElements: HTMLElement[] = [];
  private targets: readonly { element: HTMLElement; target: DCWorkspaceFrameRect }[] = [];

  constructor(private readonly zoomModule: DrawingZoomModule) {
    this.element.className = "pointer-events-none absolute inset-0";
    this.box.className = "drawing-selection";
    this.band.className = "drawing-selection-band";
    for (const { x, y } of corners) {
      const handle = document.createElement("i");
      // Maps -1 and 1 to 0% and 100% of the box. Corners with equal signs lie on the falling
      // diagonal, the others on the rising one.
      handle.style.cssText = `left:${(x + 1) * 50}%;top:${(y + 1) * 50}%;cursor:${x === y ? "nwse" : "nesw"}-resize`;
      this.box.append(handle);
    }
    for (const { x, y } of sides.all) {
      const side = document.createElement("b");
      side.className = x ? "is-across" : "is-down";
      const edge = x ? (x < 0 ? "left" : "right") : y < 0 ? "top" : "bottom";
      // The left strip gets left:-7px and width:11px: 7 pixels outside the edge and 4 inside, the
      // same band that sideAt tests.
      side.style.cssText = `${edge}:${-SIDE_REACH.outside}px;${x ? "width" : "height"}:${SIDE_REACH.inside + SIDE_REACH.outside}px`;
      this.box.append(side);
    }
    const turn = document.createElement("i");
    turn.className = "drawing-selection-turn";
    this.box.append(turn);
    this.dot.className = "drawing-spot";
    this.element.append(this.box, this.band, this.dot);
    this.place();
  }

  /** Nothing hides it. */
  showFrame(
    frame: DCWorkspaceFrameRect | undefined,
    { hasHandles = true, sides = "none", canTurn = true }: FrameOptions = {},
  ): void {
    this.frame = frame;
    this.sides = sides;
    this.box.dataset.sides = sides;
    this.canTurn = canTurn;
    // This class is state too: handleAt reads it, and finds nothing while it is missing.
    this.box.classList.toggle("has-handles", hasHandles);
    this.box.classList.toggle("cannot-turn", !canTurn);
    this.place();
  }

  showGuides(guides: readonly SnapGuide[]): void {
    // Skips the work only when there was nothing before either; otherwise an empty list still has
    // to clear the old lines.
    if (guides.length === 0 && this.guides.length === 0) return;
    this.guides = guides;
    for (const element of this.guideElements) element.remove();
    this.guideElements = guides.map(({ type, axis, start, end, marks }) => {
      const element = document.createElement("div");
      element.className = `drawing-guide drawing-guide-${type}`;
      // An alignment on x is a line of constant x, so it stands upright. Other types run along
      // their axis, so one on x lies flat.
      const isVertical = (type === "alignment") === (axis === "x");
      for (const mark of marks) {
        const sign = element.appendChild(document.createElement("div"));
        sign.className = "drawing-guide-mark";
        // A share of the line's length, so marks need no update on zoom: from 100 to 300, a mark
        // at 150 stands at 25%. The lower limit avoids dividing by zero when start and end are
        // equal.
        sign.style[isVertical ? "top" : "left"] = `${(100 * (mark - start)) / Math.max(end - start, 0.001)}%`;
      }
      this.element.append(element);
      return element;
    });
    this.place();
  }

  /** Round handles at places of their own, such as the ends of an arrow. */
  showSpots(spots: readonly Spot[]): void {
    if (spots.length === 0 && this.spots.length === 0) return;
    // With the same count the elements are reused, and only their class and place change. The
    // comparison needs the old list, so it comes before the assignment.
    if (spots.length !== this.spots.length) {
      for (const element of this.spotElements) element.remove();
      this.spotElements = spots.map(() => this.element.appendChild(document.createElement("div")));
    }
    this.spots = spots;
    for (const [i, { isQuiet }] of spots.entries()) {
      this.spotElements[i]!.className = `drawing-spot ${isQuiet ? "is-quiet" : ""}`;
    }
    this.place();
  }

  /** The last one lies in front. */
  spotAt(point: DCClientPoint): Spot | undefined {
    return this.spots.findLast((spot) => this.placeOfSpot(spot).distanceToOther(point) <= REACH);
  }

  /**
   * The offset is added after the conversion, so it stays the same number of pixels at any zoom.
   * Both spotAt and place use this, which keeps the drawn spot and the one that can be hit
   * together.
   */
  private placeOfSpot({ point, offset = { x: 0, y: 0 } }: Spot): DCClientPoint {
    const { clientX, clientY } = this.zoomModule.workspaceToClientPoint(point);
    return new DCClientPoint(clientX + offset.x, clientY + offset.y);
  }

  showBand(frame: DCWorkspaceFrameRect | undefined): void {
    this.bandFrame = frame;
    this.place();
  }

  /** Where an arrow would begin. Nothing can be taken there. */
  showDot(point: Point | undefined): void {
    this.dotAt = point;
    this.place();
  }

  /** The items that an arrow would hold on to, or what a press would select. */
  showTargets(frames: readonly DCWorkspaceFrameRect[], className = "drawing-arrow-target"): void {
    if (frames.length === 0 && this.targets.length === 0) return;
    for (const { element } of this.targets) element.remove();
    this.targets = frames.map((target) => {
      const element = this.element.appendChild(document.createElement("div"));
      element.className = className;
      return { element, target };
    });
    this.place();
  }

  /** What a press at the point would take. */
  handleAt(point: DCClientPoint): SelectionHandle | undefined {
    const { frame, zoomModule } = this;
    // Without handles the sides cannot be taken either, whatever showFrame was given for them.
    if (!frame || !this.box.classList.contains("has-handles")) return undefined;
    const center = frame.getCenterPoint();
    // Turns the place with the frame first, then measures in pixels of the screen, so the reach
    // does not depend on the zoom.
    const isAt = (place: Point) =>
      zoomModule.workspaceToClientPoint(turnAbout(place, center, frame.rotation)).distanceToOther(point) <= REACH;
    const placeOf = ({ x, y }: BoxHandle) => ({
      x: center.x + (x * frame.width) / 2,
      y: center.y + (y * frame.height) / 2,
    });
    const above = { x: center.x, y: frame.y - TURN_HANDLE_ABOVE / zoomModule.zoomLevel };
    // The order decides where reaches overlap, as on a small frame: turning first, then corners,
    // then sides.
    if (this.canTurn && isAt(above)) return "turn";
    return corners.find((handle) => isAt(placeOf(handle))) ?? this.sideAt(frame, point);
  }

  private sideAt(frame: DCWorkspaceFrameRect, point: DCClientPoint): BoxHandle | undefined {
    const center = frame.getCenterPoint();
    // Turns the pointer back instead of the frame, so that the rest can compare with upright
    // edges.
    const { x, y } = turnAbout(this.zoomModule.clientToWorkspacePoint(point), center, -frame.rotation);
    const { zoomLevel: zoom } = this.zoomModule;
    // Outwards from each side.
    const beyond = {
      x: (Math.abs(x - center.x) - frame.width / 2) * zoom,
      y: (Math.abs(y - center.y) - frame.height / 2) * zoom,
    };
    const { inside, outside } = SIDE_REACH;
    return sides[this.sides].find((side) => {
      const [from, along] = side.x ? [beyond.x, beyond.y] : [beyond.y, beyond.x];
      // The distances above have lost their sign, so this tells a side from the one opposite.
      const isThere = side.x ? (x - center.x) * side.x > 0 : (y - center.y) * side.y > 0;
      // Along the side the pointer has to be within its length. Across, with width 100 at zoom 2,
      // a point 53 from the center is 6 pixels outside and hits; one at 47 is 6 inside and misses.
      return isThere && along <= 0 && from >= -inside && from <= outside;
    });
  }

  /** With the view. */
  place(): void {
    const { frame, zoomModule } = this;
    const { zoomLevel: zoom } = zoomModule;
    this.box.hidden = !frame;
    if (frame) this.put(this.box, frame);
    this.band.hidden = !this.bandFrame;
    if (this.bandFrame) this.put(this.band, this.bandFrame);
    for (const { element, target } of this.targets) this.put(element, target);
    this.dot.hidden = !this.dotAt;
    if (this.dotAt) {
      const { canvasX, canvasY } = zoomModule.workspaceToCanvasPoint(this.dotAt);
      this.dot.style.cssText = `left:${canvasX}px;top:${canvasY}px`;
    }
    for (const [i, spot] of this.spots.entries()) {
      const { clientX, clientY } = this.placeOfSpot(spot);
      const { style } = this.spotElements[i]!;
      // Client pixels count from the window, but the element is placed from the canvas's corner.
      style.left = `${clientX - zoomModule.canvasX}px`;
      style.top = `${clientY - zoomModule.canvasY}px`;
    }
    for (const [i, guide] of this.guides.entries()) {
      // Has to agree with the same test in showGuides, or the marks would be spread across the
      // line instead of along it.
      const isVertical = (guide.type === "alignment") === (guide.axis === "x");
      const from = isVertical ? { x: guide.position, y: guide.start } : { x: guide.start, y: guide.position };
      const { canvasX, canvasY } = zoomModule.workspaceToCanvasPoint(from);
      const length = (guide.end - guide.start) * zoom;
      this.guideElements[i]!.style.cssText =
        `left:${canvasX}px;top:${canvasY}px;width:${isVertical ? 0 : length}px;height:${isVertical ? length : 0}px`;
    }
  }

  /**
   * Sizes in pixels rather than scaling, so a border keeps its width at any zoom. The corner is
   * that of the unturned frame; CSS then turns it, by default about the middle, as handleAt does.
   */
  private put(element: HTMLElement, frame: DCWorkspaceFrameRect): void {
    const { zoomLevel: zoom } = this.zoomModule;
    const { canvasX, canvasY } = this.zoomModule.workspaceToCanvasPoint(frame);
    element.style.cssText = `left:${canvasX}px;top:${canvasY}px;width:${frame.width * zoom}px;height:${frame.height * zoom}px;transform:rotate(${frame.rotation}rad)`;
  }
}

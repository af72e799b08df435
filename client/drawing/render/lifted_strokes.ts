/*
 * Paints a set of strokes once onto canvases and from then on moves only those canvases with CSS
 * transforms. Ink and see-through strokes get a picture each, because only the latter blend with
 * what lies below. Each picture has two layers of movement: its wrapper follows the view, and the
 * canvas within follows the frame around the strokes. Every call of follow is measured against the
 * frame given at construction, not the one before, so errors don't add up.
 */
import type { DrawingZoomModule } from "../canvas/zoom_module.ts";
import { isSeeThrough, type SquiggleItem } from "../items/drawing_item.ts";
import { drawnBox } from "../items/item_box.ts";
import { boxAround, type DCWorkspaceFrameRect } from "../items/points.ts";
import { drawStroke, markerBlending } from "./draw_stroke.ts";
import { workspaceTransform } from "./workspace_transform.ts";

const MOST_PIXELS = 16_000_000;

interface LiftedStrokesOptions {
  strokes: readonly SquiggleItem[];
  frame: DCWorkspaceFrameRect;
  zoomModule: DrawingZoomModule;
  isDark: boolean;
  isOff(stroke: SquiggleItem): boolean;
}

/**
 * Strokes that are being moved, sized or turned: a picture of the ink and one of the markers that follow the hand, whatever the
 * number of strokes. The tiles below are drawn only when they have been put down.
 */
export class LiftedStrokes {
  readonly element = document.createElement("div");
  private readonly pictures: readonly LiftedPicture[];

  constructor({ strokes, ...options }: LiftedStrokesOptions) {
    const markers = strokes.filter(({ strokeType }) => isSeeThrough(strokeType));
    const ink = strokes.filter(({ strokeType }) => !isSeeThrough(strokeType));
    // Empty groups make no picture, which LiftedPicture relies on: it needs at least one stroke to
    // find its box.
    this.pictures = [ink, markers].flatMap((some) =>
      some.length > 0 ? new LiftedPicture({ ...options, strokes: some }) : [],
    );
    // Markers come second in the list above, so the last picture is theirs.
    if (markers.length > 0) this.pictures.at(-1)!.element.style.mixBlendMode = markerBlending(options.isDark);
    this.element.append(...this.pictures.map(({ element }) => element));
  }

  /** Lies in the new frame as it lay in that from which it was lifted. */
  follow(frame: DCWorkspaceFrameRect): void {
    for (const picture of this.pictures) picture.follow(frame);
  }

  dispose(): void {
    for (const picture of this.pictures) picture.dispose();
    this.element.remove();
  }
}

class LiftedPicture {
  readonly element = document.createElement("div");
  private readonly picture = document.createElement("canvas");

  constructor(private readonly options: LiftedStrokesOptions) {
    const { strokes, frame, zoomModule, isDark, isOff } = options;
    this.element.className = "pointer-events-none absolute left-0 top-0 origin-top-left";
    const box = boxAround(strokes.map(drawnBox))!;
    const wanted = zoomModule.zoomLevel * (devicePixelRatio || 1);
    // Sharp at the current zoom unless that takes too many pixels: a box of 8000 by 8000 gives the
    // square root of 16/64, so a scale of at most 0.5 and a canvas of 4000 by 4000.
    const scale = Math.min(wanted, Math.sqrt(MOST_PIXELS / Math.max(1, box.width * box.height)));
    this.picture.width = Math.ceil(box.width * scale);
    this.picture.height = Math.ceil(box.height * scale);
    // Divides the rounded pixel count, not the box, so that pixels aren't stretched: 100.3 units
    // at scale 2 make 201 pixels, shown 100.5px wide.
    this.picture.style.cssText = `position:absolute;left:${box.x}px;top:${box.y}px;width:${this.picture.width / scale}px;height:${this.picture.height / scale}px`;
    const center = frame.getCenterPoint();
    // Turning and sizing happen about the centre of the frame, given here relative to the canvas's
    // own corner.
    this.picture.style.transformOrigin = `${center.x - box.x}px ${center.y - box.y}px`;
    const context = this.picture.getContext("2d")!;
    context.setTransform(scale, 0, 0, scale, -box.x * scale, -box.y * scale);
    for (const stroke of strokes) drawStroke(context, stroke, { zoom: scale, isDark, isOff: isOff(stroke) });
    this.element.append(this.picture);
    this.place();
  }

  private place(): void {
    this.element.style.transform = workspaceTransform(this.options.zoomModule);
  }

  follow(frame: DCWorkspaceFrameRect): void {
    this.place();
    const { frame: before } = this.options;
    const [from, to] = [before.getCenterPoint(), frame.getCenterPoint()];
    // A frame around a straight line may have no width or height; the lower bound avoids dividing
    // by zero.
    const [across, down] = [frame.width / Math.max(before.width, 1e-6), frame.height / Math.max(before.height, 1e-6)];
    // Read from right to left: undo the old rotation, stretch along the frame's own axes, turn to
    // the new rotation, then move the centre. From 0.2 to 0.5 rad at the same size, a net turn of
    // 0.3 remains.
    this.picture.style.transform = `translate(${to.x - from.x}px,${to.y - from.y}px) rotate(${frame.rotation}rad) scale(${across},${down}) rotate(${-before.rotation}rad)`;
  }

  dispose(): void {
    // Frees the pixel memory at once instead of whenever the canvas is collected.
    this.picture.width = 0;
    this.element.remove();
  }
}

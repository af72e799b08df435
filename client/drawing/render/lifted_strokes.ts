import type { DrawingZoomModule } from "../canvas/zoom_module.ts";
import type { SquiggleItem } from "../items/drawing_item.ts";
import { drawnBox } from "../items/item_box.ts";
import { boxAround, type DCWorkspaceFrameRect } from "../items/points.ts";
import { drawStroke } from "./draw_stroke.ts";
import { workspaceTransform } from "./workspace_transform.ts";

const MOST_PIXELS = 16_000_000;

/**
 * Strokes that are being moved, sized or turned: one picture of them that follows the hand, whatever their number. The
 * tiles below are drawn only when they have been put down.
 */
export class LiftedStrokes {
  readonly element = document.createElement("div");
  private readonly picture = document.createElement("canvas");

  constructor(
    strokes: readonly SquiggleItem[],
    private readonly frame: DCWorkspaceFrameRect,
    private readonly zoomModule: DrawingZoomModule,
    { isDark, isOff }: { isDark: boolean; isOff(stroke: SquiggleItem): boolean },
  ) {
    this.element.className = "pointer-events-none absolute left-0 top-0 origin-top-left";
    const box = boxAround(strokes.map(drawnBox))!;
    const wanted = zoomModule.zoomLevel * (devicePixelRatio || 1);
    const scale = Math.min(wanted, Math.sqrt(MOST_PIXELS / Math.max(1, box.width * box.height)));
    this.picture.width = Math.ceil(box.width * scale);
    this.picture.height = Math.ceil(box.height * scale);
    this.picture.style.cssText = `position:absolute;left:${box.x}px;top:${box.y}px;width:${this.picture.width / scale}px;height:${this.picture.height / scale}px`;
    const center = frame.getCenterPoint();
    this.picture.style.transformOrigin = `${center.x - box.x}px ${center.y - box.y}px`;
    const context = this.picture.getContext("2d")!;
    context.setTransform(scale, 0, 0, scale, -box.x * scale, -box.y * scale);
    for (const stroke of strokes) drawStroke(context, stroke, { zoom: scale, isDark, isOff: isOff(stroke) });
    this.element.append(this.picture);
    this.place();
  }

  private place(): void {
    this.element.style.transform = workspaceTransform(this.zoomModule);
  }

  /** Lies in the new frame as it lay in that from which it was lifted. */
  follow(frame: DCWorkspaceFrameRect): void {
    this.place();
    const [from, to] = [this.frame.getCenterPoint(), frame.getCenterPoint()];
    const [across, down] = [
      frame.width / Math.max(this.frame.width, 1e-6),
      frame.height / Math.max(this.frame.height, 1e-6),
    ];
    this.picture.style.transform = `translate(${to.x - from.x}px,${to.y - from.y}px) rotate(${frame.rotation}rad) scale(${across},${down}) rotate(${-this.frame.rotation}rad)`;
  }

  dispose(): void {
    this.picture.width = 0;
    this.element.remove();
  }
}

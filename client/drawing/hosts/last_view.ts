import { powerupSlotStoreKey } from "#client/model/powerups/registry.ts";
import { fieldPath } from "#client/model/zib/field_path.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import type { DrawingZoomModule } from "../canvas/zoom_module.ts";
import { roundCoordinate } from "../items/points.ts";

const { HandwrittenDocument } = BuiltInPowerupCode;
const { LastZoomWorkspacePoint } = PowerupSlotCodes.HandwrittenDocument;

/** The upper left corner of what is seen, and how large. */
export interface CanvasView {
  x: number;
  y: number;
  zoomLevel: number;
}

/** Where the user was on the canvas of a document. The next opening begins there. */
export class LastView {
  readonly stored: CanvasView | undefined;
  private written: string;

  constructor(
    private readonly document: ZibObject,
    private readonly zoomModule: () => DrawingZoomModule,
  ) {
    this.written = String(document.getPowerupProperty(HandwrittenDocument, LastZoomWorkspacePoint) ?? "");
    this.stored = parseView(this.written);
  }

  hasChanged(): boolean {
    return this.now() !== this.written;
  }

  /** Looking at a canvas is no edit: it leaves neither an undo step nor an edit time. */
  async write(): Promise<void> {
    if (!this.hasChanged()) return;
    const text = this.now();
    this.written = text;
    const key = powerupSlotStoreKey(HandwrittenDocument, LastZoomWorkspacePoint);
    const slot = fieldPath(ZibFieldKeys.POWERUP_SLOTS, key, "v");
    await this.document.update({ [slot]: { v: [text], s: text } }, { dontAddToUndoRedo: true, isComputed: true });
  }

  private now(): string {
    const { zoomLevel, canvasWidth } = this.zoomModule();
    // It was never shown.
    if (canvasWidth <= 1) return this.written;
    const { x, y } = this.zoomModule().getVisibleWorkspaceRect();
    const view = { x: roundCoordinate(x), y: roundCoordinate(y), zoomLevel: roundCoordinate(zoomLevel) };
    return JSON.stringify({ ...view, device: "desktop" });
  }
}

function parseView(text: string): CanvasView | undefined {
  try {
    const { x, y, zoomLevel } = JSON.parse(text);
    return [x, y, zoomLevel].every(Number.isFinite) && zoomLevel > 0 ? { x, y, zoomLevel } : undefined;
  } catch {
    return undefined;
  }
}

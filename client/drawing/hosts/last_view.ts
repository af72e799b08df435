import {
  type CanvasView,
  canvasViewText,
  kindOfDevice,
  storedCanvasView,
  writeCanvasView,
} from "#client/model/payloads/canvas_view.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";

/** Where the user was on the canvas of a document. The next opening begins there. */
export class LastView {
  readonly stored: CanvasView | undefined;
  private written: string;

  constructor(
    private readonly document: ZibObject,
    private readonly getView: () => CanvasView | undefined,
  ) {
    this.written = storedCanvasView(document);
    this.stored = parseView(this.written);
  }

  hasChanged(): boolean {
    return this.now() !== this.written;
  }

  async write(): Promise<void> {
    if (!this.hasChanged()) return;
    this.written = this.now();
    await writeCanvasView(this.document, this.written);
  }

  private now(): string {
    const view = this.getView();
    return view ? canvasViewText(view) : this.written;
  }
}

function parseView(text: string): CanvasView | undefined {
  try {
    const { device, x, y, zoomLevel, ...stored } = JSON.parse(text);
    if (![x, y, zoomLevel].every(Number.isFinite) || zoomLevel <= 0) return undefined;
    // What filled a large screen leaves an empty corner on a small one.
    const isFitted = stored.isFitted || (device !== undefined && device !== kindOfDevice());
    return { x, y, zoomLevel, isFitted };
  } catch {
    return undefined;
  }
}

import { NamedTimer } from "#client/runtime/waiting/named_timer.ts";
import { orAfter } from "#client/runtime/waiting/sleep.ts";
import type { PagePictures } from "./page_pictures.ts";
import type { RenderAnswer, RenderRequest } from "./pdf_types.ts";

const TOO_LONG_MS = 1500;
const LOOK_EVERY_MS = 250;
const KEPT_UNUSED_MS = 20_000;

interface OpenedAgain {
  readonly pictures: Pick<PagePictures, "attachCanvas" | "detachCanvas" | "renderPage">;
  destroy(): Promise<void>;
}

/**
 * A scan of many million pixels keeps the parser of its file busy for seconds, and all other pages wait. Those are drawn from the file
 * opened a second time, which has a parser of its own.
 */
export class SpareParser {
  private opened?: OpenedAgain;
  private numDrawing = 0;
  private readonly endTimer = new NamedTimer("spare-pdf-parser", () => this.end(), KEPT_UNUSED_MS);

  constructor(
    private readonly usual: Pick<PagePictures, "heldUpFor" | "leaveOut" | "renderPage">,
    private readonly openAgain: () => OpenedAgain,
  ) {}

  async renderPage(request: RenderRequest): Promise<RenderAnswer> {
    const drawing = this.usual.renderPage(request);
    const isDrawn = drawing.then(() => true);
    while (!(await orAfter(LOOK_EVERY_MS, isDrawn))) {
      if (this.usual.heldUpFor(request.pageNumber) > TOO_LONG_MS) return this.drawInstead(request, drawing);
    }
    return drawing;
  }

  end(): void {
    this.endTimer.cancel();
    // Its worker may have ended by itself.
    void this.opened?.destroy().catch(() => {});
    this.opened = undefined;
  }

  private async drawInstead(request: RenderRequest, drawing: Promise<RenderAnswer>): Promise<RenderAnswer> {
    this.endTimer.cancel();
    this.opened ??= this.openAgain();
    const { pictures } = this.opened;
    // Several requests for one canvas may be on their way.
    const canvasKey = `${request.canvasKey}.${request.requestId}`;
    this.numDrawing++;
    pictures.attachCanvas(canvasKey);
    // What can't be drawn here either is told by the usual parser.
    const drawnHere = pictures.renderPage({ ...request, canvasKey }).catch(() => drawing);
    try {
      await Promise.race([drawing, drawnHere]);
      return await (this.usual.leaveOut(request) ? drawnHere : drawing);
    } finally {
      pictures.detachCanvas(canvasKey);
      if (--this.numDrawing === 0) this.endTimer.startOrRestart();
    }
  }
}

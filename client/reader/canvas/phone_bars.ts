import type { PageCanvas } from "#client/drawing/page_canvas.ts";
import { FastSession } from "#client/settings/fast_session.ts";

const TOP = 100;
const DOWN = 50;
/** Nobody scrolls so far in one frame: it is a jump to another page. */
const JUMP = 200;

/** On a phone the bars around a PDF make room for it while one reads on, and come back when one scrolls up. */
export function hideBarsWhileReading({ zoomModule }: PageCanvas): () => void {
  const areShown = FastSession.unifiedLearningPageToolbarsVisible;
  let reference: number | undefined;
  let height = zoomModule.canvasHeight;
  const stop = zoomModule.moves.addListener(() => {
    const { y } = zoomModule.getVisibleWorkspaceRect();
    // At its end the file moves as the bars go. Nobody has scrolled.
    if (height !== zoomModule.canvasHeight) reference = y;
    height = zoomModule.canvasHeight;
    const moved = y - (reference ?? y);
    reference ??= y;
    if (y < TOP) {
      areShown.set(true);
      reference = y;
    } else if (Math.abs(moved) > JUMP) reference = y;
    else if (areShown.getNonReactive() ? moved > DOWN : moved < 0) {
      areShown.set(moved < 0);
      reference = y;
    } else if (moved < 0 || !areShown.getNonReactive()) reference = y;
  });
  return () => {
    stop();
    areShown.set(true);
  };
}

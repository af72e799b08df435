/*
 * Offers a way back once the view of an endless canvas holds none of its items. The store and the
 * zoom module's rests both trigger the same check, which sets one flag, and that flag decides
 * whether the button is drawn. Pressing it zooms to fit.
 */
import { type ReactElement, useEffect, useState } from "react";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import type { DrawingCanvasController } from "../canvas/controller.ts";

/** The way back for who has lost everything out of sight. Only a canvas without end can do that. */
export function BackToContent({ controller }: { controller: DrawingCanvasController }): ReactElement | null {
  const [isLost, setLost] = useState(false);
  const { store, zoomModule } = controller;
  useEffect(() => {
    const look = () => {
      const isEndless = store.getBounds().type === "infinite";
      // An empty canvas doesn't count as lost, since there would be nothing to go back to.
      setLost(isEndless && store.size > 0 && store.queryRect(zoomModule.getVisibleWorkspaceRect()).length === 0);
    };
    const stop = [zoomModule.rests.addListener(look), store.subscribe(look)];
    return () => {
      for (const each of stop) each();
    };
  }, [store, zoomModule]);
  if (!isLost) return null;
  return (
    <div className="absolute bottom-6 left-1/2 -translate-x-1/2 animate-appear rounded-md shadow-50 zq-clr-background-elevated">
      <Button data-test="Drawing Canvas Back To Content Button" onClick={() => void zoomModule.zoomToFit()}>
        {translate("Back to content")}
      </Button>
    </div>
  );
}

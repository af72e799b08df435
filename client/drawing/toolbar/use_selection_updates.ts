import { useEffect, useReducer } from "react";
import { useLatestRef } from "#client/ui/hooks/use_latest_ref.ts";
import type { DrawingCanvasController } from "../canvas/controller.ts";

/**
 * Renders the component again when other items are selected, when they or the pages change, and when the view has come
 * to rest. Pages stand in the middle: one more or less moves all of them, though the view stays the same.
 * `onMove` is called while the view moves: nothing beside the canvas is rendered in those frames.
 */
export function useSelectionUpdates({ store, zoomModule }: DrawingCanvasController, onMove: () => void): void {
  const [, rerender] = useReducer((times: number) => times + 1, 0);
  const latest = useLatestRef(onMove);
  useEffect(() => {
    const stop = [
      store.selectionChanges.addListener(() => rerender()),
      store.subscribe(() => rerender()),
      store.pageChanges.addListener(() => rerender()),
      zoomModule.rests.addListener(() => rerender()),
      zoomModule.moves.addListener(() => latest.current()),
    ];
    return () => {
      for (const each of stop) each();
    };
  }, [store, zoomModule, latest]);
}
